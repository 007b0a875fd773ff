#include "pysource/inference/deducecursors/deducecursors.hpp"
#include "pysource/inference/group.hpp"

static void Start(py::Module& m) { ImportInferenceGroup(m); }

PY_MODULE(pysource, deducecursors, Start)
