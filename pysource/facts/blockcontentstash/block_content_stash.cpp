#include "pysource/facts/blockcontentstash/block_content_stash.hpp"

#include "pysource/records/namefacts/scope.hpp"
#include "pysource/text/quickreach/quickreach.hpp"

void CBlockContentStash::Init(const Lines& logical_list) {
  CDestroyable::Init();
  _fLogicalList = logical_list;
  _fBlockContentStash = decltype(_fBlockContentStash)::New();
  _fScopeBodyWithCommentsCache = decltype(_fScopeBodyWithCommentsCache)::New();
  _fScopeDefCache = decltype(_fScopeDefCache)::New();
}

void CBlockContentStash::_destroy_impl() {
  _fBlockContentStash = _fScopeBodyWithCommentsCache = {};
  _fScopeDefCache = {};
  header_positions_.clear();
}

template <class Found>
static Found LookUpOrFind(py::DictOf<ScopeName, Found> cache, const ScopeName& scope_name, auto find) {
  const ScopeName key = EnsureScopeNameIndicies(scope_name);
  if (!cache) py::NoneHasNo("get");
  Found found = cache.Get(key);
  if (!found) cache.Set(key, found = find(key));
  return found;
}

Lines CBlockContentStash::GetBodyOfScope(const ScopeName& scope_name, bool include_comments) {
  return LookUpOrFind(include_comments ? _fScopeBodyWithCommentsCache : _fBlockContentStash, scope_name,
                      [&](const ScopeName& key) { return _FindBodyOfScopeDef(GetScopeDef(key), include_comments); });
}

Line CBlockContentStash::GetScopeDef(const ScopeName& scope_name) {
  return LookUpOrFind(_fScopeDefCache, scope_name, [&](const ScopeName& key) { return _FindScopeDef(key); });
}

static HeaderPositions FindHeaders(const Lines& body) {
  HeaderPositions positions;
  for (Py_ssize_t i = 0; i < body.size(); ++i)
    if (Line line = LineAt(body, i); line->fLocalScopeName) positions.try_emplace(line->fLocalScopeName, i);
  return positions;
}

// The positions are only believed where the line bears them out: an edit may have renamed it since.
static Line HeaderNamed(const ScopeName& leaf, const Lines& body, const HeaderPositions& positions) {
  const auto found = positions.find(leaf);
  if (found == positions.end() || found->second >= body.size()) return {};
  Line line = LineAt(body, found->second);
  return line->fLocalScopeName == leaf ? line : Line();
}

Line CBlockContentStash::_FindScopeDef(const ScopeName& scope_name) {
  if (scope_name.empty()) return {};
  py::Recursion deeper;
  auto [parent, leaf] = ParentAndLeafScopeNames(scope_name);
  const Lines body = GetBodyOfScope(parent);
  HeaderPositions& positions = header_positions_[parent];
  if (Line header = HeaderNamed(leaf, body, positions)) return header;
  positions = FindHeaders(body);
  if (Line header = HeaderNamed(leaf, body, positions)) return header;
  py::Raise(PyExc_KeyError, "No logical found for scope name: %R", scope_name.get());
}

Lines CBlockContentStash::_FindBodyOfScopeDef(const Line& scope_def, bool include_comments) const {
  constexpr int kNone = -1;
  Py_ssize_t start = 0;
  if (scope_def) {
    if (!IsScopeStartLogical(*scope_def))
      py::Raise(PyExc_ValueError, "logical must start a scope: %R", scope_def.get());
    start = FindIndexOfLogical(_fLogicalList, scope_def.get()) + 1;
    if (start == 0) py::Raise(PyExc_IndexError, "scope defining logical is not in logical list");
  }
  const int header_indent = scope_def ? scope_def->fIndentLevel : kNone;
  int nested_header_indent = kNone;
  Lines body = Lines::New();
  for (Py_ssize_t i = start, count = CountLines(_fLogicalList); i < count; ++i) {
    Line line = LineAt(_fLogicalList, i);
    if (IsCommentLine(*line)) {
      if (include_comments) body.Append(line);
    } else if (line->fIndentLevel <= header_indent) {
      break;
    } else if (nested_header_indent == kNone || line->fIndentLevel <= nested_header_indent) {
      nested_header_indent = IsScopeStartLogical(*line) ? line->fIndentLevel : kNone;
      body.Append(line);
    }
  }
  return body;
}

void CBlockContentStash::Clear(const std::vector<ScopeName>& scope_names) {
  for (const ScopeName& name : scope_names) {
    const bool is_all = name == WildcardScopeName();
    if (!_fScopeDefCache) py::NoneHasNo(is_all ? "clear" : "pop");
    auto clear = [&](const auto... caches) { ((is_all ? caches.Clear() : void(caches.Erase(name))), ...); };
    clear(_fBlockContentStash, _fScopeBodyWithCommentsCache, _fScopeDefCache);
    if (is_all) return header_positions_.clear();
    header_positions_.erase(name);
  }
}
