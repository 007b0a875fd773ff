// Searching and splitting as Python sees them: in a str positions count characters, in bytes they count bytes; negative
// ones count from the end.
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/faces.hpp"

namespace {

// The positions are byte offsets here. Callers have turned characters into bytes beforehand.
Py_ssize_t Find(std::string_view text, std::string_view to_find, Py_ssize_t start, Py_ssize_t end, bool last) {
  return last ? FindLastNonNested(text, to_find, start, end) : FindNonNested(text, to_find, start, end);
}

// A range of a str in UTF-8.
struct Utf8Range {
  // The whole text, not just the range. start and end are byte offsets into it, and ascii tells
  // that bytes and characters count alike, so that a result needs no conversion back.
  std::string_view utf8;
  Py_ssize_t start, end;
  bool ascii;

  Utf8Range(PyObject* str, Py_ssize_t start_char, Py_ssize_t end_char)
      : utf8(py::ViewStr(str)), ascii(PyUnicode_IS_ASCII(str)) {
    Py_ssize_t length = PyUnicode_GET_LENGTH(str);
    // A negative position has to be resolved against the count of characters before it becomes a
    // byte offset. In "é|b", 3 characters and 4 bytes, position 2 becomes byte 3. The two ends of
    // the text are answered without measuring what stands before them.
    auto byte = [&](Py_ssize_t character) -> Py_ssize_t {
      Py_ssize_t pos = AdjustPosArg(character, length);
      return ascii || pos == 0 ? pos : pos == length ? utf8.size() : Utf8Len(str, 0, pos);
    };
    // The two are converted independently, so end may come out before start.
    start = byte(start_char), end = byte(end_char);
  }
};

Py_ssize_t NonNestedFindBytes(py::Bytes text_bytes, py::Bytes s_bytes, Py_ssize_t start, Py_ssize_t end, bool last) {
  Py_ssize_t length = py::Length(text_bytes);
  if (s_bytes.IsNone()) py::Raise(PyExc_TypeError, "expected bytes, NoneType found");
  return Find(py::ViewBytes(text_bytes), py::ViewBytes(s_bytes), AdjustPosArg(start, length), AdjustPosArg(end, length),
              last);
}

// Takes off ASCII blanks alone, since bytes need not be UTF-8. The result is a view into the same
// bytes, and empty when there was nothing but blanks.
std::string_view StripBytes(std::string_view bytes) {
  while (!bytes.empty() && IsAsciiSpace(bytes.front())) bytes.remove_prefix(1);
  while (!bytes.empty() && IsAsciiSpace(bytes.back())) bytes.remove_suffix(1);
  return bytes;
}

// Copies the part into a new Python object, so a list of parts doesn't depend on the text that was
// split.
py::Object CreateSinglePart(std::string_view part, bool as_str, bool strip) {
  return as_str ? py::MakeStr(strip ? StripStr(part) : part) : py::MakeBytes(strip ? StripBytes(part) : part);
}

py::Object SplitText(PyObject* text, PyObject* sep, Py_ssize_t start, Py_ssize_t end, bool strip) {
  // The length is checked after encoding: "é" is one character but two bytes, and is refused.
  py::Object sep_bytes = AsUtf8(sep);
  if (py::Length(sep_bytes.OrNone()) != 1)
    py::Raise(PyExc_ValueError, "sep must be a single ascii char with ord() < 128");
  char separator = py::ViewBytes(sep_bytes.get())[0];

  bool as_str = PyUnicode_Check(text);
  py::Object parts = py::MakeList();
  // An empty text gives one empty part, not an empty list, whatever start and end are. It is a str
  // for a str and bytes otherwise.
  if (py::Length(text) == 0) {
    py::Append(parts.get(), CreateSinglePart({}, as_str, false).get());
    return parts;
  }
  std::string_view utf8;
  if (as_str) {
    if (!PyUnicode_CheckExact(text)) py::RaiseExpected("str", text);
    // The splitting below works on bytes, so the range of a str is converted first, and the
    // results replace the arguments.
    Utf8Range range(text, start, end);
    utf8 = range.utf8, start = range.start, end = range.end;
  } else {
    if (!PyBytes_CheckExact(text)) py::RaiseExpected("bytes", text);
    utf8 = py::ViewBytes(text);
    start = AdjustPosArg(start, utf8.size()), end = AdjustPosArg(end, utf8.size());
  }
  // The text is cut at end, but what precedes start stays in the view and is passed over by
  // position. With ",", "a,[b,c]" gives "a" and "[b,c]", as the second comma is nested.
  for (std::string_view part : NonNestedParts(utf8.substr(0, end), separator, start))
    py::Append(parts.get(), CreateSinglePart(part, as_str, strip).get());
  return parts;
}

// Holds at most one idle search object, and is empty while that one is lent out.
py::Variable gSpareSearch;  // for whoever searches from Python: taken with _Obtain, given back with _Release

py::Ref<CNonNestedSearch> _ObtainNonNestedSearch() {
  // The exchange empties the variable, so a second search begun before the first is given back
  // gets an object of its own instead of sharing state.
  py::Ref<CNonNestedSearch> spare(std::exchange(gSpareSearch.value, {}));
  return spare ? spare : py::New<CNonNestedSearch>();
}
// Replaces whatever spare is there. The giver must stop using the object, since the next _Obtain
// hands out this very one.
void _ReleaseNonNestedSearch(py::Ref<CNonNestedSearch> non_nested) { gSpareSearch = non_nested; }

}  // namespace

