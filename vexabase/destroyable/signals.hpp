// The signal machinery behind CDestroyable.
#pragma once

#include "vexabase/destroyable/destroyable.hpp"

// A connection, and the id that its maker gets. Once disconnected its proc is None.
class _CHandlerRecord final : public py::Instance {
 public:
  py::Object signal_name;
  py::Object proc;
  py::Own<py::Tuple> extra;  // follows the emission's arguments
  py::Object cls;            // of a class-wide handler
  py::Object while_alive;    // (watched object, what ends the watch)

  PY_COLLECTED(py::Instance, signal_name, proc, extra, cls, while_alive)

  _CHandlerRecord() = default;
  _CHandlerRecord(PyObject* signal_name, PyObject* proc, py::Tuple extra, PyObject* cls) {
    Init(signal_name, proc, extra, cls);
  }
  void Init(PyObject* name, PyObject* callable, py::Tuple further, PyObject* of_class) {
    signal_name = py::Object::Share(name);
    proc = py::Object::Share(callable);
    extra = py::Own<py::Tuple>(py::Object::Share(further));
    cls = py::Object::Share(of_class);
    while_alive = {};
  }
  static _CHandlerRecord& Of(PyObject* o);  // AttributeError for None
};

// An emission that is running.
class _CEmissionStackItem final : public py::Instance {
 public:
  py::Object obj;
  py::Object signal_name;
  py::Own<py::List> handlers;
  bool stopped = false;

  PY_COLLECTED(py::Instance, obj, signal_name, handlers)

  _CEmissionStackItem() = default;
  _CEmissionStackItem(PyObject* obj, PyObject* signal_name, py::List handlers) { Init(obj, signal_name, handlers); }
  void Init(PyObject* emitter, PyObject* name, py::List snapshot) {
    obj = py::Object::Share(emitter);
    signal_name = py::Object::Share(name);
    handlers = py::Own<py::List>(py::Object::Share(snapshot));
    stopped = false;
  }
};

// Handlers are kept in dicts, signal name -> list of records in the order of connection: one for each object, and one
// for those connected to whole classes.
extern py::Variable _gClassSignalHandlers, _gEmissionStack, _gSignalsForCls, _kEmptyFrozenset;
extern py::Variable _gQObjectClass, _gQtMainloopMod;
extern py::Variable gLogging, gSundries;  // modules, held for the objects that end with the interpreter
extern int _gLogAllEmissions, _gTriedToImportQObject, _gTriedToImportQtMainloopMod;

py::Object _GetQObjectClass();  // the user interface's modules may be absent
py::Object _GetQtMainloopMod();

py::Object _GetHandlers(PyObject* obj, PyObject* catchers, PyObject* signal_name);
bool _Emit(PyObject* obj, PyObject* catchers, PyObject* signal_name, PyObject* args);  // whether it was stopped
void _EmitToSingleHandler(_CHandlerRecord& record, PyObject* args);
void _EmitStopByName(PyObject* obj, PyObject* signal_name);

py::Object AddHandler(PyObject* catchers, _CHandlerRecord& record);
bool _Disconnect(PyObject* catchers, PyObject* class_catchers, _CHandlerRecord& record);
bool _RemoveFromDict(PyObject* catchers, _CHandlerRecord& record);
void _ClearHandler(_CHandlerRecord& record);
void _ClearWhileAlive(_CHandlerRecord& record);

void LogHandledException(py::Object message);
