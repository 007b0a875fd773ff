// Lists of token texts: finding tokens in them, and making them.
#include "pysource/text/stmtspan/token_lists.hpp"

#include <algorithm>
#include <array>

#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/stmtspan/stmtspan.hpp"
#include "pysource/text/textkit/textkit.hpp"

// Searches lists of token texts in both directions and builds the Python objects that tokens
// consist of. The searches read a list in place through Tokens and clamp their end index to its
// size. FindMatchOrCaseType combines two of them to tell a statement from a variable of the same
// name. MakeTokenStr and MakePlace keep static tables of earlier results, so equal tokens and
// places tend to share one object. MakeTokenLists then moves the finished objects into three
// tuples in which one index means one token.
void RaiseOutOfRange() { py::Raise(PyExc_IndexError, "list index out of range"); }

// Whatever is not exactly a list or tuple, a subclass included, is copied here, so later changes
// to the original are not seen through Items.
py::Object Items::AsList(PyObject* sequence) {
  if (sequence == Py_None) py::Raise(PyExc_TypeError, "'NoneType' object is not subscriptable");
  return py::Object::Take(PySequence_List(sequence));
}

Place::Place(PyObject* pair) {
  Items items(pair);
  py::CheckUnpacking(items.size(), 2);
  row = py::Convert<Py_ssize_t>::From(items[0], "");
  col = py::Convert<Py_ssize_t>::From(items[1], "");
}

// Of its length and its first and last eight bytes.
static size_t HashOf(std::string_view text) {
  // A text under eight bytes goes into first alone and last stays 0: "if" gives 0x6966. Longer
  // texts that differ only in the middle hash alike, which is why MakeTokenStr compares the whole
  // text.
  uint64_t first = 0, last = 0;
  if (text.size() >= sizeof first) {
    memcpy(&first, text.data(), sizeof first);
    memcpy(&last, text.data() + text.size() - sizeof last, sizeof last);
  } else {
    for (char c : text) first = first << 8 | static_cast<unsigned char>(c);
  }
  // Rotating last keeps it from simply cancelling first when both hold the same eight bytes. The
  // multiplication carries differences upwards, so the top 16 bits are the ones returned.
  uint64_t mixed = (first ^ (last << 17 | last >> 47) ^ text.size()) * 0x9e3779b97f4a7c15;
  return mixed >> 48;
}

py::Object MakeTokenStr(std::string_view text) {
  static std::array<py::Variable, 4096> recent;  // ASCII texts by a hash of them
  py::Variable* slot = nullptr;
  // The limit counts bytes here but characters after the str is made: 30 two-byte characters skip
  // the table and are still interned.
  if (text.size() <= size_t(kLongestInternedToken)) {
    slot = &recent[HashOf(text) % recent.size()];
    PyObject* known = slot->get();
    // A slot holds ASCII str alone, so its length in characters is its length in bytes and the raw
    // data can be compared with the text.
    if (known && size_t(PyUnicode_GET_LENGTH(known)) == text.size() &&
        !memcmp(PyUnicode_DATA(known), text.data(), text.size()))
      return slot->value;
  }
  py::Object tok = py::MakeStr(text);
  if (PyUnicode_GET_LENGTH(tok.get()) > kLongestInternedToken) return tok;
  tok = Intern(tok.get());
  // A text that hashes to an occupied slot replaces the one there. Storing a non-ASCII str would
  // break the byte comparison above.
  if (slot && PyUnicode_IS_ASCII(tok.get())) *slot = tok;
  return tok;
}

py::Object MakePlace(Py_ssize_t row, Py_ssize_t col) {
  constexpr Py_ssize_t rows = 8, cols = 128;
  static std::array<py::Variable, rows * cols> common;
  auto make = [&] {
    py::Object place = py::MakeTuple(py::ToPython(row), py::ToPython(col));
    LeaveToReferenceCount(place);
    return place;
  };
  // Without this check a column of 128 in row 0 would land in the slot of row 1, column 0. Within
  // the limits, row 2 and column 5 use slot 2 * 128 + 5 = 261.
  if (row < 0 || row >= rows || col < 0 || col >= cols) return make();
  py::Variable& slot = common[row * cols + col];
  if (!slot) slot = make();
  return slot.value;
}

TokenLists MakeTokenLists(std::vector<TokenEntry> entries) {
  auto make = [&](py::Object TokenEntry::*member) {
    py::Object tuple = py::Object::Take(PyTuple_New(entries.size()));
    // PyTuple_SET_ITEM takes over the reference that release() gives up, so the entries are empty
    // afterwards. They have to hold an object in each member on entry.
    for (size_t i = 0; i < entries.size(); ++i) PyTuple_SET_ITEM(tuple.get(), i, (entries[i].*member).release());
    LeaveToReferenceCount(tuple);
    return tuple;
  };
  return {make(&TokenEntry::tok), make(&TokenEntry::ttype), make(&TokenEntry::position)};
}

