/*
 * Hands out one object for each pair of location and scope name while somebody holds it. Requests
 * from C++ look in a native table of live scopes, then in the dictionaries of _CScopeCache, which
 * makes and registers a scope when neither has it. Neither place owns scopes: the destructor
 * clears the table entry, and a weak reference's callback clears the dictionaries. Filling a scope
 * asks about its location, which can lead back here, so the cache looks again before it registers.
 * MakeScopeSingletons has to run before the first scope is made.
 */
#include "pysource/records/namefacts/scope_cache.hpp"

#include "binding/by_name.hpp"
#include "pysource/records/namefacts/faces.hpp"
#include "pysource/records/namefacts/scope_table.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/guards.hpp"
#include "pysource/text/textkit/textkit.hpp"
#include "pysource/text/uncollected.hpp"

// These names stand without an index, so normalizing and the checks let them through as they are.
static bool IsWholeFile(std::string_view scope_name) {
  return scope_name.empty() || scope_name == kWildcardScope || scope_name == kPackageDirScope;
}

static void CheckIsNormalized(PyObject* scope_name) {
  std::string_view name = py::ViewStr(scope_name);
  if (name.find('|') == name.npos && !IsWholeFile(name))
    py::Raise(PyExc_AssertionError, "scope name missing indices: %R", scope_name);
}
// Stricter than looking for a '|': adding the indices once more must leave the name unchanged.
static void CheckUnspecializedName(PyObject* name) {
  if (!IsWholeFile(py::ViewStr(name)) &&
      EnsureScopeNameIndicies(ScopeName(py::Object::Share(name))) != py::ViewStr(name))
    py::Raise(PyExc_AssertionError, "unspecialized scope name missing indices: %R", name);
}

static void CheckScopeName(PyObject* name, PyObject* unspecialized_name) {
  if (!PyUnicode_Check(name)) py::Raise(PyExc_AssertionError, "Not a str: %R", name);
  std::string_view text = py::ViewStr(name);
  if (!text.empty() && text != kWildcardScope && text[0] != '<' &&
      !IsIdentifierCharAtUtf8Pos(text.data(), 0, PY_SSIZE_T_MAX, true))
    py::Raise(PyExc_AssertionError, "Invalid scope name: %R", name);
  // Two equal names must be one object. IsSpecialized compares pointers, so an equal copy would
  // make a plain scope count as specialized.
  py::Assert(unspecialized_name == name || unspecialized_name == Py_None || !py::Equal(unspecialized_name, name));
}

// Runs even with assertions off, and takes only exact str, no subclass.
static ScopeName RequireStr(PyObject* o) {
  if (!PyUnicode_CheckExact(o)) py::RaiseExpected("str", o);
  return ScopeName(py::Object::Share(o));
}

void FillScope(CScope& scope, PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name, CScope* parent,
               CScope* unspecialized) {
  if (py::gAssertions) CheckScopeName(scope_name, unspecialized_name);
  scope.loc = py::As<Location>(loc);
  scope.name = RequireStr(scope_name);
  // None leaves the name empty, and UnspecializedName works it out when first asked.
  scope._unspecialized_name = unspecialized_name == Py_None ? nullptr : RequireStr(unspecialized_name);
  scope._cached_hash_value = {};
  scope._fParent = py::Ref<CScope>(parent);
  scope._fUnspecialized = py::Ref<CScope>(unspecialized);
  // Needs the location set above. The answer may come from code that makes other scopes, even one
  // for this same pair.
  scope.fStableLoc = _ClassifyStableLoc(scope.loc);
  scope.fPrimaryScanned = false;
}

static py::Object Normalized(PyObject* scope_name) {
  bool is_whole_file = py::Length(scope_name) == 0 || IsWholeFile(GetUtf8PtrAndSize(scope_name));
  return is_whole_file ? py::Object::Share(scope_name)
                       : VeryArgument<&EnsureScopeNameIndicies, AnyText>(py::As<AnyText>(scope_name));
}

py::Ref<CScope> _CScopeCache::Get(PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name, PyObject* parent,
                                  PyObject* unspecialized) {
  return GetNormalized(loc, Normalized(scope_name).get(), unspecialized_name, parent, unspecialized);
}

