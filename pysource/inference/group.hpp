// The inference modules call each other in circles, so importing one imports them all. Each starts in three steps: it
// imports the modules that hold its base classes, makes its types, functions and constants, and only then calls this.
// What needs another module of the group at start comes after the call.
#pragma once

#include "binding/binding.hpp"

inline void ImportInferenceGroup(py::Module& m) {
  m.Import("vexabase.", {"destroyable"});
  m.Import("pysource.", {"textkit", "_quickreach", "octetstream", "recencymap", "codelexer", "stmtspan", "compiledkit",
                         "namefacts", "syntaxlens", "placestash", "blockfacts", "factspacking", "grammarforge"});
  m.Import("pysource.", {"deduceframe", "deducecursors", "deducecore", "deducedtraits", "deducehints", "constantdata",
                         "deduceinvoke", "deducequirks", "deducedeclared", "canonicalize", "suggestionmaker"});
}
