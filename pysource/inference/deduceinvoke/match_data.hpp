// What is learned about one call while the overloads of one def are tried.
#pragma once

#include <forward_list>

#include "pysource/inference/deduceinvoke/overloads.hpp"

class CCallableSupport;
class _CCallableMatchData;

using TypeVarBindings = OrderedMap<String, Term>;
using Argument = py::Ref<CArgTextInfo>;

// By strength: an overload's code is the highest of its arguments'.
enum MatchCode : Py_ssize_t { kUnknownIfMatches, kMatches, kCouldMatches, kDoesNotMatch };

// The types of a value, and their details once a hint needs them.
struct ValueTypes {
  Answers types;
  std::optional<DetailsSet> details = {};
};

struct ArgPair {  // one of the two may be missing
  _CSingleOverloadArgData* parameter;
  CArgTextInfo* argument;
};
using ArgPairs = absl::InlinedVector<ArgPair, 8>;

class _CPerOverloadMatchData final : public CallRecord {
 public:
  static constexpr int kKept = 50;

  Overload overload;
  MatchCode match_code = kUnknownIfMatches;
  TypeVarBindings typevar_binding_dict;

  PY_COLLECTED(CallRecord, overload, shown)

  _CPerOverloadMatchData() = default;
  explicit _CPerOverloadMatchData(Overload overload) : overload(std::move(overload)) {}

  // Each parameter with its argument, then the arguments that are left over.
  ArgPairs GetArgPairs(const _CCallableMatchData& match_data) const;
  void AddArgMatchCode(MatchCode code) { match_code = std::max(match_code, code); }
};

class _CCallableMatchData final : public CallRecord {
 public:
  static constexpr int kKept = 20;

  struct Value {
    Argument argument;
    Answers resolved;
    bool is_lambda;  // which has no answers
    std::optional<ValueTypes> types = {};
    ValueTypes definition_types = {};  // set with `types`
  };

  py::Ref<CCallableSupport> _fCallableSupport;
  bool is_parsed = false;
  bool invoke_args_unparsable = false;
  bool unpacks = false;  // f(*parts, **options) may pass any number of arguments
  absl::InlinedVector<Argument, 4> invoke_arg_list;
  OrderedMap<String, Argument> invoke_kw_dict;
  std::forward_list<Value> resolved_for_invoke_arg;
  OrderedMap<Overload, py::Ref<_CPerOverloadMatchData>, 4> per_overload_dict;

  PY_COLLECTED(CallRecord, _fCallableSupport, shown)

  _CCallableMatchData() = default;
  explicit _CCallableMatchData(CCallableSupport* callable_support);

  void Parse(const String& invoke_args);  // "(1, b=2)"; once only. It may raise, and is unparsable then
  Py_ssize_t ArgumentCount() const { return invoke_arg_list.size() + invoke_kw_dict.size(); }
  py::Ref<_CPerOverloadMatchData> GetPerOverloadData(const Overload& overload, bool create = true);

  Value& _ResolveInvokeArg(CArgTextInfo& invoke_arg, CInferContext& ctx);
  bool _IsInvokeArgSlice(CArgTextInfo& invoke_arg, CInferContext& ctx);
  bool SliceArgsMatch(const Overload& overload, CInferContext& ctx);  // slices stand where slices are wanted

  CDeduceCore& Engine() const;

 private:
  CCallableSupport& Support() const { return _fCallableSupport.For("_fEngine"); }
};
