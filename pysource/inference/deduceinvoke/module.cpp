#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/inference/group.hpp"

static void Start(py::Module& m) { ImportInferenceGroup(m); }

PY_MODULE(pysource, deduceinvoke, Start)
