// The life of an object: its constructor, its end, and its finalizer.
#include "vexabase/destroyable/destroyable.hpp"

#include "binding/by_name.hpp"
#include "vexabase/destroyable/signals.hpp"

py::Variable _gSignalsForCls, _gQtMainloopMod, gSundries;
int _gTriedToImportQtMainloopMod = 0;

py::Object _GetQtMainloopMod() {
  if (!_gTriedToImportQtMainloopMod) {
    try {
      py::Object package = py::Import("screenaids"), qtpump = py::GetAttrOrEmpty(package.get(), py::Name<"qtpump">());
      _gQtMainloopMod = qtpump ? qtpump : py::Import("screenaids.qtpump");
    } catch (const py::Error& error) {
      if (!error.Is(PyExc_Exception)) throw;
    }
    _gTriedToImportQtMainloopMod = true;
  }
  return _gQtMainloopMod;
}

static bool OnMainThread(PyObject* mainloop) {
  return py::IsTrue(py::CallMethod(mainloop, py::Name<"OnMainThread">()).get());
}

void CDestroyable::Init(PyObject* signals) {
  auto* cls = reinterpret_cast<PyObject*>(Py_TYPE(self()));
  if (py::Object registered = py::Lookup(_gSignalsForCls.get(), cls)) {
    if (py::gAssertions) {
      int has_destroy = PySequence_Contains(registered.get(), py::Name<"destroy">());
      py::Check(has_destroy);
      py::Assert(has_destroy);
    }
  } else {
    registered = py::Object::Take(PySet_New(signals));
    py::Check(PySet_Add(registered.get(), py::Name<"destroy">()));
    py::SetItem(_gSignalsForCls.get(), cls, registered.get());
  }
  signal_catchers_ = py::MakeDict();
  destroyed_ = always_destroy_on_main_thread_ = false;
  py::Object mainloop = _GetQtMainloopMod();
  always_destroy_on_main_thread_ = !mainloop.IsNone() && OnMainThread(mainloop.get());
}

void CDestroyable::Init(std::initializer_list<const char*> signals) {
  py::Object names = py::MakeSet();
  for (const char* name : signals) py::Check(PySet_Add(names.get(), py::ToPython(name).get()));
  Init(names.get());
}

py::Object CDestroyable::_get_impl_list() {
  py::Object list = py::MakeList();
  py::Object mro = py::Object::Share(Py_TYPE(self())->tp_mro);
  for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(mro.get()); ++i) {
    auto* cls = reinterpret_cast<PyTypeObject*>(PyTuple_GET_ITEM(mro.get(), i));
    py::Object impl = py::Lookup(py::Object::Take(PyType_GetDict(cls)).get(), py::Name<"_destroy_impl">());
    if (!impl.IsNone()) py::Append(list.get(), impl.get());
  }
  return list;
}

void CDestroyable::destroy() {
  if (destroyed()) return;
  destroyed_ = true;
  Emit(this, py::Name<"destroy">(), self());

  for (const py::Object& impl : py::Each(_get_impl_list().get())) {
    try {
      py::Call(impl.get(), self());
    } catch (const py::Error& error) {
      py::Handling handling(error);
      LogHandledException(py::Format("Exception raised while calling: %R", impl.get()));
    }
  }

  if (signal_catchers_) {
    py::Object lists = py::Object::Take(PyDict_Values(signal_catchers_.get()));
    for (const py::Object& list : py::Each(lists.get()))
      for (const py::Object& record : py::Each(list.get())) _ClearWhileAlive(_CHandlerRecord::Of(record.get()));
  }
  signal_catchers_ = {};
  if (py::Object dict = py::GetAttrOrEmpty(self(), py::Name<"__dict__">())) py::Ask<"clear">(dict);
  destroyed_ = true;
}

void CDestroyable::Finalize() {
  if (!signal_catchers_) return;
  auto report = [](const py::Error& error) {
    PyErr_DisplayException(error.raised);
    error.Restore();
    PyErr_WriteUnraisable(py::Format("destroyable.CDestroyable.__del__").get());
  };
  try {
    if (!destroyed() && always_destroy_on_main_thread_) {
      py::Object mainloop = _GetQtMainloopMod();
      if (!mainloop.IsNone() && !OnMainThread(mainloop.get())) {  // the bound method keeps this alive until it has run
        py::Ask<"RunLaterOnMainThread">(mainloop, py::BoundMethod<"destroy">(this));
        return;
      }
    }
    destroy();
  } catch (const py::Error& error) {
    if (!py::gAssertions) return report(error);
    try {
      py::Handling handling(error);
      py::Ask<"LogException">(gSundries);
    } catch (const py::Error& from_logging) {
      report(from_logging);
    }
  }
}
