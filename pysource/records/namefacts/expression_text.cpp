#include "pysource/records/namefacts/expression_text.hpp"

#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/codelexer/codelexer.hpp"

py::Variable exprops;

namespace {

// A range of characters in a str, given as for a slice.
struct Range {
  PyObject* str;
  Py_ssize_t start, end;
  Range(py::Str s, Py_ssize_t start, Py_ssize_t end) : str(s), start(start), end(end) {
    Py_ssize_t length = py::Length(s);
    this->start = AdjustPosArg(start, length), this->end = AdjustPosArg(end, length);
  }
  Py_UCS4 At(Py_ssize_t i) const { return PyUnicode_READ_CHAR(str, i); }
  bool IsSurrounded(char opening, char closing) const {
    return start < end && At(start) == Py_UCS4(opening) && At(end - 1) == Py_UCS4(closing);
  }
};

py::Object SplitBracketed(const Range& range, char opening, char closing, bool strip) {
  if (!range.IsSurrounded(opening, closing)) return py::MakeList();
  return NonNestedSplit(range.str, py::Name<",">(), range.start + 1, range.end - 1, strip);
}

std::string_view ReadText(PyObject* s) {  // of a str or bytes
  py::Length(s);
  if (!PyUnicode_CheckExact(s) && !PyBytes_CheckExact(s)) py::RaiseExpected("str", s);
  return GetUtf8PtrAndSize(s);
}

}  // namespace

// ---- arguments, subscripts, trailers

py::Object SplitArguments(py::Str s, Py_ssize_t start, Py_ssize_t end, bool strip) {
  return SplitBracketed({s, start, end}, '(', ')', strip);
}
py::Object SplitSubscripts(py::Str s, Py_ssize_t start, Py_ssize_t end, bool strip) {
  return SplitBracketed({s, start, end}, '[', ']', strip);
}

bool _AppendOneTrailer(PyObject* trailer_list, std::string_view text, Py_ssize_t start_pos, Py_ssize_t end_pos) {
  std::string_view part = StripStr(text.substr(start_pos, std::max<Py_ssize_t>(end_pos - start_pos, 0)));
  if (part.empty()) return false;
  char closing = part[0] == '(' ? ')' : part[0] == '[' ? ']' : part[0] == '{' ? '}' : '\0';
  if (part[0] != '.' && !closing) {  // an initial part, which only the text's beginning can be
    if (start_pos) return false;
    py::Append(trailer_list, py::MakeStr(part).get());
    return true;
  }
  std::string_view inside = StripStr(part.substr(1));
  if (inside.empty()) return false;
  if (closing ? inside.back() != closing : !_IsSingleName(inside.data(), 0, inside.size())) return false;
  py::Append(trailer_list, AsStr(Utf8Concat({part.substr(0, 1), inside}).get()).get());
  return true;
}

py::Object SplitTrailers(PyObject* s) {
  std::string_view text = ReadText(s);
  py::Object trailers = py::MakeList();
  Py_ssize_t part_start = 0, depth = 0;
  for (CStringTokenizer token(text); !token.fDone; token.Next()) {
    int step = 0;
    switch (token.fTokenID) {
      case kTokenId_LPAR:
      case kTokenId_LSQB:
      case kTokenId_LBRACE:
        step = 1;
        break;
      case kTokenId_RPAR:
      case kTokenId_RSQB:
      case kTokenId_RBRACE:
        step = -1;
        break;
      case kTokenId_DOT:
        break;
      default:
        continue;
    }
    if (depth == 0 && step >= 0 && token.fStartPos > part_start) {
      if (!_AppendOneTrailer(trailers.get(), text, part_start, token.fStartPos)) return {};
      part_start = token.fStartPos;
    }
    depth += step;
  }
  if (part_start < Py_ssize_t(text.size()) && !_AppendOneTrailer(trailers.get(), text, part_start, text.size()))
    return {};
  return trailers;
}

// ---- exprops

bool _CExprOps::IsDottedName(py::Str expr, Py_ssize_t start, Py_ssize_t end) const {
  Range range(expr, start, end);
  bool in_name = false;
  for (Py_ssize_t i = range.start; i < range.end; ++i) {
    Py_UCS4 c = range.At(i);
    if (c == '.' ? !in_name : !IsIdentifierChar(c, !in_name)) return false;
    in_name = c != '.';
  }
  return range.start < range.end;
}

bool _CExprOps::IsSlotName(py::Str expr, Py_ssize_t start, Py_ssize_t end) const {
  Range range(expr, start, end);
  auto has_underscores = [&](Py_ssize_t i) { return range.At(i) == '_' && range.At(i + 1) == '_'; };
  return range.end - range.start >= 5 && has_underscores(range.start) && has_underscores(range.end - 2);
}

py::Object _CExprOps::SplitSubscriptsIntoTerms(py::Str s, CScope* scope, Py_ssize_t start, Py_ssize_t end,
                                               bool strip) const {
  py::Object terms = SplitSubscripts(s, start, end, strip);
  for (Py_ssize_t i = 0; i < PyList_GET_SIZE(terms.get()); ++i) {
    if (!scope) py::NoneHasNo("ExprIn");
    Term term = scope->ExprIn(PyList_GET_ITEM(terms.get(), i));
    py::Check(PyList_SetItem(terms.get(), i, term->UnwrapAndPopPrefixes().release()));
  }
  return terms;
}

