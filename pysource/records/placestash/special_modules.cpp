// The modules that the analysis knows by name: the builtins, typing and types. And the answers made ready in them.
#include "binding/by_name.hpp"
#include "pysource/records/placestash/answers.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/quickreach/quickreach.hpp"

// Copies the locations into a new set, so adding to it doesn't touch the factory's own sequence.
static py::SetOf<Location> SetOfLocations(const py::Object& locations) {
  return py::SetOf<Location>(py::Object::Take(PySet_New(locations.get())));
}

// ---- builtins

void CPlaceStash::_FetchBuiltinLocs() {
  // A factory that can't tell, or doesn't know the place yet, leaves the fields empty, and the
  // next getter tries again.
  if (!CanTell<"FindBuiltinsLoc">(fAnalysisFactory)) return;
  Location main(Ask<"FindBuiltinsLoc">());
  if (!main) return;
  builtin_loc_ = main;
  py::Object name = py::Attr<"fBuiltinModName">(fAnalysisFactory);
  py::SetOf<Location> all = SetOfLocations(Ask<"GetAllLocsForName">(name, nullptr, false));
  // The main location belongs in the set even if the factory's list for the name leaves it out.
  all.Add(main);
  // The set must stand before the scope is made. Otherwise IsBuiltinLoc, asked by the new scope,
  // would find no set and come back into this method.
  all_builtin_locs_ = std::move(all);
  builtin_scope_ = GlobalScope(main);  // last: a new scope asks whether it lies in the builtins
}

bool CPlaceStash::IsBuiltinLoc(const Location& loc) {
  if (!all_builtin_locs_) _FetchBuiltinLocs();
  return all_builtin_locs_.Contains(loc);
}

bool CPlaceStash::IsBuiltinScope(const CScope& scope, std::optional<std::string_view> name) {
  if (!IsBuiltinLoc(scope.loc)) return false;
  // A flag is true when the name lacks that part. "property" has neither "|" nor "[", so index and
  // subscripts are both left open; "property|0|" has an index, so that one must match.
  return !name || scope.NameMatches(*name, FindNonNested(*name, "|") < 0, FindNonNested(*name, "[") < 0);
}

// ---- typing

void CPlaceStash::_FetchTypingLocs() {
  if (!fAnalysisFactory) return;
  py::Object all = Ask<"GetTypingLocations">();
  // Everything is worked out in locals first, so if a location without a URL raises in the loop,
  // the fields keep what they had.
  Location main = FirstLocation(all), first_stub;
  // Typing without stubs gives an empty set, which counts as fetched. If typing itself isn't found
  // there is no set at all, and the next question fetches again.
  py::SetOf<Location> stubs = main ? py::SetOf<Location>::New() : nullptr;
  for (const Location& loc : py::As<std::vector<Location>>(all))
    if (stubs && RequiredUrl(loc).ends_with(".pyi")) {
      stubs.Add(loc);
      if (!first_stub) first_stub = loc;
    }
  all_typing_locs_ = main ? SetOfLocations(all) : nullptr;
  pyi_typing_locs_ = std::move(stubs);
  typing_pyi_loc_ = std::move(first_stub);
  typing_loc_ = std::move(main);
}

bool CPlaceStash::IsTypingLoc(const Location& loc) {
  if (!all_typing_locs_) _FetchTypingLocs();
  return all_typing_locs_.Contains(loc);
}

bool CPlaceStash::IsTypingPyiLoc(const Location& loc) {
  if (!pyi_typing_locs_) _FetchTypingLocs();
  return pyi_typing_locs_.Contains(loc);
}

Location CPlaceStash::GetTypingLoc() {
  if (!typing_loc_) _FetchTypingLocs();
  return typing_loc_;
}

Location CPlaceStash::GetTypingPyiLoc() {
  // The main location is tested, not the stub: where typing has no stub, testing the stub would
  // fetch again at every call.
  if (!typing_loc_) _FetchTypingLocs();
  return typing_pyi_loc_;
}

// ---- types

void CPlaceStash::_FetchTypesLocs() {
  if (!fAnalysisFactory) return;
  py::Object all = Ask<"GetAllLocsForName">("types", nullptr, false);
  types_loc_ = FirstLocation(all);
  // The set is left out when nothing was found, so IsTypesLoc keeps asking until the module is
  // known.
  all_types_locs_ = types_loc_ ? SetOfLocations(all) : nullptr;
}

bool CPlaceStash::IsTypesLoc(const Location& loc) {
  if (!all_types_locs_) _FetchTypesLocs();
  return all_types_locs_.Contains(loc);
}

Location CPlaceStash::GetTypesLoc() {
  if (!types_loc_) _FetchTypesLocs();
  return types_loc_;
}

