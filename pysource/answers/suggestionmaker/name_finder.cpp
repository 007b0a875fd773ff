#include "pysource/answers/suggestionmaker/name_finder.hpp"

#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/info_bytes_iter.hpp"

void CSingleScopeNameFinder::Init(py::Ref<CDeduceCore> engine) {
  CDestroyable::Init();
  for (Names* names : {&fNamesUsed, &fDefinedNames, &fFromFutureNames, &_fNamesToSkip}) *names = Names::New();
  _fEngine = std::move(engine);
  _fIncludePrivate = _fIncludeDotted = _fIncludeSubscripted = true;
  _fNamesForKind =
      py::ListOf<Names>(py::Object::Take(PySequence_Repeat(py::ListOf<Names>::Of(std::array<Names, 1>()).get(), 256)));
  _fIsDefinedSupport = _fEngine.For("_fIsDefinedSupport")._fIsDefinedSupport;
}

void CSingleScopeNameFinder::Find(CBlockFacts& info, bool inst_names, CInferContext& ctx) {
  RecordsByName names = inst_names ? info.inst_type_equivs : info.type_equivs;
  if (!names) return;
  py::Ref<CScope> scope = info.key.For("for_scope").for_scope;
  if (scope.For("IsInstance").IsInstance() && !inst_names) scope = scope->ClassForInstance();
  for (auto [name, records] : names)
    if (records && !Skips(info, name)) _MaybeAddSingleName(info, name, records, *scope, ctx);
}

bool CSingleScopeNameFinder::Skips(const CBlockFacts& info, const String& name) const {
  auto holds = [&](char c) { return name.view().find(c) != std::string_view::npos; };
  return (!_fIncludeDotted && holds('.')) || (!_fIncludeSubscripted && holds('[')) || name == "return" ||
         _fNamesToSkip.Contains(name) || (!_fIncludePrivate && IsPrivateName(name)) || info._IsNameFilteredOut(name);
}

void CSingleScopeNameFinder::_MaybeAddSingleName(CBlockFacts& info, const String& name, const InfoBytes& records,
                                                 CScope& scope, CInferContext& ctx) {
  py::Ref<CIsDefinedSupport> definedness(&_fIsDefinedSupport.For("ProcessCurrentMatch"));
  Location own_loc = info.key.For("for_scope").for_scope.For("loc").loc;
  tIsDefinedLoopData seen;
  CInfoBytesIter entries(records, scope, _fEngine.For("_fLocCache"), ctx);
  for (const InfoEntry& entry : entries) {
    char kind = entry.kind();
    bool is_from_future = kind == kFromImportKind && _IsFromFutureImportName(entry.record);
    if (is_from_future) fFromFutureNames.Add(name);
    if (is_from_future || kind == kGetKind) fNamesUsed.Add(name);
    if (kind == kGetKind) continue;
    definedness->ProcessCurrentMatch(entries, name, own_loc, seen);
    if (kind != kSetKind && kind != kSetTypeHintKind) AddUnderKind(kind, name);
  }
  if (definedness->WhereDefined(name, records, info, /*pyi_loc=*/{}, seen, ctx) == own_loc) fDefinedNames.Add(name);
}

void CSingleScopeNameFinder::AddUnderKind(unsigned char kind, const String& name) {
  while (_fNamesForKind.size() <= kind) _fNamesForKind.Append({});
  if (!_fNamesForKind[kind]) py::Check(PyList_SetItem(_fNamesForKind.get(), kind, Names::New().release()));
  _fNamesForKind[kind].Add(name);
}

CSingleScopeNameFinder::Names CSingleScopeNameFinder::GetNamesForKind(Py_ssize_t kind) const {
  return kind >= 0 && kind < _fNamesForKind.size() ? _fNamesForKind[kind] : Names();
}

CSingleScopeNameFinder::Names CSingleScopeNameFinder::GetNamesForKinds(std::span<const Py_ssize_t> kinds) const {
  Names all;
  for (Py_ssize_t kind : kinds)
    if (Names names = GetNamesForKind(kind))
      all = all ? Names(py::Object::Take(PyNumber_Or(all.get(), names.get()))) : names;
  return all;
}
