// Indices and slices of a tuple whose class has a hint for each item, tuple|0|[int,str], or one for all of them,
// tuple|0|[int,...].
#pragma once

#include "pysource/inference/deducequirks/handler.hpp"

class _CSpecializedTupleSupport : public _CSingleSpecialCasedSupport {
 public:
  using Indices = absl::InlinedVector<Py_ssize_t, 4>;

  HandlerAnswer ResolveGetItem(const Answers& left_resolved, std::string_view trailer, CInferContext& ctx,
                               Consumed& consumed) override;

  // An index whose value isn't known can be any; a slice with such a bound, or with a step, is nothing.
  Answers _ResolveGetItemSingleArg(const Answer& single, std::string_view arg0, CInferContext& ctx);
  Answers _ResolveGetItemSingleSliceArg(const Answer& single, std::string_view arg0, CInferContext& ctx);

  Indices _FindIntVals(std::string_view s, CInferContext& ctx);  // each cut to what a machine word holds
  static bool _IsVariableLength(std::span<const std::string_view> def_subscripts);
  // From the front. Out of range, a bound is the nearer end and an index is -1.
  static Py_ssize_t _NormalizeIndexVal(Py_ssize_t index, Py_ssize_t length, bool for_slice);
};
