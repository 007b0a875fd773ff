// Signatures and type hints as text.
#include <string>
#include <vector>

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/octetstream/octetstream.hpp"
#include "pysource/text/textkit/textkit.hpp"

py::Object SplitDefSignature(PyObject* signature) {
  py::Object str = AsStr(signature);
  if (str.IsNone()) py::NoneHasNo("startswith");
  std::string_view text = py::ViewStr(str.get());
  Py_ssize_t end = text.starts_with('(') ? FindNonNested(text, ")", 1) + 1 : 0;
  if (!end) return py::MakeTuple(py::Object(), py::Object());
  std::string_view hint = StripStr(text.substr(end));
  return py::MakeTuple(py::MakeStr(text.substr(0, end)), hint.empty() ? py::Object() : py::MakeStr(hint));
}

static bool IsDigits(std::string_view utf8) {
  for (Py_ssize_t i = 0, end = utf8.size(); i < end; i = AdjustUtf8Pos(utf8.data(), i, 1, end))
    if (!IsDigitAtUtf8Pos(utf8.data(), i, end)) return false;
  return !utf8.empty();
}

py::Object SplitUnionTypeHint(py::Str hint) {
  py::Length(hint);
  std::vector<std::string> parts;
  for (std::string_view part : NonNestedParts(py::ViewStr(hint), '|')) parts.emplace_back(part);
  if (parts.empty()) parts.emplace_back();
  py::Object result = py::MakeList();
  for (size_t i = 0; i < parts.size(); ++i) {
    std::string hint_part = parts[i];
    bool is_last = i + 1 == parts.size();
    // "List|0|[int]" came apart at the bars of its index, and a nested class has several.
    while (i + 1 < parts.size() && !hint_part.empty() && hint_part.back() != ' ' && IsDigits(parts[i + 1])) {
      hint_part += "|" + parts[i + 1] + "|";
      i += 2;
      if (i < parts.size()) hint_part += parts[i];
    }
    py::Append(result.get(), py::MakeStr(is_last ? hint_part : StripStr(hint_part)).get());
  }
  return result;
}

py::Object SubstituteTypeHints(PyObject* hint, py::Dict mapping) {
  py::Object utf8 = AsUtf8(hint);
  if (utf8.IsNone()) return {};
  std::string_view text = py::ViewBytes(utf8.get());
  CWritableOctetStream out;
  Py_ssize_t copied = 0;
  for (CStringTokenizer token(text); !token.fDone; token.Next()) {
    if (mapping.IsNone()) py::NoneHasNo("get");
    py::Object replacement = py::Lookup(mapping, token.CurrTokAsStr().get());
    if (replacement.IsNone()) continue;
    if (!PyUnicode_CheckExact(replacement.get())) py::RaiseExpected("str", replacement.get());
    out.Write(text.substr(copied, token.fStartPos - copied));
    out.WriteStr(replacement.get());
    copied = token.fEndPos;
  }
  out.Write(text.substr(copied));
  return py::MakeStr(out.View());
}

py::Object GetFirstArgList(PyObject* ibytes) {
  py::Length(ibytes);
  if (!PyBytes_CheckExact(ibytes)) py::RaiseExpected("bytes", ibytes);
  if (FindNonNested(py::ViewBytes(ibytes), "(") < 0) return {};
  py::Object trailers = SplitTrailers(ibytes);
  if (trailers.IsNone()) return {};
  for (Py_ssize_t i = 1; i < PyList_GET_SIZE(trailers.get()); ++i) {
    std::string_view call = py::ViewStr(PyList_GET_ITEM(trailers.get(), i));
    if (call[0] != '(') continue;
    call = call.substr(0, call.rfind(')'));
    return NonNestedSplit(py::MakeBytes(call).get(), py::Name<",">(), 1);
  }
  return {};
}

py::Object _DropParens(py::Str s) {
  if (s.IsNone()) py::NoneHasNo("startswith");
  py::Object text = py::Object::Share(s);
  while (true) {
    std::string_view utf8 = py::ViewStr(text.get());
    if (!utf8.starts_with('(') || FindNonNested(utf8, ")", 1) != Py_ssize_t(utf8.size()) - 1) return text;
    if (IsTupleLiteral(text.get())) return text;
    text = py::MakeStr(StripStr(utf8.substr(1, utf8.size() - 2)));
  }
}

py::Object SplitImportModFromAttrib(py::Str dotted_name) {
  if (dotted_name.IsNone()) py::NoneHasNo("rfind");
  std::string_view name = py::ViewStr(dotted_name);
  size_t dot = name.rfind('.');
  if (dot == name.npos) return py::MakeTuple(py::Object::Share(dotted_name), py::Object());
  bool is_relative = name.find_first_not_of('.') >= dot;  // "..mod" is mod in the package ".."
  return py::MakeTuple(py::MakeStr(name.substr(0, is_relative ? dot + 1 : dot)), py::MakeStr(name.substr(dot)));
}
