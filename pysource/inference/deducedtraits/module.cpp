#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/group.hpp"

static void Start(py::Module& m) { ImportInferenceGroup(m); }

PY_MODULE(pysource, deducedtraits, Start)
