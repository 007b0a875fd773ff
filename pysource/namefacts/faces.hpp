// What Python sees of namefacts, registered file by file. The module's start calls these.
#pragma once

#include "binding/binding.hpp"

void RegisterRecords(py::Module& m);
void RegisterResolvedInfos(py::Module& m);
void RegisterExpressionText(py::Module& m);

// The single instances (packedops, exprops, builtintypenames), made when all constants stand.
void MakeRecordSingletons(py::Module& m);
