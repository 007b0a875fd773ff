// The logical line itself: its data, its copies and where it ends.
#include <unordered_map>

#include "binding/by_name.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/stmtspan/token_lists.hpp"
#include "pysource/text/textkit/textkit.hpp"

// An empty object turns into None, for which PySequence_Tuple raises. A tuple comes back as the
// same object, so copies of a line share their token tuples.
static py::Object AsTuple(const py::Object& sequence) { return py::Object::Take(PySequence_Tuple(sequence.OrNone())); }

PyObject* py::Convert<SourceText>::To(const SourceText& value) {
  if (!value.rows_before && !value.blanks_before) return Convert<Object>::To(value.text);
  // Puts newlines and blanks in front, so that positions of tokens fit the text: one row, four
  // blanks and the text x give a newline, four blanks and x.
  std::string placed(value.rows_before, '\n');
  placed.append(value.blanks_before, ' ').append(ViewStr(value.text.get()));
  return MakeStr(placed).release();
}

void CStmtSpan::_Init(int32_t indent, int32_t start_line, int32_t line_count, const py::Object& toks,
                      const py::Object& ttypes, const py::Object& positions, bool spaces_in_indent, bool tabs_in_indent,
                      bool incomplete, const SourceText& line_text, const py::Object& ltype,
                      const py::Object& embedded_exp_info, const py::Object& end_position, int32_t first_col,
                      const py::Object& local_scope) {
  fType = String(ltype);
  fToks = decltype(fToks)(AsTuple(toks));
  fTokenCount = PyTuple_GET_SIZE(fToks.get());
  fTokTypes = decltype(fTokTypes)(AsTuple(ttypes));
  fPositions = decltype(fPositions)(AsTuple(positions));
  fParsed = 0;
  fTabsInIndent = tabs_in_indent;
  fSpacesInIndent = spaces_in_indent;
  fIncomplete = incomplete;
  fIndentLevel = indent;
  fFirstLine = start_line;
  fFirstCol = first_col;
  fLineCount = line_count;
  fTypeEquivs = fArgTypeEquivs = {};
  fLocalScopeName = ScopeName(local_scope);
  fLineText = line_text;
  fScopeName = {};
  fEndPosition = end_position;
  _fEmbeddedExpInfo = embedded_exp_info;
}

// ---- tokens

String CStmtSpan::GetTokenString(Py_ssize_t i, bool skip_error_prefix) const {
  PyObject* tok = Tokens(fToks)[i];
  if (skip_error_prefix) {
    std::string_view text = py::ViewStr(tok), source = WithoutErrorPrefix(text);
    if (source.size() != text.size()) return String(source);
  }
  return String(py::Object::Share(tok));
}

int CStmtSpan::GetTokenType(Py_ssize_t i, bool skip_error_prefix) const {
  // Goes by the token's text and not by fTokTypes; without its prefix, an error token gets the
  // type of the text behind it.
  return ::GetTokenType(GetTokenString(i, skip_error_prefix).get());
}

py::Object FindTokenEndPosition(PyObject* tok, PyObject* start_pair) {
  if (!PyUnicode_Check(tok)) RaiseExpected("str", tok);
  Place start = start_pair == Py_None ? Place(0, 0) : Place(start_pair);
  _CTextPosInfo end(start.row, -1, start.col);
  end.Advance(tok);
  return MakePlace(end.lineno, end.utf8_col);
}

py::Object CStmtSpan::_GetEndPosition(Py_ssize_t token_i) const {
  // The stored end answers for -1 alone. Other indexes out of range mean the last token: with
  // three tokens, 7 becomes 2. Without tokens the index ends up as -1 and raises.
  if (token_i == -1 && fEndPosition) return fEndPosition;
  if (token_i < 0 || token_i >= fTokenCount) token_i = fTokenCount - 1;
  if (token_i < 0) py::Raise(PyExc_IndexError, "tuple index out of range");
  PyObject *tok = Tokens(fToks)[token_i], *start = Items(fPositions)[token_i];
  py::Object replacement = ReplacementOfFindTokenEndPosition();
  return replacement ? py::Call(replacement.get(), tok, start) : FindTokenEndPosition(tok, start);
}

