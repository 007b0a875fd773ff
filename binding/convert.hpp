// How arguments and results cross between Python and C++.
#pragma once
#include "binding/object.hpp"

namespace py {

// Convert<T>::From(object, argument name) reads an argument, Convert<T>::To(value) makes a new reference of a result.
template <class T>
struct Convert;

// A value that comes from elsewhere than an argument, such as what an override returned, has no name (null).
[[noreturn]] inline void RaiseType(const char* name, PyTypeObject* expected, PyObject* got) {
  const char *full = expected->tp_name, *dot = strrchr(full, '.'), *given = Py_TYPE(got)->tp_name;
  if (name)
    Raise(PyExc_TypeError, "Argument '%.200s' has incorrect type (expected %.200s, got %.200s)", name,
          dot ? dot + 1 : full, given);
  if (dot) Raise(PyExc_TypeError, "Cannot convert %.200s to %.200s", given, full);
  Raise(PyExc_TypeError, "Expected %.200s, got %.200s", full, given);
}

// A borrowed argument that must be exactly of a built-in type, or None.
template <PyTypeObject* Type>
struct Exact {
  PyObject* object;
  operator PyObject*() const { return object; }
  PyObject* get() const { return object; }
  bool IsNone() const { return object == Py_None; }
};
using Str = Exact<&PyUnicode_Type>;
using Bytes = Exact<&PyBytes_Type>;
using List = Exact<&PyList_Type>;
using Tuple = Exact<&PyTuple_Type>;
using Dict = Exact<&PyDict_Type>;
using Set = Exact<&PySet_Type>;

template <class T>
struct Own : Object {  // an owned object of such a type, or empty: Own<Str>
  Own() = default;
  Own(std::nullptr_t) {}
  explicit Own(Object o) : Object(std::move(o)) {}
};

template <class T>
struct NotNone {  // an argument that refuses None
  T value;
  operator T() const { return value; }
};

struct Buffer {  // an argument that stands for a byte pointer: the contents of a bytes or bytearray object
  const char* data;
  Py_ssize_t size;
};

struct Rest {  // last parameter of a face: the further positional arguments, a tuple
  Object tuple;
  PyObject* get() const { return tuple.get(); }
};
struct Keywords {  // after it: the further keyword arguments, a dict
  Object dict;
  PyObject* get() const { return dict.get(); }
};

template <>
struct Convert<std::nullptr_t> {
  static PyObject* To(std::nullptr_t) { return Py_None; }
};
template <std::integral T>
struct Convert<T> {
  static T From(PyObject* o, const char*) {
    Py_ssize_t value;
    if (PyLong_CheckExact(o) && PyUnstable_Long_IsCompact(reinterpret_cast<PyLongObject*>(o))) [[likely]]
      value = PyUnstable_Long_CompactValue(reinterpret_cast<PyLongObject*>(o));
    else {
      Object index = Object::Take(PyNumber_Index(o));
      if constexpr (std::same_as<T, size_t>) {
        size_t wide = PyLong_AsSize_t(index.get());
        if (wide == size_t(-1) && PyErr_Occurred()) throw Error{};
        return wide;
      }
      value = PyLong_AsSsize_t(index.get());
      if (value == -1 && PyErr_Occurred()) throw Error{};
    }
    if (std::unsigned_integral<T> && value < 0)
      Raise(PyExc_OverflowError, "can't convert negative value to %s", sizeof(T) == 8 ? "size_t" : "unsigned int");
    if (sizeof(T) < sizeof(value) && value != static_cast<Py_ssize_t>(static_cast<T>(value)))
      Raise(PyExc_OverflowError, "value too large to convert to %s", sizeof(T) == 4 ? "int" : "char");
    return static_cast<T>(value);
  }
  static PyObject* To(T value) {
    if constexpr (std::unsigned_integral<T>) return PyLong_FromSize_t(value);
    else return PyLong_FromSsize_t(value);
  }
};
template <>
struct Convert<bool> {
  static bool From(PyObject* o, const char*) {
    if (o == Py_True || o == Py_False || o == Py_None) [[likely]]
      return o == Py_True;
    int truth = PyObject_IsTrue(o);
    Check(truth);
    return truth;
  }
  static PyObject* To(bool value) { return value ? Py_True : Py_False; }
};
template <>
struct Convert<double> {
  static double From(PyObject* o, const char*) {
    double value = PyFloat_AsDouble(o);
    if (value == -1 && PyErr_Occurred()) throw Error{};
    return value;
  }
  static PyObject* To(double value) { return PyFloat_FromDouble(value); }
};
template <>
struct Convert<const char*> {  // for defaults and results only
  static PyObject* To(const char* text) { return PyUnicode_FromString(text); }
};
template <>
struct Convert<PyObject*> {
  static PyObject* From(PyObject* o, const char*) { return o; }
  static PyObject* To(PyObject* o) { return Py_NewRef(o ? o : Py_None); }
};
template <>
struct Convert<Object> {
  static Object From(PyObject* o, const char*) { return Object::Share(o); }
  static PyObject* To(Object o) { return o ? o.release() : Py_None; }
};
template <PyTypeObject* Type>
struct Convert<Exact<Type>> {
  static Exact<Type> From(PyObject* o, const char* name) {
    if (!Py_IS_TYPE(o, Type) && o != Py_None) [[unlikely]]
      RaiseType(name, Type, o);
    return {o};
  }
  static PyObject* To(Exact<Type> o) { return Convert<PyObject*>::To(o.object); }
};
template <class T>
struct Convert<Own<T>> {
  static Own<T> From(PyObject* o, const char* name) {
    T checked = Convert<T>::From(o, name);
    return Own<T>(checked.IsNone() ? Object() : Object::Share(checked));
  }
  static PyObject* To(Own<T> o) { return o ? o.release() : Py_None; }
};
template <class T>
struct Convert<NotNone<T>> {
  static NotNone<T> From(PyObject* o, const char* name) {
    if (o == Py_None) Raise(PyExc_TypeError, "Argument '%.200s' must not be None", name);
    return {Convert<T>::From(o, name)};
  }
};
template <>
struct Convert<Buffer> {
  static Buffer From(PyObject* o, const char*) {
    if (PyBytes_Check(o)) return {PyBytes_AS_STRING(o), PyBytes_GET_SIZE(o)};
    if (PyByteArray_Check(o)) return {PyByteArray_AS_STRING(o), PyByteArray_GET_SIZE(o)};
    Raise(PyExc_TypeError, "expected bytes, %.200s found", Py_TYPE(o)->tp_name);
  }
};
template <std::derived_from<Instance> T>
struct Convert<T*> {  // an instance, null for None
  static T* From(PyObject* o, const char* name) {
    if (o == Py_None) return nullptr;
    if (!PyObject_TypeCheck(o, type<T>)) [[unlikely]]
      RaiseType(name, type<T>, o);
    return Native<T>(o);
  }
  static PyObject* To(T* value) { return Py_NewRef(value ? value->self() : Py_None); }
};
template <std::derived_from<Instance> T>
struct Convert<T&> {  // an instance, None refused
  static T& From(PyObject* o, const char* name) {
    if (o == Py_None) Raise(PyExc_TypeError, "Argument '%.200s' must not be None", name);
    return *Convert<T*>::From(o, name);
  }
  static PyObject* To(T& value) { return Py_NewRef(value.self()); }
};
template <std::derived_from<Instance> T>
struct Convert<Ref<T>> {
  static Ref<T> From(PyObject* o, const char* name) { return Ref<T>(Convert<T*>::From(o, name)); }
  static PyObject* To(Ref<T> r) { return r ? r.release() : Py_None; }
};

}  // namespace py
