// What the files of this module share, and nobody else needs.
#pragma once

#include "binding/binding.hpp"

extern py::Variable kLogIndent;
extern py::Variable _gUnusedInferContextImpl;  // list of the contexts that are Done()

py::Object DeduceFrameGlobal(PyObject* name);  // as it is now: the IDE may have set it

void RegisterInferContext(py::Module& m);
