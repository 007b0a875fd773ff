#include "pysource/text/compiledkit/items_scanner.hpp"

#include "pysource/text/compiledkit/compiledkit.hpp"
#include "pysource/text/textkit/textkit.hpp"

static constexpr ScanStops kItemStops(",:=*");

void CCommaSeperatedItemsScanner::InitWith(py::Str s, Py_ssize_t start_i, Py_ssize_t end_i) {
  Py_ssize_t length = py::Length(s);
  Clear();
  fToScan = py::Object::Share(s);
  scan_ = {s, kItemStops, AdjustPosArg(start_i, length), AdjustPosArg(end_i, length)};
}

void CCommaSeperatedItemsScanner::Clear() {
  scan_ = {};
  fToScan = nullptr;
  fItemStart = fItemEnd = -1;
  separators_.clear();
}

bool CCommaSeperatedItemsScanner::Next() {
  separators_.clear();
  if (scan_.Done()) {
    fItemStart = fItemEnd = -1;
    return false;
  }
  fItemStart = fItemStart == -1 ? scan_.start : fItemEnd + 1;
  for (Py_ssize_t last_pos = -2; scan_.Next();) {
    Py_ssize_t pos = scan_.pos;
    switch (scan_.current) {
      case ':':
        separators_.push_back({last_pos = pos, ":"});
        break;
      case '=':
      case '*': {
        bool is_star = scan_.current == '*';
        // The second character of "**" or ":=". A third one of "***" begins anew, since last_pos stays.
        if (last_pos + 1 == pos && *separators_.back().text == (is_star ? '*' : ':'))
          separators_.back().text = is_star ? "**" : ":=";
        else separators_.push_back({last_pos = pos, is_star ? "*" : "="});
        break;
      }
      default:
        fItemEnd = pos;
        return true;
    }
  }
  fItemEnd = scan_.end;
  return true;
}

py::Object CCommaSeperatedItemsScanner::GetSlice(Py_ssize_t start_i, Py_ssize_t end_i, bool strip) const {
  return strip ? GetStrippedSlice(fToScan.OrNone(), start_i, end_i) : ::GetSlice(fToScan.OrNone(), start_i, end_i);
}

py::Object CCommaSeperatedItemsScanner::GetItemAsStrOrList(bool strip) const {
  if (separators_.empty()) return GetSlice(fItemStart, fItemEnd, strip);
  py::Object parts = py::MakeList();
  auto add_part = [&](Py_ssize_t start, Py_ssize_t end) {
    if (start >= end) return;
    py::Object part = GetSlice(start, end, strip);
    if (!strip || PyUnicode_GET_LENGTH(part.get())) py::Append(parts.get(), part.get());
  };
  Py_ssize_t start = fItemStart;
  for (const Separator& separator : separators_) {
    add_part(start, separator.pos);
    py::Append(parts.get(), py::ToPython(separator.text).get());
    start = separator.pos + strlen(separator.text);
  }
  add_part(start, fItemEnd);
  return parts;
}

py::Object CCommaSeperatedItemsScanner::SeparatorList() const {
  if (separators_.empty()) return {};
  py::Object list = py::MakeList();
  for (const Separator& separator : separators_)
    py::Append(list.get(), py::MakeTuple(py::ToPython(separator.text), py::ToPython(separator.pos)).get());
  return list;
}

static py::Variable gIdleScanner;

void CCommaSeperatedItemsScanner::Release() {
  if (!gIdleScanner) gIdleScanner = py::Object::Share(self());
}

py::Ref<CCommaSeperatedItemsScanner> AcquireCommaSeperatedItemsScanner(PyObject* s, Py_ssize_t start_i,
                                                                       Py_ssize_t end_i) {
  if (s != Py_None && !PyUnicode_CheckExact(s)) py::RaiseExpected("str", s);
  auto scanner = gIdleScanner ? py::Ref<CCommaSeperatedItemsScanner>(std::move(gIdleScanner.value))
                              : py::New<CCommaSeperatedItemsScanner>();
  scanner->InitWith(s, start_i, end_i);
  return scanner;
}

// ---- whole lists

py::Object GetItemListFromCommaSep(py::Str s, Py_ssize_t start_i, Py_ssize_t end_i, bool strip) {
  py::Object items = py::MakeList();
  if (start_i == end_i) return items;
  CCommaSeperatedItemsScanner scanner;
  scanner.InitWith(s, start_i, end_i);
  while (scanner.Next()) {
    py::Object item = scanner.GetItemAsStrOrList(strip);
    bool is_trailing_comma =
        strip && scanner.Done() && PyUnicode_Check(item.get()) && PyUnicode_GET_LENGTH(item.get()) == 0;
    if (!is_trailing_comma) py::Append(items.get(), item.get());
  }
  return items;
}

static py::Object SplitEnclosed(PyObject* s, Py_UCS4 opening, Py_UCS4 closing, Py_ssize_t start, Py_ssize_t end,
                                bool strip, bool single_str_only) {
  Py_ssize_t length = py::Length(s);
  start = AdjustPosArg(start, length), end = AdjustPosArg(end, length);
  if (start >= end || PyUnicode_READ_CHAR(s, start) != opening || PyUnicode_READ_CHAR(s, end - 1) != closing)
    return py::MakeList();
  py::Object items = GetItemListFromCommaSep(s, start + 1, end - 1, strip);
  if (!single_str_only) return items;
  py::Object texts = py::MakeList();
  for (py::Object item : py::Each(items.get()))
    if (PyUnicode_Check(item.get())) py::Append(texts.get(), item.get());
  return texts;
}
py::Object SplitArguments2(py::Str s, Py_ssize_t start, Py_ssize_t end, bool strip, bool single_str_only) {
  return SplitEnclosed(s, '(', ')', start, end, strip, single_str_only);
}
py::Object SplitSubscripts2(py::Str s, Py_ssize_t start, Py_ssize_t end, bool strip, bool single_str_only) {
  return SplitEnclosed(s, '[', ']', start, end, strip, single_str_only);
}
