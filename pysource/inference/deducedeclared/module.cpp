#include "pysource/inference/deducedeclared/deducedeclared.hpp"
#include "pysource/inference/group.hpp"

static void Start(py::Module& m) { ImportInferenceGroup(m); }

PY_MODULE(pysource, deducedeclared, Start)
