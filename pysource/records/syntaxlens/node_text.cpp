/*
 * Writes nodes as text by appending to one string. WriteNode guards the depth and undoes partial
 * output, WriteNodeWithin chooses the form by kind of node, and atoms with trailers go through
 * WriteAtomPlusTrailers and WriteTrailers, which call WriteNode again for what stands in brackets.
 * A false answer travels up through all of these, and MakeText turns it into None for Python. The
 * three include flags of the converter stay the same during a call, while TextOptions may change
 * from one level to the next.
 */
#include "pysource/records/syntaxlens/node_text.hpp"

#include "binding/by_name.hpp"
#include "pysource/records/namefacts/token_joiner.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"
#include "pysource/text/guards.hpp"

void CNodeToTextConverter::Init(bool include_bracket_text, bool include_string_contents, bool include_arg_text) {
  _fIncludeBracketText = include_bracket_text;
  _fIncludeStringContents = include_string_contents;
  _fIncludeArgText = include_arg_text;
  _fRecursionDepth = 0;
  _fMaxDepth = kMaxNodeDepth;
}

// ---- nodes

static py::Variable gNamefacts, gJoinTokens;

// Has to run before any text is written, because ReplacedJoinTokens compares with what is
// remembered here.
void FindJoinTokens() {
  gNamefacts = py::Import("pysource.namefacts");
  gJoinTokens = py::Attr<"JoinTokens">(gNamefacts);
}

// What Python code has put in place of the function that joins; empty while nothing has.
static py::Object ReplacedJoinTokens() {
  py::Object join = py::Lookup(PyModule_GetDict(gNamefacts.get()), py::Name<"JoinTokens">());
  // Identity decides: as long as the module still holds the remembered function, the faster path
  // through TokenJoiner is taken.
  return join.get() == gJoinTokens.get() ? py::Object() : join;
}

bool CNodeToTextConverter::WriteNode(std::string& out, CNode* node, TextOptions options) {
  // The smaller limit counts, so a large _fMaxDepth cannot lift the bound of kMaxNodeDepth. The
  // counter belongs to the converter and adds up over nested calls, also those made for trailers.
  if (_fRecursionDepth > std::min(_fMaxDepth, kMaxNodeDepth)) {
    py::Print("Exceeded max depth in TextForNode()");
    return false;
  }
  OneDeeper level(_fRecursionDepth);
  size_t begin = out.size();
  bool written = WriteNodeWithin(out, node, options);
  // Parts may have been appended before one of them failed. Cutting back to the old length keeps
  // the promise that a false answer leaves the text as it was.
  if (!written) out.resize(begin);
  return written;
}

