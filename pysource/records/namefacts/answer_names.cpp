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

// What a call of typing.NamedTuple, NewType or TypeVar makes is of that class, with the call's arguments as subscripts;
// the first one, a string, names it.
Term NameGivenTo(std::string_view maker, const CSingleResolvedInfo& made) {
  TextPiece cls = made.IsTypeHint() ? TextPiece(made.Text().substr(kPrefixLen)) : made.ClassName();
  if (!cls.starts_with(maker)) return {};
  ScopeNamePieces pieces = CutSuffixes(cls);
  TextPieces terms = SplitSubscripts(pieces.subscripts);
  if (pieces.plain != maker || !pieces.instance_suffix.empty() || terms.empty()) return {};
  Term first = made.scope->ExprIn(terms[0])->UnwrapAndPopPrefixes();
  String name = ObjectForStringLiteral(first->name);
  return name ? first->scope->ExprIn(Plain(name)) : nullptr;
}

}  // namespace

Term CSingleResolvedInfo::NamedTupleName() const { return NameGivenTo("NamedTuple", *this); }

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

String ShownType(PyObject* answer, bool with_subscripts) {  // where a hint stands
  py::Object pair =
      py::Object::Take(PySequence_Tuple(py::CallMethod(answer, py::Name<"GetDisplayName">(), with_subscripts).get()));
  py::CheckUnpacking(PyTuple_GET_SIZE(pair.get()), 2);
  String name(py::GetAttr(PyTuple_GET_ITEM(pair.get(), 0), py::Name<"name">()));
  bool is_class = py::As<char>(py::Object::Share(PyTuple_GET_ITEM(pair.get(), 1))) == kClassKind;
  return is_class ? String(StrConcat({"type[", name, "]"})) : name;
}

// "int | str | None"; empty when there are no answers.
std::string ShownUnion(PyObject* answers, bool with_subscripts) {
  if (!PyFrozenSet_CheckExact(answers)) py::RaiseExpected("frozenset", answers);
  OrderedSet<String> names;
  for (const py::Object& answer : py::Each(answers)) names.Add(ShownType(answer.get(), with_subscripts));
  names.Sort();
  const String none("None");
  if (names.Contains(none)) names.Remove(none), names.Add(none);
  std::string shown;
  for (const String& name : names) shown.append(shown.empty() ? "" : " | ").append(name.view());
  return shown;
}

// Records keep only the quotes of a string that isn't plain words, behind its prefix.
bool IsEmptiedString(std::string_view expr) {
  return expr.ends_with("''") && expr.find_first_of("'\"") == expr.size() - 2;
}

// The values of a Literal; a class where the value isn't known.
std::string ShownValues(std::string_view subscripts, CScope& scope) {
  OrderedSet<String> values;
  for (std::string_view item : SplitSubscripts(subscripts)) {
    String value = scope.ExprIn(item)->UnwrapAndPopPrefixes()->name;
    if (IsEmptiedString(value)) value = String(value.view().find_first_of("bB") == value.view().npos ? "str" : "bytes");
    values.Add(value);
  }
  std::string shown;
  for (const String& value : values) shown.append(shown.empty() ? "[" : ", ").append(value.view());
  return shown + "]";
}

// What a subscript that names no type is shown as: the parameters of a Callable, or what isn't known.
std::string_view ShownText(std::string_view expr, bool with_subscripts) {
  if (IsEmptiedString(expr)) return "Any";
  return expr.starts_with('[') && !with_subscripts ? "..." : expr;
}

std::string ShownSubscripts(std::string_view subscripts, const Location& loc, const ScopeName& scope_name,
                            bool with_their_own) {
  py::Object engine = FromAnalysisMgr<"fDeduceCore">();
  py::Object typing = py::Attr<"_fTypingGenericSupport">(engine);
  Question question(engine.get());
  std::string shown;
  bool all_anything = true;
  for (std::string_view item : SplitSubscripts(subscripts)) {
    Term term = FullyScopedName(loc, scope_name, item)->UnwrapAndPopPrefixes();
    std::string types;
    // Where the scope has subscripts itself, a type variable may be bound by them.
    if (!term->scope->IsSpecialized() && py::Ask<"IsAnything", bool>(typing, term, question.context())) {
      types = "Any";
    } else {
      py::Object result = py::Ask<"ResolveToResult">(engine, term->ReplaceTypeHint(true), question.context());
      types = ShownUnion(py::Attr<"resolved">(result).get(), with_their_own);
    }
    if (types.empty()) types = ShownText(term->name, with_their_own);
    all_anything &= types == "Any";
    shown.append(shown.empty() ? "[" : ", ").append(types);
  }
  question.Done();
  return all_anything ? "" : shown + "]";
}

}  // namespace

// "[:u/a.py int, T]" -> "[int, Any]". Empty when all of them allow anything.
String _GetDisplaySubscripts(std::string_view subscripts, const Location& loc, const ScopeName& scope_name) {
  constexpr size_t kMaxLength = 60;  // what a line has room for
  std::string shown = ShownSubscripts(subscripts, loc, scope_name, /*with_their_own=*/true);
  if (shown.size() > kMaxLength) shown = ShownSubscripts(subscripts, loc, scope_name, /*with_their_own=*/false);
  return String(shown);
}

std::pair<Term, char> CSingleResolvedInfo::GetDisplayName(bool include_subscripts) const {
  constexpr int kMaxNesting = 5;  // a type alias may hold itself
  static int nesting = 0;
  OneDeeper nested(nesting);
  Term shown = GetNamedTupleName();
  for (std::string_view maker : {"NewType", "TypeVar"})
    if (!shown) shown = NameGivenTo(maker, *this);
  if (kind() == kGenericTypeAliasKind) shown = scope->ExprIn(PackedOps().UnpackTypeAlias(Text()).name);
  TextPiece subscripts = include_subscripts && nesting <= kMaxNesting && !shown ? Subscripts() : TextPiece();
  if (!shown) shown = GetDefinitionFullyScoped();
  if (!shown) shown = scope->ExprIn(ibytes);
  if (ScopeNameOps().IsTypeAliasPseudoName(shown->name))
    shown = shown->ReplaceName(Plain(ScopeNameOps().ExtractLeafTypeAliasName(shown->name)));
  if (subscripts.IsNone()) return {shown, kind()};
  String text = ClassNameMatches("Literal") ? String(ShownValues(subscripts, *scope))
                                            : _GetDisplaySubscripts(subscripts, loc(), scope_name());
  return {shown->ReplaceName(StrConcat({shown->name, text})), kind()};
}
