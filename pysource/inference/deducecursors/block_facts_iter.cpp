// The order of the walk, and its lexical part.
#include "pysource/inference/deducecursors/block_facts_iter.hpp"

#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/records/placestash/placestash.hpp"

// Sets every part of the walk anew, because iterators are reused from a pool and Clear calls this
// with nulls. A null scope, or one without a location, skips the choice of a start.
void CBlockFactsIter::_Init(CScope* scope, CDeduceCore* engine, CInferContext* ctx, ScopeWalk walk) {
  Borrow(engine, ctx);
  _fNextScope = fLeafScope = py::Ref<CScope>(scope);
  fFallbackLeafLoc = std::move(walk.fallback_leaf_loc);
  _fIncludeBuiltins = walk.include_builtins && !walk.attrib_resolution;
  _fAttribResolution = walk.attrib_resolution;
  _fLeafOnly = walk.leaf_only;
  _fSkipImportStar = walk.skip_import_star;
  fLeafIsInstance = fLeafIsClass = fLeafIsDefLine = _fLexicalDefSeen = false;
  _fInfoForNextScope = {};
  _fPendingNextInfoList.Clear();
  later_.Clear();
  _fRemainingClassScopeList.Clear();
  _fPairsSeen.clear();
  HandOut({}, false, false);
  if (scope && scope->loc) _InitNonBlank();
}

// Chooses the start by the kind of leaf. An instance fills the pending facts at once, a class
// fills the queue of classes, a def goes straight to its type, and a module or a search for names
// begins the lexical walk.
void CBlockFactsIter::_InitNonBlank() {
  py::Ref<CScope> leaf(&Leaf());
  if (_fAttribResolution && leaf->IsInstance()) {
    fLeafIsInstance = true;
    // Without a next scope there is no lexical walk, and the iterator ends after the pending
    // facts.
    _fNextScope = {};
    return _AddInstanceScopesToExtraList(*leaf, fFallbackLeafLoc);
  }

  fLeafIsDefLine = ScopeNameOps().IsDefLinePseudoName(leaf->name);
  Facts facts = _FetchScope(*leaf, /*add_extra=*/false);
  if (!facts) {
    if (!_fPendingNextInfoList.empty()) return;  // a package that has only its modules
    _fNextScope = {};
    // The caller still gets one entry without facts before the end.
    return _fPendingNextInfoList.Push({});
  }
  if (!leaf->IsTopLevelModule() && !fLeafIsDefLine) {
    _fLexicalDefSeen = _IsDefScope(*facts);
    fLeafIsClass = !_fLexicalDefSeen;
  }

  if (!_fAttribResolution || leaf->IsTopLevelModule()) {
    // The leaf's facts wait here while its star imports are put off. GetNext leaves the pending
    // facts alone as long as this is set, which brings out the leaf before its imports.
    _fInfoForNextScope = facts;
    return Defer({.extras_of = facts});
  }
  _fNextScope = {};
  if (fLeafIsClass) _InitForClassAttribResolution(facts);
  else Defer({.extras_of = {}, .is_def = true});  // the locals of a def are not its attributes
}

// Takes from the first source that has something: the pending facts, refilled from later_ when
// they run out, then the queued classes, then the lexical scopes.
const Facts* CBlockFactsIter::GetNext() {
  if (!_fInfoForNextScope) {
    while (_fPendingNextInfoList.empty() && !later_.empty()) CatchUp(later_.Pop());
    if (!_fPendingNextInfoList.empty()) return HandOut(_fPendingNextInfoList.Pop(), true, false);
  }
  if (!_fRemainingClassScopeList.empty()) {
    py::Ref<CScope> base = _fRemainingClassScopeList.Pop();
    // Behind the last class comes the type of the leaf, which an empty Later stands for.
    if (_fRemainingClassScopeList.empty()) Defer({});
    Facts facts = _FetchScope(base.For("loc"), /*add_extra=*/false);
    // NamedTuple and TypedDict are defs in the source of typing, and their locals are nobody's attributes.
    if (facts && IsDefKind(facts->scope_kind) && Engine().Places().IsTypingLoc(base->loc))
      facts = _FetchScope(*base->ReplaceLoc(Engine().Places().GetTypingPyiLoc()), /*add_extra=*/false);
    return HandOut(facts, true, false);
  }
  if (_fNextScope) return NextLexicalScope();
  // This empties all queues and scopes, so a further call gives null again.
  Clear();
  return nullptr;
}

// The result points to fCurrBlockFacts, so the next step of the walk overwrites what it points to.
const Facts* CBlockFactsIter::HandOut(Facts facts, bool include_names, bool include_type_params) {
  fCurrIncludeNames = include_names;
  fCurrIncludeTypeParams = include_type_params;
  fCurrBlockFacts = std::move(facts);
  return &fCurrBlockFacts;
}

