// What Python sees of blockfacts, registered file by file. The module's start calls these.
#pragma once

#include "binding/binding.hpp"

void RegisterDiagnostics(py::Module& m);
void RegisterBlockFacts(py::Module& m);  // with its key, and the two exported functions
void RegisterScopeDependantCache(py::Module& m);
void RegisterInfoCacheInterface(py::Module& m);
void RegisterCrossFileData(py::Module& m);
void RegisterInfoCacheImpl(py::Module& m);
