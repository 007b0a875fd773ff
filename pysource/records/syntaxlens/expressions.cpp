/*
 * Answers questions about expression nodes by reading their children at fixed positions: elements
 * of displays, terms and operators, atoms and trailers, parts of clauses, and the values of
 * literals. Displays go through Elements::Of, which walks down nested brackets and hands counting
 * and indexing to the comma list it finds. Chains of operators and comma lists keep their signs at
 * the odd places, so they share PlaceOf. ChoicesOf flattens nested conditions with a stack, and
 * the string and number accessors read their token through LiteralText. Nothing is cached: each
 * call works from the children as they are at that moment.
 */
#include "pysource/records/syntaxlens/expressions.hpp"

#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/text/compiledkit/compiledkit.hpp"

py::Ref<CExpression> CExpression::GetSubExpr(Py_ssize_t) { return {}; }
Py_ssize_t CExpression::GetSubExprCount() { return 0; }

// ---- displays

py::Own<py::Str> CAtom::GetInitialBracket() {
  Length();
  const py::Own<py::Str>& text = fChildren[0]->fText;
  // A row of string literals has no bracket and gives null, by which callers tell it from a
  // display.
  return TextIs(text, "[") || TextIs(text, "{") || TextIs(text, "(") ? text : nullptr;
}

bool CAtom::IsComprehension() {
  // Rules out empty brackets, which have two children, and a lone leaf inside, which has none of
  // its own.
  if (Length() != 3 || fChildren[1]->fChildren.empty()) return false;
  CNode& inner = *fChildren[1];
  Py_ssize_t count = inner.GetChildCount();  // x for ..., k: v for ...
  return (count > 1 && As<CCompForNode>(inner.GetChild(1))) || (count > 3 && As<CCompForNode>(inner.GetChild(3)));
}

// Says no more than that, so it also holds for (x) and for string literals in a row.
bool CAtom::IsLiteral() { return !IsComprehension(); }

// Brackets that hold nothing but brackets pass on what these hold. There may be thousands, so this is a loop.
Elements Elements::Of(CNode* node) {
  Elements found;
  if (auto* list = As<CTestListStarExpr>(node)) found.list = list;
  // In [(a, b)] the first pass sets single to the inner atom, and the second finds the comma list
  // and sets list. In [(a)] no list turns up, so single stays at (a) and the count is 1. Empty
  // brackets, braces and comprehensions end the walk with what was found so far.
  for (CAtom* atom = As<CAtom>(node); atom;) {
    bool is_list = TextIs(atom->GetInitialBracket(), "[");
    if (atom->Length() != 3 || !(is_list || atom->fChildren[0]->HasText("(")) || !atom->IsLiteral()) break;
    CNode* inner = atom->fChildren[1].native();
    auto* expression = As<CExpression>(inner);
    if (expression && is_list) found.single = expression;
    atom = As<CAtom>(inner);
    if (atom) continue;
    // The inner node is no atom here, so this cannot lead back into CAtom::GetSubExprCount, and
    // the depth of nesting costs no stack.
    if (expression && expression->GetSubExprCount()) found.list = expression;
    found.listmaker = As<CListmakerNode>(inner);
  }
  return found;
}

Py_ssize_t Elements::Count() const {
  // list and listmaker come before single, which may still hold an atom from a bracket further
  // out.
  return list ? list->GetSubExprCount() : listmaker ? listmaker->GetSubExprCount() : !!single;
}

py::Ref<CExpression> Elements::operator[](Py_ssize_t i) const {
  if (list) return list->GetSubExpr(i);
  if (listmaker) return listmaker->GetSubExpr(i);
  // Another index than 0 gives an empty reference here, while a CTestListStarExpr raises a
  // ValueError past its end.
  return py::Ref<CExpression>(i == 0 ? single : nullptr);
}

// Null for empty brackets, for elements with commas between and for a comprehension, whose insides
// are nodes of these two classes.
CNode* LoneExpression(CAtom& atom) {
  CNode* inside = atom.Length() == 3 ? atom.fChildren[1].native() : nullptr;
  return Is<CTestListStarExpr>(inside) || Is<CListmakerNode>(inside) ? nullptr : inside;
}

