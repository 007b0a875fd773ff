// Calls of the IDE's Python code that the way to the database shares. The IDE may replace any of it, so all goes by
// name.
#pragma once

#include "pysource/facts/blockfacts/diagnostics.hpp"

inline py::Object Scheduler() { return BlockFactsGlobal(py::Name<"timeout">()); }
inline bool VerifiesWrites() { return py::As<bool>(BlockFactsGlobal(py::Name<"kVerifyScopesWritten">())); }

// o.method(args..., keyword=value)
template <py::Text method, py::Text keyword>
py::Object CallWithKeyword(const py::Object& o, const auto& value, const auto&... args) {
  py::Object keywords = py::MakeDict(), positional = py::MakeTuple(py::ToPython(args)...);
  py::SetItem(keywords.get(), py::Name<keyword>(), py::ToPython(value).get());
  py::Object bound = py::GetAttr(o.OrNone(), py::Name<method>());
  return py::Object::Take(PyObject_Call(bound.get(), positional.get(), keywords.get()));
}
