// Runs Python callables while the event loop is idle, the most urgent first.
#pragma once
#include <QObject>
#include <memory>

#include "gui/widgetnative/python_lock.hpp"

class VexaGuiIdleCallbackSupport : public QObject {
 public:
  explicit VexaGuiIdleCallbackSupport(PyObject* callback);  // called with the id of every callable that ends
  ~VexaGuiIdleCallbackSupport() override;

  // The callable is called again and again, as long as it returns a true value. Smaller priorities go first.
  quint64 AddCallback(PyObject* callback, int priority);
  bool RemoveCallback(quint64 idle_id);

  void SetBlocked(bool blocked);
  bool GetBlocked() const;
  void SetEnableDebugLogging(bool enable);
  bool GetEnableDebugLogging() const;

  void timerEvent(QTimerEvent* e) override;

 private:
  class Queue;
  std::shared_ptr<Queue> queue_;  // a run in progress keeps it, so that a callable may drop the last reference to this
};
