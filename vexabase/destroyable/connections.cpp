// Connecting handlers to signals, and taking them away again.
#include "binding/by_name.hpp"
#include "vexabase/destroyable/signals.hpp"

py::Variable _gClassSignalHandlers, _kEmptyFrozenset, _gQObjectClass;
int _gTriedToImportQObject = 0;

py::Object _GetQObjectClass() {
  if (!_gTriedToImportQObject) {
    try {
      _gQObjectClass = py::Attr<"QObject">(py::Import("screenaids.qtroots"));
    } catch (const py::Error& error) {
      if (!error.Is(PyExc_Exception)) throw;
    }
    _gTriedToImportQObject = true;
  }
  return _gQObjectClass;
}

static bool IsQObject(PyObject* o) {
  py::Object qobject = _GetQObjectClass();
  return !qobject.IsNone() && py::IsInstance(o, qobject.get());
}

_CHandlerRecord& _CHandlerRecord::Of(PyObject* o) {
  auto* record = py::Convert<_CHandlerRecord*>::From(o, "record");
  if (!record) py::GetAttr(Py_None, py::Name<"signal_name">());
  return *record;
}

// ---- signal names

py::Object CDestroyable::signals(PyTypeObject* cls) {
  py::Object names = py::Lookup(_gSignalsForCls.get(), reinterpret_cast<PyObject*>(cls));
  return names ? names : _kEmptyFrozenset;
}

void CDestroyable::add_signal(PyTypeObject* cls, PyObject* signal_name) {
  auto* o = reinterpret_cast<PyObject*>(cls);
  py::Object names = py::CallMethod(o, py::Name<"signals">());
  py::Object more = py::Ask<"union">(names, py::MakeTuple(py::Object::Share(signal_name)));
  py::SetItem(_gSignalsForCls.get(), o, more.get());
}

// ---- connecting

py::Object AddHandler(PyObject* catchers, _CHandlerRecord& record) {
  py::Object list = py::Lookup(catchers, record.signal_name.get());
  if (!list) py::SetItem(catchers, record.signal_name.get(), (list = py::MakeList()).get());
  py::Append(list.get(), record.self());
  return py::Object::Share(record.self());
}

py::Object CDestroyable::connect(PyObject* signal_name, PyObject* proc, py::Rest extra) {
  py::Object names = py::CallMethod(self(), py::Name<"signals">());
  int known = PySequence_Contains(names.get(), signal_name);
  py::Check(known);
  if (!known) py::Raise(PyExc_TypeError, "Bad signal %S passed to connect", signal_name);
  py::Object catchers = signal_catchers_;  // looking a name up can run Python code, which may destroy this
  if (!catchers) py::GetAttr(Py_None, py::Name<"get">());
  return AddHandler(catchers.get(), *py::New<_CHandlerRecord>(signal_name, proc, extra.get(), Py_None));
}

// Calls connect(signal_name, proc, *extra), or class_connect.
static py::Object CallConnect(PyObject* o, PyObject* method, PyObject* signal_name, PyObject* proc, PyObject* extra) {
  py::Object first = py::MakeTuple(py::Object::Share(signal_name), py::Object::Share(proc));
  py::Object all = py::Object::Take(PySequence_Concat(first.get(), extra));
  return py::Object::Take(PyObject_Call(py::GetAttr(o, method).get(), all.get(), nullptr));
}

// Has `method` of o called with (watched, record) when the watched object ends. Gives what ends the watch.
static py::Object Watch(PyObject* watched, PyObject* o, PyObject* method, PyObject* record) {
  if (!IsQObject(watched))
    return py::CallMethod(watched, py::Name<"connect">(), py::Name<"destroy">(), py::GetAttr(o, method), record);
  py::Object kept = py::MakeTuple(py::Object::Share(o), py::Object::Share(method), py::Object::Share(watched),
                                  py::Object::Share(record));
  py::Object cb = py::MakeFunction<[](PyObject* kept, py::Rest) {
    PyObject** item = reinterpret_cast<PyTupleObject*>(kept)->ob_item;
    py::CallMethod(item[0], item[1], item[2], item[3]);
  }>("cb", {}, kept.get());
  py::Ask<"connect">(py::GetAttr(watched, py::Name<"destroyed">()), cb);
  return cb;
}

py::Object CDestroyable::connect_while_alive(PyObject* signal_name, PyObject* proc, PyObject* alive_obj,
                                             py::Rest extra) {
  py::Object record = CallConnect(self(), py::Name<"connect">(), signal_name, proc, extra.get());
  py::Object watch = Watch(alive_obj, self(), py::Name<"_CDestroyable__disconnect_on_destroy">(), record.get());
  _CHandlerRecord::Of(record.get()).while_alive = py::MakeTuple(py::Object::Share(alive_obj), watch);
  return record;
}

py::Object CDestroyable::class_connect(PyTypeObject* cls, PyObject* signal_name, PyObject* proc, py::Rest extra) {
  auto* o = reinterpret_cast<PyObject*>(cls);
  return AddHandler(_gClassSignalHandlers.get(), *py::New<_CHandlerRecord>(signal_name, proc, extra.get(), o));
}

