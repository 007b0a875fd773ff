// Where that is defined which an answer stands for, and the names under which it is shown.
#include "pysource/records/analysis_manager.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/guards.hpp"

namespace {

// A name without the index and subscripts of its last part.
ScopeName Plain(std::string_view scope_name) { return SplitSuffixes(scope_name).name; }

}  // namespace

// A class made by calling typing.NamedTuple is that class with the call's arguments as subscripts; the first one, a
// string, names it.
Term CSingleResolvedInfo::NamedTupleName() const {
  TextPiece cls = IsTypeHint() ? TextPiece(Text().substr(kPrefixLen)) : ClassName();
  if (!cls.starts_with("NamedTuple")) return {};
  ScopeNamePieces pieces = CutSuffixes(cls);
  TextPieces terms = SplitSubscripts(pieces.subscripts);
  if (pieces.plain != "NamedTuple" || !pieces.instance_suffix.empty() || terms.empty()) return {};
  Term first = scope->ExprIn(terms[0])->UnwrapAndPopPrefixes();
  String name = ObjectForStringLiteral(first->name);
  return name ? first->scope->ExprIn(name) : nullptr;
}

Term CSingleResolvedInfo::GetNamedTupleName(CPlaceStash* loc_cache) const {
  py::Ref<CPlaceStash> locations(loc_cache);
  if (!locations) locations = FromAnalysisMgr<"fLocCache", py::Ref<CPlaceStash>>();
  if (!locations) py::NoneHasNo("IsTypingLoc");
  return locations->IsTypingLoc(loc()) ? NamedTupleName() : nullptr;
}

Term CSingleResolvedInfo::GetDefinitionFullyScoped(CPlaceStash* loc_cache) const {
  if (Term named_tuple = GetNamedTupleName(loc_cache)) return named_tuple;
  if (IsTypeHint()) {
    TextPiece inner = GetInstanceHintFromClassHint();
    return scope->ExprIn(Plain(inner.IsNone() ? GetTypeHintBytes() : inner));
  }
  if (IsModule()) return GlobalScope(loc())->AsExpr();
  TextPiece name = IsDef() ? DefinedName() : ClassName();
  if (name.IsNone()) return {};
  std::string_view leaf = LeafOfScopeName(name);
  std::string_view parent = name.substr(0, name.size() - std::min(name.size(), leaf.size() + 1));
  return FullyScopedName(loc(), Plain(parent), Plain(leaf));
}

// ---- display

namespace {

// An inference question; whoever opens one closes it.
class Question {
 public:
  explicit Question(PyObject* engine) : context_(py::CallMethod(engine, py::Name<"NewContext">())) {}
  Question(const Question&) = delete;
  Question& operator=(const Question&) = delete;
  void Done() { py::Ask<"Done">(std::exchange(context_, {})); }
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
  py::CheckUnpacking(PyTuple_GET_SIZE(pair.get()), 2);
  return py::GetAttr(PyTuple_GET_ITEM(pair.get(), 0), py::Name<"name">());
}

}  // namespace

// "[:u/a.py int, T]" -> "[int, Any]". Empty when all of them allow anything.
String _GetDisplaySubscripts(std::string_view subscripts, const Location& loc, const ScopeName& scope_name) {
  py::Object engine = FromAnalysisMgr<"fDeduceCore">();
  py::Object typing = py::Attr<"_fTypingGenericSupport">(engine);
  Question question(engine.get());
  std::string shown;
  bool all_anything = true;
  for (std::string_view item : SplitSubscripts(subscripts)) {
    Term term = FullyScopedName(loc, scope_name, item)->UnwrapAndPopPrefixes();
    shown += shown.empty() ? "[" : ", ";
    if (py::Ask<"IsAnything", bool>(typing, term, question.context())) {
      shown += "Any";
      continue;
    }
    py::Object result = py::Ask<"ResolveToResult">(engine, term, question.context());
    py::Object answer = FirstOf(py::Attr<"resolved">(result).get());
    shown += (answer ? String(ShownName(answer.get())) : term->name).view();
    all_anything = false;
  }
  question.Done();
  return String(all_anything ? "" : shown + "]");
}

std::pair<Term, char> CSingleResolvedInfo::GetDisplayName(bool include_subscripts) const {
  constexpr int kMaxNesting = 5;  // a type alias may hold itself
  static int nesting = 0;
  OneDeeper nested(nesting);
  Term shown = GetNamedTupleName();
  TextPiece subscripts = include_subscripts && nesting <= kMaxNesting && !shown ? Subscripts() : TextPiece();
  if (!shown) shown = GetDefinitionFullyScoped();
  if (!shown) shown = scope->ExprIn(ibytes);
  if (!subscripts.IsNone())
    shown = shown->ReplaceName(StrConcat({shown->name, _GetDisplaySubscripts(subscripts, loc(), scope_name())}));
  return {shown, kind()};
}
