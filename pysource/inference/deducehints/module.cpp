#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/group.hpp"

static void Start(py::Module& m) { ImportInferenceGroup(m); }

PY_MODULE(pysource, deducehints, Start)
