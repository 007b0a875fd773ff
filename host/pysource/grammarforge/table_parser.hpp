// The parser that a grammar's tables drive: tokens are pushed in one by one, and finished rules come out as nodes.
#pragma once

#include <cstddef>
#include <span>
#include <utility>
#include <vector>

#include "host/pysource/grammarforge/grammar_tables.hpp"

namespace grammarforge {

// A `Builder` makes the nodes: Leaf() that of the token being added, Rule() that of a finished rule from the nodes of
// its children, which it may move away. However deep a text is nested, the parser never recurses.
template <class Node>
class TableParser {
 public:
  // With `promote_single_child`, the only child of a rule stands for the rule.
  TableParser(const GrammarTables& tables, bool promote_single_child)
      : tables_(tables), least_children_(promote_single_child ? 2 : 1) {}

  void Begin(State start) {
    nodes_.clear();
    contexts_.clear();
    open_.assign(1, {start, 0});
  }
  bool HasBegun() const { return !open_.empty(); }
  bool MayEnd() const { return open_.size() == 1 && tables_.MayEndAt(open_[0].state); }

  // False when the token cannot stand here, or lies deeper in brackets than any real text.
  template <class Builder>
  bool Add(Label label, ptrdiff_t context, Builder&& builder) {
    const std::span<const GrammarTables::Step> step_from = tables_.StepsFor(label);
    GrammarTables::Step step;
    while (!(step = step_from[open_.back().state]).next) {
      if (open_.size() == 1 || !tables_.MayEndAt(open_.back().state)) return false;
      Close(builder);
    }
    if (open_.size() > kMaxOpenRules) return false;
    open_.back().state = step.next;
    for (const uint32_t first_child = nodes_.size(); step.enter;) {
      step = step_from[step.enter];
      open_.emplace_back(step.next, first_child);
    }
    nodes_.push_back(builder.Leaf());
    contexts_.push_back(context);
    return true;
  }

  // Ends the parse: the node of the start rule, an empty one when tokens are missing.
  template <class Builder>
  Node Finish(Builder&& builder) {
    while (!open_.empty() && tables_.MayEndAt(open_.back().state)) Close(builder);
    Node root = open_.empty() && !nodes_.empty() ? std::move(nodes_.back()) : Node();
    open_.clear();
    return root;
  }

 private:
  struct OpenRule {
    State state;
    uint32_t first_child;
  };
  static constexpr size_t kMaxOpenRules = 1'000'000;  // some 60,000 brackets

  // Most rules have one child, which stays in place and so is the enclosing rule's.
  template <class Builder>
  [[gnu::always_inline]] void Close(Builder& builder) {
    auto [state, first] = open_.back();
    open_.pop_back();
    if (nodes_.size() - first >= least_children_) Reduce(builder, tables_.RuleOf(state), first);
  }

  template <class Builder>
  [[gnu::noinline]] void Reduce(Builder& builder, int rule, size_t first) {
    Node node = builder.Rule(rule, contexts_[first], std::span<Node>(nodes_).subspan(first));
    nodes_.resize(first + 1);
    contexts_.resize(first + 1);
    nodes_[first] = std::move(node);
  }

  const GrammarTables& tables_;
  const size_t least_children_;
  std::vector<OpenRule> open_;       // from the start rule to the innermost one
  std::vector<Node> nodes_;          // the children of all open rules, the innermost one's last
  std::vector<ptrdiff_t> contexts_;  // of the first token of each
};

}  // namespace grammarforge
