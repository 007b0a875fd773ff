// Iterators that Python has given back. The one that came last is used first.
#pragma once

#include "binding/binding.hpp"

inline constexpr Py_ssize_t _kMaxUnusedIterListLength = 100;

template <class Iter>
inline py::Variable gUnusedIters;  // a list

template <class Iter>
py::Ref<Iter> TakeFromPool() {
  PyObject* pool = gUnusedIters<Iter>.get();
  Py_ssize_t count = PyList_GET_SIZE(pool);
  if (count == 0) return py::New<Iter>();
  py::Ref<Iter> iter(py::Object::Share(PyList_GET_ITEM(pool, count - 1)));
  py::Check(PyList_SetSlice(pool, count - 1, count, nullptr));
  return iter;
}

template <class Iter>
void GiveBack(Iter& iter) {
  iter.DropReferences();
  PyObject* pool = gUnusedIters<Iter>.get();
  if (PyList_GET_SIZE(pool) < _kMaxUnusedIterListLength) py::Append(pool, iter.self());
}