NodeList ElementsOf(CNode* display) {
  if (auto* atom = As<CAtom>(display)) {
    py::Own<py::Str> bracket = atom->GetInitialBracket();
    if (TextIs(bracket, "{")) return atom->GetSetLiteralMemberList().value_or(NodeList());
    // Must come before Elements::Of, which would look through the lone element: [(a, b)] has to
    // give one node here, not a and b.
    if (CNode* lone = bracket ? LoneExpression(*atom) : nullptr) return {py::Ref<CNode>(lone)};
  }
  Elements elements = Elements::Of(display);
  NodeList nodes;
  for (Py_ssize_t i = 0, count = elements.Count(); i < count; ++i) nodes.push_back(elements[i]);
  return nodes;
}

// Every call walks the nested brackets anew. To visit all elements, take Elements::Of once and
// index that, as ElementsOf does.
Py_ssize_t CAtom::GetSubExprCount() { return Elements::Of(this).Count(); }
py::Ref<CExpression> CAtom::GetSubExpr(Py_ssize_t i) { return Elements::Of(this)[i]; }

// Looking at the first child is enough: a single literal is not wrapped in an atom, since the
// parser puts a lone child in its rule's place.
bool CAtom::IsTwoPlusStringLiterals() { return !fChildren.empty() && Is<CStringLiteral>(fChildren[0].native()); }

bool CAtom::IsSetLiteral() { return ::IsSetLiteral(this); }

std::optional<NodePairList> CAtom::GetDictLiteralPairList() {
  if (!IsLiteral() || !TextIs(GetInitialBracket(), "{") || IsSetLiteral()) return {};
  NodePairList pairs;
  // An empty dict has a list with no pairs in it, which differs from the missing list of a set or
  // a comprehension.
  if (Length() != 3) return pairs;
  CNode& body = *fChildren[1];
  // A pair takes three children and the comma one more. In {a: b, c: d} the pairs start at 0 and
  // 4: after the first, the comma at 3 moves i to 1 and the loop adds 3. A comma at the end is
  // passed over the same way.
  for (Py_ssize_t i = 0, count = body.GetChildCount(); i < count; i += 3) {
    if (i + 2 >= count || !TextIs(body.GetChildText(i + 1), ":")) return {};  // **d has no pairs to give
    pairs.emplace_back(body.GetChild(i), body.GetChild(i + 2));
    if (i + 3 < count && TextIs(body.GetChildText(i + 3), ",")) ++i;
  }
  return pairs;
}

std::optional<NodeList> CAtom::GetSetLiteralMemberList() {
  if (!IsSetLiteral() || !IsLiteral()) return {};
  py::Ref<CNode> inside = At(1);
  CNode& body = *inside;
  // A leaf or an expression inside the braces is the one member itself. The children of a.b in
  // {a.b} are not members.
  if (!body.GetChildCount() || Is<CExpression>(&body)) return NodeList{inside};
  NodeList members;
  for (Py_ssize_t i = 0, count = body.GetChildCount(); i < count; ++i) {
    members.push_back(body.GetChild(i));
    // Steps onto the comma, and the loop then steps past it, so a comma at the end adds no member.
    if (i + 1 < count && TextIs(body.GetChildText(i + 1), ",")) ++i;
  }
  return members;
}

PyObject* py::Convert<std::optional<NodePairList>>::To(const std::optional<NodePairList>& pairs) {
  if (!pairs) return Py_None;
  py::Object list = py::MakeList();
  for (const auto& [key, value] : *pairs)
    py::Append(list.get(), py::MakeTuple(py::Object(key), py::Object(value)).get());
  return list.release();
}

// ---- operators