bool CNodeToTextConverter::WriteNodeWithin(std::string& out, CNode* node, TextOptions options) {
  if (options.discard_simple_parens) node = DropSimpleParens(node);
  // Checked after the parentheses are dropped, so that the node actually used below is the one
  // tested.
  if (!node) py::NoneHasNo("fText");

  if (node->fText) {
    // Numbers, strings and keywords have text as well, but they are no part of a dotted name.
    if (options.dotted_name_only && !Is<CNameLiteral>(node)) return false;
    auto* literal = As<CStringLiteral>(node);
    if (literal && !options.hint_unstringify) WriteStringLiteral(out, *literal);
    else out += py::ViewStr(literal ? literal->GetStringContents().OrNone() : node->fText.get());
    return true;
  }
  if (Is<CAtomExpr>(node) || Is<CPower>(node)) {
    auto* expression = As<CAtomWithTrailers>(node);
    // The ban on attributes is lifted for an expression reached as a node. It holds for trailers
    // handed directly to WriteAtomPlusTrailers or WriteTrailers.
    options.literal_only = false;
    return WriteAtomPlusTrailers(out, expression->GetAtom().native(), expression->GetTrailers(), options);
  }
  if (options.dotted_name_only) return false;

  if (auto* atom = As<CAtom>(node)) {
    py::Own<py::Str> bracket = atom->GetInitialBracket();
    bool is_braces = TextIs(bracket, "{");
    if (!_fIncludeBracketText && (is_braces || TextIs(bracket, "["))) {
      // The brackets alone stand for the display, so [1, 2] gives [] and both dicts and sets give
      // {}.
      out += is_braces ? "{}" : "[]";
      return true;
    }
    // No bracket and nothing but strings means adjacent literals that Python joins into one.
    if (!bracket && std::all_of(atom->fChildren.begin(), atom->fChildren.end(),
                                [](auto& child) { return Is<CStringLiteral>(child.native()); })) {
      // The first literal stands for the whole group. For a hint the contents are joined instead,
      // so 'Li' 'st' gives List.
      if (!options.hint_unstringify) WriteStringLiteral(out, *As<CStringLiteral>(atom->fChildren[0]));
      else
        for (const py::Ref<CNode>& child : atom->fChildren)
          out += py::ViewStr(As<CStringLiteral>(child)->GetStringContents().OrNone());
      return true;
    }
    if (TextIs(bracket, "(") && atom->ChildCount() == 2 && atom->fChildren[1]->HasText(")")) {
      out += "( )";
      // When brackets are not wanted the answer is false, and WriteNode then removes the text just
      // added.
      return _fIncludeBracketText;
    }
  }

  // What remains are expressions of several parts, such as operators, which have no short form to
  // fall back on.
  if (!_fIncludeBracketText) return false;
  const NodeList& parts = node->EachChild();
  bool parens = options.add_parens_if_operator && parts.size() != 1;
  if (parens) out += '(';
  TokenJoiner joiner(out);
  py::Object join = ReplacedJoinTokens(), texts = join ? py::MakeList() : py::Object();
  for (const py::Ref<CNode>& part : parts) {
    size_t start = out.size();
    // Parts start with fresh options: parentheses inside an expression carry meaning and stay, and
    // of the caller's choices just hint_unstringify is passed on.
    if (!WriteNode(out, part.native(), {.discard_simple_parens = false, .hint_unstringify = options.hint_unstringify}))
      return false;
    if (!join) joiner.Appended(start);
    else {
      // A replaced function wants a list of separate tokens. Each part is written to the end of
      // the text, copied into the list and cut off again, so the text holds no part until the
      // joined result is added.
      py::Append(texts.get(), py::MakeBytes(std::string_view(out).substr(start)).get());
      out.resize(start);
    }
  }
  if (join)
    out += py::ViewBytes(py::Convert<py::Own<py::Bytes>>::From(py::Call(join.get(), texts).get(), nullptr).get());
  if (parens) out += ')';
  return true;
}

bool IsPlainWords(PyObject* literal) {
  // The test for ASCII must come before strchr, which looks at the low byte alone: a bullet,
  // U+2022, would pass as the quote 0x22. The last condition is needed because strchr also finds
  // the terminating zero.
  auto is_plain = [](Py_UCS4 c) { return Py_UNICODE_ISALNUM(c) || (c < 128 && strchr(" \"',._", int(c)) && c); };
  // The quotes and a prefix are tested along with the contents. So 'a.b' is plain, while 'a-b' and
  // a string with a backslash are not.
  for (Py_ssize_t i = 0, n = py::Length(literal); i < n; ++i)
    if (!is_plain(PyUnicode_READ_CHAR(literal, i))) return false;
  return true;
}

// No record needs to be read with the quotes of its strings in mind.
void CNodeToTextConverter::WriteStringLiteral(std::string& out, CStringLiteral& literal) const {
  PyObject* text = literal.fText.OrNone();
  // The literal is copied as it stands in the source, quotes included. Otherwise the prefix and an
  // empty pair of quotes stand for it.
  if (_fIncludeStringContents && IsPlainWords(text)) out += py::ViewStr(text);
  else (out += py::ViewStr(literal.GetStringPrefix().OrNone())) += "''";
}

// ---- trailers

bool CNodeToTextConverter::WriteAtomPlusTrailers(std::string& out, CNode* atom, const NodeSpan& trailers,
                                                 TextOptions options) {
  // Remembered for two reasons: WriteTrailers compares the atom's text with special names, and on
  // failure it cuts back to here, which removes the atom as well.
  size_t begin = out.size();
  TextOptions for_atom = options;
  for_atom.add_parens_if_operator = false;
  // In (a + b).c the parentheses decide what the attribute belongs to, so they stay once a trailer
  // follows.
  if (trailers.size()) for_atom.discard_simple_parens = false;
  return WriteNode(out, atom, for_atom) && (!trailers.size() || WriteTrailers(out, trailers, options, begin));
}

