// Calling the handlers of a signal.
#include "binding/by_name.hpp"
#include "vexabase/destroyable/signals.hpp"

py::Variable _gEmissionStack, gLogging;
int _gLogAllEmissions = 0;

void LogHandledException(py::Object message) { py::Ask<"exception">(gLogging, message); }

static void ExtendWith(PyObject* handlers, const py::Object& list) {
  if (!list.IsNone() && !PyList_CheckExact(list.get())) py::RaiseExpected("list", list.get());
  Py_ssize_t end = PyList_GET_SIZE(handlers);
  if (!list.IsNone()) py::Check(PyList_SetSlice(handlers, end, end, list.get()));
}

py::Object _GetHandlers(PyObject* obj, PyObject* catchers, PyObject* signal_name) {
  py::Object handlers = py::MakeList();
  if (catchers != Py_None) ExtendWith(handlers.get(), py::Lookup(catchers, signal_name));
  if (py::Object list = py::Lookup(_gClassSignalHandlers.get(), signal_name))
    for (const py::Object& record : py::Each(list.get())) {
      py::Object cls = _CHandlerRecord::Of(record.get()).cls;
      if (py::IsInstance(obj, cls.OrNone())) py::Append(handlers.get(), record.get());
    }
  return handlers;
}

void _EmitToSingleHandler(_CHandlerRecord& record, PyObject* args) {
  py::Object proc = record.proc, all = py::Object::Share(args), text;
  if (py::Length(record.extra.get()) > 0) all = py::Object::Take(PySequence_Concat(args, record.extra.get()));
  if (_gLogAllEmissions) {
    text = py::Object::Take(PyObject_Repr(proc.OrNone()));
    py::Print(py::Format("Calling handler for signal %S: %U", record.signal_name.OrNone(), text.get()));
  }
  try {
    py::Object::Take(PyObject_Call(proc.OrNone(), all.get(), nullptr));
  } catch (const py::Error& error) {
    py::Handling handling(error);
    LogHandledException(py::Format("Error during emit(): %R", py::Object::Take(PyObject_Repr(proc.OrNone())).get()));
  }
  if (_gLogAllEmissions) py::Print(py::Format("Handler finished: %S", text.OrNone()));
}

namespace {
struct Running {  // notes an emission on the stack while it runs
  py::Ref<_CEmissionStackItem> item;
  Running(PyObject* obj, PyObject* signal_name, PyObject* handlers)
      : item(py::New<_CEmissionStackItem>(obj, signal_name, handlers)) {
    py::Append(_gEmissionStack.get(), item.get());
  }
  ~Running() {
    if (Py_ssize_t size = PyList_GET_SIZE(_gEmissionStack.get()))
      PyList_SetSlice(_gEmissionStack.get(), size - 1, size, nullptr);
  }
};
}  // namespace

bool _Emit(PyObject* obj, PyObject* catchers, PyObject* signal_name, PyObject* args) {
  py::Object handlers = _GetHandlers(obj, catchers, signal_name);
  if (PyList_GET_SIZE(handlers.get()) == 0) return false;
  Running running(obj, signal_name, handlers.get());
  for (Py_ssize_t i = 0; i < PyList_GET_SIZE(handlers.get()); ++i) {
    py::Object record = py::Object::Share(PyList_GET_ITEM(handlers.get(), i));
    if (_CHandlerRecord::Of(record.get()).proc.IsNone()) continue;  // disconnected meanwhile
    _EmitToSingleHandler(_CHandlerRecord::Of(record.get()), args);
    if (running.item->stopped) return true;
  }
  return false;
}

void _EmitStopByName(PyObject* obj, PyObject* signal_name) {
  PyObject* stack = _gEmissionStack.get();
  for (Py_ssize_t i = PyList_GET_SIZE(stack) - 1; i >= 0; --i) {
    if (i >= PyList_GET_SIZE(stack)) continue;  // a comparison ended emissions
    py::Ref<_CEmissionStackItem> item(&py::Convert<_CEmissionStackItem&>::From(PyList_GET_ITEM(stack, i), "item"));
    if (py::Equal(item->obj.OrNone(), obj) && py::Equal(item->signal_name.OrNone(), signal_name)) {
      item->stopped = true;
      return;
    }
  }
}

bool CDestroyable::MayBeHeard(PyObject* signal_name) const {
  return signal_catchers_ && (py::Length(signal_catchers_.get()) > 0 ||
                              py::Check(PyDict_Contains(_gClassSignalHandlers.get(), signal_name)));
}

py::Object CDestroyable::emit(PyObject* signal_name, py::Rest args) {
  if (!signal_catchers_) return {};
  py::Object catchers = signal_catchers_;  // a handler may destroy this
  return py::ToPython(_Emit(self(), catchers.get(), signal_name, args.get()));
}

void CDestroyable::emit_stop_by_name(PyObject* signal_name) { _EmitStopByName(self(), signal_name); }
