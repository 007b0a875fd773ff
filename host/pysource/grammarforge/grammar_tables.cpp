/*
 * Compiles the text of a grammar into the tables that drive the parser. Each rule is read by
 * recursive descent into arcs between places, then turned into a deterministic automaton with
 * equal nodes merged. Rules and labels get their numbers when first mentioned, so the tables are
 * laid out after the whole text is read. There the nodes of all rules become consecutive states,
 * and each state gets one step for each label it accepts. Errors leave as GrammarError.
 */
#include "host/pysource/grammarforge/grammar_tables.hpp"

#include <algorithm>
#include <set>

namespace grammarforge {

class GrammarReader {
 public:
  GrammarReader(std::string_view text, const TokenNumbers& tokens, GrammarTables& grammar)
      : text_(text), tokens_(tokens), grammar_(grammar) {}

  void Read() {
    auto name = tokens_.by_name.find("NAME");
    if (name != tokens_.by_name.end()) grammar_.name_token_ = name->second;
    // Rule numbers start at 256, or higher if a named token needs it: with a highest token number
    // of 300, the first rule is 301.
    for (const auto& [_, number] : tokens_.by_name) grammar_.first_rule_ = std::max(grammar_.first_rule_, number + 1);
    for (Advance(); !token_.empty();) ReadRule();
    // A rule that was merely mentioned still has an empty automaton, while a defined one has at
    // least its start node.
    for (size_t i = 0; i < rules_.size(); ++i)
      if (rules_[i].empty()) throw GrammarError("the rule " + grammar_.rule_names_[i] + " is used but not defined");
    FillTables();
  }

 private:
  // What an arc takes: nothing, the token of a label, or a whole rule (kRules plus its place).
  using Symbol = int;
  // Labels fit in 16 bits, so symbols from 65536 up are free for rules: rule 3 is 65539.
  static constexpr Symbol kNothing = 0, kRules = 1 << 16;

  struct Node {
    std::map<Symbol, int> arcs;
    bool may_end = false;
    bool operator==(const Node&) const = default;
  };
  using Automaton = std::vector<Node>;  // starts at its first node

  [[noreturn]] void Fail(const std::string& what) const {
    throw GrammarError("line " + std::to_string(std::count(text_.begin(), text_.begin() + begin_, '\n') + 1) + ": " +
                       what);
  }

  // ---- reading the text
  void Advance() {  // to the next word, quoted text or sign; an empty one at the end
    auto is_word = [](char c) { return isalnum(uint8_t(c)) || c == '_'; };
    while (end_ < text_.size() && (isspace(uint8_t(text_[end_])) || text_[end_] == '#'))
      end_ = text_[end_] == '#' ? std::min(text_.find('\n', end_), text_.size()) : end_ + 1;
    begin_ = end_;
    if (begin_ < text_.size() && text_[begin_] == '\'') {
      end_ = text_.find('\'', begin_ + 1);
      if (end_ == text_.npos) Fail("a quote is not closed");
      ++end_;
    } else if (begin_ < text_.size()) {
      while (end_ < text_.size() && is_word(text_[end_])) ++end_;
      if (end_ == begin_) ++end_;
    }
    // Quoted text keeps its quotes, so the operator '|' in a rule is not taken for the sign
    // between alternatives.
    token_ = text_.substr(begin_, end_ - begin_);
  }
  bool AtRuleEnd() const { return token_.empty() || begin_ == 0 || text_[begin_ - 1] == '\n'; }
  void Expect(char sign) {
    if (token_ != std::string_view(&sign, 1)) Fail(std::string("expected ") + sign);
    Advance();
  }

  void ReadRule() {
    if (!isalpha(uint8_t(token_[0])) || !AtRuleEnd()) Fail("expected the name of a rule");
    size_t rule = RuleNamed(token_);
    if (!rules_[rule].empty()) Fail("the rule " + grammar_.rule_names_[rule] + " is defined twice");
    Advance();
    Expect(':');
    arcs_.clear();
    auto [start, end] = ReadAlternatives();
    if (!AtRuleEnd()) Fail("unexpected " + std::string(token_));
    rules_[rule] = Determined(start, end);
    // FirstOf looks just at the arcs of a start node, and the parser enters a rule only on a token
    // that begins it. A rule matching nothing would break both.
    if (rules_[rule][0].may_end) Fail("the rule " + grammar_.rule_names_[rule] + " can match nothing");
  }

  // ---- the pieces of a rule as arcs between places, several of which may take the same symbol
  struct Piece {
    int start, end;
  };
  int NewPlace() {
    arcs_.emplace_back();
    return int(arcs_.size()) - 1;
  }
  void Connect(int from, int to, Symbol symbol = kNothing) { arcs_[from].emplace_back(symbol, to); }