bool CNodeToTextConverter::WriteTrailers(std::string& out, const NodeSpan& trailers, TextOptions options,
                                         size_t subject) {
  // Without a known subject this is the current end of the text, otherwise the start of the text
  // that the trailers belong to.
  size_t begin = std::min(subject, out.size());
  const TextOptions within = {.literal_only = options.literal_only, .hint_unstringify = options.hint_unstringify};
  auto write_inside = [&](CTrailer& trailer) {
    // Empty brackets have no nested node; that counts as written.
    py::Ref<CNode> inside = trailer.GetNestedNode();
    return !inside || WriteNode(out, inside.native(), within);
  };
  auto write = [&](CTrailer& trailer) {
    py::Own<py::Str> token = trailer.GetInitialToken();
    if (TextIs(token, ".")) {
      if (options.literal_only) return false;
      if (py::Own<py::Str> name = trailer.GetDotName()) {
        out += '.';
        // The subject moves behind the dot, so in typing.Literal['a'] the name compared later is
        // Literal alone.
        subject = out.size();
        out += py::ViewStr(name.get());
      }
      return true;
    }
    if (options.dotted_name_only) return false;
    if (TextIs(token, "(")) {
      out += '(';
      if (_fIncludeArgText && !write_inside(trailer)) return false;
      // From here on the subject begins with the closing bracket, so a subscript that follows a
      // call is never mistaken for Literal or Annotated.
      subject = out.size();
      out += ')';
      return true;
    }
    if (!TextIs(token, "[")) py::Raise(PyExc_ValueError, "Bad trailer node");
    size_t start = out.size();
    // An unknown subject cannot be compared, and without bracket text there are no insides to
    // treat specially.
    if (options.hint_unstringify && _fIncludeBracketText && subject != std::string::npos &&
        WriteSpecialSubscript(out, std::string_view(out).substr(subject), trailer, options.literal_only)) {
      subject = start;
      return true;
    }
    out += '[';
    if (_fIncludeBracketText && !write_inside(trailer)) return false;
    subject = out.size();
    out += ']';
    return true;
  };
  for (const py::Ref<CNode>& trailer : trailers)
    if (!write(*Expect<CTrailer>(trailer.native()))) {
      // One trailer that cannot be written takes back all the earlier ones, and the subject's text
      // too where its start was given.
      out.resize(begin);
      return false;
    }
  return true;
}

// What Literal holds are values, and so is what Annotated says about its type: their strings stay strings.
bool CNodeToTextConverter::WriteSpecialSubscript(std::string& out, std::string_view subject, CTrailer& trailer,
                                                 bool literal_only) {
  // The whole subject has to match, so MyLiteral gets no special treatment.
  bool is_annotated = subject == "Annotated";
  if (!is_annotated && subject != "Literal") return false;
  py::Ref<CNode> inside = trailer.GetNestedNode();
  if (!inside) return false;
  TextOptions options = {.literal_only = literal_only};
  size_t begin = out.size();
  bool written;
  out += '[';
  if (is_annotated) {
    Py_ssize_t count = inside->GetChildCount();
    // Children are the type, a comma and one value, with perhaps a final comma. Annotated[int,
    // 'a', 'b'] has five, so it is refused here and the caller writes it as an ordinary subscript.
    bool is_pair =
        (count == 3 || (count == 4 && TextIs(inside->GetChildText(3), ","))) && TextIs(inside->GetChildText(1), ",");
    TextOptions for_type = {.literal_only = literal_only, .hint_unstringify = true};
    written = is_pair && WriteNode(out, inside->GetChild(0).native(), for_type);
    // Added even after a failure, since the cut at the end removes everything anyway. A final
    // comma in the source is not repeated.
    out += ',';
    written = written && WriteNode(out, inside->GetChild(2).native(), options);
  } else written = WriteNode(out, inside.native(), options);
  // On failure the opening bracket goes too, because the caller then starts its own.
  if (written) out += ']';
  else out.resize(begin);
  return written;
}

// ---- for Python, and for callers that want the text as an object

py::Object CNodeToTextConverter::MakeText(auto write) {
  // The buffer is moved out and back to reuse its memory. If writing raises, scratch_ stays empty
  // and the next call starts a new one.
  std::string text = std::exchange(scratch_, {});  // an override may come back to this converter meanwhile
  text.clear();
  py::Object made = write(text) ? py::MakeBytes(text) : py::Object();
  scratch_ = std::move(text);
  return made;
}

py::Object CNodeToTextConverter::TextForHintNode(CNode* node) {
  return MakeText([&](std::string& out) { return WriteNode(out, node, {.hint_unstringify = true}); });
}

py::Object CNodeToTextConverter::TextForNode(CNode* node, bool dotted_name_only, bool discard_simple_parens,
                                             bool literal_only, bool add_parens_if_operator, bool hint_unstringify) {
  // Values are given by position, so their order must follow the fields of TextOptions.
  TextOptions options = {dotted_name_only, discard_simple_parens, literal_only, add_parens_if_operator,
                         hint_unstringify};
  return MakeText([&](std::string& out) { return WriteNode(out, node, options); });
}

