#include "vexabase/destroyable/signals.hpp"

static py::Object GetLogAllEmissions() { return py::ToPython(_gLogAllEmissions != 0); }
static void SetLogAllEmissions(int log_all) { _gLogAllEmissions = log_all; }

// These keep the callback in a tuple of their own: functions that keep the same object are equal, and either could be
// disconnected in place of the other.
static py::Object NoArgCallback(py::Object callback) {
  return py::MakeFunction<[](PyObject* kept, py::Rest) { return py::Call(PyTuple_GET_ITEM(kept, 0)); }>(
      "NoArgCallback", {}, py::MakeTuple(callback).get());
}

static py::Object NoObjCallback(py::Object callback) {
  return py::MakeFunction<[](PyObject* kept, PyObject*, py::Rest args) {
    return py::Object::Take(PyObject_Call(PyTuple_GET_ITEM(kept, 0), args.get(), nullptr));
  }>("NoObjCallback", {{"_obj"}}, py::MakeTuple(callback).get());
}

static void Start(py::Module& m) {
  _gClassSignalHandlers = py::MakeDict();
  _gEmissionStack = py::MakeList();
  _gSignalsForCls = py::MakeDict();
  _kEmptyFrozenset = py::Object::Take(PyFrozenSet_New(nullptr));
  _gQObjectClass = py::Object::None();
  _gQtMainloopMod = py::Object::None();

  m.Entry("_gClassSignalHandlers", _gClassSignalHandlers);
  m.Entry("_gEmissionStack", _gEmissionStack);
  m.Entry("_gQObjectClass", _gQObjectClass);
  m.Entry("_gQtMainloopMod", _gQtMainloopMod);
  m.Entry("_gSignalsForCls", _gSignalsForCls);
  m.Entry("_kEmptyFrozenset", _kEmptyFrozenset);
  m.Entry("_gLogAllEmissions", _gLogAllEmissions);
  m.Entry("_gTriedToImportQObject", _gTriedToImportQObject);
  m.Entry("_gTriedToImportQtMainloopMod", _gTriedToImportQtMainloopMod);
  m.Entry<&_GetHandlers>("_GetHandlers");
  m.Exported<&GetLogAllEmissions>("GetLogAllEmissions");
  m.Entry<&SetLogAllEmissions>("SetLogAllEmissions");
  m.Entry<&_ClearHandler>("_ClearHandler");
  m.Entry<&_ClearWhileAlive>("_ClearWhileAlive");
  m.Entry<&_EmitToSingleHandler>("_EmitToSingleHandler");
  m.Entry<&_GetQObjectClass>("_GetQObjectClass");
  m.Entry<&_GetQtMainloopMod>("_GetQtMainloopMod");
  m.Entry<[](PyObject* obj, PyObject* signal_name) { return _EmitStopByName(obj, signal_name), 0; }, -2>(
      "_EmitStopByName");
  m.Entry<&_Emit, -2>("_Emit");
  m.Entry<&_Disconnect, -2>("_Disconnect");
  m.Entry<&_RemoveFromDict, -2>("_RemoveFromDict");

  py::Class<_CHandlerRecord>(m, "_CHandlerRecord")
      .Init<&_CHandlerRecord::Init>({{"signal_name"}, {"proc"}, {"extra"}, {"cls"}})
      .Writable<&_CHandlerRecord::signal_name>("signal_name")
      .Writable<&_CHandlerRecord::proc>("proc")
      .Writable<&_CHandlerRecord::extra>("extra")
      .Writable<&_CHandlerRecord::cls>("cls")
      .Writable<&_CHandlerRecord::while_alive>("while_alive")
      .Done();

  py::Class<_CEmissionStackItem>(m, "_CEmissionStackItem")
      .Init<&_CEmissionStackItem::Init>({{"obj"}, {"signal_name"}, {"handlers"}})
      .Writable<&_CEmissionStackItem::obj>("obj")
      .Writable<&_CEmissionStackItem::signal_name>("signal_name")
      .Writable<&_CEmissionStackItem::handlers>("handlers")
      .Writable<&_CEmissionStackItem::stopped>("stopped")
      .Done();

  const py::Args connection = {{"signal_name"}, {"proc"}}, watched = {{"signal_name"}, {"proc"}, {"alive_obj"}};
  py::Class<CDestroyable>(m, "CDestroyable")
      .Open()
      .Init<[](CDestroyable& o, PyObject* signals) { o.Init(signals); }>({{"signals", py::MakeTuple()}})
      .Method<&CDestroyable::destroy>("destroy")
      .Method<&CDestroyable::destroyed>("destroyed")
      .Method<&CDestroyable::_get_impl_list>("_get_impl_list")
      .ClassMethod<&CDestroyable::signals>("signals")
      .ClassMethod<&CDestroyable::add_signal>("add_signal", {{"signal_name"}})
      .Method<&CDestroyable::connect>("connect", connection)
      .Method<&CDestroyable::connect_while_alive>("connect_while_alive", watched)
      .Method<&CDestroyable::disconnect>("disconnect", {{"record"}})
      .Method<&CDestroyable::disconnect_by_func>("disconnect_by_func", {{"func"}})
      .Method<&CDestroyable::num_catchers>("num_catchers", {{"signal_name"}})
      .Method<&CDestroyable::emit>("emit", {{"signal_name"}})
      .Method<&CDestroyable::emit_stop_by_name>("emit_stop_by_name", {{"signal_name"}})
      .ClassMethod<&CDestroyable::class_connect>("class_connect", connection)
      .ClassMethod<&CDestroyable::class_connect_while_alive>("class_connect_while_alive", watched)
      .ClassMethod<&CDestroyable::class_disconnect>("class_disconnect", {{"handler"}})
      .Method<[](PyObject* o, PyObject*, PyObject* handler) { py::CallMethod(o, py::Name<"disconnect">(), handler); }>(
          "_CDestroyable__disconnect_on_destroy", {{"other"}, {"handler"}})
      .ClassMethod<[](PyTypeObject* cls, PyObject*, PyObject* handler) {
        CDestroyable::class_disconnect(cls, handler);
      }>("_CDestroyable__class_disconnect_on_destroy", {{"other"}, {"handler"}})
      .Done();

  m.Function<[](bool log_all) { SetLogAllEmissions(log_all); }>("SetLogAllEmissions", {{"log_all"}});
  m.Function<&NoObjCallback>("NoObjCallback", {{"callback"}});
  m.Function<&NoArgCallback>("NoArgCallback", {{"callback"}});
  m.Function<[] { return _gSignalsForCls.value; }>("_GetSignalsForCls");

  m.Add("logging", gLogging = py::Import("logging"));
  m.Last([](py::Module& m) { m.Add("sundries", gSundries = py::Import("vexabase.sundries")); });
}

PY_MODULE(vexabase, destroyable, Start)