// What the expression chooses from, the last first.
static NodeList AlternativesOf(CNode* value) {
  // An empty result means that the value is no choice but stands for itself. The order is last
  // first because ChoicesOf takes from the back of its stack.
  value = DropSimpleParens(value);
  // The children are a, "if", c, "else", b. The condition at 2 is left out, since it never becomes
  // the value.
  if (Is<CIfElseExpression>(value)) return {value->At(4), value->At(0)};
  auto* chain = As<COperatorExpression>(value);
  if (!chain) return {};
  // One operator tells for the whole chain, because "and" and "or" have different precedence and
  // do not mix in one node.
  py::Own<py::Str> op = chain->GetOperatorStr(0);
  Py_ssize_t count = chain->GetTermCount();
  if (TextIs(op, "and")) return {chain->GetTerm(count - 1)};  // the others only where they are None or empty
  NodeList terms;
  if (TextIs(op, "or"))
    while (count) terms.push_back(chain->GetTerm(--count));
  return terms;
}

// One may stand in another thousands of times, so this is a loop.
NodeList ChoicesOf(CNode* value) {
  // For a if c else (b or d) the stack holds (b or d) and a. a is taken first and kept, then the
  // parentheses give way to d and b, so the choices come out as a, b, d, in the order of the
  // source. A value without alternatives gives an empty list, not itself.
  NodeList choices, open = AlternativesOf(value);
  while (!open.empty()) {
    py::Ref<CNode> next = std::move(open.back());
    open.pop_back();
    NodeList nested = AlternativesOf(next.native());
    if (nested.empty()) choices.push_back(std::move(next));
    open.insert(open.end(), nested.begin(), nested.end());
  }
  return choices;
}

// The place of element i in a chain or list, whose odd places hold the signs between. Too large an i stays too large.
static Py_ssize_t PlaceOf(Py_ssize_t i) { return 2 * std::clamp(i, PY_SSIZE_T_MIN / 4, PY_SSIZE_T_MAX / 4); }

Py_ssize_t COperatorExpression::GetTermCount() {
  Py_ssize_t count = ChildCount();
  // Two children are a prefix operator and its operand, so one term. Otherwise terms and operators
  // alternate: the five children of a + b + c give 5 / 2 + 1 = 3.
  return count < 2 ? 0 : count == 2 ? 1 : count / 2 + 1;
}

py::Ref<CNode> COperatorExpression::GetTerm(Py_ssize_t term_index) {
  // With a prefix operator the index is not looked at, and the operand is returned for any.
  return GetTermCount() == 1 ? At(1) : GetChild(PlaceOf(term_index));
}

py::Own<py::Str> COperatorExpression::GetOperatorStr(Py_ssize_t operator_i) {
  bool prefix = GetTermCount() == 1;
  if (prefix && operator_i != 0) return {};
  // Operator i stands right behind term i, so operator 1 is child 3. An index of -1 becomes place
  // -1 and is refused below, not counted from the end.
  Py_ssize_t i = prefix ? 0 : PlaceOf(operator_i) + 1;
  if (i < 0 || i >= Length()) return {};
  CNode& op = *fChildren[i];
  if (op.fText) return op.fText;
  // An operator of two words is a node with two leaves. They are joined by one space, however they
  // were spaced in the source.
  if (op.ChildCount() != 2) return {};
  py::Own<py::Str> first = op.GetChildText(0), second = op.GetChildText(1);
  if (!first || !second) return {};
  return py::Own<py::Str>(py::Object::Take(PyUnicode_FromFormat("%U %U", first.get(), second.get())));
}

py::Own<py::Str> CFactorExpr::GetUnaryOperator() {
  py::Own<py::Str> text = GetChildText(0);
  return TextIs(text, "+") || TextIs(text, "-") || TextIs(text, "~") ? text : nullptr;
}

py::Ref<CExpression> CStarExpression::GetStarredExpression() {
  return py::Ref<CExpression>(Expect<CExpression>(At(1).native()));
}

// ---- atoms with trailers

py::Ref<CNode> CAtomWithTrailers::GetAtom() { py::Raise(PyExc_NotImplementedError); }
NodeSpan CAtomWithTrailers::GetTrailers() { py::Raise(PyExc_NotImplementedError); }

// Leaves the angle bracket open; the callers add their parts and close it.
static py::Object BeginRepr(const CNode& node) {
  py::Object name = py::Object::Take(PyType_GetName(Py_TYPE(node.self())));
  return py::Object::Take(PyUnicode_FromFormat("<%U at id %p", name.get(), node.self()));
}

