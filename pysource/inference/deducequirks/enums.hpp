// The members of an enum are assigned like any class attribute, but they are instances of the class.
#pragma once

#include "pysource/inference/deducedtraits/details_store.hpp"
#include "pysource/inference/deducequirks/handler.hpp"

class _CEnumSupport : public _CSingleSpecialCasedSupport {
 public:
  // Color.RED is an instance of Literal[Color.RED].
  HandlerAnswer ResolveGetAttr(const Answers& left_resolved, std::string_view trailer, CInferContext& ctx,
                               Consumed& consumed) override;
  void AddCompletions(Answers& resolved, CompletionsTarget& builder, CInferContext& ctx) override;

  // Where the member, "RED" or ".RED", is defined; empty when the name is no member.
  Term _GetFullyScopedForEnumValue(CDeducedTraits& cls_details, std::string_view name, CInferContext& ctx);

 private:
  bool HasEnums() const { return Engine().Places().GetPythonMajorVersion() > 2; }
  Details DetailsIfEnum(const Answer& single, CInferContext& ctx) const;
  void MarkMembers(CDeducedTraits& cls_details, CompletionsTarget& builder, CInferContext& ctx);
};
