// A grammar compiled into tables: one deterministic automaton a rule, and for every state the step that each kind of
// token takes there, so that the parser never searches among alternatives.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace grammarforge {

struct GrammarError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

struct TokenNumbers {
  std::map<std::string, int, std::less<>> by_name, by_operator;
};

using State = uint16_t;  // 0 is no state
using Label = uint16_t;  // a kind of token that the grammar tells apart, each keyword being one; 0 is in no rule

class GrammarTables {
 public:
  struct Step {
    State next = 0;   // where the rule goes on afterwards; 0: the token cannot stand here
    State enter = 0;  // the start of the rule that the token begins, or 0 when the state takes the token itself
  };

  // `text` holds rules such as  for_stmt: 'for' exprlist 'in' testlist ':' suite ['else' ':' suite]
  // A rule begins at the start of a line and may go on in indented lines.
  GrammarTables(std::string_view text, const TokenNumbers& tokens);

  Label LabelOf(int token, std::string_view text) const {
    if (token == name_token_)
      if (Label keyword = FindKeyword(text)) return keyword;
    return size_t(token) < label_of_token_.size() ? label_of_token_[token] : 0;
  }
  std::span<const Step> StepsFor(Label label) const {  // by state
    return std::span(steps_).subspan(label * rule_of_state_.size(), rule_of_state_.size());
  }
  bool MayEndAt(State state) const { return may_end_[state]; }
  int RuleOf(State state) const { return first_rule_ + rule_of_state_[state]; }
  State StartOf(int rule) const {  // 0 for a number that is no rule's
    return size_t(rule - first_rule_) < starts_.size() ? starts_[rule - first_rule_] : 0;
  }

  int first_rule() const { return first_rule_; }
  const std::vector<std::string>& rule_names() const { return rule_names_; }  // in the order of their numbers

 private:
  friend class GrammarReader;
  struct Keyword {
    std::string text;
    Label label = 0;
  };
  static constexpr size_t kKeywordSlots = 256;
  static size_t SlotFor(std::string_view text) {
    return (text.size() * 31 + uint8_t(text[0]) * 5 + uint8_t(text.back())) % kKeywordSlots;
  }
  Label FindKeyword(std::string_view text) const {
    if (text.empty()) return 0;
    size_t slot = SlotFor(text);
    while (keywords_[slot].label && keywords_[slot].text != text) slot = (slot + 1) % kKeywordSlots;
    return keywords_[slot].label;
  }

  int first_rule_ = 256, name_token_ = -1;
  std::vector<Label> label_of_token_;
  std::array<Keyword, kKeywordSlots> keywords_;
  std::vector<Step> steps_;  // by label first: a token passes through states that lie side by side
  std::vector<uint8_t> may_end_;
  std::vector<uint16_t> rule_of_state_;
  std::vector<std::string> rule_names_;
  std::vector<State> starts_;
};

}  // namespace grammarforge
