// Signatures, prepared for matching calls against them.
//
// A def of the library may have hundreds of hints, each naming a module to scan, and a call meets a few. So what a hint
// means is worked out when it is first needed, by CCallableSupport, and then kept with it.
#pragma once

#include <memory>

#include "pysource/inference/deducedtraits/details.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"

class CDetailsStore;
class _CHintInfo;
class _COverloadGroup;

using HintInfo = py::Ref<_CHintInfo>;
using GroupLink = std::shared_ptr<_COverloadGroup*>;  // null inside once the group is gone

// The records here keep native containers. Python gets a list, dict or set made of one, and the same object again as
// long as that is still true to it.
class CallRecord : public py::Instance {
 public:
  py::DictOf<py::Object, py::Object> shown;  // by field; absent until Python gives or reads one
};

class _CHintInfo final : public CallRecord {
 public:
  static constexpr int kKept = 50;

  Term term;
  GroupLink group;  // the cached group that it belongs to, if any

  bool is_resolved = false;  // whether the next seven hold beyond the present call
  std::optional<Answers> resolved;
  bool is_slice = false;
  bool is_only_slice = false;  // and not int | slice
  py::Ref<CTypeVarInfo> type_var_info;
  std::vector<HintInfo> type_var_limits;  // the constraints of that variable, or its bound
  std::vector<HintInfo> union_members;    // where a variable may be only one of them, as in T | None
  HintInfo opened;                        // what a generic alias stands for, in terms of this hint's variables

  bool is_from_python = false;  // which gives `resolved`, but not what follows from it

  bool has_typevar_names = false;
  TypeVarNames typevar_names;

  std::optional<DetailsSet> details_set;

  _CHintInfo() = default;
  explicit _CHintInfo(const Term& hint, GroupLink group = {});

  void SetTypeVarInfo(py::Ref<CTypeVarInfo> info);
  DetailsSet GetDetailsSet(CDetailsStore& details_store, CInferContext& ctx);  // of what it has resolved to
  // Whether what sub_ctx found out may stay with the hint. If so, the group now rests on that too.
  bool MayKeep(CInferContext& sub_ctx);
};

// One parameter.
class _CSingleOverloadArgData final : public py::Instance {
 public:
  py::Ref<CArgTextInfo> arg_info;
  HintInfo hint_info;

  _CSingleOverloadArgData() = default;
  _CSingleOverloadArgData(py::Ref<CArgTextInfo> arg_info, HintInfo hint_info)
      : arg_info(std::move(arg_info)), hint_info(std::move(hint_info)) {}
};
using Parameter = py::Ref<_CSingleOverloadArgData>;

// One def.
class _COverload final : public CallRecord {
 public:
  Answer def_single;
  py::Ref<CDefInfo> def_unpacked;
  std::vector<Parameter> pos_arg_list;
  OrderedMap<String, Parameter> kw_arg_dict;
  Parameter varargs_arg, kw_arg;  // *args and **kw: these two and self are in none of the lists
  Parameter bound_self_arg;
  HintInfo return_hint;

  std::vector<Parameter> all_arg_list;  // by position, then those that take only a keyword
  Py_ssize_t type_hint_count = 0;       // with the return hint, without that of self
  Py_ssize_t min_arg_count = 0;
  Py_ssize_t max_arg_count = 0;

  void CountParameters();  // sets these four
  absl::InlinedVector<_CHintInfo*, 8> ParameterHints() const;
};
using Overload = py::Ref<_COverload>;
using Overloads = absl::InlinedVector<Overload, 4>;

// The defs of one name in one scope, in the order of the source.
class _COverloadGroup final : public CallRecord {
 public:
  Overloads overload_list;
  bool has_list = true;  // Python can make one with None

  PY_COLLECTED(CallRecord, cache_, shown)

  ~_COverloadGroup() override;
  void StoreIn(CContextAwareCache& cache, py::Object key, CInferContext& sub_ctx);
  bool AddDependencies(CInferContext& sub_ctx);  // false when it is in the cache no longer

 private:
  py::Ref<CContextAwareCache> cache_;
  py::Object key_;
  GroupLink link_;
};
