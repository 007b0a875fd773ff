// The arguments of a call: reading them, pairing them with parameters, and finding what they are.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/hint_text.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/codelexer/codelexer.hpp"

namespace {

bool IsLambda(std::string_view text) {
  constexpr std::string_view kKeyword = "lambda";
  return text.starts_with(kKeyword) && GetTokenEndBuf(text.data(), text.size(), 0, false) == std::ssize(kKeyword);
}

// sum(age for name, age in pets): the brackets of the call are those of its only argument too.
bool IsGenerator(std::string_view trailer) {
  if (!InfoContains(trailer, "for")) return false;
  for (CStringTokenizer token(trailer); !token.fDone; token.Next())
    if (token.fPriorNestingCount == 1 && token.CurrTok() == "for") return true;
  return false;
}

String ItemOf(std::string_view items) {  // what iterating over them gives
  return String(IsAtomExpr(items) ? StrConcat({items, "[]"}) : StrConcat({"(", items, ")[]"}));
}

bool HasNoRealKeyword(const Argument& item) { return item->name && !PyUnicode_IsIdentifier(item->name.get()); }

Argument PlainArgument(String keyword, std::string_view value, Py_ssize_t pos_index) {
  Argument argument = py::New<CArgTextInfo>();
  argument->name = std::move(keyword);
  argument->value = String(value);
  argument->pos_index = pos_index;
  return argument;
}

std::vector<Argument> ReadArguments(const String& text) { return py::As<std::vector<Argument>>(ParseInvokeArgs(text)); }

// The reader of argument lists goes by ",", ":" and "=" alone. It takes a lambda for a slice, cuts it at the commas
// between its parameters, and sees a keyword in "a <= b".
std::vector<Argument> ParseArguments(const String& text) {
  if (IsGenerator(text)) return {PlainArgument({}, text, 0)};
  std::vector<Argument> arguments = ReadArguments(text);
  if (!InfoContains(text, "lambda") && std::ranges::none_of(arguments, HasNoRealKeyword)) return arguments;
  arguments.clear();
  TextPieces pieces = SplitArguments(text);
  if (!pieces.empty() && pieces.back().empty()) pieces.pop_back();  // the blank in "(a, )"
  for (std::string_view piece : pieces) {
    const std::vector<Argument> read = ReadArguments(StrConcat({"(", piece, ")"}));
    const bool is_value = read.empty() || HasNoRealKeyword(read[0]);
    const String keyword = is_value ? String() : read[0]->name;
    const std::string_view value = keyword ? StripStr(piece.substr(piece.find('=') + 1)) : piece;
    arguments.push_back(is_value || IsLambda(value) ? PlainArgument(keyword, value, arguments.size())
                                                    : read[0]->_replace_pos_index(arguments.size()));
  }
  return arguments;
}

}  // namespace

_CCallableMatchData::_CCallableMatchData(CCallableSupport* callable_support) : _fCallableSupport(callable_support) {}

CDeduceCore& _CCallableMatchData::Engine() const { return Support().Engine(); }

void _CCallableMatchData::Parse(const String& invoke_args) {
  if (is_parsed || invoke_args_unparsable) return;
  invoke_args_unparsable = true;
  for (Argument& argument : ParseArguments(invoke_args)) {
    unpacks |= bool(argument->prefix);
    if (argument->name) invoke_kw_dict[argument->name] = argument;
    else invoke_arg_list.push_back(std::move(argument));
  }
  invoke_args_unparsable = false;
  is_parsed = true;
}

py::Ref<_CPerOverloadMatchData> _CCallableMatchData::GetPerOverloadData(const Overload& overload, bool create) {
  if (auto* known = per_overload_dict.Find(overload)) return *known;
  if (!create) return {};
  return per_overload_dict[overload] = py::New<_CPerOverloadMatchData>(overload);
}

ArgPairs _CPerOverloadMatchData::GetArgPairs(const _CCallableMatchData& match_data) const {
  const auto& positional = match_data.invoke_arg_list;
  const auto& keywords = match_data.invoke_kw_dict;
  size_t count = match_data.ArgumentCount();  // arguments are numbered, those with a keyword last
  auto numbered = [&](size_t i) {
    return (i < positional.size() ? positional[i] : keywords.values()[i - positional.size()]).native();
  };

  ArgPairs pairs;
  absl::InlinedVector<bool, 16> is_used(count);
  for (const Parameter& parameter : overload.For("all_arg_list").all_arg_list) {
    const CArgTextInfo& info = parameter->arg_info.For("kw_only");
    size_t i = !info.kw_only && size_t(info.pos_index) < positional.size() ? info.pos_index
               : info.pos_only                                             ? count
                               : positional.size() + keywords.keys().IndexOf(info.name);
    if (i < count) is_used[i] = true;
    pairs.push_back({parameter.native(), i < count ? numbered(i) : nullptr});
  }
  for (size_t i = 0; i < count; ++i)
    if (!is_used[i]) pairs.push_back({nullptr, numbered(i)});
  return pairs;
}

_CCallableMatchData::Value& _CCallableMatchData::_ResolveInvokeArg(CArgTextInfo& invoke_arg, CInferContext& ctx) {
  for (Value& known : resolved_for_invoke_arg)
    if (known.argument.native() == &invoke_arg || *known.argument == invoke_arg) return known;

  Answers resolved;
  bool is_lambda = invoke_arg.value && IsLambda(invoke_arg.value);
  if (!invoke_arg.value) {
    if (Location builtins = Support().Places().GetBuiltinLoc())
      resolved.Add(CreateSingleResolvedForInstance(builtins, ScopeName(String::Constant<"slice|0|">())));
  } else if (!invoke_arg.value.empty() && !is_lambda) {
    String text = invoke_arg.prefix == "*" ? ItemOf(invoke_arg.value) : invoke_arg.value;
    resolved = Engine().Resolve(ctx.ScopeOfWholeExpr().ExprIn(text), ctx);
  }
  return resolved_for_invoke_arg.emplace_front(Value{Argument(&invoke_arg), std::move(resolved), is_lambda});
}

bool _CCallableMatchData::_IsInvokeArgSlice(CArgTextInfo& invoke_arg, CInferContext& ctx) {
  if (invoke_arg.slice_value) return true;
  if (!invoke_arg.value || GetTokenType(invoke_arg.value.get()) != kTokenId_NAME) return false;
  return Support()._AnyBuiltinSliceInResolved(_ResolveInvokeArg(invoke_arg, ctx).resolved, /*find_class=*/false,
                                              /*find_instance=*/true);
}

bool _CCallableMatchData::SliceArgsMatch(const Overload& overload, CInferContext& ctx) {
  for (auto [parameter, argument] : GetPerOverloadData(overload)->GetArgPairs(*this)) {
    if (!parameter || !parameter->hint_info || !argument) continue;
    const _CHintInfo& hint = Support().Resolved(*parameter->hint_info, ctx);
    if (hint.is_slice && !hint.is_only_slice) continue;
    if (hint.is_slice != _IsInvokeArgSlice(*argument, ctx)) return false;
  }
  return true;
}