py::Object _CExprOps::GetLocAndScopeFromDotImportStr(py::Str s, Py_ssize_t start, Py_ssize_t end) const {
  static PyObject* const nothing = py::MakeTuple(py::Object(), py::Object()).release();
  Range range(s, start, end);
  py::Object slice = AsStr(s, range.start, range.end);
  std::string_view text = py::ViewStr(slice.get());
  auto skip = [&](std::string_view prefix) {
    bool found = text.starts_with(prefix);
    if (found) text.remove_prefix(prefix.size());
    return found;
  };
  if (!skip("from.") && !skip("from|0|.")) return py::Object::Share(nothing);
  size_t import = text.find(".import");
  if (import == text.npos) return py::Object::Share(nothing);
  py::Object module = py::MakeStr(text.substr(0, import));
  text.remove_prefix(import + strlen(".import"));
  skip("|0|");
  if (!skip(".") && !text.empty() && !IsSpaceAtUtf8Pos(text.data(), 0, text.size())) return py::Object::Share(nothing);
  py::Ref<CPlaceStash> locations = GetLocCache();
  if (!locations) return py::Object::Share(nothing);
  return py::MakeTuple(locations->GetPrimaryLocForImportName(RemoveAllScopeIndicies(module.get()).get()),
                       py::MakeStr(text));
}

// ---- what a text is

bool AllDotsInSlice(PyObject* s, Py_ssize_t start, Py_ssize_t end) {
  for (; start < end; ++start)
    if (OrdAt(s, start) != '.') return false;
  return true;
}

bool IsIndexedArgName(PyObject* s) { return OrdAt(s, 0) == ':' && OrdAt(s, 1) == kArgKind; }

bool IsTupleLiteral(PyObject* code) {
  std::string_view text = ReadText(code);
  if (text.size() < 2 || text.front() != '(' || text.back() != ')') return false;
  return text.find_first_not_of(" \t", 1) == text.size() - 1 || FindNonNested(text, ",", 1) >= 0;
}

bool IsWrappedInParens(PyObject* s) {
  if (py::Length(s) < 2 || !PyUnicode_Check(s)) return false;
  std::string_view text = py::ViewStr(s);
  return text.front() == '(' && text.back() == ')' && !IsTupleLiteral(s);
}

bool IsDictLiteral(py::Str s) {
  if (s.IsNone()) py::NoneHasNo("startswith");
  std::string_view text = py::ViewStr(s);
  if (!text.starts_with('{') || !text.ends_with('}')) return false;
  std::string_view inside = text.substr(1, text.size() - 2);
  return StripStr(inside).empty() || FindNonNested(inside, ":") >= 0 || FindNonNested(inside, "**") >= 0;
}

bool IsAtomExpr(PyObject* s) {
  int previous = -1;
  for (CStringTokenizer token(ReadText(s)); !token.fDone; token.Next()) {
    if (token.fPriorNestingCount == 0) switch (token.fTokenID) {
        case kTokenId_PLUS:
        case kTokenId_MINUS: {
          Py_ssize_t sign_end = token.fEndPos;
          if (previous != -1) return false;
          token.Next();
          if (token.fDone || token.fTokenID != kTokenId_NUMBER || token.fStartPos != sign_end) return false;
          break;
        }
        case kTokenId_NAME:
          if (previous != -1 && previous != kTokenId_DOT) return false;
          break;
        case kTokenId_NUMBER:
        case kTokenId_STRING:
        case kTokenId_LPAR:
        case kTokenId_LSQB:
        case kTokenId_DOT:
        case kTokenId_LBRACE:
          break;
        default:
          return false;
      }
    previous = token.fTokenID;
  }
  return true;
}

bool IsSingleNameToken(PyObject* s) {
  py::Object utf8 = AsUtf8(s);
  if (utf8.IsNone()) return false;
  std::string_view text = py::ViewBytes(utf8.get());
  Py_ssize_t size = text.size();
  return GetTokenTypeBuf(text.data(), 0, size) == kTokenId_NAME && GetTokenEndBuf(text.data(), size, 0, false) == size;
}

bool IsAfterNameTok(py::Str s, Py_ssize_t after_pos, Py_ssize_t end_pos) {
  if (after_pos < 0 || after_pos >= end_pos) return false;
  if (s.IsNone()) py::Raise(PyExc_TypeError, "'NoneType' object is not subscriptable");
  Py_UCS4 after = OrdAt(s, after_pos);
  if (after == '"' || after == '\'' || IsIdentifierChar(after, false)) return false;
  Py_ssize_t start = after_pos;
  while (start > 0 && IsIdentifierChar(PyUnicode_READ_CHAR(s.get(), start - 1), false)) --start;
  return start < after_pos && IsIdentifierChar(PyUnicode_READ_CHAR(s.get(), start), true);
}
