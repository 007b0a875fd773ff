// Telling who listens which scopes have changed: the signal "scopes-modified".
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/scope_dependant_cache.hpp"

using ScopesOfFile = py::SetOf<py::Ref<CScope>>;

static ScopesOfFile ChangedIn(const ChangedDict& changed_dict, const Location& loc) {
  if (!changed_dict) py::NoneHasNo("get");
  ScopesOfFile scopes = changed_dict.Get(loc);
  if (!scopes) changed_dict.Set(loc, scopes = ScopesOfFile::New());
  return scopes;
}

void _AddToChangedDict(const ChangedDict& changed_dict, const py::Ref<CScope>& scope) {
  ChangedIn(changed_dict, scope.For("loc").loc).Add(scope);
}

void _MergeChangedDict(const ChangedDict& dest, const ChangedDict& src) {
  for (auto [loc, scopes] : src) SetUpdate(ChangedIn(dest, loc).get(), scopes.OrNone());
}

bool _ChangedDictHoldsScopes(py::Dict changed_dict) {
  for (auto [loc, scopes] : py::As<py::DictOf<py::Object, py::Object>>(changed_dict.get()))
    for (const py::Object& scope : py::Each(scopes.get()))
      if (!py::NativeOrNull<CScope>(scope.get())) return false;
  return true;
}

py::SetOf<Location> CInfoCacheImpl::PrimaryFilesOf(const Location& secondary) const {
  return py::DictOf<Location, py::SetOf<Location>>(_fReverseSecondaryFiles).Get(secondary);
}

// The facts of a scope include those of its namesakes in the secondary files.
void CInfoCacheImpl::_AddPrimaryFileToChangedDict(const ChangedDict& changed) const {
  std::vector<py::Ref<CScope>> affected;
  for (auto [loc, scopes] : changed)
    if (py::SetOf<Location> primaries = PrimaryFilesOf(loc))
      for (Location primary : primaries)
        for (py::Ref<CScope> scope : scopes) affected.push_back(scope.For("ReplaceLoc").ReplaceLoc(primary));
  for (const py::Ref<CScope>& scope : affected) _AddToChangedDict(changed, scope);
}

void CInfoCacheImpl::_EmitScopesModified(ChangedDict info_changed_dict, ChangedDict incomplete_changed_dict) {
  if (!incomplete_changed_dict) incomplete_changed_dict = ChangedDict::New();
  if (_fDeferScopesModifiedDepth > 0) {
    _MergeChangedDict(ChangedDict(_fPendingInfoChanged), info_changed_dict);
    _MergeChangedDict(ChangedDict(_fPendingIncompleteChanged), incomplete_changed_dict);
    return;
  }
  _AddPrimaryFileToChangedDict(info_changed_dict);
  _AddPrimaryFileToChangedDict(incomplete_changed_dict);
  Emit(this, py::Name<"scopes-modified">(), this, info_changed_dict, incomplete_changed_dict);
}

void CInfoCacheImpl::AnnounceForScopesOf(const FactsKeys& keys) {
  if (keys.empty()) return;
  ChangedDict changed = ChangedDict::New();
  for (const FactsKey& key : keys) _AddToChangedDict(changed, key->for_scope);
  _EmitScopesModified(changed);
}

void CInfoCacheImpl::BeginDeferScopesModified() {
  if (_fDeferScopesModifiedDepth == 0) {
    _fPendingInfoChanged = ChangedDict::New();
    _fPendingIncompleteChanged = ChangedDict::New();
  }
  ++_fDeferScopesModifiedDepth;
}

void CInfoCacheImpl::FlushScopesModified() {
  if (_fDeferScopesModifiedDepth == 0 || --_fDeferScopesModifiedDepth > 0) return;
  ChangedDict info_changed = std::exchange(_fPendingInfoChanged, {});
  ChangedDict incomplete_changed = std::exchange(_fPendingIncompleteChanged, {});
  if (!info_changed.empty() || !incomplete_changed.empty()) _EmitScopesModified(info_changed, incomplete_changed);
}