Py_ssize_t NonNestedFindTokenIndex(PyObject* search_tok, PyObject* toks, Py_ssize_t start_i, Py_ssize_t end_i) {
  NeedLength(toks);
  Tokens tokens(toks);
  end_i = std::min(end_i, tokens.size());
  Py_ssize_t depth = 0;
  for (Py_ssize_t i = start_i; i < end_i; ++i) {
    PyObject* tok = tokens[i];
    // Depth is relative to start_i and is updated after the comparison, so an opening bracket at
    // depth 0 can itself be found. Searching for None matches a removed token by identity.
    if (depth == 0 && (tok == search_tok || (tok != Py_None && py::Equal(tok, search_tok)))) return i;
    if (tok != Py_None) depth = UpdateNestingLevel(depth, tok);
  }
  return -1;
}

static bool Holds(PyObject* ignored, const py::Object& tok) {  // may run Python code, which may change the tokens
  // PySet_Contains returns -1 on an error, which would read as true once turned into a bool, so it
  // is checked first.
  int holds = PySet_Contains(ignored, tok.get());
  py::Check(holds);
  return holds;
}

// When nothing is left, the result is the clamped end_i and not -1: with 4 tokens and an end_i of
// 10 it is 4. Callers must compare it with their end before using it as an index.
Py_ssize_t NextNonIgnoredIndex(PyObject* toks, Py_ssize_t start_i, Py_ssize_t end_i, PyObject* extra_ignored,
                               bool ignore_comments) {
  Tokens tokens(toks);
  end_i = std::min(end_i, tokens.size());
  auto is_comment = [](PyObject* tok) {
    if (tok == Py_None) py::NoneHasNo("startswith");
    return StartsWith(tok, '#');
  };
  for (Py_ssize_t i = start_i; i < end_i; ++i) {
    PyObject* tok = tokens[i];
    if (IsText(tok, '\\') || (ignore_comments && is_comment(tok))) continue;
    if (extra_ignored == Py_None) return i;
    // "#" among the texts to be ignored stands for every comment
    const py::Object kept = py::Object::Share(tok), mark = py::Object::Share(py::Name<"#">());
    // The token is read again after Holds, which is why kept owns a reference: the list might have
    // dropped its own by then.
    if (!Holds(extra_ignored, kept) && !(is_comment(tok) && Holds(extra_ignored, mark))) return i;
  }
  return end_i;
}

Py_ssize_t PrevNonIgnoredIndex(PyObject* toks, Py_ssize_t tok_i, Py_ssize_t stop_before_i, Py_ssize_t no_prev_i,
                               bool ignore_comments, PyObject* extra_ignored) {
  Tokens tokens(toks);
  if (tok_i <= 0) return no_prev_i;
  // Both ends are exclusive: a tok_i of 5 and a stop_before_i of 2 examine 4, then 3. The floor of
  // -1 stops i at 0, as Tokens would take a negative index from the end of the list.
  for (Py_ssize_t i = tok_i - 1; i > std::max<Py_ssize_t>(stop_before_i, -1); --i) {
    PyObject* tok = tokens[i];
    if (tok == Py_None && ignore_comments) py::Raise(PyExc_TypeError, "object of type 'NoneType' has no len()");
    if (IsText(tok, '\\') || (ignore_comments && StartsWith(tok, '#'))) continue;
    if (extra_ignored == Py_None || !Holds(extra_ignored, py::Object::Share(tok))) return i;
  }
  return no_prev_i;
}

py::Object FindMatchOrCaseType(PyObject* toks, Py_ssize_t start_i, Py_ssize_t end_i) {
  NeedLength(toks);
  Tokens tokens(toks);
  end_i = std::min(end_i, tokens.size());
  PyObject* keyword = tokens[start_i];
  const py::Variable* found = IsText(keyword, "match") ? &kMatch : IsText(keyword, "case") ? &kCase : nullptr;
  if (!found) return py::Object::None();
  // In "match x:" the colon is at 2 and the next token at 1, so it is a statement; in "match: int"
  // both are 1. Once a colon is found, next_i can't lie beyond it and is a valid index, so the
  // test for -1 has to stay first.
  Py_ssize_t colon_i = NonNestedFindTokenIndex(py::Name<":">(), toks, start_i + 1, end_i);
  Py_ssize_t next_i = NextNonIgnoredIndex(toks, start_i + 1, end_i);
  // a name: annotated, or assigned a value that holds the colon, as a lambda does
  if (colon_i == -1 || colon_i == next_i || IsText(tokens[next_i], '=')) return py::Object::None();
  return *found;
}
