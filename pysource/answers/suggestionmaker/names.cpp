// Which names are offered: the first scope that defines a name wins.
#include "pysource/answers/suggestionmaker/offer_cache.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/deducecursors.hpp"
#include "pysource/records/placestash/placestash.hpp"

namespace {

bool IsImported(const CBlockFacts& facts) {
  const py::Ref<CScope>& scanned = facts.key.For("scanned_scope").scanned_scope;
  return facts.from_import_star || (scanned && scanned->name == kPackageDirScope);
}

// Subscripts make no other class, and neither does the stub of a file.
bool IsSameScope(CScope& a, CScope& b, CPlaceStash& places) {
  return a.UnspecializedName() == b.UnspecializedName() &&
         (a.loc == b.loc || places.GetPrimaryLocation(a.loc) == places.GetPrimaryLocation(b.loc));
}

}  // namespace

// ---- the scopes

void CSuggestionMaker::ForEachView(CBlockFactsIter& scopes, CInferContext& ctx,
                                   absl::FunctionRef<void(const FactsView&)> visit) const {
  py::Ref<CScope> insider = ScopeThatSeesPrivateNames(ctx);
  for (Facts facts : scopes) {
    if (!facts) continue;
    FactsView own = ViewOf(scopes, facts, false);
    own.include_private = !_fVisibleFrom || own.scope == insider;
    visit(own);
    if (!own.of_instance || own.imported) continue;
    FactsView of_instances = ViewOf(scopes, facts, true);
    of_instances.include_private = own.include_private;
    visit(of_instances);
  }
}

// The innermost class around the place of the request.
py::Ref<CScope> CSuggestionMaker::ScopeThatSeesPrivateNames(CInferContext& ctx) const {
  if (!_fVisibleFrom) return {};
  py::Ref<CScope> scope = _fVisibleFrom->scope.For("ChildScope").ChildScope(_fVisibleFrom->name);
  while (!scope->IsTopLevelModule() && Engine().GetIsDef(*scope, ctx)) scope = scope->Parent();
  return scope->IsTopLevelModule() ? nullptr : scope;
}

FactsView CSuggestionMaker::ViewOf(const CBlockFactsIter& scopes, const Facts& facts, bool inst_names) const {
  FactsView view = {.facts = facts,
                    .scope = {},
                    .inst_names = inst_names,
                    .imported = IsImported(facts.For("key")),
                    .include_names = scopes.fCurrIncludeNames,
                    .include_type_params = scopes.fCurrIncludeTypeParams,
                    .of_instance = scopes.fLeafIsInstance,
                    .of_class = scopes.fLeafIsClass};
  CScope& own = view.OwnScope().For("IsInstance");
  view.scope = !inst_names && own.IsInstance() ? own.ClassForInstance() : view.OwnScope();
  view.from_base_cls = _fForAttrib && (view.of_instance || view.of_class) && !own.IsTopLevelModule() &&
                       !IsSameScope(own, scopes.fLeafScope.For("name"), Engine().Places());
  return view;
}

// ---- one scope

CSuggestionMaker::FactsContext::FactsContext(const FactsView& view, CInferContext& asker) : SubContext(asker) {
  (*this)->SetWholeExpr(view.OwnScope()->ExprIn(ModuleScopeName()), false);
}

// Only the usual request is remembered: one that wants more than words, or fewer names, does the work itself.
py::Object CSuggestionMaker::CacheKey(const FactsView& view) const {
  bool wants_more = _fFullyScopedDict || _fResolvedDict || _fIncompleteDict;
  if (!wants_words || wants_more || _fOnlyTheseNames || _fInvocationKeywordArgsOnly) return {};
  return OfferKey(view, {_fForAttrib, _fIncludeUsed, _fRewriteScopesIfInstanceScope});
}

void CSuggestionMaker::SettleNames(const FactsView& view, Postponed& postponed) {
  if (view.Names().empty()) return;
  Waiting& waiting = postponed.waiting.emplace_back(view, postponed.ctx);
  waiting.cache_key = CacheKey(view);
  if (waiting.cache_key) waiting.known = FindOffer(Engine(), waiting.cache_key, view, waiting.ctx);
  const Offer& known = waiting.known;
  if (known.words) {
    py::Check(PyDict_Merge(Dict().get(), known.words.get(), false));
    if (HidesAll(known.rest)) return postponed.waiting.pop_back();
  }

  for (RecordsByName names = known.words ? known.rest : view.Names(); auto [name, records] : names) {
    if (!records || !MayOffer(view, name)) continue;
    std::optional<OfferedName> offered;
    bool is_hidden = Dict().Contains(name);  // what it is may take long to find out, and nobody wants to know
    if (!is_hidden) offered = Examine(view, name, records, waiting.ctx);
    if (offered) {
      Enter(view, *offered, {});
      waiting.names.push_back(std::move(*offered));
    } else if (is_hidden || waiting.ctx->abandoned) {
      waiting.rest.Set(name, records);
    }
  }
}

bool CSuggestionMaker::HidesAll(const RecordsByName& names) const {
  for (auto [name, records] : names)
    if (!Dict().Contains(name)) return false;
  return true;
}

bool CSuggestionMaker::MayOffer(const FactsView& view, const String& name) const {
  if (_fOnlyTheseNames && !_fOnlyTheseNames.Contains(name)) return false;
  if (name.empty() || name == "return" || name.view().find_first_of(".[") != std::string_view::npos) return false;
  return (view.include_private || !IsPrivateName(name)) && !view.facts->_IsNameFilteredOut(name);
}

// ---- one name

const CKindFilter& CSuggestionMaker::KindsOf(const FactsView& view) const {
  tIsDefinedFlags flags = {.include_used = _fIncludeUsed,
                           .include_names = view.include_names,
                           .include_type_params = view.include_type_params};
  return *_fIsDefinedSupport.For("_GetInfoFilter")._GetInfoFilter(flags, true);
}

std::optional<OfferedName> CSuggestionMaker::Examine(const FactsView& view, const String& name,
                                                     const InfoBytes& records, CInferContext& ctx) const {
  const Location& own_loc = view.OwnScope()->loc;
  Location source_loc, stub_loc;  // where it is first bound
  tIsDefinedLoopData seen;
  for (CInfoBytesIter entries(records, *view.scope, Engine(), ctx, &KindsOf(view)); entries.GetNext();) {
    Location bound_in = _fIsDefinedSupport->ProcessCurrentMatch(entries, name, own_loc, seen);
    if (seen.nonlocal_seen) return {};
    if (Location& first = seen.last_was_set_in_pyi ? stub_loc : source_loc; !first) first = bound_in;
  }
  Location counts_in = _fIsDefinedSupport->WhereDefined(name, records, *view.facts, stub_loc, seen, ctx);
  // What only a stub binds isn't there at run time; but a def with **kwargs takes the keywords that its stub names.
  if (!counts_in || (counts_in != own_loc && !_fInvocationKeywordArgsOnly)) return {};
  if (!source_loc && !stub_loc) return {};
  return OfferedName{name, records, source_loc ? source_loc : stub_loc, seen};
}
