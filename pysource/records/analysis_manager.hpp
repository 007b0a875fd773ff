// The way to the IDE's analysis manager, which holds the caches, the engine, the planner and the names of the scans.
#pragma once

#include "binding/by_name.hpp"

inline py::Object AnalysisMgr() { return py::Ask<"GetAnalysisMgr">(py::Loaded<"pysource.manager">()); }

template <py::Text field, class T = py::Object>
T FromAnalysisMgr() {
  return py::Attr<field, T>(AnalysisMgr());
}
