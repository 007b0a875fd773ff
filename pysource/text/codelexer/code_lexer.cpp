// The lexer's source, region and current token.
#include <algorithm>

#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/textkit/textkit.hpp"

// Bytes that are not UTF-8 become lone surrogates instead of raising an error, for instance 0xFF
// becomes U+DCFF, so broken source can still be shown token by token.
static py::Object DecodeToken(std::string_view text) {
  return py::Object::Take(PyUnicode_DecodeUTF8(text.data(), text.size(), "surrogateescape"));
}

void CCodeLexer::InitWith(PyObject* src) {
  // Comes first because it may raise. The buffer is then empty, but nesting and positions are
  // still the old ones.
  SetSource(src);
  *fNesting = {};
  nesting_stack.clear();
  fTokenId = kTokenId_ENDMARKER;
  fComplete = fDone = false;
  fStartPos = fEndPos = -1;
  region_start_ = fNext = pos_offset_ = 0;
  // SetSource can only shrink the region, so it has to be widened to the whole source here.
  region_end_ = source_size;
}

void CCodeLexer::SetSource(PyObject* src) {
  // Saved because SetSourceBuf("", 0) cuts region_end_ to 0. The last line restores it as far as
  // the new source reaches: an old end of 50 becomes 30 for 30 bytes and stays 50 for 80.
  const Py_ssize_t region_end = region_end_;
  SetSourceBuf("", 0);
  fSource = py::Object::Share(src);
  if (src == Py_None) {
    fBytes = py::MakeBytes("");
  } else if (PyUnicode_Check(src)) {
    // The view points into memory of the str itself, which fSource keeps alive. fBytes stays empty
    // in this case.
    std::string_view text = py::ViewStr(src);
    source = text.data();
    source_size = text.size();
  } else if (PyBytes_CheckExact(src)) {
    fBytes = fSource;
    source = PyBytes_AS_STRING(src);
    source_size = PyBytes_GET_SIZE(src);
  } else if (PyBytes_Check(src)) {
    py::Raise(PyExc_TypeError, "Expected %s, got %.200s", "bytes", Py_TYPE(src)->tp_name);
  } else {
    py::Raise(PyExc_TypeError, "src must be a bytes or str instance or None");
  }
  region_end_ = std::min(region_end, source_size);
}

void CCodeLexer::SetSourceBuf(const char* buf, Py_ssize_t buf_len) {
  source = buf;
  source_size = buf_len;
  region_end_ = std::min(region_end_, buf_len);  // nothing is read outside the buffer, also without SetRegion
  // No object owns the buffer now, so whoever passed buf must keep it alive while the lexer uses
  // it.
  fSource = fBytes = {};
}

void CCodeLexer::SetRegion(Py_ssize_t start, Py_ssize_t end, Py_ssize_t start_pos) {
  // Both checks come before the first assignment, so a bad region leaves the lexer as it was.
  if (start < 0 || start > source_size) py::Raise(PyExc_ValueError, "start is outside the buffer: %zd", start);
  if (end < start || end > source_size) py::Raise(PyExc_ValueError, "end is outside the buffer: %zd", end);
  region_start_ = fNext = start;
  region_end_ = end;
  // Added to a buffer offset, this gives the reported position: with start 10 and start_pos 100 it
  // is 90, and offset 12 is reported as 102.
  pos_offset_ = start_pos - start;
  fDone = false;
}

std::string_view CCodeLexer::TokText(Py_ssize_t start, Py_ssize_t end) const {
  // a string that began in an earlier buffer starts before this one
  start = std::clamp<Py_ssize_t>(start - pos_offset_, 0, source_size);
  // Clamped from start upwards, so the length can't be negative.
  end = std::clamp<Py_ssize_t>(end - pos_offset_, start, source_size);
  return {source + start, size_t(end - start)};
}

py::Object CCodeLexer::CurrTokAsBytes() const {
  return fDone || fEndPos == -1 ? py::Object::None() : py::MakeBytes(CurrTok());
}
py::Object CCodeLexer::CurrTokAsStr() const {
  return fDone || fEndPos == -1 ? py::Object::None() : DecodeToken(CurrTok());
}

py::Ref<CNestingState> CCodeLexer::NestingForPython() {
  // The first request copies the state into an object and points fNesting at it. From then on
  // lexer and Python share that object: each sees the other's changes, and own_nesting_ is no
  // longer used.
  if (!shared_nesting_) {
    shared_nesting_ = py::New<CNestingState>();
    shared_nesting_->CopyFrom(own_nesting_);
    fNesting = shared_nesting_.native();
  }
  return shared_nesting_;
}