// The result is a counted reference, so the scope can't go while the caller works with it.
static py::Ref<CScope> Referent(PyObject* ref) {  // empty when the scope is gone
  PyObject* alive;
  py::Check(PyWeakref_GetRef(ref, &alive));
  return py::Convert<py::Ref<CScope>>::From(py::Object::Adopt(alive).OrNone(), nullptr);
}

py::Ref<CScope> _CScopeCache::FindLive(PyObject* key) {
  py::Object ref = py::Lookup(_fScopeDict.get(), key);
  if (!ref) return {};
  auto scope = Referent(ref.get());
  // A dead entry is cleared at once, without waiting for its callback, so that a new scope can
  // take the key.
  if (!scope) _Remove(ref.get(), key);
  return scope;
}

py::Ref<CScope> _CScopeCache::GetNormalized(PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name,
                                            PyObject* parent, PyObject* unspecialized) {
  if (py::gAssertions && unspecialized_name != Py_None) CheckUnspecializedName(unspecialized_name);
  py::Object key = LeaveToReferenceCount(py::Object::Take(PyTuple_Pack(2, loc, scope_name)));
  if (auto scope = FindLive(key.get())) return scope;

  if (py::gAssertions) CheckIsNormalized(scope_name);  // a live scope has passed this
  auto scope = py::New<CScope>();
  FillScope(*scope, loc, scope_name, unspecialized_name, py::Convert<CScope*>::From(parent, nullptr),
            py::Convert<CScope*>::From(unspecialized, nullptr));
  // FillScope may have led to the same pair being registered. The registered scope wins and this
  // one is dropped, or there would be two objects for one pair. The winner was made during
  // classification and so got false for fStableLoc; the real answer is copied to it.
  if (auto made_meanwhile = FindLive(key.get())) {  // by the location cache, when it was asked about the location
    made_meanwhile->fStableLoc = scope->fStableLoc;
    return made_meanwhile;
  }
  // The same value as CScope::Hash would give, taken from the key at hand.
  scope->_cached_hash_value([&] { return py::Hash(key.get()); });
  if (!ref_callback_) ref_callback_ = py::BoundMethod<"_CB_RefDealloc">(this);
  // Safe only while scopes are unknown to the collector: it can't call back by a reference that it doesn't know.
  py::Object ref = LeaveToReferenceCount(py::Object::Take(PyWeakref_NewRef(scope.get(), ref_callback_.get())));
  py::SetItem(_fScopeDict.get(), key.get(), ref.get());
  // Storing the reference hashes it while its scope is alive. A weak reference remembers its hash,
  // so _Remove can still find this entry after the scope has gone.
  py::SetItem(_fWeakRefDict.get(), ref.get(), key.get());
  return scope;
}

// Called by the interpreter when a scope goes, in the middle of whatever released it. The key is found through the
// reference: the entry may belong to a newer scope already.
void _CScopeCache::_Remove(PyObject* ref, PyObject* key) {
  // Holds the key through the call, since popping an entry releases the dictionary's own reference
  // to it.
  py::Object own_key = py::Object::ShareUnlessNone(key);
  if (ref != Py_None) {
    PyObject* registered;
    // A missing entry is no error and leaves registered null. Suppose FindLive has removed a dead
    // reference and a new scope has taken the key: a late callback for the old reference finds
    // nothing here, gets no key, and leaves the new entry alone.
    py::Check(PyDict_Pop(_fWeakRefDict.get(), ref, &registered));
    py::Object popped = py::Object::Adopt(registered);
    if (!own_key) own_key = popped;
  }
  if (own_key) py::Check(PyDict_Pop(_fScopeDict.get(), own_key.get(), nullptr));
}

void _CScopeCache::ReclassifyStableLocs() {
  py::Object refs = py::Object::Take(PyDict_Values(_fScopeDict.get()));  // a copy: scopes come and go meanwhile
  for (py::Object ref : py::Each(refs.get())) {
    auto scope = Referent(ref.get());
    if (!scope) continue;
    // Cleared before asking, so a scope whose classification fails stays not stable. Its scan no
    // longer counts as done either.
    scope->fStableLoc = scope->fPrimaryScanned = false;
    try {
      scope->fStableLoc = _ClassifyStableLoc(scope->loc);
    } catch (const py::Error& error) {  // its location, which nobody has looked at before, is something else
      // Errors outside Exception, such as KeyboardInterrupt, still go out.
      if (!error.Is(PyExc_Exception)) throw;
    }
  }
}

