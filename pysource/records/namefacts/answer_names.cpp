// Where that is defined which an answer stands for, and the names under which it is shown.
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"
#include "pysource/records/placestash/placestash.hpp"

namespace {

py::Object AnalysisMgr() { return py::CallMethod(py::Import("pysource.manager").get(), py::Name<"GetAnalysisMgr">()); }

// A name without the index and subscripts of its last part.
py::Object Plain(std::string_view scope_name) { return SplitSuffixes(py::MakeStr(scope_name).get()).name; }

}  // namespace

// A class made by calling typing.NamedTuple is that class with the call's arguments as subscripts; the first one, a
// string, names it.
Term CSingleResolvedInfo::NamedTupleName() const {
  TextPiece cls = IsTypeHint() ? TextPiece(Text().substr(kPrefixLen)) : ClassName();
  if (!cls.starts_with("NamedTuple")) return {};
  ScopeNameSuffixes suffixes = SplitSuffixes(cls.ToStr().get());
  if (py::ViewStr(suffixes.name.get()) != "NamedTuple" || suffixes.subscripts.IsNone()) return {};
  py::Object terms = SplitSubscripts({suffixes.subscripts.get()});
  if (!PyList_GET_SIZE(terms.get())) return {};
  Term first = scope->ExprIn(PyList_GET_ITEM(terms.get(), 0))->UnwrapAndPopPrefixes();
  py::Object name = ObjectForStringLiteral(first->name.get());
  return name.IsNone() ? nullptr : first->scope->ExprIn(name.get());
}

Term CSingleResolvedInfo::GetNamedTupleName(CPlaceStash* loc_cache) const {
  py::Ref<CPlaceStash> locations(loc_cache);
  if (!locations)
    locations = py::Convert<py::Ref<CPlaceStash>>::From(py::GetAttr(AnalysisMgr().get(), py::Name<"fLocCache">()).get(),
                                                        nullptr);
  if (!locations) py::NoneHasNo("IsTypingLoc");
  return locations->IsTypingLoc(loc().get()) ? NamedTupleName() : nullptr;
}

Term CSingleResolvedInfo::GetDefinitionFullyScoped(CPlaceStash* loc_cache) const {
  if (Term named_tuple = GetNamedTupleName(loc_cache)) return named_tuple;
  if (IsTypeHint()) {
    TextPiece inner = InstanceHint();
    return scope->ExprIn(Plain(inner.IsNone() ? Text().substr(kPrefixLen) : inner).get());
  }
  if (IsModule()) return GlobalScope(loc().get())->ExprIn(py::MakeStr("").get());
  TextPiece name = IsDef() ? DefinedName() : ClassName();
  if (name.IsNone()) return {};
  std::string_view leaf = LeafOfScopeName(name);
  std::string_view parent = name.substr(0, name.size() - std::min(name.size(), leaf.size() + 1));
  return FullyScopedName(loc().get(), Plain(parent).get(), Plain(leaf).get());
}

// ---- display

py::Object _GetNamedTupleDisplayName(CSingleResolvedInfo& single, PyObject* loc_cache) {
  py::Object is_typing = py::CallMethod(loc_cache, py::Name<"IsTypingLoc">(), single.loc());
  bool may_be_one = single.IsTypeHint() || single.IsClass() || single.IsInstance();
  if (!py::IsTrue(is_typing.get()) || !may_be_one) return py::MakeTuple(py::Object(), py::Object());
  return py::MakeTuple(py::Object(single.NamedTupleName()),
                       py::ToPython(single.IsClass() ? kClassKind : kInstanceKind));
}

namespace {

// An inference question; whoever opens one closes it.
class Question {
 public:
  explicit Question(PyObject* engine) : context_(py::CallMethod(engine, py::Name<"NewContext">())) {}
  Question(const Question&) = delete;
  Question& operator=(const Question&) = delete;
  void Done() { py::CallMethod(std::exchange(context_, {}).get(), py::Name<"Done">()); }
  ~Question() {  // after an error, which is what counts
    if (context_) py::Guard(0, [&] { return Done(), 0; }), PyErr_Clear();
  }
  const py::Object& context() const { return context_; }

