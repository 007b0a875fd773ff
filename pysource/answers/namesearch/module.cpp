// Symbol search: whether an entry of the IDE's index of symbols matches the fragments that were typed.
#include "binding/by_name.hpp"
#include "pysource/records/namefacts/fully_scoped_name.hpp"

namespace {

// Folded texts sort with "_" behind the letters.
py::Variable _kAfterZ;

String GetIgnoreCaseKey(py::NotNone<py::Str> text) {
  py::Object lower = py::CallMethod(text.value, py::Name<"lower">());
  return String(py::Object::Take(PyUnicode_Replace(lower.get(), py::Name<"_">(), _kAfterZ.get(), -1)));
}

class CFragmentMatcher : public py::Instance {
 public:
  py::TupleOf<String> fFragments;
  Py_ssize_t fKeyIndex = 0;                  // where an entry has the symbol's key,
  Py_ssize_t fScopedIndex = 0;               // and where its Term
  py::DictOf<ScopeName, String> fScopeKeys;  // each is folded once, however many entries share it
  py::DictOf<Location, String> fLocKeys;

  PY_COLLECTED(py::Instance, fFragments, fScopeKeys, fLocKeys)

  void Init(PyObject* fragments, Py_ssize_t key_index, Py_ssize_t scoped_index) {
    fFragments = py::TupleOf<String>(py::Object::Take(PySequence_Tuple(fragments)));
    fKeyIndex = key_index;
    fScopedIndex = scoped_index;
    fScopeKeys = py::DictOf<ScopeName, String>::New();
    fLocKeys = py::DictOf<Location, String>::New();
  }

  py::Object GetPathForLoc(const Location& loc) const {
    py::Object path = py::GetAttrOrEmpty(loc.OrNone(), py::Name<"fFilename">());
    return path ? path : py::Attr<"fName">(loc);
  }

  // Every fragment occurs in the key, the scope or the file, and one at least in the key.
  bool Matches(PyObject* entry) {
    if (entry != Py_None && !PyTuple_Check(entry)) py::RaiseType("entry", &PyTuple_Type, entry);  // a named one will do
    PyObject* key = ItemOf(entry, fKeyIndex);
    if (key != Py_None && !PyUnicode_CheckExact(key)) py::RaiseExpected("str", key);
    if (!fFragments) py::NoneIsNotIterable();
    Py_ssize_t in_key = 0;
    for (Py_ssize_t i = 0; i < fFragments.size(); ++i) in_key += Holds(key, PyTuple_GET_ITEM(fFragments.get(), i));
    if (in_key == 0 || in_key == fFragments.size()) return in_key > 0;

    Term symbol = py::As<Term>(ItemOf(entry, fScopedIndex));
    if (!symbol || !symbol->scope) py::RaiseType(nullptr, py::type<CFullyScopedName>, Py_None);
    String scope_key = ScopeKey(symbol->scope_name), file_key = FileKey(symbol->loc);
    for (py::TupleOf<String> fragments = fFragments; String fragment : fragments)
      if (!Holds(key, fragment.get()) && !Holds(scope_key.OrNone(), fragment.get()) &&
          !Holds(file_key.OrNone(), fragment.get()))
        return false;
    return true;
  }

 private:
  static PyObject* ItemOf(PyObject* entry, Py_ssize_t i) {
    if (entry == Py_None) py::Raise(PyExc_TypeError, "'NoneType' object is not subscriptable");
    Py_ssize_t size = PyTuple_GET_SIZE(entry);
    if (i < -size || i >= size) py::Raise(PyExc_IndexError, "tuple index out of range");
    return PyTuple_GET_ITEM(entry, i < 0 ? i + size : i);
  }

  static bool Holds(PyObject* key, PyObject* fragment) {
    if (key == Py_None) py::NoneIsNotIterable();
    if (PyUnicode_CheckExact(fragment) && PyUnicode_IS_COMPACT_ASCII(key) && PyUnicode_IS_COMPACT_ASCII(fragment))
        [[likely]]
      return py::ViewStr(key).find(py::ViewStr(fragment)) != std::string_view::npos;
    return py::Check(PyUnicode_Contains(key, fragment));
  }

  String ScopeKey(const ScopeName& scope_name) {
    String key = fScopeKeys.Get(scope_name);
    if (!key) fScopeKeys.Set(scope_name, key = GetIgnoreCaseKey(RemoveAllScopeIndicies(scope_name)));
    return key;
  }

  String FileKey(const Location& loc) {
    String key = fLocKeys.Get(loc);
    if (key) return key;
    py::Object path = py::CallMethod(self(), py::Name<"GetPathForLoc">(), loc);  // a subclass may have its own
    fLocKeys.Set(loc, key = GetIgnoreCaseKey(py::Convert<py::NotNone<py::Str>>::From(path.get(), "text")));
    return key;
  }
};

void Start(py::Module& m) {
  m.Add("_kAfterZ", _kAfterZ = String("{"));
  m.Function<&GetIgnoreCaseKey>("GetIgnoreCaseKey", {{"text"}});
  using Matcher = CFragmentMatcher;
  py::Class<Matcher>(m, "CFragmentMatcher")
      .Open()
      .Init<&Matcher::Init>({{"fragments"}, {"key_index"}, {"scoped_index"}})
      .Method<&Matcher::GetPathForLoc>("GetPathForLoc", {{"loc"}})
      .Method<&Matcher::Matches>("Matches", {{"entry"}})
      .ReadOnly<&Matcher::fFragments>("fFragments")
      .ReadOnly<&Matcher::fKeyIndex>("fKeyIndex")
      .ReadOnly<&Matcher::fScopedIndex>("fScopedIndex")
      .ReadOnly<&Matcher::fScopeKeys>("fScopeKeys")
      .ReadOnly<&Matcher::fLocKeys>("fLocKeys")
      .Pickled<&Matcher::fFragments, &Matcher::fKeyIndex, &Matcher::fLocKeys, &Matcher::fScopeKeys,
               &Matcher::fScopedIndex>()
      .Done();
  m.Import("pysource.", {"namefacts", "placestash"});
}

}  // namespace

PY_MODULE(pysource, namesearch, Start)
