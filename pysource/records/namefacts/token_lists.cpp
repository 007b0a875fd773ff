/*
 * Joins token texts into compact source, or walks a list of texts or ids with a count of open
 * brackets. Each walk starts at depth zero wherever it begins, so brackets opened before the start
 * don't count. The text walks judge a token by its first character through NestingStep, while the
 * walk over ids also counts the starts and ends of f-strings. Nothing is shared between calls. The
 * text walks answer the length of the list when they find nothing, the walk over ids answers -1.
 */
#include "pysource/records/namefacts/token_lists.hpp"

#include "pysource/records/namefacts/token_joiner.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/textkit/textkit.hpp"

py::Object JoinTokens(PyObject* toks) {
  py::Object tokens = py::Object::Take(PySequence_List(toks));
  Py_ssize_t count = PyList_GET_SIZE(tokens.get());
  if (count == 1) {  // an error token counts when it is the only one
    PyObject* token = PyList_GET_ITEM(tokens.get(), 0);
    if (token == Py_None) py::NoneHasNo("startswith");
    py::Object utf8 = AsUtf8(token);
    return py::ViewBytes(utf8.get()).starts_with('#') ? py::MakeBytes("") : utf8;
  }
  std::string text;
  TokenJoiner joiner(text, /*ascii_words_only=*/true);
  for (Py_ssize_t i = 0; i < count; ++i) {
    PyObject* token = PyList_GET_ITEM(tokens.get(), i);
    // The encoded token is a temporary that lives to the end of this statement. Add copies it in
    // time.
    if (py::Length(token)) joiner.Add(py::ViewBytes(AsUtf8(token).get()));
  }
  return py::MakeBytes(text);
}

static int NestingStep(Py_UCS4 first) {  // of a token that begins with it
  switch (first) {
    case '(':
    case '[':
    case '{':
      return 1;
    case ')':
    case ']':
    case '}':
      return -1;
  }
  return 0;
}

// From 0 in "(", "a", ")" the depth goes 1, 1, 0, so the answer is 2. A token that opens nothing
// is its own end.
Py_ssize_t FindNestingEnd(py::List tok_list, Py_ssize_t pos) {
  Py_ssize_t count = py::Length(tok_list), nesting = 0;
  for (pos = pos < 0 ? AdjustPosArg(pos, count) : pos; pos < count; ++pos) {
    PyObject* token = PyList_GET_ITEM(tok_list.get(), pos);
    if (py::Length(token) == 0) continue;
    if (!PyUnicode_CheckExact(token)) py::RaiseExpected("str", token);
    nesting += NestingStep(PyUnicode_READ_CHAR(token, 0));
    if (nesting == 0) return pos;
  }
  return count;
}

Py_ssize_t FindNonNestedTokenInList(PyObject* tok_list, PyObject* tok, int start) {
  py::Object wanted = AsStr(tok);
  Py_ssize_t count = py::Length(tok_list), nesting = 0;
  for (Py_ssize_t i = start < 0 ? AdjustPosArg(start, count) : start; i < count; ++i) {
    py::Object token = AsStr(py::Object::Take(PySequence_GetItem(tok_list, i)).get());
    // Compared before the token is counted, so a bracket can itself be found: ")" is found at 2 in
    // "(", "a", ")" when the search starts at 1.
    if (nesting == 0 && py::Equal(token.OrNone(), wanted.OrNone())) return i;
    if (token.IsNone()) py::Raise(PyExc_TypeError, "'NoneType' object is not subscriptable");
    nesting += NestingStep(OrdAt(token.get(), 0));
  }
  return count;
}

Py_ssize_t NextMatchingTokTypeIndex(py::List tok_type_list, Py_ssize_t to_find, Py_ssize_t start_i, Py_ssize_t end_i,
                                    bool non_nested) {
  Py_ssize_t count = py::Length(tok_type_list), nesting = 0;
  for (Py_ssize_t i = start_i < 0 ? AdjustPosArg(start_i, count) : start_i; i < std::min(count, end_i); ++i) {
    auto id = py::Convert<Py_ssize_t>::From(PyList_GET_ITEM(tok_type_list.get(), i), "tok_type_list");
    // Without non_nested the depth stays 0, and the first equal id is the answer.
    if (id == to_find && nesting == 0) return i;
    if (!non_nested) continue;
    switch (id) {
      case kTokenId_LPAR:
      case kTokenId_LSQB:
      case kTokenId_LBRACE:
      case kTokenId_FSTRING_START:
        ++nesting;
        break;
      case kTokenId_RPAR:
      case kTokenId_RSQB:
      case kTokenId_RBRACE:
      case kTokenId_FSTRING_END:
        --nesting;
        break;
    }
  }
  return -1;
}
