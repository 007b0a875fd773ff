/*
 * Hands scopes, the scope cache, fully scoped names and location prefixes to Python. The Register
 * functions describe classes or functions to a module, and the static functions and lambdas adapt
 * Python arguments and results to the native calls. Scopes asked for by location and name go
 * through CachedScope, also when a term is built or a scope is copied, so that one scope can be
 * shared by many holders. That is why a cached scope refuses to be filled again and why its fields
 * are read-only here. Several of the prefix functions hand the caller's own object back when
 * nothing changed.
 */
#include "binding/by_name.hpp"
#include "pysource/records/namefacts/faces.hpp"
#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/namefacts/location_prefixes.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/records/namefacts/scope_cache.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/textkit/textkit.hpp"

// Scopes come from the cache. Without assertions a call of the class still makes one, outside the cache.
static void InitScope(CScope& scope, PyObject* loc, PyObject* scope_name, PyObject* unspecialized_name) {
  py::Assert(false);
  // Weak references mark a scope that the cache holds. Running __init__ on it again would change
  // its loc and name while the cache still finds it under the old ones, so it is refused even when
  // the assertion above is off.
  if (scope.weak_references) py::Raise(PyExc_TypeError, "a scope of the cache doesn't change");
  FillScope(scope, loc, scope_name, unspecialized_name);
}

// Gives Python's own answer as an object, since a rich comparison needn't return a bool; callers
// that need a yes or no pass it through py::IsTrue. An empty handle is compared as None.
static py::Object Compared(const py::Object& a, const py::Object& b, int operation) {
  return py::Object::Take(PyObject_RichCompare(a.OrNone(), b.OrNone(), operation));
}

// For >, <= and >= the answer is NotImplemented, upon which Python tries the mirrored operation on
// the other operand. So a > b between two scopes is worked out as b < a, while a <= b ends in a
// TypeError.
static py::Object CompareScopes(CScope& own, PyObject* other, int operation) {
  if (operation != Py_EQ && operation != Py_NE && operation != Py_LT) return py::Object::Share(Py_NotImplemented);
  auto* scope = py::NativeOrNull<CScope>(other);
  if (operation == Py_LT) {  // holds only when both are less: no order to sort by
    // An object of another type and the scope itself are simply not less, so < gives False here
    // instead of an error.
    if (!scope || scope == &own) return py::ToPython(false);
    py::Object less = Compared(own.loc, scope->loc, Py_LT);
    // Works like Python's "and": a false answer for the locs is returned as it is, and the names
    // are compared only when the locs are less. With equal locs the result stays false even for
    // the names "a" and "b".
    return py::IsTrue(less.get()) ? Compared(own.name, scope->name, Py_LT) : less;
  }
  // An operand of another type gives a null scope, which is stopped before its fields are read and
  // counts as unequal.
  bool equal = scope == &own || (scope && own.loc == scope->loc && PyUnicode_Equal(own.name.get(), scope->name.get()));
  // One expression serves both operations: for equal scopes == gives true == true, thus True, and
  // != gives true == false, thus False.
  return py::ToPython(equal == (operation == Py_EQ));
}

// Compares terms by loc, scope_name, name and type_hint, and leaves operations other than ==, !=
// and < to Python as CompareScopes does. An operand of another type is unequal and not less.
static py::Object CompareTerms(CFullyScopedName& own, PyObject* other, int operation) {
  if (operation != Py_EQ && operation != Py_NE && operation != Py_LT) return py::Object::Share(Py_NotImplemented);
  auto* expr = py::NativeOrNull<CFullyScopedName>(other);
  if (operation == Py_EQ && expr && Term(&own) == Term(expr)) return py::ToPython(true);  // as in every cache's hit
  // The parameter hides the outer operation, so that != can ask for holds(Py_EQ) and negate the
  // answer. The chain stops at the first field that fails, and a null expr fails before a field is
  // read.
  auto holds = [&](int operation) {
    return expr && py::IsTrue(Compared(own.loc, expr->loc, operation).get()) &&
           py::IsTrue(Compared(own.scope_name, expr->scope_name, operation).get()) &&
           py::IsTrue(Compared(own.name, expr->name, operation).get());
  };
  // Less needs all three fields to be less and the hint to go from false to true. Two terms with
  // the same type_hint are therefore not less than one another, whatever their names.
  if (operation == Py_LT)
    return py::ToPython(holds(Py_LT) && !own.type_hint && expr->type_hint);  // no order to sort by
  // For != the whole equality is negated: terms that differ just in type_hint give false == false,
  // thus True.
  return py::ToPython((holds(Py_EQ) && own.type_hint == expr->type_hint) == (operation == Py_EQ));
}

