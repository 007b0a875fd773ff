// The types of values, the values of Literal types, and the types that allow every value.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deducehints/hint_text.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/source_pieces.hpp"

namespace {

constexpr std::string_view kLiteralClass = "Literal|0|";

// Empty when the text is no constant, or not even an expression.
py::Object ConstantIn(std::string_view text, auto on_syntax_error) {
  try {
    return ObjectForConstantLiteral(text);
  } catch (const py::Error& error) {
    if (!error.Is(PyExc_SyntaxError)) throw;
    if (!error.Is(NotAConstant.get())) on_syntax_error();
    return {};
  }
}

bool IsConstantString(std::string_view text) {
  if (IsPlainlyQuoted(text) && text.find_first_of("\\\n") == text.npos) return true;
  if (FirstTokenType(text, /*fstring_types_ok=*/true) == kTokenId_FSTRING_START) return false;
  return bool(ConstantIn(text, [] {}));
}

}  // namespace

String CTypingGenericSupport::_GetLiteralHintForSingle(const Answer& single) {
  bool is_string = single->IsLiteral("str") || single->IsLiteral("bytes"), is_none = single->IsLiteral("None");
  if (!is_string && !is_none && !single->IsLiteral("int") && !single->IsLiteral("bool")) return {};
  std::string_view text = PackedOps().UnpackTypedLiteral(single->Text()).second;
  if (text.empty()) return is_none ? String::Constant<"Literal|0|[None]">() : String();
  if (is_string && !IsConstantString(text)) return {};
  return String(StrConcat({kLiteralClass, "[", text, "]"}));
}

Answers CTypingGenericSupport::GetTypeOfResolved(const Answers& val_resolved, CInferContext& ctx,
                                                 bool typing_type_semantics) {
  Answers types;
  for (const Answer& value : val_resolved)
    if (Answer type = TypeOf(value, ctx, typing_type_semantics)) types.Add(type);
  return types;
}

Answer CTypingGenericSupport::TypeOf(const Answer& value, CInferContext& ctx, bool typing_type_semantics) {
  Location typing = typing_type_semantics ? Places().GetTypingLoc() : Location();
  if (String literal = typing ? _GetLiteralHintForSingle(value) : String())
    return CreateSingleResolvedForClass(typing, ScopeName(literal));
  if (value->IsInstance()) return CreateSingleResolvedForClass(value->GetClassScope());
  if (!value->IsClass()) return {};
  if (typing) {
    Term cls = value->GetClassAsScopedExpr();
    return CreateSingleResolvedForClass(SpecialFormScope("Type", {&cls, 1}, ctx));
  }
  Location builtins = Places().GetBuiltinLoc();
  return builtins ? CreateSingleResolvedForClass(builtins, ScopeName(String::Constant<"type|0|">())) : nullptr;
}

py::SetOf<py::Object> CTypingGenericSupport::GetMatchingLiterals(const Term& hint_term, CInferContext& ctx) {
  py::SetOf<py::Object> literal_value_set;
  for (const Answer& single : Engine().Resolve(hint_term, ctx)) {
    std::string_view subscripts;
    if (std::string_view hint = single->GetTypeHintBytes(); hint.starts_with(kLiteralClass))
      subscripts = hint.substr(kLiteralClass.size());
    else if (single->IsClass() && SpecialFormOf(single->loc(), single->GetClassScope()->name) == SpecialForm::kLiteral)
      subscripts = single->GetClassScope()->LeafSubscripts();

    for (std::string_view text : SplitSubscripts(subscripts)) {
      if (text.empty()) continue;
      if (!literal_value_set) literal_value_set = py::SetOf<py::Object>::New();
      if (text.starts_with("(:")) continue;  // an enum's member, with its place: no constant, and no fault
      py::Object value = ConstantIn(text, [&] {
        if (py::gAssertions) PySys_FormatStdout("SyntaxError in GetMatchingLiterals(): %R\n", String(text).get());
      });
      if (value) literal_value_set.Add(value);
    }
  }
  return literal_value_set;
}

// ---- Any

bool CTypingGenericSupport::IsSingleResolvedAny(const Answer& single_r, bool can_resolve, CInferContext& ctx) {
  bool in_typing = Places().IsTypingLoc(single_r->loc());
  if (!single_r->IsTypeHint())
    return in_typing && (single_r->IsInstanceWithName("Any") || single_r->IsInstanceWithName("_Any") ||
                         GetSpecialFormName(single_r) == "Any");
  std::string_view hint = single_r->GetTypeHintBytes();
  if (hint == kTypingModuleSymbolDotAny) return true;
  if (in_typing && single_r->scope->IsTopLevelModule()) return hint == "Any";
  return can_resolve && CTypingGenericSupport::IsAny(single_r->scope->ExprIn(hint), ctx);
}

bool CTypingGenericSupport::IsAny(const Term& term, CInferContext& ctx) {
  return std::ranges::any_of(Engine().Resolve(term, ctx), [&](const Answer& single) {
    return IsSingleResolvedAny(single, /*can_resolve=*/false, ctx);
  });
}

bool CTypingGenericSupport::IsAnything(const Term& term, CInferContext& ctx) {
  return IsAny(term, ctx) || IsTypeVar(term, ctx);
}

bool CTypingGenericSupport::DoesSingleAllowAnything(const Answer& single) {
  auto is_instance_of = [&](std::string_view cls) { return single->IsInstance(/*include_literals=*/false, cls); };
  if (is_instance_of("object")) return Places().IsBuiltinLoc(single->loc());
  bool is_named_so = is_instance_of("Any") || is_instance_of("_Any") || is_instance_of("TypeVar") ||
                     single->GetTypeHintBytes().starts_with("TypeVar|0|");
  return is_named_so && Places().IsTypingLoc(single->loc());
}
