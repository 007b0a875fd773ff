// The inference modules call each other in circles, so importing one imports them all: as last steps of its start (see
// py::Module::Last), as all must be that needs another module of the group.
#pragma once

#include "binding/binding.hpp"

inline void ImportInferenceGroup(py::Module& m) {
  m.Import("vexabase.", {"destroyable"});
  m.Import("pysource.", {"textkit", "_quickreach", "octetstream", "recencymap", "codelexer", "stmtspan", "compiledkit",
                         "namefacts", "syntaxlens", "placestash", "blockfacts", "factspacking", "grammarforge"});
  m.Import("pysource.", {"deduceframe", "deducecursors", "deducecore", "deducedtraits", "deducehints", "constantdata",
                         "deduceinvoke", "deducequirks", "deducedeclared", "canonicalize", "suggestionmaker"});
}
