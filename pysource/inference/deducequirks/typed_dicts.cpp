/*
 * Answers d["key"] on a typed dictionary with the hint that the key was declared with, and offers
 * the declared keys while a subscript is written. Both ways get the bodies to search from
 * _GetKeyScopes and look for annotations in the facts of each. The lookup stops at the first body
 * that has a hint, so a class goes before its bases, while completion goes through all of them.
 */
#include "pysource/inference/deducequirks/typed_dicts.hpp"

#include "pysource/inference/deducedtraits/details_store.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/source_pieces.hpp"

HandlerAnswer _CTypedDictSupport::ResolveGetItem(const Answers& left_resolved, std::string_view trailer,
                                                 CInferContext& ctx, Consumed& consumed) {
  String key = _KeyFromTrailer(trailer).ToStr();
  if (!key) return {};
  HandlerAnswer answer;
  for (const Answer& single : left_resolved)
    if (Answer value = _ResolveDeclaredKey(single, key, ctx)) {
      consumed.push_back(single);
      AddTo(answer, {value});
    }
  return answer;
}

TextPiece _CTypedDictSupport::_KeyFromTrailer(std::string_view trailer) {
  std::string_view literal = StripStr(InsideBrackets(trailer));
  // A lone quote would otherwise pass as its own closing one.
  if (literal.size() < 2) return {};
  char quote = literal.front();
  if ((quote != '"' && quote != '\'') || literal.back() != quote) return {};
  std::string_view key = InsideBrackets(literal);
  // In "a" + "b" the outer quotes match too, so a further quote inside means that this isn't one
  // literal. A backslash is refused because the escape would have to be decoded first.
  return key.find(quote) == key.npos && key.find('\\') == key.npos ? TextPiece(key) : TextPiece();
}

Answer _CTypedDictSupport::_ResolveDeclaredKey(const Answer& single, const String& key, CInferContext& ctx) {
  for (const py::Ref<CScope>& scope : _GetKeyScopes(single, ctx)) {
    Facts body = Engine().GetBlockFacts(*scope, ctx);
    // The hint is paired with the scope of the body that declares it, perhaps a base in another
    // file, because its names have to be read there.
    if (InfoBytes hint = body ? _FieldHintInScope(*body, key, ctx) : nullptr)
      return SingleResolvedInfoWithScope(PackedOps().PackInferredTypeHint(hint.view()),
                                         scope->ReplaceLoc(body->key->for_scope->loc));
  }
  return {};
}

auto _CTypedDictSupport::_GetKeyScopes(const Answer& single, CInferContext& ctx) -> KeyScopes {
  py::Ref<CScope> cls = single->IsInstance() ? single->GetClassScope() : nullptr;
  py::Ref<CClassDetails> details = cls ? Engine().Details().GetClassDetails(cls, ctx) : nullptr;
  if (!details || !details->fAllBaseDetailsList || !details->fIsTypedDict) return {};
  KeyScopes scopes = {cls};
  // Bases that are missing, are special forms or stand in typing are passed over: names annotated
  // in typing's own classes are no keys of the dictionary.
  for (const Details& base : details->fAllBaseDetailsList)
    if (base && !DetailsAs<CSpecialFormDetails>(base) && !Places().IsTypingLoc(base->fDefinedScope.For("loc").loc))
      scopes.push_back(base->fDefinedScope);
  return scopes;
}

InfoBytes _CTypedDictSupport::_FieldHintInScope(CBlockFacts& info, const String& key, CInferContext& ctx) {
  return FindAnnotation(info, info.GetInfoBytes(key), ctx).hint;
}

// Refuses names such as "a.b", "a[0]" and "__slots__"; a single leading underscore is fine.
bool _CTypedDictSupport::_IsKeyName(std::string_view key) {
  return !key.empty() && key.find_first_of(".[") == key.npos && !(key.starts_with("__") && key.ends_with("__"));
}

void _CTypedDictSupport::AddSubscriptCompletions(Answers& resolved, CompletionsTarget& builder, CInferContext& ctx) {
  for (const Answer& single : resolved)
    for (const py::Ref<CScope>& scope : _GetKeyScopes(single, ctx)) {
      Facts body = Engine().GetBlockFacts(*scope, ctx);
      if (!body) continue;
      // A name that is merely assigned has no annotation and isn't offered. A key declared in both
      // a class and its base reaches AddKey once for each body.
      for (auto [name, records] : body->type_equivs)
        if (_IsKeyName(name) && FindAnnotation(*body, records, ctx).hint) builder.AddKey(name);
    }
}
