// The lexer's source, region and current token.
#include <algorithm>

#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/textkit/textkit.hpp"

static py::Object DecodeToken(std::string_view text) {
  return py::Object::Take(PyUnicode_DecodeUTF8(text.data(), text.size(), "surrogateescape"));
}

void CCodeLexer::InitWith(PyObject* src) {
  SetSource(src);
  *fNesting = {};
  fNestingStack.clear();
  fTokenId = kTokenId_ENDMARKER;
  fComplete = fDone = false;
  fStartPos = fEndPos = -1;
  fRegionStart = fNext = fPosOffset = 0;
  fRegionEnd = fBufLen;
}

void CCodeLexer::SetSource(PyObject* src) {
  const Py_ssize_t region_end = fRegionEnd;
  SetSourceBuf("", 0);
  fSource = py::Object::Share(src);
  if (src == Py_None) {
    fBytes = py::MakeBytes("");
  } else if (PyUnicode_Check(src)) {
    std::string_view text = py::ViewStr(src);
    fBuf = text.data();
    fBufLen = text.size();
  } else if (PyBytes_CheckExact(src)) {
    fBytes = fSource;
    fBuf = PyBytes_AS_STRING(src);
    fBufLen = PyBytes_GET_SIZE(src);
  } else if (PyBytes_Check(src)) {
    py::Raise(PyExc_TypeError, "Expected %s, got %.200s", "bytes", Py_TYPE(src)->tp_name);
  } else {
    py::Raise(PyExc_TypeError, "src must be a bytes or str instance or None");
  }
  fRegionEnd = std::min(region_end, fBufLen);
}

void CCodeLexer::SetSourceBuf(const char* buf, Py_ssize_t buf_len) {
  fBuf = buf;
  fBufLen = buf_len;
  fRegionEnd = std::min(fRegionEnd, buf_len);  // nothing is read outside the buffer, also without SetRegion
  fSource = fBytes = {};
}

void CCodeLexer::SetRegion(Py_ssize_t start, Py_ssize_t end, Py_ssize_t start_pos) {
  if (start < 0 || start > fBufLen) py::Raise(PyExc_ValueError, "start is outside the buffer: %zd", start);
  if (end < start || end > fBufLen) py::Raise(PyExc_ValueError, "end is outside the buffer: %zd", end);
  fRegionStart = fNext = start;
  fRegionEnd = end;
  fPosOffset = start_pos - start;
  fDone = false;
}

std::string_view CCodeLexer::TokText(Py_ssize_t start, Py_ssize_t end) const {
  // a string that began in an earlier buffer starts before this one
  start = std::clamp<Py_ssize_t>(start - fPosOffset, 0, fBufLen);
  end = std::clamp<Py_ssize_t>(end - fPosOffset, start, fBufLen);
  return {fBuf + start, size_t(end - start)};
}

py::Object CCodeLexer::CurrTokAsBytes() const {
  return fDone || fEndPos == -1 ? py::Object::None() : py::MakeBytes(CurrTok());
}
py::Object CCodeLexer::CurrTokAsStr() const {
  return fDone || fEndPos == -1 ? py::Object::None() : DecodeToken(CurrTok());
}

py::Ref<CNestingState> CCodeLexer::NestingForPython() {
  if (!fSharedNesting) {
    fSharedNesting = py::New<CNestingState>();
    fSharedNesting->CopyFrom(fOwnNesting);
    fNesting = fSharedNesting.native();
  }
  return fSharedNesting;
}

void CStringTokenizer::InitWith(PyObject* s, bool split_fstrings) {
  fSplitFstrings = split_fstrings;
  fPriorNestingCount = 0;
  fTokenID = -1;
  fStartPos = fEndPos = -1;
  fTokenizer.InitWith(s);
  fDone = s == Py_None;
  if (!fDone) Next();
}

void CStringTokenizer::Next() {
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
  fTokenizer.Next();
  if (fTokenizer.fDone) {
    fDone = true;
    fTokenID = -1;
    fStartPos = fEndPos = -1;
    return;
  }
  fStartPos = fTokenizer.fStartPos;
  fTokenID = fTokenizer.fTokenId;
  if (fTokenID == kTokenId_FSTRING_START && !fSplitFstrings) {
    fTokenizer.AdvanceUntilMatchingFstringEnd();
    fTokenID = fTokenizer.fDone ? kTokenId_ERRORTOKEN : kTokenId_STRING;
  }
  fEndPos = fTokenizer.fEndPos;
}

py::Object CStringTokenizer::CurrTokAsStr() const {
  if (fDone || fEndPos == -1) return py::Object::None();
  bool is_whole = fStartPos == 0 && fEndPos == fTokenizer.fBufLen;
  if (is_whole && fTokenizer.fSource && PyUnicode_Check(fTokenizer.fSource.get())) return fTokenizer.fSource;
  return DecodeToken(CurrTok());
}

Py_ssize_t CStringTokenizer::CurrStartPos() const {
  PyObject* source = fTokenizer.fSource.get();
  if (fDone || !source || !PyUnicode_Check(source) || PyUnicode_IS_ASCII(source)) return fStartPos;
  return CharOffsetForUtf8Offset(source, fStartPos);
}

py::Object Tokenize(PyObject* src, PyObject* start_list, PyObject* tok_type_list, bool split_fstrings) {
  auto append = [](PyObject* list, Py_ssize_t value) {
    if (PyList_CheckExact(list)) py::Append(list, py::ToPython(value).get());
    else if (list != Py_None) py::CallMethod(list, py::Name<"append">(), value);
  };
  CCodeLexer lexer(src);
  py::Object texts = py::MakeList();
  for (lexer.Next(); !lexer.fDone; lexer.Next()) {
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
  for (lexer.Next(); !lexer.fDone; lexer.Next()) ++count;
  return count;
}