py::Object CAtomWithTrailers::Repr() {
  // Called through Python, so that an override in a subclass is honoured and the very object it
  // returns is shown. The conversion below serves as a check, and its result is dropped.
  py::Object atom = GetAtom(), trailers = py::CallMethod(self(), py::Name<"GetTrailers">());
  py::Convert<py::List>::From(trailers.get(), nullptr);  // shown as it is, whatever a subclass puts into it
  return py::Object::Take(
      PyUnicode_FromFormat("%U atom = %R trailers = %R>", BeginRepr(*this).get(), atom.OrNone(), trailers.get()));
}

py::Ref<CNode> CAtomExpr::GetPrefix() {
  if (ChildCount() < 2) return {};
  const py::Ref<CNode>& first = fChildren[0];
  // With a trailer right behind it, as in await(x), the word is itself the atom that is called. In
  // await x.y an atom follows, so it is a prefix.
  bool awaits = Is<CKeywordLiteral>(first.native()) && first->HasText("await") && !Is<CTrailer>(fChildren[1].native());
  return awaits ? first : nullptr;
}

py::Ref<CNode> CAtomExpr::GetAtom() {
  if (fChildren.empty()) return {};
  return At(GetPrefix() ? 1 : 0);
}

// In await a.b(c) the atom is child 1 and the trailers are children 2 and 3. Without the prefix
// they begin at 1.
NodeSpan CAtomExpr::GetTrailers() { return {this, GetPrefix() ? 2 : 1, ChildCount()}; }

py::Ref<CNode> CPower::GetAtom() {
  auto* atom_expr = As<CAtomExpr>(At(0));
  return atom_expr ? atom_expr->GetAtom() : fChildren[0];
}

NodeSpan CPower::GetTrailers() {
  if (auto* atom_expr = As<CAtomExpr>(At(0))) return atom_expr->GetTrailers();
  // Here the trailers are children of the power itself and end before "**": a.b ** c has the one
  // trailer at place 1.
  Py_ssize_t end = 1;
  while (end < ChildCount() && !fChildren[end]->HasText("**")) ++end;
  return {this, 1, end};
}

py::Ref<CNode> CPower::GetExponentNode() { return _DoesChildTextMatch(py::Name<"**">()) ? fChildren.back() : nullptr; }

py::Own<py::Str> CTrailer::GetInitialToken() {
  if (fChildren.empty()) py::Raise(PyExc_ValueError, "Trailer node with no children");
  return fChildren[0]->fText;
}

py::Ref<CNode> CTrailer::GetNestedNode() {
  bool has_inside = ChildCount() == 3 && (fChildren[0]->HasText("[") || fChildren[0]->HasText("("));
  return has_inside ? fChildren[1] : nullptr;
}

py::Own<py::Str> CTrailer::GetDotName() {
  bool is_name = ChildCount() == 2 && fChildren[0]->HasText(".") && Is<CNameLiteral>(fChildren[1].native());
  return is_name ? fChildren[1]->fText : nullptr;
}

py::Object CTrailer::Repr() {
  py::Own<py::Str> token = GetInitialToken();
  auto with = [&](const char* format, const py::Object& part) {
    return py::Object::Take(PyUnicode_FromFormat(format, BeginRepr(*this).get(), part.OrNone()));
  };
  if (TextIs(token, ".")) return with("%U .%S>", GetDotName());
  if (TextIs(token, "(")) return with("%U ( %R )>", GetNestedNode());
  if (TextIs(token, "[")) return with("%U [ %R ]>", GetNestedNode());
  return with("%U children = %R )>", py::ToPython(fChildren));
}

// ---- lists and for-clauses

bool CTestListStarExpr::IsGenExpr() { return ChildCount() > 1 && Is<CCompForNode>(fChildren[1].native()); }
bool CTestListStarExpr::IsTuple() { return !IsGenExpr() && _DoesChildTextMatch(py::Name<",">()); }
// Rounding up keeps a comma at the end from counting: both a, b with three children and a, b, with
// four have two elements.
Py_ssize_t CTestListStarExpr::GetSubExprCount() { return IsGenExpr() ? 0 : (GetChildCount() + 1) / 2; }

