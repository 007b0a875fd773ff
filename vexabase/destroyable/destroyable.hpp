// Objects with a definite end, and their signals.
//
// The owner of a CDestroyable calls destroy(): that emits "destroy", runs the _destroy_impl of each of the object's
// classes, the most derived first, and drops all connections. A class puts its clean-up in its own _destroy_impl and
// never calls that of a base class. Code that may run after the end asks destroyed() first.
//
//   class CStash : public CDestroyable {
//    public:
//     void _destroy_impl();
//   };
//   py::Class<CStash>(m, "CStash").Extends<CDestroyable>().Open()
//       .Init<[](CStash& stash) { stash.Init({"changed"}); }>()
//       .Method<&CStash::_destroy_impl>("_destroy_impl")
//       .Done();
#pragma once

#include <initializer_list>

#include "binding/binding.hpp"

class CDestroyable : public py::Instance {
 public:
  template <class T>
  struct FromPython : py::Instance::FromPython<T> {
    using py::Instance::FromPython<T>::FromPython;
    PY_OVERRIDES(void, destroy, (), ())
    PY_OVERRIDES(bool, destroyed, (), ())
    PY_OVERRIDES(py::Object, _get_impl_list, (), ())
    bool MayBeHeard(PyObject*) const override { return true; }  // by an emit of its own
  };

  virtual void destroy();
  virtual bool destroyed() { return destroyed_; }
  virtual py::Object _get_impl_list();  // the _destroy_impl of each class
  virtual bool MayBeHeard(PyObject* signal_name) const;
  void Finalize();  // destroys what nobody did, on the main thread if it was made there

  PY_COLLECTED(py::Instance, signal_catchers_)

  // What the constructor does in Python. The first instance of a class says which signals the class has, besides
  // "destroy". Native code that makes an instance by py::New calls it too.
  void Init(PyObject* signals);
  void Init(std::initializer_list<const char*> signals = {});

  // The signal operations as this class has them; a Python subclass may override them. Native code uses Emit below.
  py::Object emit(PyObject* signal_name, py::Rest args);  // None when destroyed, else whether a handler stopped it
  void emit_stop_by_name(PyObject* signal_name);
  py::Object connect(PyObject* signal_name, PyObject* proc, py::Rest extra);
  py::Object connect_while_alive(PyObject* signal_name, PyObject* proc, PyObject* alive_obj, py::Rest extra);
  void disconnect(PyObject* record);
  void disconnect_by_func(PyObject* func);
  Py_ssize_t num_catchers(PyObject* signal_name);

  // Of a whole class: the names of its signals, and handlers for every instance of it and its subclasses.
  static py::Object signals(PyTypeObject* cls);
  static void add_signal(PyTypeObject* cls, PyObject* signal_name);
  static py::Object class_connect(PyTypeObject* cls, PyObject* signal_name, PyObject* proc, py::Rest extra);
  static py::Object class_connect_while_alive(PyTypeObject* cls, PyObject* signal_name, PyObject* proc,
                                              PyObject* alive_obj, py::Rest extra);
  static void class_disconnect(PyTypeObject* cls, PyObject* handler);

  // Only the class itself uses these. A subclass that can be pickled names them: .Pickled<DESTROYABLE_STATE, ...>()
  py::Object signal_catchers_;  // signal name -> list of records; empty once destroyed
  bool destroyed_ = false;
  bool always_destroy_on_main_thread_ = false;
};
#define DESTROYABLE_STATE \
  &CDestroyable::always_destroy_on_main_thread_, &CDestroyable::destroyed_, &CDestroyable::signal_catchers_

// Emits a signal of any object that has them: Emit(this, py::Name<"changed">(), scope, names). Handlers get the further
// arguments. True when one of them stopped the emission.
template <class... Args>
bool Emit(CDestroyable* o, PyObject* signal_name, const Args&... args) {
  return o->MayBeHeard(signal_name) &&
         py::IsTrue(py::CallMethod(o->self(), py::Name<"emit">(), signal_name, args...).get());
}
