/*
 * Keeps, as text, the condition of the if block that the current line of a body is in. Update
 * needs the lines in order: a suitable if starts a block, its else negates the condition, and the
 * next other line at that level or further out ends it. An if is judged first by the shape of its
 * tokens, then by the analyzer's parser, whose verdicts are kept with the file.
 */
#include "pysource/scanning/blockreader/simple_conditional.hpp"

#include <algorithm>

#include "binding/by_name.hpp"
#include "pysource/records/namefacts/token_joiner.hpp"
#include "pysource/scanning/blockreader/scope_logicals.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/source_pieces.hpp"

namespace {

using Condition = std::span<const std::string_view>;

bool IsOneOf(std::string_view token, std::initializer_list<std::string_view> texts) {
  return std::ranges::find(texts, token) != texts.end();
}

bool BeginsWithVersion(Condition tokens) {
  return tokens.size() >= 3 && tokens[0] == "sys" && tokens[1] == "." && tokens[2] == "version_info";
}

bool ComparesVersion(Condition tokens) {  // what follows sys.version_info: [:2] >= (3, 9)
  auto op = tokens.begin();
  // After "[:2]" op stands on ">=". A "[" without a "]" puts op at the end, so the length test
  // below fails before op is read.
  if (op != tokens.end() && *op == "[" && (op = std::ranges::find(tokens, "]")) != tokens.end()) ++op;
  return tokens.end() - op >= 4 && IsOneOf(*op, {">", ">=", "<", "<=", "==", "!="}) && IsOneOf(op[1], {"(", "["}) &&
         IsOneOf(tokens.back(), {")", "]"});
}

bool TestsAttribute(Condition tokens) {
  auto id = [&](size_t i) { return FirstTokenType(tokens[i]); };
  // In hasattr(os, "fork") token 2 is the name and token 4 the string; in hasattr(os.path, "sep")
  // token 4 is "path", so that is refused.
  return tokens.size() >= 5 && tokens[0] == "hasattr" && tokens[1] == "(" && tokens.back() == ")" &&
         id(2) == kTokenId_NAME && id(4) == kTokenId_STRING;
}

bool Parses(Condition tokens, const _CPerFileInfo& file) {
  try {
    return py::Ask<"ParseTokenListToNode", bool>(file.native_analyzer, py::ListOf<std::string_view>::Of(tokens), false);
  } catch (const py::Error& error) {
    // SystemExit and KeyboardInterrupt are not derived from Exception, so they go on up and no
    // verdict is stored.
    if (!error.Is(PyExc_Exception)) throw;
    return false;
  }
}

}  // namespace

bool IsSimpleCondition(Condition tokens, _CPerFileInfo& file) {
  return (BeginsWithVersion(tokens) ? ComparesVersion(tokens.subspan(3)) : TestsAttribute(tokens)) &&
         IsSimpleConditionParsable(tokens, file);
}

bool IsSimpleConditionParsable(Condition tokens, _CPerFileInfo& file) {
  if (std::ranges::find(tokens, ";") != tokens.end()) return false;
  std::string key;
  // The zero byte keeps the tokens "a", "b" apart from the single token "ab".
  for (std::string_view token : tokens) key.append(token) += '\0';
  if (auto known = file.condition_parses.find(key); known != file.condition_parses.end()) return known->second;
  const bool parses = Parses(tokens, file);
  return file.condition_parses[key] = parses;
}

void SimpleConditional::Update(const CStmtSpan& logical, _CPerFileInfo& file) {
  if (IsCommentLogical(&logical) || (Inside() && logical.fIndentLevel > level_)) return;
  if (Inside() && logical.fIndentLevel == level_ && logical.IsOfType(kElseBeginning)) return Negate();
  // An if that directly follows the block gets here too, and can start a block of its own below.
  Leave();
  if (logical.IsOfType(kIfBeginning)) EnterIf(logical, file);
}

void SimpleConditional::EnterIf(const CStmtSpan& logical, _CPerFileInfo& file) {
  const CodeTokens tokens = CodeTokensOf(logical);
  if (tokens.size() < 2 || tokens.back() != ":") return;
  const std::span condition(tokens.data() + 1, tokens.size() - 2);
  if (!IsSimpleCondition(condition, file)) return;
  TokenJoiner joiner(condition_);
  for (std::string_view token : condition) joiner.Add(token);
  level_ = logical.fIndentLevel;
}

// A version may be tested twice, with "and" between. The engine reads "not hasattr(...)" only without parentheses.
void SimpleConditional::Negate() {
  // Without the parentheses, "not" would apply to the first of two comparisons only.
  condition_ = condition_.starts_with("sys.") ? "not (" + condition_ + ")" : "not " + condition_;
}
