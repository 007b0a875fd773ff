/*
 * Computes a small part of Python's expression syntax on real Python objects, straight from the
 * tokens and without a tree. EvaluateVersionTest makes one Evaluator for the text, whose methods
 * call each other from the loosest operator down to Constant and take tokens from the shared
 * token_. Text outside this syntax and errors of Python both leave as Python exceptions, which
 * become an empty result at the end.
 */
#include "pysource/inference/deducecore/version_test.hpp"

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/codelexer/codelexer.hpp"

namespace {

// Parentheses, indices, signs and "not" recurse on the native stack, so the level after the
// hundredth is refused before a long run of "(" can use it up.
constexpr int kMaxNesting = 100;

[[noreturn]] void Refuse() { py::Raise(PyExc_SyntaxError); }

// Reads and computes in one pass, one function for each level of precedence. What Python would not reach behind "and",
// "or" or a comparison that failed is only read, and stands as None.
class Evaluator {
 public:
  explicit Evaluator(std::string_view text) : token_(text) { SkipLayout(); }

  py::Object Whole() {
    py::Object value = Tuple();
    // Text left over, as in "1 2", makes the whole test invalid, instead of giving the value of
    // its first part.
    if (!token_.fDone) Refuse();
    return value;
  }

 private:
  using Level = py::Object (Evaluator::*)();

  py::Object Tuple() {
    py::Object first = Or();
    if (token_.fTokenID != kTokenId_COMMA) return first;
    // A comma makes a tuple even of one item: "3," gives (3,), since the loop stops when nothing
    // or a ")" follows the comma.
    py::Object items = py::MakeList();
    py::Append(items.get(), first.get());
    while (Take(",") && !token_.fDone && token_.fTokenID != kTokenId_RPAR) py::Append(items.get(), Or().get());
    return py::Object::Take(PyList_AsTuple(items.get()));
  }

  py::Object Or() { return UntilTruthIs(true, "or", &Evaluator::And); }
  py::Object And() { return UntilTruthIs(false, "and", &Evaluator::Not); }
  // Gives the operand itself and not its truth, as Python does: "0 or 5" is 5 and "0 and 5" is 0.
  // Operands after a decisive one must still be read, or the next token would be taken for the
  // wrong thing.
  py::Object UntilTruthIs(bool decisive, std::string_view word, Level operand) {
    py::Object value = (this->*operand)();
    while (Take(word)) {
      if (py::IsTrue(value.get()) == decisive) PassOver(operand);
      else value = (this->*operand)();
    }
    return value;
  }

  py::Object Not() {
    if (!Take("not")) return Comparison();
    return py::ToPython(!py::IsTrue(Nested(&Evaluator::Not).get()));
  }

  // A chain compares neighbours: "2 < 3 < 1" compares 2 with 3, then moves 3 to the left and
  // compares it with 1. While outcome is empty nothing was compared, and the lone operand is the
  // result.
  py::Object Comparison() {
    py::Object left = Signed(), outcome;
    while (std::optional<int> relation = TakeRelation()) {
      if (outcome && !py::IsTrue(outcome.get())) {
        PassOver(&Evaluator::Signed);
        continue;
      }
      py::Object right = Signed();
      outcome = Compute([&] { return PyObject_RichCompare(left.get(), right.get(), *relation); });
      left = std::move(right);
    }
    return outcome ? outcome : left;
  }

  py::Object Signed() {
    auto sign = Take("-") ? PyNumber_Negative : Take("+") ? PyNumber_Positive : nullptr;
    if (!sign) return Subscripted();
    // The operand includes its subscripts, so "-(3, 4)[0]" takes the item first and gives -3.
    py::Object operand = Nested(&Evaluator::Signed);
    return Compute([&] { return sign(operand.get()); });
  }

  py::Object Subscripted() {
    py::Object value = Atom();
    while (Take("[")) {
      py::Object key = Nested(&Evaluator::IndexOrSlice);
      if (!Take("]")) Refuse();
      value = Compute([&] { return PyObject_GetItem(value.get(), key.get()); });
    }
    return value;
  }

