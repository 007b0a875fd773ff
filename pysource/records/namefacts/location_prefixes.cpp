#include "pysource/records/namefacts/location_prefixes.hpp"

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/record_kinds.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/text/textkit/textkit.hpp"

// ---- URLs

static constexpr std::string_view kFileScheme = "file:";

static bool StandsForItself(unsigned char c) {
  return IsAsciiAlpha(c) || IsAsciiDigit(c) || c == '-' || c == '.' || c == '_' || c == '~' || c == '/';
}

py::Object EncodeUrl(PyObject* u) {
  py::Object utf8 = AsUtf8(u);
  if (!utf8) py::NoneHasNo("startswith");
  std::string_view url = py::ViewBytes(utf8.get());
  if (url.starts_with(kFileScheme) && url.find(':', kFileScheme.size()) == url.npos)
    url.remove_prefix(kFileScheme.size());
  if (std::all_of(url.begin(), url.end(), StandsForItself))
    return url.size() == py::ViewBytes(utf8.get()).size() ? utf8 : py::MakeBytes(url);
  std::string encoded;
  for (unsigned char c : url) {
    if (StandsForItself(c)) encoded += c;
    else if (c == ' ') encoded += '+';
    else if (c == ':') encoded += '!';
    else ((encoded += '%') += "0123456789abcdef"[c >> 4]) += "0123456789abcdef"[c & 15];
  }
  return py::MakeBytes(encoded);
}

static int HexValue(std::string_view digits) {  // of two; -1 when they are none
  int value = 0;
  for (char c : digits) {
    int digit = IsAsciiDigit(c) ? c - '0' : (c | 0x20) >= 'a' && (c | 0x20) <= 'f' ? (c | 0x20) - 'a' + 10 : -1;
    if (digit < 0) return -1;
    value = value * 16 + digit;
  }
  return digits.size() == 2 ? value : -1;
}

static std::string DecodedUrl(std::string_view encoded) {
  std::string url;
  for (size_t i = 0; i < encoded.size(); ++i) {
    char c = encoded[i];
    if (c == '%') {
      std::string_view digits = encoded.substr(i + 1, 2);
      int value = HexValue(digits);
      if (value < 0)
        py::Raise(PyExc_ValueError, "invalid literal for int() with base 16: %R", py::MakeBytes(digits).get());
      url += char(value);
      i += 2;
    } else url += c == '+' ? ' ' : c == '!' ? ':' : c;
  }
  return url.find(':') == url.npos ? std::string(kFileScheme) + url : url;
}

py::Object DecodeUrl(PyObject* encoded) { return py::MakeBytes(DecodedUrl(GetUtf8PtrAndSize(encoded))); }

py::Object CreateFromUrl(std::string_view encoded_url) {
  static py::Variable location;
  if (!location) location = py::Import("vexabase.location");
  return py::CallMethod(location.get(), py::Name<"CreateFromUrl">(), py::MakeStr(DecodedUrl(encoded_url)));
}

static py::Object EncodedUrlOf(PyObject* loc) { return EncodeUrl(py::GetAttr(loc, py::Name<"fUrl">()).get()); }

// ---- taking prefix records off

std::string_view TakePrefixRecord(std::string_view& text) {
  size_t end = 0, next = 0;
  switch (KindOf(text)) {
    case kBuiltinModuleKind:
    case kTypingModuleKind:
      end = next = kPrefixLen;
      break;
    case kConditionalKind:
    case kSpecificScopeKind:
    case kSpecificUrlKind:
      end = std::min<size_t>(FindNonNestedByte(text, ' '), text.size());
      next = std::min(end + 1, text.size());
      break;
  }
  std::string_view record = text.substr(0, end);
  text.remove_prefix(next);
  return record;
}

py::Object PopLeadingPrefixes(py::Bytes ibytes) {
  if (ibytes.IsNone()) py::Raise(PyExc_TypeError, "expected bytes, NoneType found");
  std::string_view rest = py::ViewBytes(ibytes);
  std::string_view record = TakePrefixRecord(rest);
  if (record.empty()) return py::MakeTuple(py::Object(), py::Object::Share(ibytes));
  py::Object records = py::MakeList();
  for (; !record.empty(); record = TakePrefixRecord(rest)) py::Append(records.get(), py::MakeBytes(record).get());
  return py::MakeTuple(records, py::MakeBytes(rest));
}

