// Hints for what tuple and dict displays hold: (1, x) is a tuple|0|[().Literal[1],X|0|].
#include "pysource/inference/constantdata/allowed_values.hpp"
#include "pysource/inference/constantdata/literal_support.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/guards.hpp"
#include "pysource/text/source_pieces.hpp"

namespace {

using Token = CLiteralSupport::Token;
using Tokens = std::span<const Token>;

// A hint holds those of the names among its elements, so each line of `t2 = (t1, t1)` can double it.
constexpr Py_ssize_t kMaxElementHintLength = 4000;
constexpr size_t kMaxSubscriptsSize = 1 << 20;
constexpr int kMaxTuplesInProgress = 100;

const std::string_view kAny = kTypingModuleSymbolDotAnyStr;

absl::InlinedVector<Token, 16> TokensOf(std::string_view text) {
  absl::InlinedVector<Token, 16> tokens;
  for (CStringTokenizer token(text); !token.fDone; token.Next()) tokens.push_back({token.CurrTok(), token.fTokenID});
  return tokens;
}

std::optional<Tokens> Between(Tokens tokens, int open, int close) {
  if (tokens.size() < 2 || tokens.front().id != open || tokens.back().id != close) return std::nullopt;
  return tokens.subspan(1, tokens.size() - 2);
}

int NestingChange(const Token& token) {
  if (token.id == kTokenId_LPAR || token.id == kTokenId_LSQB || token.id == kTokenId_LBRACE) return 1;
  return token.id == kTokenId_RPAR || token.id == kTokenId_RSQB || token.id == kTokenId_RBRACE ? -1 : 0;
}

// Cuts off what stands before the first separator outside brackets, and the separator; without one, all.
Tokens TakeUpTo(Tokens& rest, int separator) {
  size_t end = 0;
  for (int nesting = 0; end < rest.size() && (nesting || rest[end].id != separator); ++end)
    nesting += NestingChange(rest[end]);
  Tokens taken = rest.first(end);
  rest = rest.subspan(std::min(end + 1, rest.size()));
  return taken;
}

// What follows the first token, or the brackets that it opens.
Tokens AfterFirstAtom(Tokens tokens) {
  size_t end = 0;
  int nesting = 0;
  do nesting += NestingChange(tokens[end++]);
  while (nesting > 0 && end < tokens.size());
  return tokens.subspan(end);
}

bool IsOneTupleDisplay(Tokens tokens) {
  std::optional<Tokens> inside = Between(tokens, kTokenId_LPAR, kTokenId_RPAR);
  if (!inside || !AfterFirstAtom(tokens).empty()) return false;
  size_t count = inside->size();
  return count == 0 || TakeUpTo(*inside, kTokenId_COMMA).size() < count;
}

// `n + 1 if n else 0` and `n + 1 or 0` are known by the first of their values, `n and n + 1` by the last.
Tokens LikelyChoice(Tokens tokens) {
  if (tokens[0].text == "lambda") return tokens;
  size_t start = 0, end = 0;
  for (int nesting = 0; end < tokens.size(); nesting += NestingChange(tokens[end++])) {
    std::string_view word = nesting == 0 ? tokens[end].text : std::string_view();
    if (end > start && (word == "if" || word == "or")) break;
    if (word == "and" && end + 1 < tokens.size()) start = end + 1;
  }
  return tokens.subspan(start, end - start);
}

bool CanStandInLiteralHint(const Token& token, std::string_view cls) {
  if (token.id == kTokenId_STRING) return FirstTokenType(token.text, true) != kTokenId_FSTRING_START;
  return token.text == "None" || (token.id == kTokenId_NUMBER && BuiltinTypeNames().kIntClass == cls);
}

bool IsTooLong(std::string_view hint) {
  return _CountCharsInUtf8Ptr(reinterpret_cast<const unsigned char*>(hint.data()), hint.size()) > kMaxElementHintLength;
}

bool IsSpecializedInstance(const Answer& single) {
  return single->kind() == kInstanceKind && single->scope_name().ends_with(']') &&
         single->scope->Parent()->IsTopLevelModule();
}

// The names of specialized classes can be a megabyte together. Then no hint is made of them.
bool AreNamesTooLong(const Answers& resolved) {
  Scopes counted;
  Py_ssize_t length = 0;
  for (const Answer& single : resolved)
    if (IsSpecializedInstance(single) && counted.Add(single->scope))
      length += PyUnicode_GET_LENGTH(single->scope_name().get());
  return length > kMaxElementHintLength;
}

Answers WithoutSubscripts(const Answers& resolved) {
  Answers generic;
  for (const Answer& single : resolved)
    generic.Add(IsSpecializedInstance(single) ? CreateSingleResolvedForInstance(single->scope->UnspecializedLeaf())
                                              : single);
  return generic;
}

}  // namespace

// ---- tuples