const Facts* CBlockFactsIter::NextLexicalScope() {
  py::Ref<CScope> scope = _fNextScope;
  // Facts that were fetched ahead have had their extras put off already; only a fetch made here
  // has to ask for them.
  Facts facts = _fInfoForNextScope ? std::move(_fInfoForNextScope) : _FetchScope(*scope, /*add_extra=*/true);
  if (!facts) HandOut({}, false, false);
  else if (ScopeOf(*facts).IsTopLevelModule()) HandOut(facts, true, false);
  else HandOut(facts, !_fLexicalDefSeen || _IsDefScope(*facts), true);

  if (_fLeafOnly) _fNextScope = {};
  else std::tie(_fNextScope, _fInfoForNextScope) = _GetNextScope(*scope);
  if (_fInfoForNextScope) Defer({.extras_of = _fInfoForNextScope});
  return &fCurrBlockFacts;
}

// Goes outwards through the parents, passing over those without facts, then to the module and at
// last to the builtins. Null facts tell NextLexicalScope to fetch the scope itself.
std::pair<py::Ref<CScope>, Facts> CBlockFactsIter::_GetNextScope(CScope& scope) {
  if (!_fAttribResolution && !scope.IsTopLevelModule()) {
    for (py::Ref<CScope> around = scope.Parent(); !around->IsTopLevelModule(); around = around->Parent())
      if (Facts facts = Engine().GetBlockFacts(*around, Context())) {
        // Set before the scope is handed out, and never reset on the way. For a class D in a def f
        // in a class C, D and f show their names, but C, reached after f, shows only type
        // parameters.
        _fLexicalDefSeen |= _IsDefScope(*facts);
        return {around, facts};
      }
    return {Leaf().ModuleScope(), nullptr};
  }

  CPlaceStash& places = Engine().Places();
  py::Ref<CScope> builtins = places.GetBuiltinScope();
  // The builtins are the last scope, and a leaf in their own file doesn't get them a second time.
  if (&scope == builtins.native()) return {};
  if (_fIncludeBuiltins && !places.IsBuiltinLoc(Leaf().loc)) return {builtins, nullptr};
  // The names of a module are followed by the attributes of its type.
  if (_fAttribResolution && !Leaf().IsInstance()) Defer({});
  return {};
}

Facts CBlockFactsIter::_FetchScope(CScope& scope, bool add_extra) {
  if (!scope.loc) return {};
  Facts facts = Engine().GetBlockFacts(scope, Context());
  if (!facts && fFallbackLeafLoc && scope.loc == Leaf().loc)
    facts = Engine().GetBlockFacts(*scope.ReplaceLoc(fFallbackLeafLoc), Context());
  if (scope.IsTopLevelModule()) {
    // Noted so that a star import that leads back to this module can be recognized. An init file
    // without facts still brings in what its package holds.
    if (facts) _fPairsSeen.push_back({.loc = scope.loc});
    else if (CPlaceStash::IsInitFile(scope.loc)) _AddImplicitPackageInfoToExtraList(scope.loc);
  }
  if (facts && add_extra) Defer({.extras_of = facts});
  return facts;
}

bool CBlockFactsIter::_IsDefScope(CBlockFacts& block_facts) {
  // When the facts don't tell their kind, the engine is asked about the same scope in the leaf's
  // file.
  if (block_facts.scope_kind) return IsDefKind(block_facts.scope_kind);
  return Engine().GetIsDef(*ScopeOf(block_facts).ReplaceLoc(Leaf().loc), Context());
}

void CBlockFactsIter::_AddToPendingList(const Facts& info, bool add_extra) {
  _fPendingNextInfoList.Push(info);
  // The extras are put off and not added here, which keeps them behind the facts just pushed.
  if (add_extra) Defer({.extras_of = Facts(&info.For("GetInfoBytes"))});
}

// Python can look at what is pending, so for it nothing is put off.
void CBlockFactsIter::Defer(Later later) {
  if (IsHeldByPython()) CatchUp(later);
  else later_.Push(std::move(later));
}

void CBlockFactsIter::CatchUp(const Later& later) {
  if (later.extras_of) _AddExtraToPendingList(*later.extras_of);
  else _AddNonInstanceScopeBasesToExtraList(later.is_def);
}

int CBlockFactsIter::VisitReferences(visitproc visit, void* arg) {
  if (int stop = py::VisitEach(visit, arg, fFallbackLeafLoc, fCurrBlockFacts, _fInfoForNextScope)) return stop;
  for (const Facts& facts : _fPendingNextInfoList.items) Py_VISIT(facts.get());
  return Cursor::VisitReferences(visit, arg);
}

void CBlockFactsIter::DropReferences() {
  Clear();
  Cursor::DropReferences();
}
