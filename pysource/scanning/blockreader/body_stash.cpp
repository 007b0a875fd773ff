#include "pysource/scanning/blockreader/body_stash.hpp"

#include "pysource/facts/blockfacts/scope_dependant_cache.hpp"
#include "pysource/scanning/blockreader/body_finder.hpp"
#include "pysource/scanning/blockreader/scope_logicals.hpp"

void CScannerBodyStash::Init() {
  CDestroyable::Init();
  _destroy_impl();
  auto cache = py::New<CScopeDependantCache>();
  cache->Init(String("_fScopeDependantCache"), py::As<int>(py::GetAttr(self(), py::Name<"kCacheSize">())));
  _fScopeDependantCache = std::move(cache);
}

void CScannerBodyStash::_destroy_impl() {
  if (py::Ref<CScopeDependantCache> cache = _fScopeDependantCache) cache->destroy();
}

Logicals CScannerBodyStash::GetBody(py::Ref<CScope> scope, bool include_comments, bool create) {
  const CScopeDependantCache::Entry* known = _fScopeDependantCache.For("LookupInCache").LookupInCache(scope);
  Logicals body = known ? py::As<Logicals>(known->value) : Logicals();
  if (!body) {
    if (!create || !(body = _FindScope(scope))) return {};
    SetScopeBodyInCache(scope, body);
  }
  return include_comments ? body : _StripComments(py::As<std::vector<Logical>>(body));
}

void CScannerBodyStash::SetScopeBodyInCache(py::Ref<CScope> scope, Logicals body) {
  const bool settled = scope.For("fStableLoc").fStableLoc && scope->fPrimaryScanned;
  _fScopeDependantCache.For("AddToCache").AddToCache(scope, std::move(body), settled ? ScopeSet() : ScopeSet{scope});
}

void CScannerBodyStash::ForgetFile(const Location& loc) {
  _fScopeDependantCache.For("InvalidateScopes").InvalidateScopes(loc, std::array{WildcardScope(loc)});
}

Logicals CScannerBodyStash::_FindScope(py::Ref<CScope> scope) {
  const FileAnalysis analysis = FileAnalysis::Of(scope.For("loc").loc);
  if (!analysis || !analysis.UpdateFromCache()) return {};
  const FileLogicalCache cache = analysis.LogicalCache();
  const Logicals lines = cache.List();
  Py_ssize_t scope_def_i = -1;
  if (!scope->IsTopLevelModule()) {
    const Logical scope_def = analysis.ScopeDefFor(scope->name);
    if (!scope_def) return {};
    scope_def_i = cache.IndexForLineno(scope_def->fFirstLine);
    if (scope_def_i < 0 || scope_def_i >= lines.size() || lines[scope_def_i] != scope_def) return {};
  }
  auto finder = py::New<_CScopeBodyFinder>();
  finder->Init(lines, scope_def_i, true);
  finder->ProcessUntilEnd();
  Logicals body = finder->PopCompletedScopeBody();
  finder->destroy();
  return body;
}

Logicals CScannerBodyStash::_StripComments(std::vector<Logical> logical_list) {
  std::erase_if(logical_list, [](const Logical& line) { return IsCommentLogical(&line.For("fType")); });
  return Logicals::Of(logical_list);
}
