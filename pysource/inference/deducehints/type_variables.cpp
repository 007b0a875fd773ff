// Type variables: which answers are one, and what their declarations say.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deducehints/hint_text.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/codelexer/codelexer.hpp"

namespace {

std::vector<String> AsStrings(std::span<const std::string_view> pieces) { return {pieces.begin(), pieces.end()}; }

// [T: bound = default] or [T: (one, other)]. False for *Ts and **P.
bool ReadTypeParameter(std::string_view record, CTypeVarInfo& info) {
  py::Ref<CUnpackedDeclTypeParam> param = PackedOps().UnpackTypeParameter(record);
  if (param->prefix) return false;
  if (const String& expr = param->expr) {
    if (IsTupleLiteral(expr)) info.constraint_list = AsStrings(SplitAtCommas(InsideBrackets(expr)));
    else (PyUnicode_IsIdentifier(expr.get()) ? info.upper_bound : info.loose_bound) = expr;
  }
  info.default_value = param->default_value;
  return true;
}

// The arguments of TypeVar("T", one, other, bound=X) are the subscripts of the instance's class.
void ReadTypeVarCall(std::string_view subscripts, CTypeVarInfo& info) {
  TextPieces positional;
  for (std::string_view argument : SplitSubscripts(subscripts)) {
    Py_ssize_t equal = FindNonNestedByte(argument, '=');
    if (equal < 0) {
      if (!argument.starts_with('*') && FindNonNestedByte(argument, ':') < 0) positional.push_back(argument);
      continue;
    }
    std::string_view keyword = StripStr(argument.substr(0, equal)), value = StripStr(argument.substr(equal + 1));
    if (keyword == "default") info.default_value = String(value);
    else if (keyword == "bound" && value != "None") info.loose_bound = String(value);
  }
  if (positional.size() == 2) info.upper_bound = String(positional[1]);
  else if (positional.size() > 2) info.constraint_list = AsStrings(std::span(positional).subspan(1));
}

// Spares the engine what can't be one: None, numbers, strings, "...", and the empty name in front of "[int]".
bool MayNameTypeVar(std::string_view text) {
  if (text.empty() || text == "None") return false;
  return text[0] == '(' || text[0] == ':' || text[0] & 0x80 || IsIdentifierChar(text[0], /*initial=*/true);
}

}  // namespace

bool CTypingGenericSupport::_IsSingleTypeVar(const Answer& single) {
  if (single->kind() == kTypeParameterKind) return true;
  bool is_named_so = single->IsTypeHint() ? single->GetTypeHintBytes().starts_with("TypeVar|0|")
                                          : single->IsInstance(/*include_literals=*/false, "TypeVar");
  return is_named_so && Places().IsTypingLoc(single->loc());
}

bool CTypingGenericSupport::IsTypeVar(const Answers& resolved) {
  return std::ranges::any_of(resolved, [&](const Answer& single) { return _IsSingleTypeVar(single); });
}

// A variable is asked for where nothing is bound, or it would be what it stands for.
static Term WhereNothingIsBound(const Term& term) {
  Term plain = term->type_hint ? term->ReplaceTypeHint(false) : term;
  plain = plain->UnwrapAndPopPrefixes();
  return plain->scope->IsSpecialized() ? plain->scope->Unspecialized()->ExprIn(plain->name) : plain;
}

bool CTypingGenericSupport::IsTypeVar(const Term& term, CInferContext& ctx) {
  Term plain = WhereNothingIsBound(term);
  return MayNameTypeVar(plain->name) && IsTypeVar(Engine().ResolveToResult(plain, ctx)->resolved);
}

bool CTypingGenericSupport::IsBoundBySubscripts(const Term& term, CInferContext& ctx) {
  if (IsTypeVar(term, ctx)) return true;
  return std::ranges::any_of(
      Engine().ResolveToResult(WhereNothingIsBound(term), ctx)->resolved, [&](const Answer& named) {
        return (named->IsInstanceWithName("ParamSpec") || named->IsInstanceWithName("TypeVarTuple")) &&
               Places().IsTypingLoc(named->loc());
      });
}

