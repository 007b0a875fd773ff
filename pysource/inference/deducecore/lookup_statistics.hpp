// For those who tune the lookup of names: how many scopes it searches, and for which names.
#pragma once

#include "pysource/text/handles.hpp"

extern py::Variable _gLookupStats;  // the dict to count in; empty while nobody counts

void _DbgRecordLookup(py::Dict stats, const String& name, Py_ssize_t steps, bool found, bool is_attrib);
