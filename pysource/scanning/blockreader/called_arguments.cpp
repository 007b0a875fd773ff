// The arguments of a call, as records of the callee's parameters. A literal is known by its tokens. Any other value is
// kept as its text, with the place where it stands, and resolved when somebody asks.
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/scanning/blockreader/scope_secondary_scanner.hpp"
#include "pysource/scanning/blockreader/settings.hpp"
#include "pysource/text/codelexer/codelexer.hpp"

namespace {

bool IsSignedNumber(std::string_view text) {
  return text.size() >= 2 && (text[0] == '+' || text[0] == '-') && (IsAsciiDigit(text[1]) || text[1] == '.');
}

bool HasTrailers(std::string_view text) {
  const std::optional<Trailers> parts = SplitTrailers(text);
  return parts && parts->size() > 1;
}

// These give the name of a builtin type, with or without its index, or nothing.

std::string_view TypeOfNumber(std::string_view text) {
  if (GetTokenEndBuf(text.data(), text.size(), IsSignedNumber(text), false) != Py_ssize_t(text.size())) return {};
  return ClassOfNumber(text);
}

std::string_view TypeOfString(std::string_view text, CPlaceStash& places) {
  switch (text[std::min(text.find_first_not_of("rRfF"), text.size() - 1)] | 0x20) {
    case 'b':
      return "bytes";
    case 'u':
      return places.GetPythonMajorVersion() < 3 ? "unicode" : "str";
    case 't':
      return BuiltinTypeNames().kTemplateClass;
  }
  return "str";
}

std::string_view TypeOfDisplay(std::string_view text) {
  size_t count = 0;
  bool has_pairs = false, has_for = false;
  for (CStringTokenizer token(text); !token.fDone; token.Next(), ++count) {
    if (count && !token.fPriorNestingCount) return {};  // [1][0]
    if (token.fPriorNestingCount != 1) continue;
    has_pairs |= token.fTokenID == kTokenId_COLON || (count == 1 && token.CurrTok() == "**");
    has_for |= token.CurrTok() == "for";
  }
  if (text[0] == '{') return count == 2 || has_pairs ? "dict" : "set";
  if (text[0] == '[') return "list";
  return has_for ? "" : "tuple";
}

InfoBytes LiteralRecord(std::string_view type, std::string_view text) {
  if (type.empty()) return {};
  return BuildLiteralInfo(type, kSaveLiteralText ? TextArgument(EncodeStringLiteral(text)) : TextArgument());
}

}  // namespace

auto CSingleScopeSecondaryScanner::_GetArgInfoBytesList(std::string_view called_ibytes, CInferContext& ctx,
                                                        const ArgIndexes& skip) -> ArgRecords {
  ArgRecords arguments;
  for (std::string_view text : SplitArguments(PackedOps().UnpackCalled(called_ibytes).second)) {
    const bool wanted = !skip.Contains(arguments.size()) && (IsSignedNumber(text) || IsAtomExpr(text));
    if (wanted) CountScanHit("called-arg-resolve");
    arguments.push_back(wanted ? _GetInfoBytesForResolvedArgText(text, ctx) : InfoBytes());
  }
  return arguments;
}

InfoBytes CSingleScopeSecondaryScanner::_GetInfoBytesForResolvedArgText(std::string_view text, CInferContext& ctx) {
  py::Assert(StripStr(text).size() == text.size());
  switch (GetTokenTypeBuf(text.data(), IsSignedNumber(text), text.size())) {
    case kTokenId_NAME:
      if (text == "None") return LiteralRecord("None", text);
      if (text == "True" || text == "False") return LiteralRecord("bool", text);
      return RecordForExpression(text, ctx);
    case kTokenId_NUMBER:
      return LiteralRecord(TypeOfNumber(text), text);
    case kTokenId_STRING:
      return HasTrailers(text) ? RecordForExpression(text, ctx) : LiteralRecord(TypeOfString(text, Places()), text);
    case kTokenId_LPAR:
    case kTokenId_LSQB:
    case kTokenId_LBRACE:
      return LiteralRecord(TypeOfDisplay(text), text);
  }
  return {};
}

InfoBytes CSingleScopeSecondaryScanner::RecordForExpression(std::string_view text, CInferContext& ctx) {
  CountScanEvent("arg-name", _gDbgSeenArgs, text);
  if (kLazyCalledArgEvaluation) return PrefixWithLocationAndScope(text, ScannedScope().loc, ScannedScope().name);
  const std::optional<Answers> resolved = _ResolveInThisScope(text, true, ctx);
  return resolved ? _GetInfoBytesForReducedResolved(*resolved) : InfoBytes();
}

void CSingleScopeSecondaryScanner::_AddInfoForUsedArgs(std::span<const DerivedEntry> derived_list,
                                                       const ArgRecords& arguments) {
  if (arguments.empty()) return;
  for (const auto& [derived, offset, hinted] : derived_list) {
    const Py_ssize_t parameters = CountPositionalParameters(derived.For("key").key.For("for_scope").for_scope);
    for (Py_ssize_t i = 0; i < std::ssize(arguments) && offset < parameters - i; ++i)
      if (arguments[i] && !hinted.Contains(i))
        _AddDerivedInfoForName(*derived, false, String(BuildArgInfo(offset + i, {}).view()), arguments[i]);
  }
}

// Star and keyword-only parameters have numbers too, but no argument is theirs by its position.
Py_ssize_t CSingleScopeSecondaryScanner::CountPositionalParameters(const py::Ref<CScope>& def_scope) {
  return Remembered(slice_.positional_counts, def_scope, [&]() -> Py_ssize_t {
    Facts facts = Cache().GetPrimaryBlockFacts(def_scope);
    if (!facts) facts = Cache().GetBlockFacts(def_scope, false);
    if (!facts || !IsDefKind(facts->scope_kind) || !InfoContains(facts->scope_ibytes, "*")) return PY_SSIZE_T_MAX;
    Py_ssize_t count = 0;
    const py::Ref<CDefInfo> def = UnpackDefInfoStr(facts->scope_ibytes, true);
    for (const py::Ref<CArgTextInfo>& parameter : def->arg_info_list) {
      if (parameter->kw_only || parameter->prefix.starts_with('*')) return count;
      count += parameter->prefix != "/";
    }
    return PY_SSIZE_T_MAX;
  });
}
