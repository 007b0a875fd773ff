// Typed dictionaries: the keys are the annotated names in the bodies of the class and its bases.
#pragma once

#include "pysource/inference/deducequirks/handler.hpp"

class _CTypedDictSupport : public _CSingleSpecialCasedSupport {
 public:
  using KeyScopes = std::vector<py::Ref<CScope>>;

  // A key that isn't declared, or isn't plainly written, is left to the engine.
  HandlerAnswer ResolveGetItem(const Answers& left_resolved, std::string_view trailer, CInferContext& ctx,
                               Consumed& consumed) override;
  void AddSubscriptCompletions(Answers& resolved, CompletionsTarget& builder, CInferContext& ctx) override;

  static TextPiece _KeyFromTrailer(std::string_view trailer);
  Answer _ResolveDeclaredKey(const Answer& single, const String& key, CInferContext& ctx);
  KeyScopes _GetKeyScopes(const Answer& single, CInferContext& ctx);  // its class first; none of other answers
  InfoBytes _FieldHintInScope(CBlockFacts& info, const String& key, CInferContext& ctx);
  static bool _IsKeyName(std::string_view key);
};
