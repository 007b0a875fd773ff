// Searching outside brackets and string literals, and what rests on it: joining lists of records.
#include <array>
#include <memory>

#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/lanes.hpp"
#include "pysource/text/quickreach/quickreach.hpp"

// How a byte changes the bracket depth; quotes are told by a value of their own.
static constexpr int8_t kQuote = 2;
static constexpr auto kDepthChange = [] {
  std::array<int8_t, 256> change{};
  for (unsigned char c : {'(', '[', '{'}) change[c] = 1;
  for (unsigned char c : {')', ']', '}'}) change[c] = -1;
  for (unsigned char c : {'\'', '"'}) change[c] = kQuote;
  return change;
}();

static int8_t DepthChange(char c) { return kDepthChange[static_cast<unsigned char>(c)]; }

// Where a literal in simple quotes ends; -1 when it takes the tokenizer to tell.
static Py_ssize_t FindPlainStringEnd(const char* buf, Py_ssize_t pos, Py_ssize_t end) {
  char quote = buf[pos];
  if (pos + 2 < end && buf[pos + 1] == quote && buf[pos + 2] == quote) return -1;  // three quotes
  for (Py_ssize_t i = pos + 1; i < end; ++i) {
    if (buf[i] == quote) return i + 1;
    if (buf[i] == '\\') ++i;
  }
  return -1;
}

Py_ssize_t _FindStringEndNonNested(const tNonNestedStruct& search, Py_ssize_t pos) {
  const char* buf = search.text;
  auto is = [&](Py_ssize_t i, char lower) { return i >= 0 && (buf[i] | 0x20) == lower; };
  // The tokenizer must see that it is an f-string: its fields may hold the same quotes.
  if (is(pos - 1, 'f')) pos -= 1;
  else if (is(pos - 1, 'r') && is(pos - 2, 'f')) pos -= 2;
  else if (Py_ssize_t end = FindPlainStringEnd(buf, pos, search.end); end >= 0) return end;
  return GetTokenEndBuf(buf, search.end, pos, false);
}

// The next position at or after i that holds c, a bracket or a quote: sixteen bytes at a time while there are as many.
static Py_ssize_t SkipOrdinary(const char* buf, Py_ssize_t i, Py_ssize_t end, char c) {
  for (; i + 16 <= end; i += 16) {
    Bytes bytes = NumberAt<Bytes>(buf + i);
    Bytes upper = bytes & char(0xDF), even = bytes & char(0xFE);  // [ for {, ] for }; ( for )
    auto found = (bytes == c) | (even == '(') | (upper == '[') | (upper == ']') | (bytes == '\'') | (bytes == '"');
    if (unsigned bits = HighBitsOf(Bytes(found))) return i + std::countr_zero(bits);
  }
  while (i < end && buf[i] != c && !DepthChange(buf[i])) ++i;
  return i;
}

Py_ssize_t FindNextNonNestedStruct(tNonNestedStruct& search) {
  const char* const buf = search.text;
  const Py_ssize_t end = search.end;
  const char first = search.first_byte;
  int32_t depth = search.depth;
  for (Py_ssize_t i = search.pos; (i = SkipOrdinary(buf, i, end, depth == 0 ? first : '(')) < end;) {
    char c = buf[i];
    int8_t change = DepthChange(c);
    if (c == first && depth == 0) {
      std::string_view rest(buf + i, end - i), to_find(search.to_find, search.to_find_size);
      if (to_find.size() == 1 || rest.starts_with(to_find)) {
        for (char matched : to_find)
          if (int8_t by = DepthChange(matched); by != kQuote) depth += by;
        search.pos = i + to_find.size(), search.depth = depth;
        return i;
      }
    }
    if (change == kQuote) i = std::max(i + 1, _FindStringEndNonNested(search, i));
    else depth += change, ++i;
  }
  search.pos = end, search.depth = depth;
  return -1;
}

