// Working with Python objects from C++: calls, attributes, containers, texts.
#pragma once
#include "binding/convert.hpp"

namespace py {

inline Object Import(const char* name) { return Object::Take(PyImport_ImportModule(name)); }
inline Object GetAttr(PyObject* o, PyObject* name) { return Object::Take(PyObject_GetAttr(o, name)); }
inline Object GetAttrOrEmpty(PyObject* o, PyObject* name) {  // empty when there is no such attribute
  PyObject* found;
  Check(PyObject_GetOptionalAttr(o, name, &found));
  return Object::Adopt(found);
}

// Calls with new references, which it releases. Two places before them are its own.
Object CallTaking(PyObject* callable, PyObject* method, PyObject** args, size_t count);

template <class T>
Object ToPython(T value) {
  return Object::Take(Convert<T>::To(std::move(value)));
}
Object Call(PyObject* callable, auto... args) {
  PyObject* given[] = {nullptr, nullptr, Convert<decltype(args)>::To(std::move(args))...};
  return CallTaking(callable, nullptr, given + 2, sizeof...(args));
}
Object CallMethod(PyObject* self, PyObject* name, auto... args) {
  PyObject* given[] = {nullptr, nullptr, Convert<decltype(args)>::To(std::move(args))...};
  return CallTaking(self, name, given + 2, sizeof...(args));
}

inline bool IsTrue(PyObject* o) { return Convert<bool>::From(o, ""); }
inline bool Equal(PyObject* a, PyObject* b) { return Check(PyObject_RichCompareBool(a, b, Py_EQ)); }
inline bool IsInstance(PyObject* o, PyObject* cls) { return Check(PyObject_IsInstance(o, cls)); }
inline Py_ssize_t Length(PyObject* o) {
  Py_ssize_t length = PyObject_Size(o ? o : Py_None);
  if (length < 0) throw Error{};
  return length;
}
inline Py_hash_t Hash(PyObject* o) {
  Py_hash_t hash = PyObject_Hash(o);
  if (hash == -1) throw Error{};
  return hash;
}

Object Format(const char* format, auto... values) {  // as PyUnicode_FromFormat
  return Object::Take(PyUnicode_FromFormat(format, values...));
}
inline Object MakeStr(std::string_view utf8) {
  return Object::Take(PyUnicode_DecodeUTF8(utf8.data(), Py_ssize_t(utf8.size()), "replace"));
}
inline Object MakeBytes(std::string_view bytes) {
  return Object::Take(PyBytes_FromStringAndSize(bytes.data(), Py_ssize_t(bytes.size())));
}
inline std::string_view ViewBytes(PyObject* bytes) {  // of a bytes object; lives as long as it
  return {PyBytes_AS_STRING(bytes), size_t(PyBytes_GET_SIZE(bytes))};
}
inline std::string_view ViewStr(PyObject* str) {  // the UTF-8 that the interpreter keeps with the str
  if (!str) str = Py_None;                        // an empty Object: a TypeError like any other
  if (PyUnicode_Check(str) && PyUnicode_IS_COMPACT_ASCII(str)) [[likely]]
    return {reinterpret_cast<const char*>(PyUnicode_1BYTE_DATA(str)), size_t(PyUnicode_GET_LENGTH(str))};
  Py_ssize_t size;
  if (!PyUnicode_Check(str)) [[unlikely]]
    RaiseExpected("str", str);
  const char* data = PyUnicode_AsUTF8AndSize(str, &size);
  if (!data) throw Error{};
  return {data, size_t(size)};
}

Object MakeTuple(std::derived_from<Object> auto... items) {
  Object tuple = Object::Take(PyTuple_New(sizeof...(items)));
  [[maybe_unused]] Py_ssize_t i = 0;
  (PyTuple_SET_ITEM(tuple.get(), i++, Convert<Object>::To(std::move(items))), ...);
  return tuple;
}
inline Object MakeList() { return Object::Take(PyList_New(0)); }
inline Object MakeDict() { return Object::Take(PyDict_New()); }
inline Object MakeSet() { return Object::Take(PySet_New(nullptr)); }
inline void Append(PyObject* list, PyObject* item) { Check(PyList_Append(list, item)); }
inline void SetItem(PyObject* dict, PyObject* key, PyObject* value) { Check(PyDict_SetItem(dict, key, value)); }
inline Object Lookup(PyObject* dict, PyObject* key) {  // empty when the key is absent
  PyObject* found;
  Check(PyDict_GetItemRef(dict, key, &found));
  return Object::Adopt(found);
}

// for (Object item : py::Each(iterable))
class Each {
 public:
  explicit Each(PyObject* iterable) : iterator_(Object::Take(PyObject_GetIter(iterable))) {}
  struct End {};
  struct Position {
    PyObject* iterator;
    Object item;
    explicit Position(PyObject* i) : iterator(i) { ++*this; }
    Position& operator++() {
      item = Object::Adopt(PyIter_Next(iterator));
      if (!item && PyErr_Occurred()) throw Error{};
      return *this;
    }
    const Object& operator*() const { return item; }
    bool operator!=(End) const { return bool(item); }
  };
  Position begin() const { return Position(iterator_.get()); }
  End end() const { return {}; }

 private:
  Object iterator_;
};

// What the registration of types uses.
PyTypeObject* FindNativeBase(PyTypeObject* type, PyTypeObject* native);
PyObject* CallWithTuple(PyObject* (*face)(PyObject*, PyObject* const*, Py_ssize_t, PyObject*) noexcept, PyObject* self,
                        PyObject* tuple, PyObject* dict);
Object Reduce(PyObject* self, Object members);
void CheckState(PyObject* self, PyObject* state, size_t members);

}  // namespace py