namespace {

struct ResolvedClass {
  py::Ref<CScope> scope;
  // Whether the result may be remembered, even when the scope is empty.
  bool is_final = true;
};

// The engine lies on a later floor, so it and its contexts are reached by name.
ResolvedClass ResolveClass(const py::Object& mgr, const Term& term, const py::Object& ctx) {
  py::Object engine = py::Attr<"fDeduceCore">(mgr);
  py::Object result = py::Ask<"ResolveToResult">(engine, term, ctx);
  ResolvedClass found;
  // The first answer that is a class wins; those that aren't are passed over.
  for (const Answer& answer : py::Attr<"resolved", Answers>(result))
    if (answer->IsClass()) {
      found.scope = answer->GetDefinedScope();
      break;
    }
  // Read after the resolving, which is what can leave the context incomplete. A result from such a
  // context may be missing something and must not be remembered.
  found.is_final = !py::Attr<"fIncomplete", bool>(ctx);
  return found;
}

ResolvedClass ResolveClassInIsolation(const py::Object& mgr, const Term& term, PyObject* ctx) {
  PyObject* isolated = Py_True;
  py::Object open = py::GetAttr(ctx, py::Name<"SubContext">()), keywords = py::MakeTuple(py::ToPython("isolated"));
  // One keyword name and no positional arguments: this calls SubContext(isolated=True).
  py::Object child = py::Object::Take(PyObject_Vectorcall(open.get(), &isolated, 0, keywords.get()));
  ResolvedClass found;
  // The child context has to be closed on both ways out, so Done is called before the exception
  // goes on as well as after success.
  try {
    found = ResolveClass(mgr, term, child);
  } catch (...) {
    py::Ask<"Done">(child);
    throw;
  }
  py::Ask<"Done">(child);
  return found;
}

}  // namespace

py::Ref<CScope> CPlaceStash::FindTypesClassScope(const String& name, PyObject* ctx) {
  // A handle to the present dictionary. If a Clear replaces the field while the engine works, the
  // result lands in the old dictionary and not among the new answers.
  auto known = _fTypesClassScopeCache;
  // Contains is asked first because an empty scope is a valid remembered answer, which Get alone
  // couldn't tell from a missing one.
  if (known.Contains(name)) return known.Get(name);
  known.Set(name, nullptr);  // what the engine gets if it asks for the same meanwhile
  ResolvedClass found;
  try {
    if (Location types = GetTypesLoc())
      found = ResolveClassInIsolation(_fAnaMgr, GlobalScope(types)->ExprIn(name), ctx);
  } catch (...) {
    // The placeholder must go, or a failure would be remembered as "no such class".
    known.Erase(name);
    throw;
  }
  // An incomplete result still goes to this caller, but its entry is erased so that the next one
  // asks the engine again.
  if (found.is_final) known.Set(name, found.scope);
  else known.Erase(name);
  return found.scope;
}

// ---- ready-made answers

static Answer TypedLiteral(const Location& builtins, std::string_view class_name) {
  return SingleResolvedInfo(BuildLiteralInfo(class_name, {}), builtins, ModuleScopeName());
}

bool CPlaceStash::FetchSingleResolveds() {
  if (fNoneClassSingle) [[likely]]  // it is made last
    return true;
  if (!fAnalysisFactory) return false;
  Location builtins = GetBuiltinLoc();
  // Both modules must be known before anything is made; until then each call tries again.
  if (!GetTypingLoc() || !builtins) return false;
  auto make_string = [&](Answer& answer, std::string_view class_name) {
    // Each answer is made only if missing, so a call that was cut short by an exception is taken
    // up again by the next one.
    if (answer) return;
    answer = TypedLiteral(builtins, class_name);
    fAllStringSingleResolveds.Add(answer);
  };
  make_string(fBytesSingleResolved, "bytes|0|");
  make_string(fStrSingleResolved, "str|0|");
  make_string(fUnicodeSingleResolved, "unicode|0|");
  const ScopeName none("None|0|");
  if (!fNoneTypedLiteralSingle) fNoneTypedLiteralSingle = TypedLiteral(builtins, none);
  if (!fNoneInstanceSingle) fNoneInstanceSingle = CreateSingleResolvedForInstance(builtins, none);
  // Must stay the last to be set, because the test at the top takes it as proof that all the
  // others stand.
  fNoneClassSingle = CreateSingleResolvedForClass(builtins, none);
  return true;
}

Answer CPlaceStash::GetBuiltinTypeInstanceSingleResolved(const String& name) {
  Location builtins = GetBuiltinLoc();
  if (!builtins) return {};
  // The key and the literal both use the name with its indices ensured, so spellings that come out
  // the same share one answer.
  String key = EnsureScopeNameIndicies(name);
  return Remembered(_fBuiltinTypeInstanceSingleResolvedCache, key, [&] { return TypedLiteral(builtins, key); });
}

py::SetOf<py::Ref<CScope>> CPlaceStash::GetKnownPropertyClassScopes() {
  if (_fPropertyClassScopes) return _fPropertyClassScopes;
  auto scopes = py::SetOf<py::Ref<CScope>>::New();
  py::Ref<CScope> builtins = GetBuiltinScope();
  // This empty set isn't stored, so the scopes are looked for again once the builtins are known.
  if (!builtins) return scopes;
  // Stored before it is filled: the field and the local are the same set, so a call that comes in
  // during the lookups gets what is there so far instead of starting over.
  _fPropertyClassScopes = scopes;
  scopes.Add(builtins->ChildScope("property|0|", true));
  // A module that isn't found adds nothing, so the set may hold fewer than three scopes.
  for (auto [module, name] : {std::pair("types", "DynamicClassAttribute|0|"), {"functools", "cached_property|0|"}})
    if (Location loc = GetPrimaryLocForImportName(String(module))) scopes.Add(NormalizedScope(loc, ScopeName(name)));
  return scopes;
}