py::Ref<CExpression> CTestListStarExpr::GetSubExpr(Py_ssize_t i) {
  if (IsGenExpr()) return {};
  Py_ssize_t place = PlaceOf(i);
  if (place >= Length()) py::Raise(PyExc_ValueError, "Not enough expressions in list");
  auto* element = As<CExpression>(At(place));
  if (!element)
    py::Raise(PyExc_ValueError, "Elenment %zd of %R needs to be a CExpression; fChildren = %R", place, self(),
              py::ToPython(fChildren).get());
  return py::Ref<CExpression>(element);
}

Py_ssize_t CListmakerNode::GetSubExprCount() {
  return Is<CCompForNode>(At(1).native()) ? 0 : (GetChildCount() + 1) / 2;
}

py::Ref<CExpression> CListmakerNode::GetSubExpr(Py_ssize_t i) {
  if (Is<CCompForNode>(At(1).native())) return {};
  return py::Ref<CExpression>(Expect<CExpression>(GetChild(PlaceOf(i)).native()));
}

bool CCompForNode::IsAsync() { return TextIs(GetChildText(0), "async"); }

// The clause is plain, has "async" in front of its own parts, or consists of "async" and a plain clause.
py::Ref<CNode> CCompForNode::Part(Py_ssize_t i, py::Ref<CNode> (CCompForNode::*of_inner)()) {
  // i is the place in a plain clause: "for", target, "in", iterable and perhaps a further clause
  // are 0 to 4. A wrapped clause is asked by the same method, otherwise "async" in front moves
  // each place up by one.
  bool is_async = IsAsync();
  if (is_async && Length() == 2)
    if (auto* inner = As<CCompForNode>(fChildren[1])) return (inner->*of_inner)();
  i += is_async;
  bool is_optional = of_inner == &CCompForNode::GetCompIterNode;
  // A further clause can only be the last child. For x in y has four children, so place 4 is
  // missing and the answer is null; the other parts are read without this test.
  return is_optional && Length() != i + 1 ? nullptr : At(i);
}
py::Ref<CNode> CCompForNode::GetTargetNode() { return Part(1, &CCompForNode::GetTargetNode); }
py::Ref<CNode> CCompForNode::GetInNode() { return Part(3, &CCompForNode::GetInNode); }
py::Ref<CNode> CCompForNode::GetCompIterNode() { return Part(4, &CCompForNode::GetCompIterNode); }

// ---- lambda, yield, named expressions

py::Ref<CNode> CLambdaExpr::GetArgumentsNode() { return TextIs(GetChildText(1), ":") ? nullptr : At(1); }
// Counted from the end, because the arguments may be absent and the body's place from the front
// varies with them.
py::Ref<CNode> CLambdaExpr::GetBodyExpr() { return At(-1); }

py::Ref<CNode> CYieldExpr::GetValue() {
  if (Length() < 2) return {};
  auto* arg = As<CYieldArg>(fChildren[1]);
  // In yield from x the second child wraps "from" and x, so the argument is asked for its value.
  // In yield x it is the value itself.
  return arg ? arg->GetValue() : fChildren[1];
}

bool CYieldExpr::IsYieldFrom() {
  auto* arg = Length() < 2 ? nullptr : As<CYieldArg>(fChildren[1]);
  return arg && arg->IsYieldFrom();
}

// The comparison serves as the index: 1 behind "from", 0 when the value is the one child.
py::Ref<CNode> CYieldArg::GetValue() { return At(Length() > 1); }
bool CYieldArg::IsYieldFrom() {
  return Length() >= 2 && Is<CKeywordLiteral>(fChildren[0].native()) && fChildren[0]->HasText("from");
}

py::Ref<CNode> CNamedExpr::GetAssignedName() { return At(0); }
py::Ref<CNode> CNamedExpr::GetRightHandExpression() { return At(2); }

// ---- literals

