// The module's classes, each registered beside the adapters that its Python face needs.
#pragma once

#include "pysource/text/handles.hpp"

void RegisterPrimaryHelpers(py::Module& m);  // what the primary scanners work with
void RegisterPrimaryScanners(py::Module& m);
void RegisterSecondaryScanners(py::Module& m);

py::SetOf<ScopeName> IncompleteScopeSetOf(PyObject* given);  // a set that can be changed, or None

// An argument that Python may give as None, which fails as it is asked for the attribute.
template <class T>
T& Required(T* argument, const char* attribute) {
  if (!argument) py::NoneHasNo(attribute);
  return *argument;
}