void RegisterScopes(py::Module& m) {
  // Shared by the cache's Get and GetNormalized and by Scope and NormalizedScope below, so that
  // the methods and the functions accept the same call. Entries with a second value are optional
  // and take it as default.
  const py::Args scope_args = {
      {"loc"}, {"scope_name"}, {"unspecialized_name", nullptr}, {"parent", nullptr}, {"unspecialized", nullptr}};
  py::Class<CScope>(m, "CScope")
      .Init<&InitScope>({{"loc"}, {"scope_name"}, {"unspecialized_name", nullptr}})
      .Method<&CScope::Parent>("Parent")
      .Method<&CScope::Unspecialized>("Unspecialized")
      .Method<&Reading<&CScope::SpecializedScope, CScope&, StrOnly<>>>("SpecializedScope", {{"subscripts"}})
      .Method<&CScope::IsInstance>("IsInstance")
      .Method<&CScope::IsSpecialized>("IsSpecialized")
      .Method<&CScope::IsLeafSpecialized>("IsLeafSpecialized")
      .Method<&CScope::ClassForInstance>("ClassForInstance")
      .Method<&CScope::InstanceForClass>("InstanceForClass")
      .Method<&CScope::ModuleScope>("ModuleScope")
      .Method<&Reading<&CScope::ChildScope, CScope&, StrOnly<>, bool>>(
          "ChildScope", {{"child_scope_name"}, {"child_normalized", false}})
      .Method<&Reading<&CScope::ChildTypeAliasScope, CScope&, StrOnly<>>>("ChildTypeAliasScope", {{"type_alias_name"}})
      .Method<&Reading<&CScope::ChildDefLineScope, CScope&, StrOnly<>>>("ChildDefLineScope", {{"def_name"}})
      .Method<&CScope::GetDefLineScope>("GetDefLineScope")
      .Method<&CScope::UnspecializedName>("UnspecializedName")
      .Method<&CScope::ParentName>("ParentName")
      .Method<&CScope::ParentAndLeaf>("ParentAndLeaf")
      .Method<&CScope::IsTopLevelModule>("IsTopLevelModule")
      .Method<[](CScope& scope, PyObject* expr, bool type_hint) {
        return scope.ExprIn(String(AsStr(expr)), type_hint);
      }>("ExprIn", {{"expr"}, {"type_hint", false}})
      .Method<&CScope::ReplaceLoc>("ReplaceLoc", {{"loc"}})
      .Method<&CScope::GetScopeInPrimaryLoc>("GetScopeInPrimaryLoc")
      .Method<&CScope::ReplaceName>("ReplaceName", {{"scope_name"}, {"normalized", false}})
      .Method<&CScope::AsExpr>("AsExpr")
      .Method<[](CScope& scope, PyObject* to_match, bool ignore_index, bool ignore_subscripts) {
        return AnyName(to_match, [&](PyObject* name) {
          return scope.NameMatches(py::As<SizedText>(name), ignore_index, ignore_subscripts);
        });
      }>("NameMatches", {{"to_match"}, {"ignore_index", false}, {"ignore_subscripts", false}})
      .Method<&CScope::LeafName>("LeafName", {{"include_index", false}, {"include_subscripts", false}})
      .Method<&CScope::LeafSubscripts>("LeafSubscripts")
      .Method<[](CScope& scope) {
        // A leaf without subscripts gives an empty handle, not an empty list, so the two cases
        // stay apart.
        return scope.LeafSubscripts().IsNone() ? py::Object() : py::ToPython(scope.LeafSubTermList());
      }>("LeafSubTermList")
      .Method<&CScope::UnspecializedLeaf>("UnspecializedLeaf")
      .ReadOnly<&CScope::loc>("loc")
      .ReadOnly<&CScope::name>("name")
      .ReadOnly<&CScope::_unspecialized_name>("_unspecialized_name")
      .ReadOnly<&CScope::_fParent>("_fParent")
      .ReadOnly<&CScope::_fUnspecialized>("_fUnspecialized")
      .ReadOnly<&CScope::fStableLoc>("fStableLoc")
      .ReadOnly<&CScope::fPrimaryScanned>("fPrimaryScanned")
      .Repr<[](CScope& scope) {
        return py::Format("CScope(%U, %R)", py::Object::Take(PyObject_Format(scope.loc.OrNone(), nullptr)).get(),
                          scope.name.get());
      }>()
      .Hash<&CScope::Hash>()
      .Compare<&CompareScopes>()
      .Method<[](CScope& scope) {  // a copy is the very scope
        // Copying and unpickling call this function with loc and name, and so go through the cache
        // again instead of filling a fresh object. It is looked up by name at run time, so it must
        // stay reachable as Scope in that module. The other fields aren't carried along.
        py::Object make = py::Attr<"Scope">(py::Import("pysource.namefacts"));
        return std::pair(make, std::pair(scope.loc, scope.name));
      }>("__reduce__")
      .WeaklyReferenced(&CScope::weak_references)
      .Done();

  py::Class<_CScopeCache>(m, "_CScopeCache")
      .Init<[](_CScopeCache&) {}>()
      .Method<&_CScopeCache::Get>("Get", scope_args)
      .Method<&_CScopeCache::GetNormalized>("GetNormalized", scope_args)
      .Method<&_CScopeCache::_Remove>("_Remove", {{"ref"}, {"key"}})
      .Method<&_CScopeCache::_CB_RefDealloc>("_CB_RefDealloc", {{"ref"}})
      .Method<&_CScopeCache::ReclassifyStableLocs>("ReclassifyStableLocs")
      .ReadOnly<&_CScopeCache::_fScopeDict>("_fScopeDict")
      .ReadOnly<&_CScopeCache::_fWeakRefDict>("_fWeakRefDict")
      .Method<&ReduceToType>("__reduce__")  // it holds no scope that a copy could have
      .Done();

  // __reduce__ above depends on the name Scope and on loc and scope_name being the first two
  // arguments.
  m.Exported<&CachedScope>("Scope", scope_args);
  m.Exported<&CachedNormalizedScope>("NormalizedScope", scope_args);
  m.Exported<&GlobalScope>("GlobalScope", {{"loc"}});
  m.Exported<&WildcardScope>("WildcardScope", {{"loc"}});
  m.Function<&MarkPrimaryScanned>("MarkPrimaryScanned", {{"scope"}});
  m.Function<&_ClassifyStableLoc>("_ClassifyStableLoc", {{"loc"}});
  m.Function<&ReclassifyStableLocs>("ReclassifyStableLocs");
}