// ---- what the analysis attaches

void CStmtSpan::AppendPair(LineRecords& records, PyObject* name, PyObject* ibytes) {
  records.Append(py::Object::Share(name), py::Object::Share(ibytes));
  // Build may have left the line to its reference count; a record made of Python objects can refer
  // back to the line, so the collector has to track it again.
  if (!PyObject_GC_IsTracked(self())) PyObject_GC_Track(self());
}

py::Object CStmtSpan::ListOf(LineRecords& records) {
  // Without records no list is made, and the result is empty. Otherwise the caller gets the line's
  // own list, and what it adds there becomes a record.
  if (!records) return {};
  if (!PyObject_GC_IsTracked(self())) PyObject_GC_Track(self());
  return records.List();
}

void CStmtSpan::SetScopeName(const ScopeName& scope_name) {
  fScopeName = scope_name;
  Items lines(GetExpLogicals().get());  // all of them, at every depth
  for (Py_ssize_t i = 0; i < lines.size(); ++i)
    py::Convert<CStmtSpan&>::From(lines[i], "exp_logicals").fScopeName = fScopeName;
}
void CStmtSpan::SetLocalScopeName(const ScopeName& scope_name) { fLocalScopeName = scope_name; }

// ---- embedded expressions

void _CEmbeddedExpInfo::Init(PyObject* exp_logicals, PyObject* toks, PyObject* tok_types, PyObject* positions) {
  fAllToks = py::Object::Take(PySequence_Tuple(toks));
  fAllTokTypes = py::Object::Take(PySequence_Tuple(tok_types));
  fAllPositions = py::Object::Take(PySequence_Tuple(positions));
  fExpLogicals = decltype(fExpLogicals)(
      py::Object::Take(exp_logicals == Py_None ? PyTuple_New(0) : PySequence_Tuple(exp_logicals)));
}

const _CEmbeddedExpInfo* CStmtSpan::EmbeddedExpInfo() const {
  PyObject* info = _fEmbeddedExpInfo.OrNone();
  if (info == Py_None) return nullptr;
  // The field can hold an object of another class, which CopyLine asks for its own Copy; reading
  // expressions from it raises instead.
  auto* native = py::NativeOrNull<_CEmbeddedExpInfo>(info);
  if (!native) py::RaiseType(nullptr, py::type<_CEmbeddedExpInfo>, info);
  return native;
}

py::TupleOf<py::Ref<CStmtSpan>> CStmtSpan::GetExpLogicals() const {
  const _CEmbeddedExpInfo* info = EmbeddedExpInfo();
  return info && info->fExpLogicals ? info->fExpLogicals : py::TupleOf<py::Ref<CStmtSpan>>(py::MakeTuple());
}

py::Object CStmtSpan::ExpLogicalsAt(PyObject* lineno, PyObject* col) const {
  auto compare = [](PyObject* a, int operation, PyObject* b) {
    int holds = PyObject_RichCompareBool(a, b, operation);
    py::Check(holds);
    return holds != 0;
  };
  const py::Object unset = py::ToPython(-1);
  const bool any_line = compare(lineno, Py_EQ, unset.get()), any_col = compare(col, Py_EQ, unset.get());
  if (any_line && !any_col) py::Raise(PyExc_ValueError, "Must specify a lineno when specifying a col");
  if (any_line) return GetExpLogicals();
  py::Object found = py::MakeList();
  Items lines(GetExpLogicals().get());
  for (Py_ssize_t i = 0; i < lines.size(); ++i) {
    auto& line = py::Convert<CStmtSpan&>::From(lines[i], "exp_logicals");
    const py::Object first_line = py::ToPython(line.fFirstLine);
    if (compare(first_line.get(), Py_GT, lineno)) continue;
    if (any_col) {
      // Without a column whole rows count: a line that begins at 10 and has two rows holds 10 and
      // 11, but not 12.
      if (compare(lineno, Py_GE, py::ToPython(Py_ssize_t(line.fFirstLine) + line.fLineCount).get())) continue;
    } else {
      // The first column matters only on the first row; on later rows the text may begin further
      // left.
      if (compare(first_line.get(), Py_EQ, lineno) && compare(py::ToPython(line.fFirstCol).get(), Py_GT, col)) continue;
      py::Object row = py::Object::Take(PyNumber_Subtract(lineno, first_line.get()));
      if (compare(line._GetEndPosition(-1).get(), Py_LT, py::MakeTuple(row, py::Object::Share(col)).get())) continue;
    }
    py::Append(found.get(), lines[i]);
  }
  return AsTuple(found);
}

