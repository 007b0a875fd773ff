// The IDE's application object, and an event filter that enters Python only for the events it asks for.
#pragma once
#include <QApplication>
#include <QEvent>
#include <QList>
#include <QPointer>
#include <QSet>

#include "gui/widgetnative/python_lock.hpp"

class VexaGuiApplication : public QApplication {
 public:
  VexaGuiApplication();
  VexaGuiApplication(int& argc, char** argv);
  ~VexaGuiApplication() override;

  // The process's one application object, made from the first call's arguments; null with a Python error set.
  static VexaGuiApplication* CreateInstance(PyObject* argv);

  void SetFileOpenCallback(PyObject* callback);        // a desktop's request to open a file calls it with the name
  void SetNativeKeyEventCallback(PyObject* callback);  // held, and not called on this platform

  bool event(QEvent* e) override;

 private:
  py::Object native_key_event_callback_;
  py::Object file_open_callback_;
};

class VexaGuiByTypeEventFilter : public QObject {
 public:
  VexaGuiByTypeEventFilter(QObject* upstream, QObject* parent) : QObject(parent), upstream_(upstream) {}

  void SetValidEventTypes(const QList<int>& types) { valid_event_types_ = QSet<int>(types.begin(), types.end()); }
  bool eventFilter(QObject* watched, QEvent* e) override;

 private:
  QPointer<QObject> upstream_;  // without it, events go on as normal
  QSet<int> valid_event_types_;
};
