#include "pysource/records/placestash/placestash.hpp"

#include "pysource/text/textkit/textkit.hpp"

void CPlaceStash::Init(PyObject* ana_mgr) {
  CDestroyable::Init();
  fAnalysisFactory = {};
  if (ana_mgr != Py_None) {
    fAnalysisFactory = py::GetAttr(ana_mgr, py::Name<"fAnalysisFactory">());
    py::Object clear = py::CallMethod(py::Import("vexabase.timeout").get(), py::Name<"NoArgCallback">(),
                                      py::GetAttr(self(), py::Name<"_CB_ImportResolutionChanged">()));
    py::CallMethod(fAnalysisFactory.get(), py::Name<"connect_while_alive">(), "import-resolution-changed", clear,
                   self());
  }
  Clear();
}

void CPlaceStash::Clear() {
  _fBuiltins = _fTyping = {};
  for (py::Object* answers : {&_fIsTypeshedPyi, &_fIsStdlibModule, &_fPrimaryLocation, &_fPrimaryLocForImportName})
    *answers = py::MakeDict();
}

void CPlaceStash::_destroy_impl() {
  fAnalysisFactory = {};
  Clear();
}

// What the factory says; nothing without a factory, or when it doesn't know the question.
template <py::Text question>
static py::Object Ask(const py::Object& factory, const auto&... about) {
  py::Object answer = factory ? py::GetAttrOrEmpty(factory.get(), py::Name<question>()) : py::Object();
  return answer ? py::Call(answer.get(), about...) : answer;
}

// ---- modules that are special

static Location FirstOf(const py::Object& locations) {
  return locations ? py::ListOf<Location>(locations)[0] : Location();
}
static bool IsAmong(const py::Object& locations, const Location& loc) {
  int found = locations ? PySequence_Contains(locations.get(), loc.OrNone()) : 0;
  py::Check(found);
  return found;
}

const py::Object& CPlaceStash::_Builtins() {
  if (_fBuiltins) return _fBuiltins;
  py::Object main = Ask<"FindBuiltinsLoc">(fAnalysisFactory);
  if (main.IsNone()) return _fBuiltins;
  py::Object locations = py::MakeList();
  py::Append(locations.get(), main.get());
  py::Object name = py::GetAttr(fAnalysisFactory.get(), py::Name<"fBuiltinModName">());
  for (const py::Object& loc : py::Each(Ask<"GetAllLocsForName">(fAnalysisFactory, name, nullptr, false).get()))
    py::Append(locations.get(), loc.get());
  return _fBuiltins = std::move(locations);
}
const py::Object& CPlaceStash::_Typing() {
  if (_fTyping) return _fTyping;
  py::Object all = Ask<"GetTypingLocations">(fAnalysisFactory);
  if (!all.IsNone() && py::Length(all.get())) _fTyping = py::Object::Take(PySequence_List(all.get()));
  return _fTyping;
}

bool CPlaceStash::IsBuiltinLoc(const Location& loc) { return IsAmong(_Builtins(), loc); }
bool CPlaceStash::IsTypingLoc(const Location& loc) { return IsAmong(_Typing(), loc); }
Location CPlaceStash::GetBuiltinLoc() { return FirstOf(_Builtins()); }
Location CPlaceStash::GetTypingLoc() { return FirstOf(_Typing()); }

// ---- answers about single locations

// What is remembered under a key, else what ask() says, which is remembered. None counts as no answer.
static Location Remembered(const py::Object& answers, const py::Object& about, auto ask) {
  PyObject* key = about.OrNone();
  py::Object answer = py::Lookup(answers.get(), key);
  if (!answer.IsNone()) return Location(answer);
  answer = ask();
  if (!answer.IsNone()) py::SetItem(answers.get(), key, answer.get());
  return Location(answer);
}

bool CPlaceStash::IsTypeshedPyi(const Location& loc) {
  if (fAnalysisFactory.IsNone()) return false;
  py::Object answer = Remembered(_fIsTypeshedPyi, loc, [&] {
    bool is_stub = GetUtf8PtrAndSize(py::GetAttr(loc.OrNone(), py::Name<"fUrl">()).get()).ends_with(".pyi");
    return py::ToPython(is_stub && py::IsTrue(Ask<"IsTypeshedLoc">(fAnalysisFactory, loc).OrNone()));
  });
  return answer.get() == Py_True;
}

bool CPlaceStash::IsStdlibModule(const Location& loc) {
  if (fAnalysisFactory.IsNone()) return false;
  py::Object answer = Remembered(_fIsStdlibModule, loc, [&] { return Ask<"IsStdlibModule">(fAnalysisFactory, loc); });
  return py::IsTrue(answer.OrNone());
}

Location CPlaceStash::GetPrimaryLocation(const Location& loc) {
  if (fAnalysisFactory.IsNone()) return loc;
  return Remembered(_fPrimaryLocation, loc, [&] { return Ask<"GetPrimaryLocation">(fAnalysisFactory, loc); });
}

Location CPlaceStash::GetPrimaryLocForImportName(const String& name) {
  return Remembered(_fPrimaryLocForImportName, name, [&] {
    py::Object all = Ask<"GetAllLocsForName">(fAnalysisFactory, name, nullptr, false);
    return !all.IsNone() && py::Length(all.get()) ? py::Object::Take(PySequence_GetItem(all.get(), 0)) : py::Object();
  });
}

// ---- the process's stash

static py::Variable gLocCache;  // the manager's, from when it is first found until it is destroyed

void _InvalidateLocCache(PyObject* obj) {
  if (obj == gLocCache.get()) gLocCache = py::Object();
}

static py::Object FindLocCache() {
  static PyObject* const manager = py::Import("pysource.manager").release();
  static PyObject* const names = py::MakeTuple(py::ToPython("check")).release();
  PyObject* check = Py_False;
  py::Object found =
      py::Object::Take(PyObject_Vectorcall(py::GetAttr(manager, py::Name<"GetAnalysisMgr">()).get(), &check, 0, names));
  return found.IsNone() ? py::Object() : py::GetAttr(found.get(), py::Name<"fLocCache">());
}

py::Ref<CPlaceStash> GetLocCache() {
  if (gLocCache) return py::Ref<CPlaceStash>(gLocCache);
  py::Object found = FindLocCache();
  if (!found.IsNone()) {
    auto stash = py::Convert<py::Ref<CPlaceStash>>::From(found.get(), nullptr);
    gLocCache = stash;
    py::Object invalidate = py::GetAttr(py::Import("pysource.placestash").get(), py::Name<"_InvalidateLocCache">());
    py::CallMethod(stash.get(), py::Name<"connect">(), "destroy", invalidate);
    return stash;
  }
  static py::Variable unattached;
  if (!unattached) unattached = MakeUnattachedStash();
  return py::Ref<CPlaceStash>(unattached);
}

py::Ref<CPlaceStash> MakeUnattachedStash() {
  auto stash = py::New<CPlaceStash>();
  stash->Init(Py_None);
  return stash;
}
