// What the lookup of a name finds.
#pragma once

#include <absl/container/inlined_vector.h>

#include "pysource/records/namefacts/scope.hpp"

class CBlockFactsKey;

// One place where a name was sought. To Python it is a tuple of the three.
struct LookupResult {
  Term name;                    // in the scope that defines it; empty when nothing does
  py::Ref<CBlockFactsKey> key;  // of the facts that it was read from; there is one when there is a name
  InfoBytes records;            // what the name is bound to there
};

// A single name has at most one result, an attribute one for each thing that its owner can be.
using LookupResults = absl::InlinedVector<LookupResult, 1>;

struct LookupOptions {
  bool non_none_only = false;            // leave out the results without a name
  bool check_for_dummy_variable = true;  // what the stub of typing binds to object() is sought in typing itself
  bool pyi_file_only = false;            // only a stub's records define the name
  bool use_primary_loc = true;           // from a stub, look in the module that it belongs to
};

template <>
struct py::Convert<LookupResult> {
  static LookupResult From(PyObject* o, const char* name);
  static PyObject* To(const LookupResult& result);
};
