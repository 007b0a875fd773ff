// Calls of the IDE's Python code. The IDE may replace any of it, so all goes by name.
#pragma once

#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/diagnostics.hpp"

inline py::Object Scheduler() { return BlockFactsGlobal(py::Name<"timeout">()); }
inline bool VerifiesWrites() { return py::As<bool>(BlockFactsGlobal(py::Name<"kVerifyScopesWritten">())); }

template <py::Text field, class T = py::Object>
T FromManager() {  // as FromAnalysisMgr, by way of this module's own name for the manager's module
  return py::Attr<field, T>(py::Ask<"GetAnalysisMgr">(BlockFactsGlobal(py::Name<"manager">())));
}