std::string CLiteralSupport::_HintForToks(Tokens element, CScope* scope, CInferContext& ctx) {
  const bool is_one_token = element.size() == 1;
  element = LikelyChoice(element);
  const Token& first = element.front();
  std::string_view cls = _ClassNameForLiteral(first.text, first.id);
  std::string hint;
  if (is_one_token && CanStandInLiteralHint(first, cls)) {
    hint.append(kTypingModuleSymbolDotStr).append("Literal[").append(first.text).append("]");
  } else if (IsOneTupleDisplay(element)) {
    Answer nested = TupleInstance(SubscriptsOfDisplay(element, scope, ctx));
    hint = nested ? nested->scope_name().view() : cls;
  } else if (cls.empty() || first.id == kTokenId_LPAR || !AfterFirstAtom(element).empty()) {
    hint = HintByEngine(element, scope, ctx);
  } else {
    hint = cls;
  }
  return IsTooLong(hint) ? std::string(kAny) : hint;
}

std::string CLiteralSupport::HintByEngine(Tokens element, CScope* scope, CInferContext& ctx) {
  if (!scope) py::NoneHasNo("ExprIn");
  std::string_view expression(element.front().text.begin(), element.back().text.end());
  Answers resolved = Engine().Resolve(scope->ExprIn(expression), ctx);
  if (!AreNamesTooLong(resolved)) {
    InfoBytes hint = Engine()._TypeHintForResolved(resolved, *scope, ctx);
    if (!IsTooLong(hint)) return std::string(hint.view());  // it also has the places of what it names
  }
  return std::string(Engine()._TypeHintForResolved(WithoutSubscripts(resolved), *scope, ctx).view());
}

String CLiteralSupport::SubscriptsOfDisplay(Tokens display, CScope* scope, CInferContext& ctx) {
  py::Ref<CScope> builtins = LocCache().GetBuiltinScope();
  std::optional<Tokens> rest = Between(display, kTokenId_LPAR, kTokenId_RPAR);
  if (!builtins || !rest || tuples_in_progress_ >= kMaxTuplesInProgress) return {};
  OneDeeper in_progress(tuples_in_progress_);

  std::string subscripts;
  bool tells_something = false;
  while (!rest->empty()) {
    Tokens element = TakeUpTo(*rest, kTokenId_COMMA);
    if (element.empty()) return {};
    std::string hint = subscripts.size() < kMaxSubscriptsSize ? _HintForToks(element, scope, ctx) : std::string(kAny);
    tells_something |= hint != kAny;
    subscripts.append(subscripts.empty() ? "[" : ",").append(hint);
  }
  if (!tells_something) return {};
  return String(Engine().Typing()._PrefixSubscripts(subscripts += ']', *builtins, ctx, scope));
}

String CLiteralSupport::_GetLiteralTupleSubscripts(std::string_view literal, CScope* scope, CInferContext& ctx) {
  return SubscriptsOfDisplay(TokensOf(literal), scope, ctx);
}

Answer CLiteralSupport::_SpecializedTupleSingle(std::string_view literal, CScope* scope, CInferContext& ctx) {
  return TupleInstance(_GetLiteralTupleSubscripts(literal, scope, ctx));
}

ScopeName CLiteralSupport::TupleClass(const String& subscripts) {
  return ScopeName(StrConcat({BuiltinTypeNames().kTupleClass, subscripts}));
}

Answer CLiteralSupport::TupleInstance(const String& subscripts) {
  Location builtins = LocCache().GetBuiltinLoc();
  return builtins && subscripts ? CreateSingleResolvedForInstance(builtins, TupleClass(subscripts)) : nullptr;
}

// ---- dicts

Answer CLiteralSupport::_InferredHintForDict(std::string_view literal) {
  py::Ref<CScope> builtins = LocCache().GetBuiltinScope();
  auto tokens = TokensOf(literal);
  std::optional<Tokens> rest = Between(tokens, kTokenId_LBRACE, kTokenId_RBRACE);
  if (!builtins || !rest) return {};

  std::vector<std::string_view> key_classes, value_classes;
  auto note = [&](std::vector<std::string_view>& classes, Tokens part) {
    std::string_view cls = part.size() == 1 ? _ClassNameForLiteral(part[0].text, part[0].id) : std::string_view();
    if (!cls.empty() && !std::ranges::count(classes, cls)) classes.push_back(cls);
  };
  while (!rest->empty()) {
    size_t count = rest->size();
    Tokens key = TakeUpTo(*rest, kTokenId_COLON);
    if (key.empty() || key.size() == count) return {};
    note(key_classes, key);
    note(value_classes, TakeUpTo(*rest, kTokenId_COMMA));
  }
  if (key_classes.empty() && value_classes.empty()) return {};

  InfoBytes record(Utf8Concat({kInferredTypeHintPrefix, BuiltinTypeNames().kDictClass, "[",
                               _HintSetToSingleHint(key_classes), ", ", _HintSetToSingleHint(value_classes), "]"}));
  return Engine()._SingleResolvedInfo(record, *builtins);
}

std::string CLiteralSupport::_HintSetToSingleHint(std::vector<std::string_view> hints) {
  if (hints.empty() || std::ranges::count(hints, kAny)) return std::string(kAny);
  std::ranges::sort(hints);
  std::string joined(hints.front());
  for (size_t i = 1; i < hints.size(); ++i) joined.append(" | ").append(hints[i]);
  return joined;
}