 private:
  py::Object context_;
};

py::Object FirstOf(PyObject* answers) {  // empty when there are none
  if (!PyFrozenSet_CheckExact(answers)) py::RaiseExpected("frozenset", answers);
  for (const py::Object& answer : py::Each(answers)) return answer;
  return {};
}

py::Object ShownName(PyObject* answer) {
  py::Object pair =
      py::Object::Take(PySequence_Tuple(py::CallMethod(answer, py::Name<"GetDisplayName">(), true).get()));
  Py_ssize_t size = PyTuple_GET_SIZE(pair.get());
  if (size > 2) py::Raise(PyExc_ValueError, "too many values to unpack (expected 2)");
  if (size < 2) py::Raise(PyExc_ValueError, "need more than %zd value%s to unpack", size, size == 1 ? "" : "s");
  return py::GetAttr(PyTuple_GET_ITEM(pair.get(), 0), py::Name<"name">());
}

}  // namespace

// "[:u/a.py int, T]" -> "[int, Any]". Empty when all of them allow anything.
py::Object _GetDisplaySubscripts(py::Str subscripts, PyObject* loc, PyObject* scope) {
  py::Object engine = py::GetAttr(AnalysisMgr().get(), py::Name<"fDeduceCore">());
  py::Object typing = py::GetAttr(engine.get(), py::Name<"_fTypingGenericSupport">());
  Question question(engine.get());
  py::Object items = NonNestedSplit(subscripts, py::Name<",">(), 1, -1, true);
  bool all_anything = true;
  for (Py_ssize_t i = 0; i < PyList_GET_SIZE(items.get()); ++i) {
    Term term = FullyScopedName(loc, scope, PyList_GET_ITEM(items.get(), i))->UnwrapAndPopPrefixes();
    py::Object shown;
    if (py::IsTrue(py::CallMethod(typing.get(), py::Name<"IsAnything">(), term, question.context()).get()))
      shown = py::MakeStr("Any");
    else {
      py::Object result = py::CallMethod(engine.get(), py::Name<"ResolveToResult">(), term, question.context());
      py::Object answer = FirstOf(py::GetAttr(result.get(), py::Name<"resolved">()).get());
      shown = answer ? ShownName(answer.get()) : term->name;
      all_anything = false;
    }
    py::Check(PyList_SetItem(items.get(), i, Py_NewRef(shown.OrNone())));
  }
  question.Done();
  if (all_anything) return py::MakeStr("");
  py::Object joined = py::Object::Take(PyUnicode_Join(py::Name<", ">(), items.get()));
  return py::Object::Take(PyUnicode_FromFormat("[%U]", joined.get()));
}

py::Object CSingleResolvedInfo::GetDisplayName(bool include_subscripts) const {
  constexpr int kMaxNesting = 5;  // a type alias may hold itself
  static int nesting = 0;
  struct Nested {
    Nested() { ++nesting; }
    ~Nested() { --nesting; }
  } nested;
  Term shown = GetNamedTupleName();
  py::Object subscripts = include_subscripts && nesting <= kMaxNesting && !shown ? Subscripts() : nullptr;
  if (!shown) shown = GetDefinitionFullyScoped();
  if (!shown) shown = scope->ExprIn(ibytes.get());
  if (!subscripts.IsNone()) {
    subscripts = _GetDisplaySubscripts({subscripts.get()}, loc().get(), scope_name().get());
    shown = shown->ReplaceName({AsStr(Utf8Concat({shown->name, subscripts}).get()).get()});
  }
  return py::MakeTuple(py::Object(shown), py::ToPython(kind()));
}
