// One term that the cache doesn't have: its last trailer applied to what stands before, or its only part.
#include "binding/by_name.hpp"
#include "pysource/inference/constantdata/constantdata.hpp"
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducecore/term_text.hpp"
#include "pysource/inference/deducecursors/single_resolved_iter.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/source_pieces.hpp"

namespace {

// Runs a step between the two lines that the log has for it.
Result AsSubStep(const Term& term, CInferContext& ctx, auto step) {
  if (!ctx.fLoggingEnabled) [[likely]]
    return step();
  ctx.BeginSubStep(term);
  Result result;
  try {
    result = step();
  } catch (const py::Error&) {
    ctx.EndSubStep(nullptr);
    throw;
  }
  ctx.EndSubStep(result->ResolvedAsFrozenset());
  ctx.Log(" Returning %r from _ResolveImpl(%r)", result, term);
  return result;
}

TrailerBase ResolvePrefix(CDeduceCoreImpl& engine, const TermCut& cut, CInferContext& ctx) {
  Term prefix = ctx.ScopeOfWholeExpr().ExprIn(cut.before);
  // As a term of its own "()" would be a tuple; before a trailer it is the typing module.
  if (cut.before_is_one_part && cut.before.starts_with('('))
    return {engine._ResolveInitialPart(cut.before, ctx), prefix};
  ExtraTerm not_counted(ctx);
  return {engine.ResolveToResult(prefix, ctx), prefix};
}

Result ApplyTrailer(CDeduceCoreImpl& engine, const TrailerBase& base, std::string_view trailer, CScope& scope,
                    CInferContext& ctx) {
  if (base.result->resolved.empty()) return NoAnswers();
  switch (trailer.front()) {
    case '.': {
      std::string_view name = StripStr(trailer.substr(1));
      if (name.size() + 1 == trailer.size()) return engine._ResolveGetAttr(base, trailer, ctx);
      return engine._ResolveGetAttr(base, "." + std::string(name), ctx);
    }
    case '(':
      return engine._ResolveCall(base, trailer, ctx);
    case '[':
      return engine._ResolveGetItem(base, trailer, &scope, ctx);
    default:
      return NoAnswers();
  }
}

// ---- initial parts

Result ResolveByParsing(CDeduceCoreImpl& engine, std::string_view text, CScope& scope, CInferContext& ctx) {
  ParsedText tree(text);
  return tree ? engine._ResolveNode(&*tree, scope, ctx) : NoAnswers();
}

Result ResolveLiteral(CDeduceCoreImpl& engine, std::string_view cls_name, std::string_view text, CScope& scope,
                      CInferContext& ctx) {
  Answers found;
  engine.Literals()._AddResolvedsForLiteral(found, cls_name, text, &scope, ctx);
  return ResolveResult(std::move(found));
}

// "<def-line-f>|0|": the scope that holds the type parameters of f.
Result ResolveDefLine(CDeduceCoreImpl& engine, std::string_view name, CScope& scope, CInferContext& ctx) {
  Answers def_lines;
  for (const Answer& def : engine.Resolve(scope.ExprIn(ScopeNameOps().ExtractPlainNameFromDefLineName(name)), ctx)) {
    ScopeName defined = def->GetDefinedScopeName();
    py::Assert(defined != "");
    InfoBytes record(Utf8Concat({kDefLineScopePrefix, defined}));
    def_lines.Add(SingleResolvedInfo(record, def->loc(), scope.name, def->conditional));
  }
  return ResolveResult(std::move(def_lines));
}

// "f|1|" or ".f|1|": one of the classes and defs of that name.
Result ResolveIndexedName(CDeduceCoreImpl& engine, std::string_view name, CScope& scope, CInferContext& ctx) {
  std::string_view leaf = name.substr(name.starts_with('.'));
  // What a def defines is no attribute of the function.
  bool is_attribute = name.starts_with('.') && !engine.GetIsDef(scope, ctx);
  LookupResults results = engine.LookupName(scope.ExprIn(CutSuffixes(is_attribute ? name : leaf).plain), ctx);

  Answers found;
  for (const Answer& single : CSingleResolvedIter(results, engine, ctx, KindsOf(_kClassOrDefInfoOnly)))
    if (ScopeName defined = single->GetDefinedScopeName(); LeafOfScopeName(defined) == leaf) found.Add(single);
  engine.Typing().RemoveRedundantSingles(found);
  return ResolveResult(std::move(found));
}

Result ResolveName(CDeduceCoreImpl& engine, std::string_view name, CScope& scope, CInferContext& ctx) {
  const Term& whole = ctx.fWholeExpr;
  Term term = whole->name == name && !whole->type_hint ? whole : scope.ExprIn(name);
  if (IsInstanceScope(name)) {
    Answers instances;
    engine._AddResolvedsForInstanceName(instances, term, ctx);
    return ResolveResult(std::move(instances));
  }
  if (name.find('|') != name.npos && LeafScopeNameHasIndex(name)) return ResolveIndexedName(engine, name, scope, ctx);
  Result values = engine._ResolveUsingLookupName(term, ctx);
  return name.starts_with('.') && scope.IsInstance() ? engine.ReadDescriptors(term, values, ctx) : values;
}

}  // namespace