void RegisterFullyScopedNames(py::Module& m) {
  using Name = CFullyScopedName;
  py::Class<Name>(m, "CFullyScopedName")
      .Open()
      .Init<[](Name& made, PyObject* loc, PyObject* scope_name, PyObject* name) {
        // A call of the class takes no hint, so the term starts with false; the functions below
        // accept one. The handle from CachedScope lives until the end of this statement, which
        // keeps its native pointer valid during _Init.
        made._Init(CachedScope(loc, scope_name).native(), String(AsStr(name)), false);
      }>({{"loc"}, {"scope_name"}, {"name"}})
      .Method<&Name::_Init>("_Init", {{"scope"}, {"name"}, {"type_hint"}})
      .Method<&Name::ReplaceTypeHint>("ReplaceTypeHint", {{"type_hint"}})
      .Method<&Name::ReplaceName>("ReplaceName", {{"name"}})
      .Method<&Name::UnwrapAndPopPrefixes>("UnwrapAndPopPrefixes")
      .Method<&Name::GetOneTermParts>("GetOneTermParts")
      .Method<&Name::IsOneTerm>("IsOneTerm")
      .Method<&Name::GetAsScope>("GetAsScope")
      .Method<&Name::IsSubscriptedName>("IsSubscriptedName", {{"require_subscripts", false}})
      .Method<&Name::IsSubscriptedDottedName>("IsSubscriptedDottedName",
                                              {{"require_subscripts", false}, {"require_attr", false}})
      .ReadOnly<&Name::loc>("loc")
      .ReadOnly<&Name::scope_name>("scope_name")
      .ReadOnly<&Name::name>("name")
      .ReadOnly<&Name::scope>("scope")
      .ReadOnly<&Name::type_hint>("type_hint")
      .Repr<[](Name& term) {
        // The loc and the scope name appear through the repr of the scope, so they aren't printed
        // again. Empty handles print as None.
        return py::Format("CFullyScopedName(%R, %R, type_hint=%s)", term.scope.OrNone(), term.name.OrNone(),
                          term.type_hint ? "True" : "False");
      }>()
      .Hash<&Name::Hash>()
      .Compare<&CompareTerms>()
      .Pickled<&Name::_cached_hash_value, &Name::loc, &Name::name, &Name::scope, &Name::scope_name, &Name::type_hint>()
      .Done();

  // Serves callers that already hold the scope; FullyScopedName below starts from loc and scope
  // name instead. In both the hint is false when left out.
  m.Exported<&FullyScopedNameWithScope>("FullyScopedNameWithScope", {{"scope"}, {"name"}, {"type_hint", false}});
  m.Exported<[](Location loc, PyObject* scope_name, PyObject* name, bool type_hint) {
    return FullyScopedName(loc, ScopeName(AsStr(scope_name)), String(AsStr(name)), type_hint);
  }>("FullyScopedName", {{"loc"}, {"scope_name"}, {"name"}, {"type_hint", false}});
  m.Exported<&Reading<&FullyScopedForScopeName, Location, AnyText>>("FullyScopedForScopeName",
                                                                    {{"loc"}, {"scope_name"}});
}

