// From the answers of a request to the scopes whose names it wants, and the dictionaries that it fills.
#include <absl/cleanup/cleanup.h>

#include "binding/by_name.hpp"
#include "pysource/answers/suggestionmaker/suggestionmaker.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/block_facts_iter.hpp"
#include "pysource/inference/deduceframe/resolve_result.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/records/namefacts/expression_text.hpp"

void CSuggestionMaker::Init(py::Ref<CDeduceCore> engine) {
  CDestroyable::Init();
  _fEngine = std::move(engine);
}

void CSuggestionMaker::Prepare() {
  _fOnlyTheseNames = {};
  _fIsDefinedSupport = _fEngine.For("_fIsDefinedSupport")._fIsDefinedSupport;
  _fCompletionsDict = Completions::New();
}

const Completions& CSuggestionMaker::Dict() const {
  if (!_fCompletionsDict) py::NoneHasNo("get");
  return _fCompletionsDict;
}

void CSuggestionMaker::Build(Answers resolved, CInferContext& ctx) {
  Engine()._ReplaceTypingConstructs(resolved, {}, ctx);
  _AddAllNamesFromResolved(resolved, 0, ctx);
}

void CSuggestionMaker::BuildSubscript(Answers resolved, CInferContext& ctx) {
  Engine()._ReplaceTypingConstructs(resolved, {}, ctx);
  Engine().SpecialCases().AddSubscriptCompletions(Engine().ReduceResolved(resolved, false, false, ctx), *this, ctx);
}

void CSuggestionMaker::_AddAllNamesFromResolved(const Answers& resolved, int depth, CInferContext& ctx) {
  py::Recursion deeper;
  Answers reduced = Engine().ReduceResolved(resolved, false, false, ctx);
  if (reduced.empty()) return;
  if (_fInvocationKeywordArgsOnly && depth == 0) {
    py::SetOf<String> keywords = _FindInvocationKeywordArgs(reduced, ctx);
    _fOnlyTheseNames = _fOnlyTheseNames
                           ? py::SetOf<String>(py::Object::Take(PyNumber_And(_fOnlyTheseNames.get(), keywords.get())))
                           : keywords;
  }
  NamesFirst(ctx, [&] {
    Engine().SpecialCases().AddCompletions(reduced, *this, ctx);
    for (const Answer& single : reduced) AddNamesOf(single, ctx);
  });
}

// The special cases come back here for names of their own, whose words then wait with all others.
void CSuggestionMaker::NamesFirst(CInferContext& ctx, absl::FunctionRef<void()> settle_names) {
  if (GoesByName() || (postponed_ && &postponed_->ctx == &ctx)) return settle_names();
  Postponed postponed = {ctx};
  {
    absl::Cleanup settled = [this, outer = std::exchange(postponed_, &postponed)] { postponed_ = outer; };
    settle_names();
  }
  for (; wants_words && !postponed.waiting.empty(); postponed.waiting.pop_front()) FindWords(postponed.waiting.front());
  for (const auto& [name, instance] : postponed.instances) SetAsInstance(name, instance);
}

void CSuggestionMaker::AddNamesOf(const Answer& single, CInferContext& ctx) {
  if (GoesByName()) return AddNamesByName(single, ctx);
  py::Ref<CScope> scope = ScopeWithNamesOf(single);
  if (!scope) return;
  CBlockFactsIter scopes(*scope, Engine(), ctx,
                         {.include_builtins = _fIncludeBuiltins,
                          .attrib_resolution = _fForAttrib,
                          .leaf_only = _fLeafOnly,
                          .fallback_leaf_loc = {}});
  ForEachView(scopes, ctx, [&](const FactsView& view) { SettleNames(view, *postponed_); });
}