// ---- copies. An embedded line is reached through every line around it, and copied once.

using Copies = std::unordered_map<const CStmtSpan*, py::Ref<CStmtSpan>>;
static py::Ref<CStmtSpan> CopyLine(const CStmtSpan& line, Copies& copies);

static py::Ref<_CEmbeddedExpInfo> CopyInfo(const _CEmbeddedExpInfo& info, Copies& copies) {
  auto copy = py::New<_CEmbeddedExpInfo>();
  // Tuples can't change, so the copy shares them; only the lines are made anew.
  copy->fAllToks = info.fAllToks;
  copy->fAllTokTypes = info.fAllTokTypes;
  copy->fAllPositions = info.fAllPositions;
  py::Object lines = py::MakeList();
  for (py::Object line : py::Each(info.fExpLogicals.OrNone()))
    py::Append(lines.get(), CopyLine(py::Convert<CStmtSpan&>::From(line.get(), "exp_logicals"), copies).get());
  copy->fExpLogicals = py::TupleOf<py::Ref<CStmtSpan>>(AsTuple(lines));
  return copy;
}

static py::Ref<CStmtSpan> CopyLine(const CStmtSpan& line, Copies& copies) {
  // The reference outlives the insertions made by the recursion, since a rehash of an
  // unordered_map moves no elements.
  py::Ref<CStmtSpan>& known = copies[&line];
  if (known) return known;
  py::Recursion one_level;
  auto copy = py::New<CStmtSpan>();
  // Entered before the embedded lines are copied, so that a line met again on the way gets this
  // copy and a cycle comes to an end. The copy is still without data at that point.
  known = copy;
  py::Object embedded = line._fEmbeddedExpInfo;
  if (auto* info = py::NativeOrNull<_CEmbeddedExpInfo>(embedded.get())) embedded = CopyInfo(*info, copies);
  else if (embedded) embedded = py::Ask<"Copy">(embedded);
  copy->_Init(line.fIndentLevel, line.fFirstLine, line.fLineCount, line.fToks, line.fTokTypes, line.fPositions,
              line.fSpacesInIndent, line.fTabsInIndent, line.fIncomplete, line.fLineText, line.fType, embedded,
              line.fEndPosition, line.fFirstCol, line.fLocalScopeName);
  // _Init cleared this and the fields below, so they are set after it. The records are copied, not
  // shared: a later addition to one line leaves the other alone.
  copy->fScopeName = line.fScopeName;
  copy->fParsed = line.fParsed;
  copy->fTypeEquivs = line.fTypeEquivs;
  copy->fArgTypeEquivs = line.fArgTypeEquivs;
  return copy;
}

py::Ref<CStmtSpan> CStmtSpan::Copy() const {
  // One map for the whole copy: where a line holds B and C, and B holds C as well, both lists of
  // the copy hold the same new C.
  Copies copies;
  return CopyLine(*this, copies);
}
py::Ref<_CEmbeddedExpInfo> _CEmbeddedExpInfo::Copy() const {
  Copies copies;
  return CopyInfo(*this, copies);
}