py::Object CDestroyable::class_connect_while_alive(PyTypeObject* cls, PyObject* signal_name, PyObject* proc,
                                                   PyObject* alive_obj, py::Rest extra) {
  auto* o = reinterpret_cast<PyObject*>(cls);
  py::Object record = CallConnect(o, py::Name<"class_connect">(), signal_name, proc, extra.get());
  Watch(alive_obj, o, py::Name<"_CDestroyable__class_disconnect_on_destroy">(), record.get());
  return record;
}

// ---- disconnecting

// Ends the watch on the other object. The link goes first: the two ends of a connection undo each other.
void _ClearWhileAlive(_CHandlerRecord& record) {
  py::Object link = std::exchange(record.while_alive, {});
  if (link.IsNone()) return;
  py::Object watched = py::Object::Take(PySequence_GetItem(link.get(), 0));
  auto end_watch = [&](PyObject* o) {
    py::CallMethod(o, py::Name<"disconnect">(), py::Object::Take(PySequence_GetItem(link.get(), 1)));
  };
  if (auto* destroyable = py::NativeOrNull<CDestroyable>(watched.get())) {
    if (!destroyable->destroyed()) end_watch(watched.get());
  } else if (IsQObject(watched.get())) {
    try {
      end_watch(py::Attr<"destroyed">(watched).get());
    } catch (const py::Error& error) {
      if (!error.Is(PyExc_RuntimeError)) throw;  // Qt has deleted the object
    }
  }
}

void _ClearHandler(_CHandlerRecord& record) {
  _ClearWhileAlive(record);
  record.proc = {};
  record.extra = py::Own<py::Tuple>(py::MakeTuple());
  record.cls = {};
}

static void RemoveAt(PyObject* catchers, PyObject* signal_name, PyObject* list, Py_ssize_t i) {
  py::Check(PySequence_DelItem(list, i));
  if (PyList_GET_SIZE(list) == 0) py::Check(PyDict_DelItem(catchers, signal_name));
}

static py::Object HandlerList(PyObject* catchers, PyObject* signal_name) {  // empty when there is none
  py::Object list = py::Lookup(catchers, signal_name);
  return py::Convert<py::Own<py::List>>::From(list.OrNone(), "handlers");
}

bool _RemoveFromDict(PyObject* catchers, _CHandlerRecord& record) {
  if (catchers == Py_None) py::GetAttr(Py_None, py::Name<"get">());
  py::Object name = record.signal_name, list = HandlerList(catchers, name.OrNone());
  for (Py_ssize_t i = 0; list && i < PyList_GET_SIZE(list.get()); ++i)
    if (PyList_GET_ITEM(list.get(), i) == record.self()) {
      RemoveAt(catchers, name.OrNone(), list.get(), i);
      return true;
    }
  return false;
}

bool _Disconnect(PyObject* catchers, PyObject* class_catchers, _CHandlerRecord& record) {
  bool found = (catchers != Py_None && _RemoveFromDict(catchers, record)) || _RemoveFromDict(class_catchers, record);
  _ClearHandler(record);
  return found;
}

void CDestroyable::disconnect(PyObject* o) {
  py::Assert(o != Py_None);
  py::Ref<_CHandlerRecord> record = py::Convert<py::Ref<_CHandlerRecord>>::From(o, "record");
  if (!record) return;
  py::Object catchers = destroyed() ? py::Object() : signal_catchers_;
  _Disconnect(catchers.OrNone(), _gClassSignalHandlers.get(), *record);
}

void CDestroyable::class_disconnect(PyTypeObject*, PyObject* handler) {
  _Disconnect(Py_None, _gClassSignalHandlers.get(), _CHandlerRecord::Of(handler));
}

void CDestroyable::disconnect_by_func(PyObject* func) {
  if (destroyed()) return;
  for (const py::Object& catchers : {signal_catchers_, _gClassSignalHandlers.value}) {
    if (!catchers) continue;
    for (const py::Object& signal_name : py::Each(catchers.get())) {
      py::Object list = HandlerList(catchers.get(), signal_name.get());
      for (Py_ssize_t i = 0; list && i < PyList_GET_SIZE(list.get()); ++i) {
        py::Object record = py::Object::Share(PyList_GET_ITEM(list.get(), i));
        py::Object proc = _CHandlerRecord::Of(record.get()).proc;
        if (!py::Equal(proc.OrNone(), func)) continue;
        RemoveAt(catchers.get(), signal_name.get(), list.get(), i);
        return _ClearHandler(_CHandlerRecord::Of(record.get()));
      }
    }
  }
}

Py_ssize_t CDestroyable::num_catchers(PyObject* signal_name) {
  if (destroyed() || !signal_catchers_) return 0;
  py::Object catchers = signal_catchers_, list = HandlerList(catchers.get(), signal_name);
  return list ? PyList_GET_SIZE(list.get()) : 0;
}