// A missing record is refused first, with the error for a startswith asked of None. The scope name
// goes in as UTF-8 because the record is bytes.
static InfoBytes PrefixRecord(InfoBytes info_bytes, Location loc, PyObject* scope_name) {
  if (!info_bytes) py::NoneHasNo("startswith");
  return PrefixWithLocationAndScope(info_bytes, loc, InfoBytes(AsUtf8(scope_name)));
}

static py::Object PrefixExpr(PyObject* expr, Location loc, String scope_name, bool wrap_in_parens) {
  // The length itself is thrown away: the call is here for the error it raises on an object that
  // has none, and runs just with assertions on.
  if (py::gAssertions) py::Length(AsUtf8(expr).get());
  // A str is used as it is; another object is turned into text as format(expr) would do it.
  String text(PyUnicode_Check(expr) ? py::Object::Share(expr) : py::Object::Take(PyObject_Format(expr, nullptr)));
  String prefixed = PrefixExprWithLocationAndScope(text, loc, scope_name, wrap_in_parens);
  // Returning expr rather than the text means that an unchanged argument keeps its identity, and
  // its type if it wasn't a str.
  return prefixed == text ? py::Object::Share(expr) : prefixed;
}

static std::pair<py::ListOf<InfoBytes>, InfoBytes> PopPrefixes(InfoBytes ibytes) {
  auto [prefixes, rest] = PopLeadingPrefixes(py::As<Record>(ibytes));
  // Without a prefix no list is made: the first result is an empty handle and the second the
  // caller's own bytes, which spares a copy.
  if (prefixes.empty()) return {{}, ibytes};
  auto list = py::ListOf<InfoBytes>::New();
  for (std::string_view prefix : prefixes) list.Append(InfoBytes(prefix));
  return {list, InfoBytes(rest)};
}

static std::tuple<Location, ScopeName, py::Object> FindPlace(PyObject* expr, Py_ssize_t start, Py_ssize_t end,
                                                             CPlaceStash*) {
  // The view below points into this object, so it must stay alive until the results are made.
  // start and end count UTF-8 bytes, also for a str: in "éa" the "a" stands at 2.
  py::Object utf8 = AsUtf8(expr);
  py::Length(utf8.get());
  std::string_view text = Within(py::As<py::Buffer>(utf8), start, end);
  auto [loc, scope_name, rest] = FindExplicitLocationAndScope(text);
  // A rest of full length means that no place was found. Then the whole expr is returned, not the
  // part from start to end, with empty handles for the place.
  if (rest.size() == text.size()) return {{}, {}, py::Object::Share(expr)};
  // The rest follows the type of the input: str for a str, bytes otherwise.
  return {loc, scope_name, PyUnicode_Check(expr) ? py::MakeStr(rest) : py::MakeBytes(rest)};
}

static Py_ssize_t CountPriorSlashes(py::Str text, Py_ssize_t i) {
  if (text.IsNone()) py::Raise(PyExc_ValueError, "text cannot be None");
  Py_ssize_t count = 0;
  while (i > count && OrdAt(text, i - count - 1) == '\\') ++count;
  return count;
}

void RegisterLocationPrefixes(py::Module& m) {
  const py::Args prefixed = {{"info_bytes"}, {"loc"}, {"scope_name"}};
  m.Exported<[](PyObject* u) {
    InfoBytes url(AsUtf8(u));
    if (!url) py::NoneHasNo("startswith");
    std::string encoded = EncodeUrl(url);
    // When nothing had to be encoded, the bytes already at hand are returned and the new text is
    // dropped.
    return url == encoded ? url : InfoBytes(encoded);
  }>("EncodeUrl", {{"u"}});
  m.Function<[](PyObject* encoded) { return InfoBytes(DecodeUrl(GetUtf8PtrAndSize(encoded))); }>("DecodeUrl",
                                                                                                 {{"encoded"}});
  m.Exported<&PrefixRecord>("PrefixWithLocationAndScope", prefixed);
  m.Exported<&PrefixExpr>("PrefixExprWithLocationAndScope",
                          {{"expr"}, {"loc"}, {"scope_name"}, {"wrap_in_parens", true}});
  m.Exported<&PopPrefixes>("PopLeadingPrefixes", {{"ibytes"}});
  // The defaults span the whole text: FindPlace passes them to Within, which fits them to the size
  // of the text.
  m.Exported<&FindPlace>("FindExplicitLocationAndScope",
                         {{"expr"}, {"start", 0}, {"end", PY_SSIZE_T_MAX}, {"loc_cache", nullptr}});
  m.Function<&CountPriorSlashes>("_CountPriorSlashesUnicode", {{"text"}, {"i"}});
}