  // The piece has a start and an end of its own, so a loop inside one alternative, as in 'a'* |
  // 'b', cannot lead back into the others.
  Piece ReadAlternatives() {
    Piece all{NewPlace(), NewPlace()};
    for (;;) {
      Piece one = ReadSequence();
      Connect(all.start, one.start);
      Connect(one.end, all.end);
      if (token_ != "|") return all;
      Advance();
    }
  }
  Piece ReadSequence() {
    Piece all = ReadItem();
    while (!AtRuleEnd() && token_ != "|" && token_ != ")" && token_ != "]") {
      Piece next = ReadItem();
      Connect(all.end, next.start);
      all.end = next.end;
    }
    return all;
  }
  Piece ReadItem() {
    if (AtRuleEnd()) Fail("the rule breaks off");
    Piece item;
    if (token_ == "[") {
      Advance();
      item = ReadAlternatives();
      Expect(']');
      Connect(item.start, item.end);
      return item;
    }
    if (token_ == "(") {
      Advance();
      item = ReadAlternatives();
      Expect(')');
    } else {
      item = {NewPlace(), NewPlace()};
      Connect(item.start, item.end, ReadSymbol());
    }
    if (token_ == "*" || token_ == "+") {
      // The arc back allows another round. For * the start also becomes the end, so the piece can
      // be left after no round at all; for + the end stays behind the first round.
      Connect(item.end, item.start);
      if (token_ == "*") item.end = item.start;
      Advance();
    }
    return item;
  }

  Symbol ReadSymbol() {
    std::string_view word = token_;
    auto number_in = [&](const auto& numbers, std::string_view key) {
      auto found = numbers.find(key);
      if (found == numbers.end()) Fail("no token is named " + std::string(word));
      return LabelForToken(found->second);
    };
    Symbol symbol;
    if (word[0] == '\'') {
      word = word.substr(1, word.size() - 2);
      if (word.empty()) Fail("empty quotes");
      symbol = isalpha(uint8_t(word[0])) ? LabelForKeyword(word) : number_in(tokens_.by_operator, word);
    } else if (isupper(uint8_t(word[0]))) symbol = number_in(tokens_.by_name, word);
    else if (islower(uint8_t(word[0]))) symbol = kRules + int(RuleNamed(word));
    else Fail("unexpected " + std::string(word));
    Advance();
    return symbol;
  }
  size_t RuleNamed(std::string_view name) {
    auto [found, is_new] = rule_by_name_.emplace(name, rules_.size());
    if (is_new) {
      rules_.emplace_back();
      grammar_.rule_names_.emplace_back(name);
    }
    return found->second;
  }
  // Labels count from 1 because 0 means none. If token 5 is the first symbol met, it gets label 1
  // and the vector grows to six places.
  Label LabelForToken(int token) {
    auto& labels = grammar_.label_of_token_;
    if (size_t(token) >= labels.size()) labels.resize(token + 1);
    if (!labels[token]) labels[token] = ++label_count_;
    return labels[token];
  }
  Label LabelForKeyword(std::string_view text) {
    if (Label known = grammar_.FindKeyword(text)) return known;
    // At most 255 of the 256 slots are filled. The free one ends the search in FindKeyword for a
    // word that is no keyword.
    if (++keyword_count_ == GrammarTables::kKeywordSlots) Fail("too many keywords");
    // Probing must go the same way as in FindKeyword. For "if" the slot is (2 * 31 + 105 * 5 +
    // 102) % 256 = 177, then 178 if that is taken, and after 255 comes 0.
    size_t slot = GrammarTables::SlotFor(text);
    while (grammar_.keywords_[slot].label) slot = (slot + 1) % GrammarTables::kKeywordSlots;
    grammar_.keywords_[slot] = {std::string(text), ++label_count_};
    return label_count_;
  }

  // ---- one arc for each symbol: a node stands for all the places that the same symbols lead to
  Automaton Determined(int start, int end) {
    auto closure = [&](std::set<int> places) {
      for (std::vector<int> pending(places.begin(), places.end()); !pending.empty();) {
        int place = pending.back();
        pending.pop_back();
        for (auto [symbol, to] : arcs_[place])
          if (symbol == kNothing && places.insert(to).second) pending.push_back(to);
      }
      return places;
    };
    std::vector<std::set<int>> sets = {closure({start})};
    Automaton nodes;
    // The list grows while it is walked. Nodes are added in the same order as sets, so the place
    // of a set is also the number of its node.
    for (size_t i = 0; i < sets.size(); ++i) {
      std::map<Symbol, std::set<int>> reached;
      for (int place : sets[i])
        for (auto [symbol, to] : arcs_[place])
          if (symbol != kNothing) reached[symbol].insert(to);
      Node node{{}, sets[i].contains(end)};
      for (auto& [symbol, places] : reached) {
        auto target = closure(std::move(places));
        size_t at = std::find(sets.begin(), sets.end(), target) - sets.begin();
        if (at == sets.size()) sets.push_back(std::move(target));
        node.arcs[symbol] = int(at);
      }
      nodes.push_back(std::move(node));
    }
    // Merging two nodes can make the nodes that lead to them equal, so this repeats until no pair
    // is left.
    while (MergeEqualNodes(nodes)) {
    }
    return nodes;
  }
  static bool MergeEqualNodes(Automaton& nodes) {
    for (size_t i = 0; i < nodes.size(); ++i)
      for (size_t j = i + 1; j < nodes.size(); ++j)
        if (nodes[i] == nodes[j]) {
          // Arcs to the erased node go to its twin, and later numbers move down by one. With i = 1
          // and j = 3, 3 becomes 1, 5 becomes 4 and 2 stays. As i is below j, the start node keeps
          // place 0.
          nodes.erase(nodes.begin() + j);
          for (Node& node : nodes)
            for (auto& [_, to] : node.arcs) to = to == int(j) ? int(i) : to - (to > int(j));
          return true;
        }
    return false;
  }

