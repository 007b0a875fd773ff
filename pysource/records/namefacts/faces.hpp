// What Python sees of namefacts, registered file by file. The module's start calls these.
#pragma once

#include "binding/binding.hpp"

void RegisterConstants(py::Module& m);
void RegisterScopeNames(py::Module& m);
void RegisterScopes(py::Module& m);
void RegisterFullyScopedNames(py::Module& m);
void RegisterLocationPrefixes(py::Module& m);
void RegisterRecords(py::Module& m);
void RegisterResolvedInfos(py::Module& m);
void RegisterExpressionText(py::Module& m);

// __reduce__ of an object that its type says all about.
py::Object ReduceToType(PyObject* self);

// The table for compiled code outside the library, whose order is fixed.
void RegisterExports(py::Module& m);

// The single instances, made when all constants stand.
void MakeScopeSingletons(py::Module& m);
void MakeRecordSingletons(py::Module& m);