py::Ref<CTypeVarInfo> CTypingGenericSupport::GetTypeVarInfo(const Term& type_var_term, const Answers& resolved) {
  py::Ref<CTypeVarInfo> info;
  for (const Answer& single : resolved) {
    if (single->IsTypeHint() || !_IsSingleTypeVar(single)) continue;
    if (!info) info = py::New<CTypeVarInfo>();
    info->term = type_var_term;
    info->single = single;
    if (single->kind() != kTypeParameterKind) ReadTypeVarCall(single->scope->LeafSubscripts(), *info);
    else if (!ReadTypeParameter(single->Text(), *info)) return {};
  }
  return info;
}

Answers CTypingGenericSupport::ResolveUnboundTypeVar(const Term& type_var_term, const Answer& single,
                                                     CInferContext& ctx) {
  py::Ref<CTypeVarInfo> info = GetTypeVarInfo(type_var_term, {single});
  if (!info) return {};
  auto resolve = [&](const String& text) { return ResolveAsType(single->scope->ExprIn(text), ctx); };
  for (const String& text : {info->default_value, info->upper_bound, info->loose_bound})
    if (text) return resolve(text);
  Answers answers;
  if (info->constraint_list)
    for (const String& text : *info->constraint_list) answers.Add(resolve(text));
  return answers;
}

std::optional<std::vector<String>> CTypingGenericSupport::_GetTypeVarCanstructorGeneratedHintArgs(
    const Answer& single_r) {
  constexpr std::string_view kConstructor = "TypeVar|0|";
  if (!Places().IsTypingLoc(single_r->loc()) || single_r->kind() != kTypeHintKind) return {};
  std::string_view hint = single_r->GetTypeHintBytes();
  if (!hint.starts_with(kConstructor)) return {};
  hint.remove_prefix(kConstructor.size());
  if (!hint.starts_with('(') || !hint.ends_with(')')) return {};
  return AsStrings(SplitAtCommas(InsideBrackets(hint), /*strip=*/false));
}

String CTypingGenericSupport::_GetNameFromTypeVarConstructorHint(const Answer& single_r) {
  std::optional<std::vector<String>> arguments = _GetTypeVarCanstructorGeneratedHintArgs(single_r);
  if (!arguments || arguments->empty()) return {};
  std::string_view name = arguments->front();
  if (IsPlainlyQuoted(name)) return String(InsideBrackets(name));
  CStringTokenizer tokens(name);
  return tokens.fDone ? String() : ObjectForStringLiteral(tokens.CurrTok());
}

void CTypingGenericSupport::_AddTypeVarNamesFromTypeExpr(std::string_view hint, CScope& parent_scope,
                                                         TypeVarNames& ordered_names, TypeVarNames& seen_names,
                                                         CInferContext& ctx) {
  HintNesting nesting;
  if (hint.empty() || InfoContains(hint, ": ") || nesting.IsTooDeep()) return;
  auto add_from = [&](std::string_view part) {
    _AddTypeVarNamesFromTypeExpr(part, parent_scope, ordered_names, seen_names, ctx);
  };
  if (TextPieces members = SplitPossibleVbarUnion(hint); !members.empty()) {
    for (std::string_view member : members) add_from(member);
    return;
  }

  auto [text, terms] = SplitHintNameFromPossibleSubscripts(hint);
  if (String name(text); !seen_names.Contains(name)) {
    if (MayNameTypeVar(text) && IsBoundBySubscripts(parent_scope.ExprIn(name), ctx)) ordered_names.Add(name);
    seen_names.Add(name);
  }
  if (terms)
    for (std::string_view term : *terms)
      if (!InfoContains(term, ":")) add_from(term);
}

py::Object CTypeVarInfo::Repr() const {
  py::Object name = py::Object::Take(PyType_GetName(Py_TYPE(self())));
  if (!default_value) return py::Format("%U(%R, %R)", name.get(), term.OrNone(), single.OrNone());
  return py::Format("%U(%R, %R, default=%R)", name.get(), term.OrNone(), single.OrNone(), default_value.get());
}
