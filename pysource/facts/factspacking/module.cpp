#include "binding/binding.hpp"

static void Start(py::Module&) {}

PY_MODULE(pysource, factspacking, Start)
