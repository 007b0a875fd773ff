// Signatures, prepared for matching calls against them.
#pragma once

#include "pysource/inference/deducehints/deducehints.hpp"

class CArgTextInfo;

// One def.
class _COverload final : public py::Instance {
 public:
  Answer def_single;
  py::Ref<CDefInfo> def_unpacked;
};

// The defs of one name in one scope, in the order of the source.
class _COverloadGroup final : public py::Instance {
 public:
  std::vector<py::Ref<_COverload>> overload_list;
};
