#include "pysource/scanning/blockreader/def_parameters.hpp"

#include <algorithm>

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/records/syntaxlens/hint_walker.hpp"
#include "pysource/text/stmtspan/token_lists.hpp"

namespace {

constexpr std::string_view kReturnName = "return";

std::string_view EndingComment(const CStmtSpan& line) {
  Tokens tokens(line.fToks);
  return tokens.size() && StartsWith(tokens[-1], '#') ? py::ViewStr(tokens[-1]) : "";
}

// How many types the signature comment at the end of a line lists: none without one, and in "(...) -> int".
size_t CountCommentTypes(const CStmtSpan& line) {
  const std::optional<std::string> hint = CTypeHintWalker::_GetHintFromComment(EndingComment(line));
  const std::string_view text = hint ? StripStr(*hint) : "";
  if (!text.starts_with('(')) return 0;
  const TextPieces types = SplitArguments(text.substr(0, NextNonNestedUtf8PtrIndex(text.data(), 0, text.size())));
  return std::ranges::count_if(types, [](std::string_view type) { return !type.empty() && type != "..."; });
}

}  // namespace

bool IsSignatureComment(const CStmtSpan& comment) {
  std::string_view text = EndingComment(comment);
  for (std::string_view part : {"#", "type:", "("}) {
    if (!text.starts_with(part)) return false;
    text = StripStr(text.substr(part.size()));
  }
  return true;
}

void DefHints::Set(std::string_view name, std::string_view hint) {
  for (auto& [known, old_hint] : hints_)
    if (known == name) return void(old_hint = hint);
  hints_.emplace_back(name, hint);
}

TextPiece DefHints::Find(std::string_view name) const {
  for (auto& [known, hint] : hints_)
    if (known == name) return hint;
  return {};
}

DefParameters::DefParameters(const CStmtSpan& def, bool has_receiver) : def_(def), has_receiver_(has_receiver) {
  def.fArgTypeEquivs.ForEach([&](std::string_view name, std::string_view record) {
    records_.push_back({name, record});
    if (KindOf(record) == kSetKind) names_.push_back(name);
  });
  if (!EndingComment(def).empty() && SkipsReceiver(def)) MoveCommentHints(CountCommentTypes(def));
}

bool DefParameters::SkipsReceiver(const CStmtSpan& commented) const {
  return has_receiver_ && (!def_.fParsed || CountCommentTypes(commented) < names_.size());
}

// The comment's records are the line's last: for some of the first `count` parameters, in their order, then the result.
void DefParameters::MoveCommentHints(size_t count) {
  auto last = records_.rbegin();
  if (last != records_.rend() && last->name == kReturnName) ++last;
  for (; last != records_.rend() && KindOf(last->record) == kTypeHintKind; ++last) {
    const size_t position = std::ranges::find(names_, last->name) - names_.begin();
    if (position >= count) break;
    last->name = NameAt(position + 1);
    count = position;
  }
}

DefHints DefParameters::Hints(const CStmtSpan* body0) const {
  DefHints hints;
  for (const auto& [name, record] : records_)
    if (KindOf(record) == kTypeHintKind) hints.Set(name, PackedOps().UnpackTypeHint(record));
  if (!def_.fArgTypeEquivs || !IsCommentLogical(body0) || !body0->fTypeEquivs) return hints;

  const size_t first = SkipsReceiver(*body0);
  body0->fTypeEquivs.ForEach([&](std::string_view name, std::string_view record) {
    if (KindOf(record) != kTypeHintKind) return;
    if (IsIndexedArgName(name)) {
      const UnpackedArg arg = UnpackArgInfo(name);
      name = arg.index && arg.callable_name.IsNone() ? NameAt(first + *arg.index) : "";
    } else if (name != kReturnName) {
      return;
    }
    if (!name.empty()) hints.Set(name, PackedOps().UnpackTypeHint(record));
  });
  return hints;
}

std::string DefParameters::HintOfWhole(std::string_view name, std::string_view record) const {
  const std::optional<Star> star = FindStar(name);
  if (!star) return std::string(record);
  std::string_view hint = AfterPrefix(record);
  std::string whole(kTypeHintPrefix);
  if (star->keywords) return whole.append("dict[str,").append(hint) += ']';
  if (star->unpacks) return whole.append("tuple[").append(hint) += ']';
  if (hint.starts_with('*')) hint.remove_prefix(1);  // a signature comment repeats the star
  return whole.append("tuple[").append(hint) += ",...]";
}

std::optional<DefParameters::Star> DefParameters::FindStar(std::string_view name) const {
  // The analyzer gives a star parameter the bare record of a tuple or dict: most need no look at the tokens.
  auto is_container = [&](const NamedRecord& r) { return r.name == name && KindOf(r.record) == kTypedLiteralKind; };
  if (std::ranges::none_of(records_, is_container)) return {};
  const CodeTokens tokens = CodeTokensOf(def_);
  int depth = 0;
  for (size_t i = 0; i + 4 < tokens.size(); ++i) {
    depth += BracketStep(tokens[i]);
    if (depth != 1 || (tokens[i] != "(" && tokens[i] != ",") || tokens[i + 2] != name) continue;
    if (tokens[i + 1] == "*" || tokens[i + 1] == "**")
      return Star{tokens[i + 1] == "**", tokens[i + 3] == ":" && tokens[i + 4] == "*"};
  }
  return {};
}
