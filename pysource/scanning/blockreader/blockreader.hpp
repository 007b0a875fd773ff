// The scanners: they fill the info cache, a time slice at a time.
//
// A primary scan records what a scope's own text defines. A secondary (derived) scan resolves the scope's calls and
// assignments, and records on other scopes what those teach about them. Each comes for one scope and for a whole file.
#pragma once

#include "pysource/scanning/blockreader/class_instances.hpp"
#include "pysource/scanning/blockreader/file_primary_scanner.hpp"
#include "pysource/scanning/blockreader/file_secondary_scanner.hpp"
#include "pysource/scanning/blockreader/scope_primary_scanner.hpp"
#include "pysource/scanning/blockreader/scope_secondary_scanner.hpp"