py::Ref<CScope> CSuggestionMaker::ScopeWithNamesOf(const Answer& single_r) {
  if (single_r.For("loc").IsModule()) return single_r->scope;
  if (IsDefOrClassKind(single_r->kind())) return single_r->GetDefinedScope();
  if (single_r->IsDefLineScope()) {
    py::Ref<CScope> defined = single_r->GetDefinedScope();
    return defined ? defined->GetDefLineScope() : nullptr;
  }
  if (single_r->IsInstance()) return single_r->GetInstanceScope();
  if (TextPiece hint = single_r->GetTypeHintBytes(); !hint.IsNone() && IsSingleNameToken(hint))
    return NormalizedScope(single_r->loc(), GetInstanceNameForClass(EnsureScopeNameIndicies(hint)));
  return {};
}

py::SetOf<String> CSuggestionMaker::_FindInvocationKeywordArgs(const Answers& reduced, CInferContext& ctx) {
  auto keywords = py::SetOf<String>::New();
  for (const Answer& callee : reduced) {
    if (!callee->IsDef()) continue;
    for (const Answer& def :
         Engine().Typing()._FindAllClsOrDefSingles(*callee->GetDefinedScope(), callee->kind(), ctx)) {
      py::Ref<CDefInfo> unpacked = Engine().Callables().GetUnpackedDefInfo(def);
      for (py::Ref<CArgTextInfo> item : unpacked.For("arg_info_list").arg_info_list) {
        const CArgTextInfo& parameter = item.For("name");
        bool is_receiver = callee->IsBoundMethod() && parameter.pos_index == 0;
        if (parameter.name && !parameter.prefix && !parameter.pos_only && !is_receiver) keywords.Add(parameter.name);
      }
    }
  }
  return keywords;
}

// Apart from the request, so that a name which can't be resolved doesn't make the list of names incomplete.
Reason CSuggestionMaker::_AddToResolved(const Term& term, Answers& resolved, CInferContext& ctx) {
  if (ctx.OutOfTime()) return ctx.fReasonIncomplete;
  SubContext sub(ctx, SubContext::kIsolated);
  resolved.Add(Engine().ResolveToResult(term, *sub)->resolved);
  return sub->fReasonIncomplete;
}

void CSuggestionMaker::_AddToDomainsFromSingleNameResolved(DomainWords& domains, const Answers& resolved) {
  domains.AddFor(resolved, Engine().Places());
}

void CSuggestionMaker::_AddFullyScopedToDicts(const String& name, const py::Object& fully_scoped,
                                              const py::TupleOf<String>& domains, const py::SetOf<Answer>& resolved,
                                              const Reason& incomplete_reason) {
  if (py::TupleOf<String> before = Dict().Get(name); before.empty()) Dict().Set(name, domains);
  else {
    DomainWords both;
    for (String word : before) both.Add(word);
    for (String word : domains) both.Add(word);
    Dict().Set(name, both.Tuple());
  }
  if (_fFullyScopedDict && !_fFullyScopedDict.Contains(name)) _fFullyScopedDict.Set(name, fully_scoped);
  if (_fResolvedDict && resolved) {
    if (py::SetOf<Answer> before = _fResolvedDict.Get(name)) py::Ask<"update">(before, resolved);
    else _fResolvedDict.Set(name, resolved);
  }
  if (_fIncompleteDict && incomplete_reason) _fIncompleteDict.Set(name, incomplete_reason);
}

// ---- for the special cases

std::vector<String> CSuggestionMaker::NamesSoFar() { return py::As<std::vector<String>>(Dict()); }

void CSuggestionMaker::AddNamesOfScopes(const Answer& cls, CInferContext& ctx) {
  NamesFirst(ctx, [&] { AddNamesOf(cls, ctx); });
}

void CSuggestionMaker::AddKey(const String& key) {
  if (!Dict().Contains(key)) Dict().Set(key, DomainWords().Tuple());
}

void CSuggestionMaker::SetAsInstance(const String& name, const Answer& instance) {
  if (postponed_) {
    postponed_->instances.emplace_back(name, instance);
    return;
  }
  DomainWords words;
  words.Add(DomainWords::kInstance);
  Dict().Set(name, words.Tuple());
  if (_fResolvedDict) _fResolvedDict.Set(name, py::SetOf<Answer>::Of(Answers{instance}));
}
