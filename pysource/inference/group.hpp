// The inference modules call each other in circles, so importing one imports them all. What needs another module of the
// group at start is a last step, too.
#pragma once

#include "binding/binding.hpp"

inline void ImportInferenceGroup(py::Module& m) {
  m.Import("vexabase.", {"destroyable"});
  m.Import("pysource.", {"textkit", "_quickreach", "octetstream", "recencymap", "codelexer", "stmtspan", "compiledkit",
                         "namefacts", "syntaxlens", "placestash", "blockfacts", "factspacking", "grammarforge"});
  m.Import("pysource.", {"deduceframe", "deducecursors", "deducecore", "deducedtraits", "deducehints", "constantdata",
                         "deduceinvoke", "deducequirks", "deducedeclared", "canonicalize", "suggestionmaker"});
}