  py::Object IndexOrSlice() {
    // A bound may be missing before ":" or "]". For "[:2]" start and step stay empty, and
    // PySlice_New takes null for None; "[]" has neither a start nor a colon and is refused.
    auto bound = [&] {
      bool is_left_out = token_.fTokenID == kTokenId_COLON || token_.fTokenID == kTokenId_RSQB;
      return is_left_out ? py::Object() : Or();
    };
    py::Object start = bound();
    if (!Take(":")) return start ? start : (Refuse(), start);
    py::Object stop = bound();
    py::Object step = Take(":") ? bound() : py::Object();
    return py::Object::Take(PySlice_New(start.get(), stop.get(), step.get()));
  }

  py::Object Atom() {
    if (!Take("(")) return Constant();
    // Tuple needs at least one item, so the empty tuple is recognized before it is called.
    if (Take(")")) return py::MakeTuple();
    py::Object value = Nested(&Evaluator::Tuple);
    if (!Take(")")) Refuse();
    return value;
  }

  py::Object Constant() {
    if (token_.fDone) Refuse();
    py::Object value = token_.fTokenID == kTokenId_NUMBER ? IntIn(token_.CurrTok()) : py::Object();
    // What is not read as an integer gets its chance here. A name that ConstantValue has no value
    // for ends the evaluation, and so does an ellipsis, which isn't passed on.
    if (!value && token_.fTokenID != kTokenId_ELLIPSIS) value = ConstantValue(token_.CurrTok());
    if (!value) Refuse();
    Advance();
    return value;
  }

  std::optional<int> TakeRelation() {
    static constexpr std::pair<std::string_view, int> kRelations[] = {{"<", Py_LT},  {"<=", Py_LE}, {">", Py_GT},
                                                                      {">=", Py_GE}, {"==", Py_EQ}, {"!=", Py_NE}};
    // Take compares whole tokens, so "<" can't match the start of "<=" and the order of the table
    // doesn't matter.
    for (auto [text, relation] : kRelations)
      if (Take(text)) return relation;
    return {};
  }

  // An error ends the evaluation, so these two need not restore anything then.
  py::Object Nested(Level level) {
    if (++nesting_ > kMaxNesting) Refuse();
    py::Object value = (this->*level)();
    --nesting_;
    return value;
  }
  void PassOver(Level level) {
    // The former state is put back, not simply true, because passed-over operands nest: in "1 or
    // (0 and 2)" the inner one ends while the outer one is still unreached.
    bool was_reached = std::exchange(is_reached_, false);
    (this->*level)();
    is_reached_ = was_reached;
  }

  // The operation comes as a callable so that it can be left out: "1 or 2[0]" gives 1 and never
  // tries the index.
  py::Object Compute(auto operation) { return is_reached_ ? py::Object::Take(operation()) : py::Object::None(); }

  bool Take(std::string_view text) {
    if (token_.fDone || token_.CurrTok() != text) return false;
    Advance();
    return true;
  }
  void Advance() {
    token_.Next();
    SkipLayout();
  }
  void SkipLayout() {
    while (token_.fTokenID == kTokenId_NEWLINE || token_.fTokenID == kTokenId_COMMENT ||
           token_.fTokenID == kTokenId_BACKSLASH)
      token_.Next();
  }

  CStringTokenizer token_;
  int nesting_ = 0;
  bool is_reached_ = true;
};

}  // namespace

std::optional<bool> EvaluateVersionTest(std::string_view text) {
  try {
    return py::IsTrue(Evaluator(text).Whole().get());
  } catch (const py::Error& error) {
    // Only ordinary exceptions mean that there is no answer; others, such as KeyboardInterrupt, go
    // on to the caller.
    if (!error.Is(PyExc_Exception)) throw;
    return {};
  }
}
