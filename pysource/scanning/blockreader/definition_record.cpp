#include "pysource/scanning/blockreader/definition_record.hpp"

#include "pysource/records/namefacts/records.hpp"
#include "pysource/records/namefacts/token_joiner.hpp"

namespace {

using TokenSpan = std::span<const std::string_view>;

// def name[type_params](parameters) -> returns:
struct Header {
  std::optional<TokenSpan> type_params, parameters, returns;  // the first with its brackets, the second without
  bool has_arrow = false;
};

// Takes what the first token opens off the front, if the bracket that ends it is that one.
std::optional<TokenSpan> TakeBrackets(TokenSpan& rest, std::string_view closing) {
  size_t count = 0;
  int depth = 0;
  do depth += BracketStep(rest[count++]);
  while (depth && count < rest.size());
  const TokenSpan group = rest.first(count);
  rest = rest.subspan(count);
  return !depth && group.back() == closing ? std::optional(group) : std::nullopt;
}

// Text with an unmatched bracket or a ";" would swallow or split the records around it.
std::optional<TokenSpan> UpToColon(TokenSpan tokens) {
  int depth = 0;
  for (size_t i = 0; i < tokens.size() && depth >= 0; depth += BracketStep(tokens[i++])) {
    if (!depth && tokens[i] == ":") return tokens.first(i);
    if (!depth && tokens[i] == ";") break;
  }
  return {};
}

Header ReadHeader(TokenSpan tokens) {
  Header header;
  if (!tokens.empty() && tokens[0] == "async") tokens = tokens.subspan(1);
  if (tokens.size() < 4) return header;
  TokenSpan rest = tokens.subspan(2);
  if (rest[0] == "[" && !(header.type_params = TakeBrackets(rest, "]"))) return header;
  if (rest.empty() || rest[0] != "(") return header;
  if (std::optional<TokenSpan> group = TakeBrackets(rest, ")"))
    header.parameters = group->subspan(1, group->size() - 2);
  header.has_arrow = !rest.empty() && rest[0] == "->";
  if (header.has_arrow) header.returns = UpToColon(rest.subspan(1));
  return header;
}

// Joins the tokens in `text`, and gives a view of it.
TextPiece Join(const std::optional<TokenSpan>& tokens, std::string& text) {
  if (!tokens) return {};
  TokenJoiner joiner(text);
  for (std::string_view token : *tokens) joiner.Add(token);
  return text;
}

std::vector<std::string> DecoratorNamesNearestFirst(const Logicals& decorator_logicals) {
  std::vector<std::string> names;
  for (Py_ssize_t i = decorator_logicals.size() - 1; i >= 0; --i)
    if (std::string name = FindDecoratorDottedName(decorator_logicals[i].For("fToks")); !name.empty())
      names.push_back(std::move(name));
  return names;
}

}  // namespace

InfoBytes GetInfoBytesForScopeDef(const CStmtSpan& logical, std::string_view full_name, bool in_cls,
                                  const Logicals& decorator_logicals, const CStmtSpan* body0) {
  if (!IsScopeStartLogical(logical)) py::Raise(PyExc_ValueError, "not a def or class: %R", logical.self());
  const CodeTokens tokens = CodeTokensOf(logical);
  const Header header = ReadHeader(tokens);
  const std::vector<std::string> names = DecoratorNamesNearestFirst(decorator_logicals);
  const TextPieces decorators(names.begin(), names.end());

  const bool is_def = IsDefLogical(&logical);
  const bool has_receiver = in_cls && std::ranges::find(names, "staticmethod") == names.end();
  const DefHints hints = is_def && header.parameters ? DefParameters(logical, has_receiver).Hints(body0) : DefHints();
  const std::string signature = GetFunctionDefArgsDeclWithHints(header.parameters.value_or(TokenSpan()), hints);

  std::string type_params_text, returns_text;
  const TextPiece type_params = Join(header.type_params, type_params_text);
  if (!is_def) return PackedOps().PackClassInfo(full_name, type_params, signature, decorators);
  const TextPiece returns = header.has_arrow ? Join(header.returns, returns_text) : hints.Find("return");
  return BuildDefInfoStr(in_cls ? kUnboundMethodPrefix : kFunctionPrefix, full_name, type_params, signature, returns,
                         decorators);
}

std::string GetFunctionDefArgsDeclWithHints(TokenSpan parameters, const DefHints& hints) {
  std::string text;
  TokenJoiner joiner(text);
  joiner.Add("(");
  int depth = 0;
  for (size_t i = 0; i < parameters.size(); depth += BracketStep(parameters[i++])) {
    joiner.Add(parameters[i]);
    const bool begins_parameter = !depth && (i == 0 || parameters[i - 1] == ",");
    if (!begins_parameter || (i + 1 < parameters.size() && parameters[i + 1] == ":")) continue;
    if (TextPiece hint = hints.Find(parameters[i]); !hint.IsNone()) {
      joiner.Add(":");
      joiner.Add(hint);
    }
  }
  joiner.Add(")");
  return text;
}