py::Object FindExplicitLocationAndScope(PyObject* expr, Py_ssize_t start, Py_ssize_t end) {
  py::Object utf8 = AsUtf8(expr, 0);
  if (!utf8) py::Length(Py_None);
  std::string_view text = py::ViewBytes(utf8.get());
  start = AdjustPosArg(start, text.size()), end = AdjustPosArg(end, text.size());
  std::string_view rest = text.substr(start, std::max<Py_ssize_t>(0, end - start));
  std::string_view record = TakePrefixRecord(rest);
  if (record.empty()) return py::MakeTuple(py::Object(), py::Object(), py::Object::Share(expr));
  py::Object loc, scope_name;
  for (; !record.empty(); record = TakePrefixRecord(rest)) {
    if (record.starts_with(kSpecificUrlPrefix)) loc = CreateFromUrl(record.substr(kPrefixLen));
    if (record.starts_with(kSpecificScopePrefix)) scope_name = py::MakeStr(record.substr(kPrefixLen));
  }
  return py::MakeTuple(loc, scope_name, PyUnicode_Check(expr) ? py::MakeStr(rest) : py::MakeBytes(rest));
}

// ---- putting them in front

py::Object PrefixWithLocationAndScope(py::Bytes info_bytes, PyObject* loc, PyObject* scope_name) {
  if (info_bytes.IsNone()) py::NoneHasNo("startswith");
  std::string_view info = py::ViewBytes(info_bytes);
  switch (KindOf(info)) {  // these mean the same everywhere
    case kBuiltinClassKind:
    case kTypedLiteralKind:
    case kBuiltinModuleKind:
    case kTypingModuleKind:
      return py::Object::Share(info_bytes);
  }
  // Only what stands in front counts: ":u" in the text behind it is an annotation or a slice.
  std::string_view rest = info, own_scope;
  bool has_scope = false, has_loc = false;
  for (std::string_view record; !(record = TakePrefixRecord(rest)).empty();) {
    has_loc |= record.starts_with(kSpecificUrlPrefix);
    if (!has_scope && record.starts_with(kSpecificScopePrefix)) has_scope = true, own_scope = record.substr(kPrefixLen);
  }
  py::Object scope_utf8 = AsUtf8(scope_name);
  bool add_scope = scope_utf8 && !(has_scope && own_scope.starts_with(py::ViewBytes(scope_utf8.get())));
  bool add_loc = loc != Py_None && !has_loc;
  if (!add_scope && !add_loc) return py::Object::Share(info_bytes);
  py::Object url = add_loc ? EncodedUrlOf(loc) : py::Object();
  return Utf8Concat({add_loc ? std::string_view(kSpecificUrlPrefix) : "", url, add_loc ? " " : "",
                     add_scope ? std::string_view(kSpecificScopePrefix) : "", add_scope ? scope_utf8 : py::Object(),
                     add_scope ? " " : "", info});
}

py::Object PrefixExprWithLocationAndScope(PyObject* expr, PyObject* loc, py::Str scope_name, bool wrap_in_parens) {
  if (py::gAssertions) {
    py::Object found = FindExplicitLocationAndScope(expr);
    py::Assert(PyTuple_GET_ITEM(found.get(), 0) == Py_None && PyTuple_GET_ITEM(found.get(), 1) == Py_None);
  }
  if (loc == Py_None && scope_name.IsNone() && !wrap_in_parens) return py::Object::Share(expr);
  py::Object text = PyUnicode_Check(expr) ? py::Object::Share(expr) : py::Object::Take(PyObject_Format(expr, nullptr));
  if (!scope_name.IsNone()) text = StrConcat({kSpecificScopePrefix, scope_name.get(), " ", text});
  if (loc != Py_None) text = StrConcat({kSpecificUrlPrefix, EncodedUrlOf(loc), " ", text});
  return wrap_in_parens ? StrConcat({"(", text, ")"}) : text;
}
