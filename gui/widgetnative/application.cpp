#include "gui/widgetnative/application.hpp"

#include <QFileOpenEvent>
#include <memory>
#include <vector>

static int gNoArguments = 0;

VexaGuiApplication::VexaGuiApplication() : QApplication(gNoArguments, nullptr) {}
VexaGuiApplication::VexaGuiApplication(int& argc, char** argv) : QApplication(argc, argv) {}

VexaGuiApplication::~VexaGuiApplication() {
  Release(native_key_event_callback_);
  Release(file_open_callback_);
}

VexaGuiApplication* VexaGuiApplication::CreateInstance(PyObject* argv) {
  static QPointer<VexaGuiApplication> instance;
  static int count;  // Qt keeps a reference to the count, and the pointers, as long as the application lives
  if (instance) return instance;

  Py_ssize_t length = PySequence_Size(argv);
  if (length < 0) return nullptr;
  std::vector<std::unique_ptr<char[], decltype(&free)>> texts;
  for (Py_ssize_t i = 0; i < length; ++i) {
    py::Object item = py::Object::Adopt(PySequence_GetItem(argv, i));
    if (!item) return nullptr;
    const char* text = PyBytes_Check(item.get()) ? PyBytes_AS_STRING(item.get()) : PyUnicode_AsUTF8(item.get());
    if (!text) return nullptr;
    texts.emplace_back(strdup(text), free);
  }
  char** arguments = new char*[length + 1]();
  for (Py_ssize_t i = 0; i < length; ++i) arguments[i] = texts[i].release();
  count = int(length);
  instance = new VexaGuiApplication(count, arguments);
  return instance;
}

static void Hold(py::Object& place, PyObject* callback) {
  place = PyCallable_Check(callback) ? py::Object::Share(callback) : py::Object();
}
void VexaGuiApplication::SetFileOpenCallback(PyObject* callback) { Hold(file_open_callback_, callback); }
void VexaGuiApplication::SetNativeKeyEventCallback(PyObject* callback) { Hold(native_key_event_callback_, callback); }

bool VexaGuiApplication::event(QEvent* e) {
  if (file_open_callback_ && e->type() == QEvent::FileOpen) {
    QByteArray name = static_cast<QFileOpenEvent*>(e)->file().toUtf8();
    PythonLock lock;
    py::Object callback = file_open_callback_;  // it may replace itself
    py::Object text = py::Object::Adopt(PyUnicode_FromStringAndSize(name.constData(), name.size()));
    py::Object result = text ? py::Object::Adopt(PyObject_CallOneArg(callback.get(), text.get())) : py::Object();
    if (result) PyObject_IsTrue(result.get());
    PrintError();
  }
  return QApplication::event(e);
}

bool VexaGuiByTypeEventFilter::eventFilter(QObject* watched, QEvent* e) {
  if (upstream_ && valid_event_types_.contains(int(e->type()))) return upstream_->eventFilter(watched, e);
  return false;
}