void CStringTokenizer::InitWith(PyObject* s, bool split_fstrings) {
  split_fstrings_ = split_fstrings;
  fPriorNestingCount = 0;
  // Forgets the old token, or Next would count its bracket for the new text.
  fTokenID = -1;
  fStartPos = fEndPos = -1;
  lexer_.InitWith(s);
  fDone = s == Py_None;
  if (!fDone) Next();
}

void CStringTokenizer::Next() {
  // The token being left is counted, not the one to come: in "f(x)" both "(" and ")" report the
  // level outside and inside them, 0 and 1. An unmatched closing bracket takes the count below
  // zero.
  switch (fTokenID) {
    case kTokenId_LPAR:
    case kTokenId_LSQB:
    case kTokenId_LBRACE:
      ++fPriorNestingCount;
      break;
    case kTokenId_RPAR:
    case kTokenId_RSQB:
    case kTokenId_RBRACE:
      --fPriorNestingCount;
      break;
  }
  lexer_.Next();
  if (lexer_.fDone) {
    fDone = true;
    fTokenID = -1;
    fStartPos = fEndPos = -1;
    return;
  }
  fStartPos = lexer_.fStartPos;
  fTokenID = lexer_.fTokenId;
  // fStartPos was taken before the advance and fEndPos is read after it, so the token spans the
  // whole f-string. If the text runs out before the closing quote, it is an error token.
  if (fTokenID == kTokenId_FSTRING_START && !split_fstrings_) {
    lexer_.AdvanceUntilMatchingFstringEnd();
    fTokenID = lexer_.fDone ? kTokenId_ERRORTOKEN : kTokenId_STRING;
  }
  fEndPos = lexer_.fEndPos;
}

py::Object CStringTokenizer::CurrTokAsStr() const {
  if (fDone || fEndPos == -1) return py::Object::None();
  bool is_whole = fStartPos == 0 && fEndPos == lexer_.source_size;
  // A token that covers the whole str is that str, so no new object is decoded.
  if (is_whole && lexer_.fSource && PyUnicode_Check(lexer_.fSource.get())) return lexer_.fSource;
  return DecodeToken(CurrTok());
}

Py_ssize_t CStringTokenizer::CurrStartPos() const {
  PyObject* source = lexer_.fSource.get();
  // In ASCII, bytes and characters have the same offsets. Otherwise they differ: in "é = x" the x
  // is at byte 5 but character 4.
  if (fDone || !source || !PyUnicode_Check(source) || PyUnicode_IS_ASCII(source)) return fStartPos;
  return CharOffsetForUtf8Offset(source, fStartPos);
}

py::Object Tokenize(PyObject* src, PyObject* start_list, PyObject* tok_type_list, bool split_fstrings) {
  // Real lists are appended to directly, other objects through their append method, and None is
  // skipped.
  auto append = [](PyObject* list, Py_ssize_t value) {
    if (PyList_CheckExact(list)) py::Append(list, py::ToPython(value).get());
    else if (list != Py_None) py::CallMethod(list, py::Name<"append">(), value);
  };
  CCodeLexer lexer(src);
  py::Object texts = py::MakeList();
  for (lexer.Next(); !lexer.fDone; lexer.Next()) {
    // Kept from before the advance, so that a joined f-string is reported from its opening quote
    // or prefix.
    Py_ssize_t start = lexer.fStartPos;
    int id = lexer.fTokenId;
    if (id == kTokenId_FSTRING_START && !split_fstrings) {
      lexer.AdvanceUntilMatchingFstringEnd();
      id = lexer.fDone ? kTokenId_ERRORTOKEN : kTokenId_STRING;
    }
    py::Append(texts.get(), DecodeToken(lexer.TokText(start, lexer.fEndPos)).get());
    append(start_list, start);
    append(tok_type_list, id);
  }
  return texts;
}

Py_ssize_t CountTokens(PyObject* src) {
  CCodeLexer lexer(src);
  Py_ssize_t count = 0;
  // The parts of an f-string are counted one by one, so the count can exceed the number of texts
  // from Tokenize without split_fstrings.
  for (lexer.Next(); !lexer.fDone; lexer.Next()) ++count;
  return count;
}