std::string_view Slice(py::Str s, Py_ssize_t start, Py_ssize_t end) {
  py::Length(s);
  Utf8Range range(s, start, end);
  // When end lies before start, the larger of the two is taken, so the length is 0 and the slice
  // is empty. A negative length would turn into a huge unsigned one and reach to the end of the
  // text. The view reads the UTF-8 of s, which has to outlive it.
  return range.utf8.substr(range.start, std::max(range.start, range.end) - range.start);
}

// A text that is neither a str nor bytes holds no match.
Py_ssize_t NonNestedFind(PyObject* text_obj, PyObject* to_find, Py_ssize_t start, Py_ssize_t end, bool last) {
  if (PyBytes_Check(to_find) && !PyBytes_CheckExact(to_find)) py::RaiseExpected("bytes", to_find);
  std::string_view found = GetUtf8PtrAndSize(to_find);
  if (PyBytes_Check(text_obj)) {
    std::string_view text = py::ViewBytes(text_obj);
    return Find(text, found, AdjustPosArg(start, text.size()), end < 0 ? PY_SSIZE_T_MAX : end, last);
  }
  if (!PyUnicode_Check(text_obj)) return -1;
  if (!PyUnicode_CheckExact(text_obj)) py::RaiseExpected("str", text_obj);
  Utf8Range range(text_obj, start, end);
  Py_ssize_t pos = Find(range.utf8, found, range.start, range.end, last);
  // -1 (no match) and 0 mean the same in bytes and characters, and in ASCII every position does.
  // Otherwise the byte offset is converted back: "=" in "é=1" is found at byte 2 and reported as
  // 1.
  return pos <= 0 || range.ascii ? pos : CharOffsetForUtf8Offset(text_obj, pos);
}

void RegisterSearch(py::Module& m) {
  m.Exported<&NonNestedFind, -2>("NonNestedFind",
                                 {{"text_obj"}, {"to_find"}, {"start", 0}, {"end", PY_SSIZE_T_MAX}, {"last", false}});
  m.Exported<&NonNestedFindBytes, -2>(
      "NonNestedFindBytes", {{"text_bytes"}, {"s_bytes"}, {"start", 0}, {"end", PY_SSIZE_T_MAX}, {"last", false}});
  m.Exported<&SplitText>("NonNestedSplit",
                         {{"text"}, {"sep"}, {"start", 0}, {"end", PY_SSIZE_T_MAX}, {"strip", false}});
  // This name and the next run the same SplitText with narrower argument types, and none of their
  // arguments has a default.
  m.Exported<&Reading<&SplitText, py::Bytes, py::Bytes, Py_ssize_t, Py_ssize_t, bool>>(
      "NonNestedSplitBytes", {{"text"}, {"sep"}, {"start"}, {"end"}, {"strip"}});
  m.Exported<&Reading<&SplitText, py::Str, py::Str, Py_ssize_t, Py_ssize_t, bool>>(
      "NonNestedSplitUnicode", {{"text"}, {"sep"}, {"start"}, {"end"}, {"strip"}});
  m.Function<[](PyObject* text, py::Bytes sep_bytes, Py_ssize_t start, Py_ssize_t end, bool strip) {
    return SplitText(text, sep_bytes, start, end, strip);
  }>("_NonNestedSplitImpl", {{"text"}, {"sep_bytes"}, {"start"}, {"end"}, {"strip"}});
  m.Function<[](py::Buffer text, Py_ssize_t start_i, Py_ssize_t end_i, bool as_str, bool strip) {
    // Start is kept within the buffer and end no lower than start: with 5 bytes, a range from 9 to
    // 3 becomes 5 to 5, an empty part.
    start_i = std::clamp<Py_ssize_t>(start_i, 0, text.size);
    return CreateSinglePart(Within(text, start_i, std::max(start_i, end_i)), as_str, strip);
  }>("_CreateSinglePart", {{"ptr"}, {"start_i"}, {"end_i"}, {"as_str"}, {"strip"}});
  m.Exported<[](StrOnly<"endswith"> s) {
    // The search answers in bytes, Python counts characters. 0 and negative answers need no
    // conversion.
    Py_ssize_t pos = FindEndSubscript(s);
    return pos <= 0 ? pos : CharOffsetForUtf8Offset(s.get(), pos);
  },
             -2>("FindEndSubscript", {{"s"}});
  // From Python the positions are kept within the text.
  m.Function<[](py::Buffer text, Py_ssize_t pos, Py_ssize_t end_pos) {
    return NextNonNestedUtf8PtrIndex(text.data, std::max<Py_ssize_t>(pos, 0), std::min(end_pos, text.size));
  }>("NextNonNestedUtf8PtrIndex", {{"utf8_ptr"}, {"pos"}, {"end_pos"}});
  m.Function<[](py::Buffer text, Py_ssize_t pos, Py_ssize_t end_pos) {
    return _NonInlineNextNonNestedUtf8PtrIndex(text.data, std::max<Py_ssize_t>(pos, 0), std::min(end_pos, text.size));
  }>("_NonInlineNextNonNestedUtf8PtrIndex", {{"utf8_ptr"}, {"pos"}, {"end_pos"}});
  m.Entry<&_NonInlineNextNonNestedUtf8PtrIndex>("_NonInlineNextNonNestedUtf8PtrIndex");
  // Filled ahead, so that the first _Obtain finds a spare.
  gSpareSearch = py::New<CNonNestedSearch>();
  m.Function<&_ObtainNonNestedSearch>("_ObtainNonNestedSearch");
  m.Function<&_ReleaseNonNestedSearch>("_ReleaseNonNestedSearch", {{"non_nested"}});
}