Term CDeduceCoreImpl::_UnwrapTermAndPopPrefixes(const Term& term) {
  if (!term->name.starts_with('(') && !term->name.starts_with(':')) return term;
  Term plain = term->UnwrapAndPopPrefixes();
  return plain->scope == term->scope && plain->name == term->name ? term : plain;
}

Result CDeduceCoreImpl::_ResolveImpl(const Term& term, CInferContext& ctx) {
  py::Assert(term->loc && term->name);
  ++_fResolveImplCount;
  ctx.Log("_ResolveImpl(%r) called", term);
  CScope& scope = term->scope.For("loc");
  ctx.AddScopeToScopesSeen(term->scope);

  std::string_view text = term->name;
  if (text.empty() && scope.IsTopLevelModule()) return ResolveResult({CreateSingleResolvedForModule(scope.loc)});
  if (Term plain = _UnwrapTermAndPopPrefixes(term); plain.get() != term.get()) return ResolveToResult(plain, ctx);

  auto as_one_part = [&](std::string_view part) {
    return AsSubStep(term, ctx, [&] { return _ResolveInitialPart(part, ctx); });
  };
  if (text.empty() || IsIndexedArgName(text)) return as_one_part(text);
  if (text.starts_with(':')) {
    py::Print(py::Format("Invalid CFullyScopedName passed to _ResolveImpl: %R", term.get()));
    ctx._PrintCtxStack();
    return NoAnswers();
  }
  if (text.find('|') != text.npos) {
    Result members = _ResolvePossibleUnionTypeHint(term, false, ctx);
    auto is_value = [&](const Answer& member) { return IsMereValue(member); };
    if (members && !std::ranges::all_of(members->resolved, is_value)) return members;  // else it is an operation
  }

  TermCut cut = CutLastTrailer(text);
  if (cut.form == TermCut::Form::kUnreadable) return NoAnswers();
  if (cut.form != TermCut::Form::kTrailer) return as_one_part(StripStr(text));
  TrailerBase base = ResolvePrefix(*this, cut, ctx);
  return AsSubStep(term, ctx, [&] { return ApplyTrailer(*this, base, cut.last, scope, ctx); });
}

Result CDeduceCoreImpl::_ResolveInitialPart(std::string_view part, CInferContext& ctx) {
  CScope& scope = ctx.ScopeOfWholeExpr();
  ctx.Log("_ResolveInitialPart %r in %r:%r", part, scope.loc, scope.name);
  if (part.empty())
    return scope.IsTopLevelModule() ? ResolveResult({CreateSingleResolvedForModule(scope.loc)}) : NoAnswers();
  if (part == kTypingModuleSymbolStr && ctx.fWholeExpr->name != part)
    return ResolveResult({CreateSingleResolvedForModule(Places().GetTypingLoc())});

  bool is_name = IsIndexedArgName(part) || IsNameInTerm(part.substr(part.starts_with('.')));
  if (!is_name) {
    if (ScopeNameOps().IsDefLinePseudoName(part)) return ResolveDefLine(*this, part, scope, ctx);
    // Before the literals, which are known by their first token.
    if (CutLastTrailer(part).form == TermCut::Form::kOperation) return ResolveByParsing(*this, part, scope, ctx);
    if (part.starts_with('(') && part.ends_with(')'))
      return IsTupleLiteral(part) ? ResolveLiteral(*this, "tuple", part, scope, ctx)
                                  : ResolveByParsing(*this, part, scope, ctx);
  }
  // Of `1 if x else 2` the first value counts. The whole would pass for a float, by the "e" of "else".
  if (FirstTokenType(part) == kTokenId_NUMBER)
    part = part.substr(0, GetTokenEndBuf(part.data(), part.size(), 0, false));
  if (std::string_view cls_name = Literals()._ClassNameForLiteral(part); !cls_name.empty())
    return ResolveLiteral(*this, cls_name, part, scope, ctx);
  if (is_name) return ResolveName(*this, part, scope, ctx);
  return part.starts_with('.') || part.starts_with(':') ? NoAnswers() : ResolveByParsing(*this, part, scope, ctx);
}
