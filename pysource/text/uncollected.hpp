// The cycle collector walks every object that it knows of, and a large project has hundreds of thousands that can be in
// no cycle: tables of texts, scopes, keys and answers.
#pragma once

#include "binding/binding.hpp"

// Tells the collector that an object refers to nothing that could refer back, and never will.
template <std::derived_from<py::Object> T>
T LeaveToReferenceCount(T o) {
  if (o.get()) PyObject_GC_UnTrack(o.get());
  return o;
}
