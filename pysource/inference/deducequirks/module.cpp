#include "pysource/inference/deducequirks/deducequirks.hpp"
#include "pysource/inference/group.hpp"

static void Start(py::Module& m) { ImportInferenceGroup(m); }

PY_MODULE(pysource, deducequirks, Start)