static const NodeSpan& Listed(const NodeSpan& trailers) {
  // No list at all is an error, while an empty list is fine and adds nothing.
  if (!trailers) py::NoneIsNotIterable();
  return trailers;
}

py::Object CNodeToTextConverter::BytesForAtomPlusTrailers(CNode* atom, NodeSpan trailers, bool dotted_name_only,
                                                          bool discard_simple_parens, bool literal_only,
                                                          bool hint_unstringify) {
  TextOptions options = {dotted_name_only, discard_simple_parens, literal_only, false, hint_unstringify};
  return MakeText([&](std::string& out) { return WriteAtomPlusTrailers(out, atom, Listed(trailers), options); });
}

py::Object CNodeToTextConverter::BytesForTrailerList(NodeSpan trailer_list, bool dotted_name_only, bool literal_only,
                                                     py::Bytes prepend, bool hint_unstringify) {
  TextOptions options = {dotted_name_only, true, literal_only, false, hint_unstringify};
  return MakeText([&](std::string& out) {
    // The given text starts the result and is the subject from position 0. With b"Literal" a
    // following subscript is special; with b"typing.Literal" it is not, as the whole text is
    // compared. When a trailer fails, the answer is None and this text is lost as well.
    if (!prepend.IsNone()) out = py::ViewBytes(prepend);
    return WriteTrailers(out, Listed(trailer_list), options, prepend.IsNone() ? std::string::npos : 0);
  });
}

py::Object CNodeToTextConverter::_BytesForStringLiteral(CNode* node) {
  return MakeText([&](std::string& out) {
    auto* literal = Expect<CStringLiteral>(node);
    if (!literal) py::NoneHasNo("fText");
    WriteStringLiteral(out, *literal);
    return true;
  });
}

py::Object CNodeToTextConverter::_SpecialCaseUnstringifySubscripts(py::Bytes before_lsqb, CTrailer* trailer,
                                                                   bool literal_only) {
  // With no text in front of the bracket there is nothing to compare, so the answer is None
  // without a look at the trailer.
  if (before_lsqb.IsNone()) return {};
  if (!trailer) py::NoneHasNo("GetNestedNode");
  return MakeText(
      [&](std::string& out) { return WriteSpecialSubscript(out, py::ViewBytes(before_lsqb), *trailer, literal_only); });
}

// The defaults for Python are written out here a second time; change them together with those in
// the class declaration, or the two kinds of callers get different text.
void AddTextConverter(py::Module& m) {
  using T = CNodeToTextConverter;
  py::Class<T>(m, "CNodeToTextConverter")
      .Init<&T::Init>(
          {{"include_bracket_text", false}, {"include_string_contents", false}, {"include_arg_text", false}})
      .ReadOnly<&T::_fIncludeBracketText>("_fIncludeBracketText")
      .ReadOnly<&T::_fIncludeStringContents>("_fIncludeStringContents")
      .ReadOnly<&T::_fIncludeArgText>("_fIncludeArgText")
      .ReadOnly<&T::_fRecursionDepth>("_fRecursionDepth")
      .ReadOnly<&T::_fMaxDepth>("_fMaxDepth")
      .Pickled<&T::_fIncludeArgText, &T::_fIncludeBracketText, &T::_fIncludeStringContents, &T::_fMaxDepth,
               &T::_fRecursionDepth>()
      .Method<&T::TextForHintNode>("TextForHintNode", {{"node"}})
      .Method<&T::TextForNode>("TextForNode", {{"node"},
                                               {"dotted_name_only", false},
                                               {"discard_simple_parens", true},
                                               {"literal_only", false},
                                               {"add_parens_if_operator", false},
                                               {"hint_unstringify", false}})
      .Method<&T::BytesForAtomPlusTrailers>("BytesForAtomPlusTrailers", {{"atom"},
                                                                         {"trailers"},
                                                                         {"dotted_name_only", false},
                                                                         {"discard_simple_parens", true},
                                                                         {"literal_only", false},
                                                                         {"hint_unstringify", false}})
      .Method<&T::BytesForTrailerList>("BytesForTrailerList", {{"trailer_list"},
                                                               {"dotted_name_only", false},
                                                               {"literal_only", false},
                                                               {"prepend", nullptr},
                                                               {"hint_unstringify", false}})
      .Method<&T::_BytesForStringLiteral>("_BytesForStringLiteral", {{"node"}})
      .Method<&T::_SpecialCaseUnstringifySubscripts>("_SpecialCaseUnstringifySubscripts",
                                                     {{"before_lsqb"}, {"trailer"}, {"literal_only"}})
      .Done();
}