  // ---- tables
  using Labels = std::set<Label>;
  const Labels& FirstOf(size_t rule) {  // the tokens that the rule can begin with
    auto [found, is_new] = firsts_.try_emplace(rule);
    if (!is_new) {
      // A finished set has at least one label, so an empty one means that the search has come back
      // to a rule it is still working on, as in expr: expr '+' term.
      if (found->second.empty()) throw GrammarError("the rule " + grammar_.rule_names_[rule] + " begins with itself");
      return found->second;
    }
    // Merging takes elements out of its source, so the inner rule's set is copied first and stays
    // whole for later calls.
    Labels labels;
    for (auto [symbol, _] : rules_[rule][0].arcs) {
      if (symbol < kRules) labels.insert(Label(symbol));
      else labels.merge(Labels(FirstOf(symbol - kRules)));
    }
    return firsts_[rule] = std::move(labels);
  }

  void FillTables() {
    GrammarTables& g = grammar_;
    // State 0 stands for no state, so real ones begin at 1. Two rules with 3 and 2 nodes start at
    // states 1 and 4, and there are 6 states in all.
    g.rule_of_state_ = {0};
    g.may_end_ = {false};
    for (size_t rule = 0; rule < rules_.size(); ++rule) {
      g.starts_.push_back(State(g.rule_of_state_.size()));
      for (const Node& node : rules_[rule]) {
        g.rule_of_state_.push_back(uint16_t(rule));
        g.may_end_.push_back(node.may_end);
      }
    }
    size_t states = g.rule_of_state_.size();
    if (states > UINT16_MAX || label_count_ == UINT16_MAX) throw GrammarError("the grammar is too large");
    // One row of states for each label. The row of label 0 stays empty, so a token that the
    // grammar does not use is refused in every state.
    g.steps_.resize((label_count_ + 1) * states);
    for (size_t rule = 0; rule < rules_.size(); ++rule)
      for (size_t i = 0; i < rules_[rule].size(); ++i)
        for (auto [symbol, to] : rules_[rule][i].arcs) {
          bool is_rule = symbol >= kRules;
          GrammarTables::Step step{State(g.starts_[rule] + to), is_rule ? g.starts_[symbol - kRules] : State(0)};
          for (Label label : is_rule ? FirstOf(symbol - kRules) : Labels{Label(symbol)}) {
            GrammarTables::Step& place = g.steps_[label * states + g.starts_[rule] + i];
            // The parser picks its step by a single token, so two arcs of one state must not begin
            // alike. A token that could also follow the rule's end is no conflict: the parser goes
            // on in the innermost rule if it can.
            if (place.next)
              throw GrammarError("in the rule " + g.rule_names_[rule] + " two alternatives begin with " +
                                 Describe(label));
            place = step;
          }
        }
  }
  std::string Describe(Label label) const {
    for (const auto& keyword : grammar_.keywords_)
      if (keyword.label == label) return "'" + keyword.text + "'";
    for (const auto* numbers : {&tokens_.by_operator, &tokens_.by_name})
      for (const auto& [text, number] : *numbers)
        if (size_t(number) < grammar_.label_of_token_.size() && grammar_.label_of_token_[number] == label) return text;
    return "a token";
  }

  std::string_view text_, token_;
  size_t begin_ = 0, end_ = 0;  // of the token
  const TokenNumbers& tokens_;
  GrammarTables& grammar_;
  std::vector<std::vector<std::pair<Symbol, int>>> arcs_;  // of the rule being read, by place
  std::vector<Automaton> rules_;
  std::map<std::string, size_t, std::less<>> rule_by_name_;
  std::map<size_t, Labels> firsts_;  // an empty set while it is being found
  Label label_count_ = 0;
  size_t keyword_count_ = 0;
};

GrammarTables::GrammarTables(std::string_view text, const TokenNumbers& tokens) {
  // The tables keep their own copies of keywords and rule names, so the text is needed only during
  // this call.
  GrammarReader(text, tokens, *this).Read();
}

}  // namespace grammarforge
