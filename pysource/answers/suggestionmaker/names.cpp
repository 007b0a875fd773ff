// Which names are offered: the first record that defines a name wins.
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

void CSuggestionMaker::_AddToCompletionNames(CBlockFactsIter& scopes, CInferContext& ctx) {
  AllWaiting waiting;
  SettleNames(scopes, waiting, ctx);
  FindWords(waiting);
}

void CSuggestionMaker::SettleNames(CBlockFactsIter& scopes, AllWaiting& waiting, CInferContext& ctx) {
  py::Ref<CScope> insider = ScopeThatSeesPrivateNames(ctx);
  for (Facts facts : scopes) {
    if (!facts) continue;
    RecordView own = ViewOf(scopes, facts, false);
    own.include_private = !_fVisibleFrom || own.scope == insider;
    SettleNames(own, waiting, ctx);
    if (!own.of_instance || own.imported) continue;
    RecordView of_instances = ViewOf(scopes, facts, true);
    of_instances.include_private = own.include_private;
    SettleNames(of_instances, waiting, ctx);
  }
}

// The innermost class around the place of the request.
py::Ref<CScope> CSuggestionMaker::ScopeThatSeesPrivateNames(CInferContext& ctx) const {
  if (!_fVisibleFrom) return {};
  py::Ref<CScope> scope = _fVisibleFrom->scope.For("ChildScope").ChildScope(_fVisibleFrom->name);
  while (!scope->IsTopLevelModule() && Engine().GetIsDef(*scope, ctx)) scope = scope->Parent();
  return scope->IsTopLevelModule() ? nullptr : scope;
}

RecordView CSuggestionMaker::ViewOf(const CBlockFactsIter& scopes, const Facts& facts, bool inst_names) const {
  RecordView view = {.facts = facts,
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

// ---- one record

CSuggestionMaker::Waiting::Waiting(RecordView view, CInferContext& asker) : view(std::move(view)), ctx(asker) {
  ctx->SetWholeExpr(this->view.OwnScope()->ExprIn(ModuleScopeName()), false);
}

void CSuggestionMaker::_AddNamesFromInfoBytesDict(const RecordView& view, CInferContext& ctx) {
  AllWaiting waiting;
  SettleNames(view, waiting, ctx);
  FindWords(waiting);
}

// Only the usual request: one that wants more than words, or fewer names, does the work itself.
bool CSuggestionMaker::MayRemember() const {
  return wants_words && !_fOnlyTheseNames && !_fInvocationKeywordArgsOnly && !_fFullyScopedDict && !_fResolvedDict &&
         !_fIncompleteDict;
}

void CSuggestionMaker::SettleNames(const RecordView& view, AllWaiting& waiting, CInferContext& ctx) {
  if (view.Names().empty()) return;
  py::Object key =
      MayRemember() ? OfferKey(view, _fForAttrib + 2 * _fIncludeUsed + 4 * _fRewriteScopesIfInstanceScope) : nullptr;
  if (Completions offer = key ? FindOffer(Engine(), key, ctx) : nullptr) {
    py::Check(PyDict_Merge(Dict().get(), offer.get(), false));
    return;
  }
  Waiting& record = waiting.emplace_back(view, ctx);
  record.cache_key = key;
  py::TupleOf<String> no_words = DomainWords().Tuple();
  for (RecordsByName names = view.Names(); auto [name, records] : names) {
    if (!records || !MayOffer(view, name)) continue;
    bool is_first = !Dict().Contains(name);
    if (!is_first && !key) continue;  // an offer that is remembered must be whole
    std::optional<OfferedName> offered = Examine(view, name, records, record.ctx);
    if (!offered) continue;
    if (is_first) Dict().Set(name, no_words);
    record.names.push_back(std::move(*offered));
    record.is_first.push_back(is_first);
  }
}

bool CSuggestionMaker::MayOffer(const RecordView& view, const String& name) const {
  if (_fOnlyTheseNames && !_fOnlyTheseNames.Contains(name)) return false;
  if (name.empty() || name == "return" || name.view().find_first_of(".[") != std::string_view::npos) return false;
  return (view.include_private || !IsPrivateName(name)) && !view.facts->_IsNameFilteredOut(name);
}

// ---- one name

bool CSuggestionMaker::_MaybeAddSingleName(const RecordView& view, const String& name, const InfoBytes& records,
                                           CInferContext& ctx) {
  std::optional<OfferedName> offered = Examine(view, name, records, ctx);
  if (offered) Enter(view, *offered, MeaningOf(view, *offered, ctx));
  return offered.has_value();
}

const CKindFilter& CSuggestionMaker::KindsOf(const RecordView& view) const {
  tIsDefinedFlags flags = {.include_used = _fIncludeUsed,
                           .include_names = view.include_names,
                           .include_type_params = view.include_type_params};
  return *_fIsDefinedSupport.For("_GetInfoFilter")._GetInfoFilter(flags, true);
}

std::optional<OfferedName> CSuggestionMaker::Examine(const RecordView& view, const String& name,
                                                     const InfoBytes& records, CInferContext& ctx) const {
  const Location& own_loc = view.OwnScope()->loc;
  Location source_loc, stub_loc;  // where it is first bound
  tIsDefinedLoopData seen;
  for (CInfoBytesIter entries(records, *view.scope, Engine(), ctx, &KindsOf(view)); entries.GetNext();) {
    Location bound_in = _fIsDefinedSupport->ProcessCurrentMatch(entries, name, own_loc, seen);
    if (seen.nonlocal_seen) return {};
    if (Location& first = seen.last_was_set_in_pyi ? stub_loc : source_loc; !first) first = bound_in;
  }
  Location counts_in =
      _fIsDefinedSupport->_IsDefinedFromCompleteLoopData(name, records, *view.facts, stub_loc, seen, ctx);
  // What only a stub binds isn't there at run time; but a def with **kwargs takes the keywords that its stub names.
  if (!counts_in || (counts_in != own_loc && !_fInvocationKeywordArgsOnly)) return {};
  if (!source_loc && !stub_loc) return {};
  return OfferedName{name, records, source_loc ? source_loc : stub_loc, seen};
}