// A literal's token, character by character.
class LiteralText {
 public:
  // Borrows the token without a reference of its own, so the leaf and its fText have to outlast
  // this object.
  explicit LiteralText(const CNode& leaf) : text_(leaf.fText.get()) {
    if (!text_) py::Raise(PyExc_TypeError, "object of type 'NoneType' has no len()");
    size_ = PyUnicode_GET_LENGTH(text_);
  }
  Py_ssize_t size() const { return size_; }
  Py_UCS4 operator[](Py_ssize_t i) const { return PyUnicode_READ_CHAR(text_, i); }
  // The test for a nonzero character is needed because strchr also finds the zero that ends its
  // string. The bound of 128 keeps wider characters away from it.
  Py_ssize_t PrefixLength() const {
    Py_ssize_t i = 0;
    while (i < size_ && (*this)[i] < 128 && strchr("bBfFrRuU", int((*this)[i])) && (*this)[i]) ++i;
    return i;
  }
  // An end before the beginning gives an empty string, which GetStringContents needs for a token
  // that is just a quote.
  py::Own<py::Str> Cut(Py_ssize_t begin, Py_ssize_t end) const {
    return py::Own<py::Str>(py::Object::Take(PyUnicode_Substring(text_, begin, std::max(begin, end))));
  }

 private:
  PyObject* text_;
  Py_ssize_t size_;
};

bool CNumberLiteral::IsFloat() {
  LiteralText text(*this);
  for (Py_ssize_t i = 0; i < text.size(); ++i)
    if (text[i] == 'e' || text[i] == '.' || text[i] == 'E') return true;
  return false;
}

py::Object CNumberLiteral::GetNumericValue() {
  bool is_float = IsFloat();
  // Base 10 refuses forms such as 0x1F, and 0xE1 goes to the float branch and fails there. These
  // have no value here, while 1_000 gives 1000.
  PyObject* value = is_float ? PyFloat_FromString(fText.OrNone()) : PyLong_FromUnicodeObject(fText.OrNone(), 10);
  if (!value) {
    // Errors outside Exception, such as KeyboardInterrupt, are passed on and not taken for a
    // malformed number.
    if (!PyErr_ExceptionMatches(PyExc_Exception)) throw py::Error{};
    PyErr_Clear();
  }
  return py::Object::Adopt(value);
}

py::Own<py::Str> CStringLiteral::GetNonRawPrefixChar() {
  py::Assert(bool(fText));
  if (!fText) return py::Own<py::Str>(py::Object::Take(PyUnicode_FromOrdinal(0)));
  return py::Own<py::Str>(GetStringNonRawPrefixChar(fText.get()));
}

py::Own<py::Str> CStringLiteral::GetStringPrefix() {
  py::Assert(bool(fText));
  return py::Own<py::Str>(fText ? ::GetStringPrefix(fText.get()) : py::MakeStr(""));
}

py::Own<py::Str> CStringLiteral::GetStringContents() {
  LiteralText text(*this);
  Py_ssize_t begin = text.PrefixLength(), end = text.size();
  // Nothing but prefix letters, or no text at all: there is no character to take as the quote.
  if (begin == end) py::Raise(PyExc_IndexError, "string index out of range");
  Py_UCS4 quote = text[begin];
  auto is_quote = [&](Py_ssize_t i) { return i >= 0 && i < text.size() && text[i] == quote; };
  if (quote != '"' && quote != '\'') return text.Cut(0, 0);
  Py_ssize_t quotes = 1;
  if (is_quote(begin + 1)) {
    // Two quotes without a third are an empty literal. With a third they open a triple-quoted one.
    if (!is_quote(begin + 2)) return text.Cut(0, 0);
    quotes = 3;
  }
  // In rb"""x""" begin is 2 and end is 9, so the cut runs from 5 to 6. A token without its closing
  // quotes, such as "abc, gives all that follows the opening one.
  bool terminated = is_quote(end - 1) && (quotes == 1 || (is_quote(end - 2) && is_quote(end - 3)));
  return text.Cut(begin + quotes, terminated ? end - quotes : end);
}

py::Object CStringLiteral::GetStringValue() {
  LiteralText text(*this);
  // What an f-string evaluates to is known at run time alone, so an "f" anywhere in the prefix
  // ends it here.
  for (Py_ssize_t i = 0; i < text.PrefixLength(); ++i)
    if (text[i] == 'f' || text[i] == 'F') return {};
  return ObjectForStringLiteral(InfoBytes(AsUtf8(fText.get())));
}
