// What Python sees of namefacts, registered file by file. The module's start calls these.
#pragma once

#include "binding/binding.hpp"

void RegisterScopeNames(py::Module& m);
void RegisterScopes(py::Module& m);
void RegisterFullyScopedNames(py::Module& m);
void RegisterLocationPrefixes(py::Module& m);
void RegisterRecords(py::Module& m);
void RegisterResolvedInfos(py::Module& m);
void RegisterExpressionText(py::Module& m);

// The single instances (packedops, exprops, builtintypenames), made when all constants stand.
void MakeRecordSingletons(py::Module& m);

// The constants, and the table for compiled code outside the library.
void RegisterConstants(py::Module& m);
void RegisterExports(py::Module& m);
