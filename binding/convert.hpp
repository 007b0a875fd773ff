// How arguments and results cross between Python and C++.
#pragma once
#include "binding/object.hpp"

namespace py {

// Convert<T>::From(object, argument name) reads an argument, Convert<T>::To(value) makes a new reference of a result.
template <class T>
struct Convert;
template <class T>
requires(!std::derived_from<T, Instance>) struct Convert<const T&> : Convert<T> {
};

// A value that comes from elsewhere than an argument, such as what an override returned, has no name (null).
[[noreturn]] inline void RaiseType(const char* name, PyTypeObject* expected, PyObject* got) {
  const char *full = expected->tp_name, *dot = strrchr(full, '.'), *given = Py_TYPE(got)->tp_name;
  if (name)
    Raise(PyExc_TypeError, "Argument '%.200s' has incorrect type (expected %.200s, got %.200s)", name, full, given);
  if (dot) Raise(PyExc_TypeError, "Cannot convert %.200s to %.200s", given, full);
  Raise(PyExc_TypeError, "Expected %.200s, got %.200s", full, given);
}

// The same inside a function, of a value that must be exactly a str or the like.
[[noreturn]] inline void RaiseExpected(const char* expected, PyObject* got) {
  Raise(PyExc_TypeError, "Expected %s, got %.200s", expected, Py_TYPE(got)->tp_name);
}

// A borrowed argument that must be exactly of a built-in type, or None.
template <PyTypeObject* Type>
struct Exact {
  PyObject* object;
  Exact(PyObject* o) : object(o) {}  // native callers are trusted
  template <class Handle>
  requires(Handle::kType == Type) Exact(const Handle& handle) : object(handle.OrNone()) {}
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
using FrozenSet = Exact<&PyFrozenSet_Type>;

template <class T>
struct Own : Object {  // an owned object of such a type, or empty: Own<Str>
  Own() = default;
  Own(std::nullptr_t) {}
  explicit Own(Object o) : Object(std::move(o)) {}
};

template <class T>
struct NotNone {  // an argument that refuses None
  T value;
  NotNone(std::convertible_to<T> auto given) : value(given) {}
  operator T() const { return value; }
};

struct Buffer {  // an argument that stands for a byte pointer: the contents of a bytes or bytearray object
  const char* data;
  Py_ssize_t size;
};

// A hash that is computed when it is first asked for. Copies and pickles begin without it: the hash of a str is another
// one in every process.
class CachedHash {
 public:
  CachedHash() = default;
  CachedHash(const CachedHash&) {}
  CachedHash& operator=(const CachedHash&) {
    hash_ = -1;
    return *this;
  }
  Py_hash_t operator()(auto compute) { return hash_ != -1 ? hash_ : hash_ = compute(); }

 private:
  Py_hash_t hash_ = -1;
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
template <class T>
inline constexpr const char* kIntegerName = "int";
template <>
inline constexpr const char* kIntegerName<char> = "char";
template <>
inline constexpr const char* kIntegerName<signed char> = "signed char";
template <>
inline constexpr const char* kIntegerName<unsigned char> = "unsigned char";
template <>
inline constexpr const char* kIntegerName<unsigned> = "unsigned int";
template <>
inline constexpr const char* kIntegerName<Py_ssize_t> = "Py_ssize_t";
template <>
inline constexpr const char* kIntegerName<size_t> = "size_t";
template <>
inline constexpr const char* kIntegerName<unsigned long long> = "unsigned PY_LONG_LONG";

template <std::integral T>
struct Convert<T> {
  static constexpr bool Holds(Py_ssize_t value) {
    return (std::is_signed_v<T> || value >= 0) && (sizeof(T) == sizeof(value) || value == Py_ssize_t(T(value)));
  }
  static T From(PyObject* o, const char*) {
    if (PyLong_CheckExact(o) && PyUnstable_Long_IsCompact(reinterpret_cast<PyLongObject*>(o))) [[likely]] {
      Py_ssize_t value = PyUnstable_Long_CompactValue(reinterpret_cast<PyLongObject*>(o));
      if (Holds(value)) [[likely]]
        return T(value);
    }
    // Sizes and positions take integers only, the others whatever int() makes of a number: 1.5 is 1.
    bool is_number = std::same_as<T, Py_ssize_t> || PyIndex_Check(o) || (PyNumber_Check(o) && !PyComplex_Check(o));
    if (!is_number) Raise(PyExc_TypeError, "an integer is required");
    Object index = Object::Take(std::same_as<T, Py_ssize_t> ? PyNumber_Index(o) : PyNumber_Long(o));
    if (std::is_unsigned_v<T> && PyLong_IsNegative(index.get()))
      Raise(PyExc_OverflowError, "can't convert negative value to %s", kIntegerName<T>);
    if constexpr (std::is_unsigned_v<T> && sizeof(T) == sizeof(size_t)) {
      size_t value = PyLong_AsSize_t(index.get());
      if (value == size_t(-1) && PyErr_Occurred()) throw Error{};
      return value;
    } else {
      int overflow;
      Py_ssize_t value = PyLong_AsLongAndOverflow(index.get(), &overflow);
      if (overflow || !Holds(value)) Raise(PyExc_OverflowError, "value too large to convert to %s", kIntegerName<T>);
      return T(value);
    }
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
    return Check(PyObject_IsTrue(o));
  }
  static PyObject* To(bool value) { return value ? Py_True : Py_False; }
};
template <>
struct Convert<CachedHash> {
  static CachedHash From(PyObject*, const char*) { return {}; }
  static PyObject* To(const CachedHash&) { return PyLong_FromLong(-1); }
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