// ---- the process's cache

static py::Variable gScopeCache;
static _CScopeCache& ScopeCache() { return *py::Native<_CScopeCache>(gScopeCache.get()); }

void MakeScopeSingletons(py::Module& m) {
  gScopeCache = py::New<_CScopeCache>();
  LeaveToReferenceCount(ScopeCache()._fScopeDict), LeaveToReferenceCount(ScopeCache()._fWeakRefDict);
  m.Add("scopenameops", scopenameops = py::New<_CScopeNameOps>());
}

static ScopeTable& LiveScopes() {  // never destroyed: scopes go until the very end
  static auto* const table = new ScopeTable;
  return *table;
}
// The table holds bare pointers, so a scope has to leave it before its memory goes. This also runs
// for a scope that GetNormalized dropped, which was never added.
CScope::~CScope() { LiveScopes().Remove(this); }

py::Ref<CScope> CachedNormalizedScope(PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name, CScope* parent,
                                      CScope* unspecialized) {
  // The quick way is only for an exact str with no unspecialized name; other requests go through
  // the cache and its checks.
  if (PyUnicode_CheckExact(scope_name) && unspecialized_name == Py_None)
    if (CScope* scope = LiveScopes().Find(loc, scope_name)) return py::Ref<CScope>(scope);
  auto scope = ScopeCache().GetNormalized(loc, scope_name, unspecialized_name, parent ? parent->self() : Py_None,
                                          unspecialized ? unspecialized->self() : Py_None);
  // The scope may be in the table already, when the quick way was skipped or a nested request
  // added it. One that Get made enters the table on its first request through here.
  if (!LiveScopes().Find(scope->loc.OrNone(), scope->name.get())) LiveScopes().Add(scope.native());
  return scope;
}
py::Ref<CScope> CachedScope(PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name, CScope* parent,
                            CScope* unspecialized) {
  py::Assert(scope_name != Py_None);
  return CachedNormalizedScope(loc, Normalized(scope_name).get(), unspecialized_name, parent, unspecialized);
}

py::Ref<CScope> NormalizedScope(const Location& loc, const ScopeName& scope_name, const ScopeName& unspecialized_name,
                                CScope* parent, CScope* unspecialized) {
  // For a live scope the other arguments are ignored, even if it hasn't filled those fields yet.
  if (scope_name)
    if (CScope* scope = LiveScopes().Find(loc.OrNone(), scope_name.get())) return py::Ref<CScope>(scope);
  // A name without subscripts is told by being its own unspecialized name, the very object.
  const ScopeName& plain = unspecialized_name == scope_name ? scope_name : unspecialized_name;
  return CachedNormalizedScope(loc.OrNone(), scope_name.OrNone(), plain.OrNone(), parent, unspecialized);
}
py::Ref<CScope> Scope(const Location& loc, const ScopeName& scope_name, const ScopeName& unspecialized_name,
                      CScope* parent, CScope* unspecialized) {
  py::Assert(bool(scope_name));
  // Adds the indices first, because the table and the dictionaries are searched by the normalized
  // name.
  return NormalizedScope(loc, IsWholeFile(scope_name) ? scope_name : EnsureScopeNameIndicies(scope_name),
                         unspecialized_name, parent, unspecialized);
}
py::Ref<CScope> GlobalScope(const Location& loc) { return NormalizedScope(loc, ModuleScopeName()); }
py::Ref<CScope> WildcardScope(const Location& loc) { return NormalizedScope(loc, WildcardScopeName()); }
void ReclassifyStableLocs() { ScopeCache().ReclassifyStableLocs(); }

bool _ClassifyStableLoc(const Location& loc) {
  // The location cache makes scopes while it answers: those count as not stable, which only costs tracking them.
  static bool is_classifying = false;
  if (!loc || is_classifying) return false;
  is_classifying = true;
  // Resets the flag on an exception too; otherwise each later location would count as not stable.
  absl::Cleanup done = [] { is_classifying = false; };
  auto stash = GetLocCache();
  return stash->IsBuiltinLoc(loc) || stash->IsTypeshedPyi(loc) || stash->IsStdlibModule(loc);
}
