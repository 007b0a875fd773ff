// Calls that make a type: TypeVar("T", ...) and NewType("Id", int). The answer keeps the arguments as its subscripts.
#pragma once

#include "pysource/inference/deducequirks/handler.hpp"

class _CTypeVarSupport : public _CSingleSpecialCasedSupport {
 public:
  HandlerAnswer ResolveCall(const Answers& left_resolved, std::string_view trailer, CInferContext& ctx,
                            Consumed& consumed) override;
  // Of the name, which may be absent, and the texts of the other arguments. Empty while there is no typing module.
  Answer CreateTypeVarSpFormInstance(const Term& scoped_name, std::span<const std::string_view> sub_str_list,
                                     CInferContext& ctx);
  void RemoveTypeVars(Answers& resolved);
};

class _CNewTypeSupport : public _CSingleSpecialCasedSupport {
 public:
  HandlerAnswer ResolveCall(const Answers& left_resolved, std::string_view trailer, CInferContext& ctx,
                            Consumed& consumed) override;
};
