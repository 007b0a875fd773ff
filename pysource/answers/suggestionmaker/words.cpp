// What the offered names stand for, and so their domain words.
#include "pysource/answers/suggestionmaker/offer_cache.hpp"
#include "pysource/inference/constantdata/literal_support.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/deducecursors.hpp"

namespace {

// What the records of a name say by themselves.
struct Declared {
  std::optional<Answers> resolved;  // its defs, classes and literals, and what its properties read as
  Terms hints;
  bool is_property = false;
  bool needs_resolving = false;  // it is imported, passed, or assigned an expression
};

Declared ReadRecords(CInfoBytesIter& entries, bool of_instance, CDeduceCore& engine, CInferContext& ctx) {
  Declared declared;
  for (const InfoEntry& entry : entries) {
    char kind = entry.kind();
    if (kind == kSetKind || kind == kSetTypeHintKind || kind == kGetKind || kind == kTypeParameterKind) continue;
    if (!declared.resolved) declared.resolved.emplace();
    if (kind == kTypeHintKind)
      declared.hints.push_back(entry.Scope()->ExprIn(PackedOps().UnpackTypeHint(entry.record), true));
    else if (!IsDefOrClassKind(kind) && kind != kTypedLiteralKind) declared.needs_resolving = true;
    else {
      Answer single = engine._SingleResolvedInfo(InfoBytes(entry.record), *entry.Scope());
      if (of_instance && IsDefKind(kind) && engine._AddResolvedsForProperty(*declared.resolved, single, ctx))
        declared.is_property = true;
      if (declared.is_property) continue;
      if (kind == kTypedLiteralKind) engine.Literals()._AddResolvedsForLiteralSingle(*declared.resolved, single, ctx);
      else declared.resolved->Add(single);
    }
  }
  return declared;
}

// A module in a package's folder. As a name of the package it would be sought through all that the package
// star-imports, which can be a thousand modules for each of hundreds. What the package itself says of the name goes
// before: a short __all__ hides that only from those who star-import the package.
Answer ModuleInFolder(const FactsView& view, const String& name, CDeduceCore& engine, CInferContext& ctx) {
  if (!view.imported || view.facts->from_import_star) return {};
  CScope& package = *view.OwnScope();
  if (Facts own = engine.GetBlockFacts(package, ctx); own && own->GetInfoBytes(name)) return {};
  Location module = engine.GetLocForNameInImportNamespace(String(Utf8Concat({".", name.view()})), package.loc, &ctx);
  return module ? CreateSingleResolvedForModule(module) : Answer();
}

// A name that had a good share of a question's time to itself, and nothing to wait for, would get no further next
// time. It keeps the words that it has, or it would hold up every request that comes by its scope.
bool WasInVain(const CInferContext& ctx, double start) {
  return !ctx.HasWaited() && GetNowTime() - start >= 0.5 * kMaxInferenceTime;
}

}  // namespace

void CSuggestionMaker::FindWords(Waiting& waiting) {
  Offer offer = {waiting.known.words.Copy(), waiting.rest};
  for (const OfferedName& offered : waiting.names) {
    double start = GetNowTime();
    Meaning meaning = MeaningOf(waiting.view, offered, waiting.ctx);
    Enter(waiting.view, offered, meaning);
    if (!waiting.ctx->abandoned || WasInVain(waiting.ctx, start)) offer.words.Set(offered.name, meaning.words.Tuple());
    else offer.rest.Set(offered.name, offered.records);
  }
  if (waiting.ctx->NeedsScans()) return;  // whatever reason a context gives, a scan may be missing too
  bool is_news = !waiting.known.words || offer.rest.size() < waiting.known.rest.size();
  if (waiting.cache_key && is_news) StoreOffer(Engine(), waiting.cache_key, waiting.view, offer, waiting.ctx);
}

CSuggestionMaker::Meaning CSuggestionMaker::MeaningOf(const FactsView& view, const OfferedName& offered,
                                                      CInferContext& ctx) {
  CInfoBytesIter entries(offered.records, *view.scope, Engine(), ctx, &KindsOf(view));
  Declared declared = ReadRecords(entries, view.of_instance, Engine(), ctx);
  Meaning meaning = {{}, std::move(declared.resolved), {}};
  if (declared.needs_resolving) {
    // A subclass is asked for every name.
    Answer module = GoesByName() ? Answer() : ModuleInFolder(view, offered.name, Engine(), ctx);
    if (module) meaning.resolved->Add(module);
    else meaning.incomplete = _AddToResolved(DefinitionOf(view, offered), *meaning.resolved, ctx);
  }
  for (const Term& hint : declared.hints)
    if (!meaning.incomplete) meaning.incomplete = _AddToResolved(hint, *meaning.resolved, ctx);

  DomainWords& words = meaning.words;
  if (!declared.is_property)
    words.AddJoined((view.inst_names ? view.facts->_inst_domains : view.facts->_domains).Get(offered.name));
  if (meaning.resolved) _AddToDomainsFromSingleNameResolved(words, *meaning.resolved);
  if (view.imported) words.Add(DomainWords::kImported);
  if (view.inst_names) words.Add(DomainWords::kInstanceAttribute);
  if (view.from_base_cls) words.Add(DomainWords::kInherited);
  if (_fForAttrib && (view.of_instance || view.of_class)) {
    words.Add(DomainWords::kAttrib);
    if (!declared.is_property && !view.inst_names &&
        (offered.seen.set_seen || _fIsDefinedSupport->HasClassVarHint(offered.records, view.scope, offered.seen, ctx)))
      words.Add(DomainWords::kClass);
  }
  return meaning;
}

Term CSuggestionMaker::DefinitionOf(const FactsView& view, const OfferedName& offered) const {
  const py::Ref<CScope>& scope = view.OwnScope();
  bool stays = _fRewriteScopesIfInstanceScope && scope->IsInstance();
  return (stays ? scope : scope->ReplaceLoc(offered.defined_in))->ExprIn(offered.name);
}

// A definition and a set of answers are made only for somebody who looks at them.
void CSuggestionMaker::Enter(const FactsView& view, const OfferedName& offered, const Meaning& meaning) {
  Term definition = _fFullyScopedDict || GoesByName() ? DefinitionOf(view, offered) : nullptr;
  py::SetOf<Answer> resolved =
      meaning.resolved && (_fResolvedDict || GoesByName()) ? py::SetOf<Answer>::Of(*meaning.resolved) : nullptr;
  _AddFullyScopedToDicts(offered.name, definition, meaning.words.Tuple(), resolved, meaning.incomplete);
}