// With assertions a zero byte before the range's end is an error too: it can't come from source.
static void CheckSearched(std::string_view text, Py_ssize_t start, Py_ssize_t end) {
  bool within = start >= 0 && start <= Py_ssize_t(text.size()) && end >= 0 && end <= Py_ssize_t(text.size());
  py::Assert(within && !memchr(text.data(), 0, std::max(start, end)));
  if (!within) py::Raise(PyExc_ValueError, "range outside the text");
}

void CNonNestedSearch::InitWith(PyObject* to_search, py::Bytes to_find_bytes, Py_ssize_t start, Py_ssize_t end) {
  std::string_view text;
  if (PyBytes_Check(to_search)) {
    if (!PyBytes_CheckExact(to_search)) py::RaiseExpected("bytes", to_search);
    text = py::ViewBytes(to_search);
  } else if (PyUnicode_Check(to_search)) {
    if (!PyUnicode_CheckExact(to_search)) py::RaiseExpected("str", to_search);
    text = py::ViewStr(to_search);
  } else to_search = nullptr;
  if (to_find_bytes.IsNone()) py::Raise(PyExc_TypeError, "expected bytes, NoneType found");
  if (to_search) CheckSearched(text, start, end);
  fText = py::Object::Share(to_search);
  to_find_ = py::Object::Share(to_find_bytes);
  InitNonNestedStruct(search_, text, py::ViewBytes(to_find_bytes), start, end);
}

Py_ssize_t CNonNestedSearch::FindNext() {
  Py_ssize_t found = fText ? FindNextNonNestedStruct(search_) : -1;
  if (found < 0) Clear();
  return found;
}

void CNonNestedSearch::Clear() {
  search_ = {};
  fText = to_find_ = {};
}

// ---- lists of records

namespace {
class RecordCursor {
 public:
  explicit RecordCursor(std::string_view list) : list_(list) {
    CheckSearched(list, 0, list.size());
    InitNonNestedStruct(search_, list, ";");  // keeps its bracket depth from record to record
    Read(0);
  }
  bool HasRecord() const { return start_ < list_.size(); }
  std::string_view Record() const { return list_.substr(start_, end_ - start_); }
  std::string_view Rest() const { return list_.substr(start_); }
  void Advance() { Read(end_ + 1); }

 private:
  void Read(size_t start) {
    start_ = start;
    if (!HasRecord()) return;
    Py_ssize_t separator = FindNextNonNestedStruct(search_);
    end_ = separator < 0 ? list_.size() : separator;
  }

  std::string_view list_;
  tNonNestedStruct search_;
  size_t start_ = 0, end_ = 0;
};
}  // namespace

py::Object JoinSortedInfoBytes(PyObject* a, PyObject* b) {
  if (py::Length(a) == 0) return py::Object::Share(b);
  if (py::Length(b) == 0) return py::Object::Share(a);
  for (PyObject* list : {a, b})
    if (!PyBytes_Check(list)) py::RaiseExpected("bytes", list);

  RecordCursor from_a(py::ViewBytes(a)), from_b(py::ViewBytes(b));
  char short_lists[4000];
  size_t size = PyBytes_GET_SIZE(a) + PyBytes_GET_SIZE(b) + 1;
  std::unique_ptr<char[]> long_lists(size < sizeof(short_lists) ? nullptr : new char[size]);
  char *const joined = long_lists ? long_lists.get() : short_lists, *end = joined;
  auto append = [&](std::string_view text) {
    if (end != joined) *end++ = ';';
    end = std::copy(text.begin(), text.end(), end);
  };

  while (from_a.HasRecord() && from_b.HasRecord()) {
    int order = from_a.Record().compare(from_b.Record());
    append(order <= 0 ? from_a.Record() : from_b.Record());
    if (order <= 0) from_a.Advance();
    if (order >= 0) from_b.Advance();
  }
  for (const RecordCursor* rest : {&from_a, &from_b})
    if (rest->HasRecord()) append(rest->Rest());
  return py::MakeBytes({joined, size_t(end - joined)});
}
