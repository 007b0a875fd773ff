// What Python sees of the per-file entries, the record store and the way to the database.
#pragma once

#include "binding/binding.hpp"

class CInfoCacheImpl;

void RegisterPersistence(py::Module& m);                       // its four classes and two functions
void AddPersistenceMethods(py::Class<CInfoCacheImpl>& cache);  // before the class is done
