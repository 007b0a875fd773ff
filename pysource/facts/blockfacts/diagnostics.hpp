// Aids for those who look into the caches: reports, counts of events, and the module's switches.
#pragma once

#include <string_view>

#include "pysource/text/handles.hpp"

// A name of the module pysource.blockfacts as it is now: the IDE may have set a switch or replaced a function.
py::Object BlockFactsGlobal(PyObject* name);

// CriticalLog("%r is gone", loc): something that should never be.
void CriticalLog(const char* format, const auto&... args) {
  py::Call(BlockFactsGlobal(py::Name<"CriticalLog">()).get(), format, args...);
}

// Both are empty while statistics are off.
extern py::Variable kDbgCacheStats;    // dict: (name, event) -> count
extern py::Variable kDbgDbScopesRead;  // set of the scopes read from the database
void _DbgRecordCacheEvent(py::Dict stats, const String& name, const String& event, Py_ssize_t count);

inline void CountCacheEvent(std::string_view name, std::string_view event, Py_ssize_t count = 1) {
  if (kDbgCacheStats) [[unlikely]]
    _DbgRecordCacheEvent(py::As<py::Dict>(kDbgCacheStats.get()), String(name), String(event), count);
}

// Modules that use the small helpers of textkit, _quickreach and namefacts also show them, under their own names.
void ShowInlineHelpers(py::Module& m);
