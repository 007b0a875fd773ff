#include "pysource/records/namefacts/records.hpp"

#include <charconv>

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/scope_names.hpp"

py::Variable packedops;

void RefuseRecord(const char* complaint, std::string_view record) {
  py::Raise(PyExc_ValueError, "%s%R", complaint, py::MakeBytes(record).get());
}

namespace {

// The bytes [start, end) of a record, as many of them as there are.
std::string_view Slice(std::string_view record, size_t start, size_t end) {
  end = std::min(end, record.size());
  return record.substr(std::min(start, end), end - std::min(start, end));
}

// What a record says, between its prefix and the suffix with the logical line.
std::string_view Payload(std::string_view record) {
  return Slice(record, kPrefixLen, PackedOps().FindNonSuffixEnd(record));
}

// The two sides of the blank at a position; all is the first one when there is none.
TwoPieces CutAtBlank(std::string_view text, size_t blank) {
  if (blank == text.npos) return {text, text.substr(text.size())};
  return {text.substr(0, blank), text.substr(blank + 1)};
}

TwoPieces Nothing() { return {"", ""}; }

// Whether a record is of the kind that an operation reads.
bool Is(std::string_view record, char kind) {
  bool is = KindOf(record) == kind;
  py::Assert(is);
  return is;
}

class Decimal {
 public:
  explicit Decimal(Py_ssize_t value) : size_(std::to_chars(digits_, digits_ + sizeof digits_, value).ptr - digits_) {}
  operator Utf8Part() const { return std::string_view(digits_, size_); }

 private:
  char digits_[20];
  size_t size_;
};

}  // namespace

// ---- kinds and the suffix

char _CPackedOps::Kind(Record ibytes, Py_ssize_t start) const {
  return KindOf(ibytes.substr(AdjustPosArg(start, ibytes.size())));
}

Py_ssize_t _CPackedOps::FindLogicalIndexSuffixStart(SizedRecord ibytes) const {
  Py_ssize_t i = Py_ssize_t(ibytes.size()) - 1;
  while (i >= 0 && IsAsciiDigit(ibytes[i])) --i;
  return i >= 2 && ibytes[i - 2] == ' ' && ibytes[i - 1] == ':' && ibytes[i] == kLogicalIndexKind ? i - 2 : -1;
}

Py_ssize_t _CPackedOps::FindNonSuffixEnd(SizedRecord ibytes) const {
  Py_ssize_t start = FindLogicalIndexSuffixStart(ibytes);
  return start < 0 ? ibytes.size() : start;
}

Py_ssize_t _CPackedOps::GetLogicalIndex(SizedRecord ibytes, Py_ssize_t suffix_start) const {
  if (suffix_start < 0) suffix_start = FindLogicalIndexSuffixStart(ibytes);
  Py_ssize_t size = ibytes.size();
  if (suffix_start <= 0 || size - 3 <= suffix_start) return kUnknownLogicalIndex;
  return IntegerForUtf8Ptr(ibytes.data(), suffix_start + 3, size);
}

py::Object _CPackedOps::StripLogicalIndexSuffix(PyObject* ibytes) const {
  std::string_view record = py::Convert<SizedRecord>::From(ibytes, "ibytes");
  Py_ssize_t start = FindLogicalIndexSuffixStart(record);
  return start < 0 ? py::Object::Share(ibytes) : py::MakeBytes(record.substr(0, start));
}

py::Object _CPackedOps::AppendLogicalIndexBytesSuffix(Record ibytes, Record logical_i_bytes) const {
  return Utf8Concat({ibytes, " ", kLogicalIndexPrefix, logical_i_bytes});
}

// ---- assignments and expressions

py::Object _CPackedOps::PackSet(Py_ssize_t logical_index) const {
  return Utf8Concat({kSetPrefix, Decimal(logical_index)});
}

Py_ssize_t _CPackedOps::UnpackSet(Record ibytes) const {
  if (!Is(ibytes, kSetKind)) return -1;
  std::string_view index = Payload(ibytes);
  return IntegerForUtf8Ptr(index.data(), 0, index.size());
}

py::Object _CPackedOps::PackWithinExpr(Py_ssize_t tok_i) const {
  return Utf8Concat({kWithinExprPrefix, Decimal(tok_i)});
}

Py_ssize_t _CPackedOps::UnpackWithinExpr(Record packed) const {
  if (KindOf(packed) != kWithinExprKind) RefuseRecord("Invalid packed info: packed=", packed);
  try {
    return IntegerForUtf8Ptr(packed.data(), kPrefixLen, packed.size());
  } catch (const py::Error& error) {
    if (!error.Is(PyExc_ValueError)) throw;
    py::Handling handling(error);
    RefuseRecord("Invalid packed info: packed=", packed);
  }
}

py::Object _CPackedOps::PackExpression(StrArgument expr) const { return Utf8Concat({kExpressionEquivPrefix, expr}); }

TextPiece _CPackedOps::UnpackExpression(SizedRecord packed) const { return Slice(packed, kPrefixLen, packed.size()); }

py::Object _CPackedOps::PackAugAssignment(TextArgument op, TextArgument rhs) const {
  return Utf8Concat({kAugAssignPrefix, op, " ", rhs});
}

TwoPieces _CPackedOps::UnpackAugAssignment(Record ibytes, Py_ssize_t start, Py_ssize_t end) const {
  Py_ssize_t size = ibytes.size();
  end = end > size ? FindNonSuffixEnd(ibytes) : AdjustPosArg(end, size);
  std::string_view record = Slice(ibytes, AdjustPosArg(start, size), end);
  if (KindOf(record) != kAugAssignKind) return Nothing();
  record.remove_prefix(kPrefixLen);
  return CutAtBlank(record, record.find(' '));
}

py::Object _CPackedOps::PackPlainEquiv(PyObject* expr_text) const { return AsUtf8(expr_text); }

TextPiece _CPackedOps::UnpackPlainEquiv(Record ibytes) const {
  if (!Is(ibytes, kPlainEquivKind)) return "";
  if (ibytes.empty()) py::Raise(PyExc_IndexError, "string index out of range");
  return Slice(ibytes, ibytes[0] == ':' ? kPrefixLen : 0, FindNonSuffixEnd(ibytes));
}

py::Object _CPackedOps::PackSetTrailers(TextArgument trailers_text, TextArgument expr_text) const {
  return Utf8Concat({kSetTrailersPrefix, trailers_text, " ", expr_text});
}

TwoPieces _CPackedOps::UnpackSetTrailers(Record ibytes) const {
  if (!Is(ibytes, kSetTrailersKind)) return Nothing();
  std::string_view text = Payload(ibytes);
  Py_ssize_t blank = FindNonNested(text, " ");  // trailers hold none, the value may
  py::Assert(blank >= 0);
  if (blank < 0) return {"", text};
  return CutAtBlank(text, blank);
}

py::Object _CPackedOps::PackDiscardCallResultStatement(TextArgument stmt_text) const {
  return Utf8Concat({kDiscardCallResultStatementPrefix, stmt_text});
}

TextPiece _CPackedOps::UnpackDiscardCallResultStatement(Record ibytes) const {
  return Is(ibytes, kDiscardCallResultStatementKind) ? Payload(ibytes) : "";
}

py::Object _CPackedOps::PackCalled(TextArgument trailer, TextArgument args_text) const {
  return Utf8Concat({kCalledPrefix, trailer, args_text});
}

TwoPieces _CPackedOps::UnpackCalled(Record ibytes) const {
  if (!Is(ibytes, kCalledKind)) return Nothing();
  std::string_view text = Payload(ibytes);
  Py_ssize_t paren = FindLastNonNested(text, "(");  // f(a)(b) is the call of f(a)
  py::Assert(paren >= 0);
  if (paren < 0) return {"", text};
  return {text.substr(0, paren), text.substr(paren)};
}

// ---- imports

py::Object _CPackedOps::PackFromImport(RequiredText from_name, RequiredText import_name) const {
  return Utf8Concat({kFromImportPrefix, from_name, " ", import_name});
}

TwoPieces _CPackedOps::UnpackFromImport(Record ibytes) const {
  if (!Is(ibytes, kFromImportKind)) return Nothing();
  size_t blank = ibytes.find(' ');
  if (blank == ibytes.npos) return {};
  return {Slice(ibytes, kPrefixLen, blank), Slice(ibytes, blank + 1, FindNonSuffixEnd(ibytes))};
}

py::Object _CPackedOps::UnpackFullImportName(Record ibytes) const {
  if (KindOf(ibytes) == kImportKind) return TextPiece(Payload(ibytes)).ToStr();
  if (KindOf(ibytes) != kFromImportKind) return {};
  auto [from_name, import_name] = UnpackFromImport(ibytes);
  if (from_name.IsNone()) return {};
  bool only_dots = from_name.find_first_not_of('.') == from_name.npos;
  return AsStr(Utf8Concat({from_name, only_dots ? "" : ".", import_name}).get());
}

bool _CPackedOps::ImportBindsName(Record ibytes, StrArgument name) const {
  if (KindOf(ibytes) == kImportKind) return Payload(ibytes) == name;
  if (KindOf(ibytes) != kFromImportKind) return false;
  size_t blank = ibytes.find(' '), end = FindNonSuffixEnd(ibytes);
  return blank < end && Slice(ibytes, blank + 1, end) == name;
}

// ---- type hints, literals, arguments and conditions

py::Object _CPackedOps::PackTypeHint(TextArgument hint) const { return Utf8Concat({kTypeHintPrefix, hint}); }

TextPiece _CPackedOps::UnpackTypeHint(Record ibytes) const {
  if (KindOf(ibytes) != kTypeHintKind) RefuseRecord("Not a type hint: ibytes=", ibytes);
  return Payload(ibytes);
}

py::Object _CPackedOps::PackInferredTypeHint(TextArgument hint) const {
  return Utf8Concat({kInferredTypeHintPrefix, hint});
}

TextPiece _CPackedOps::UnpackInferredTypeHint(Record ibytes) const {
  if (KindOf(ibytes) != kInferredTypeHintKind) RefuseRecord("Not an inferred type hint: ibytes=", ibytes);
  return Payload(ibytes);
}

py::Object BuildLiteralInfo(PyObject* type_name, TextArgument literal) {
  py::Object name = IsInstanceScope(type_name) ? py::Object::Share(type_name) : GetInstanceNameForClass(type_name);
  name = EnsureScopeNameIndicies(name.get());
  py::Assert(IsInstanceScope(name.get()));
  return Utf8Concat({kTypedLiteralPrefix, name, literal.text.empty() ? "" : " ", literal});
}

TwoPieces _CPackedOps::UnpackTypedLiteral(Record ibytes, Py_ssize_t end) const {
  if (KindOf(ibytes) != kTypedLiteralKind) return Nothing();
  Py_ssize_t size = ibytes.size();
  end = end > size ? FindNonSuffixEnd(ibytes) : AdjustPosArg(end, size);
  std::string_view text = Slice(ibytes, kPrefixLen, end);
  TwoPieces pieces = CutAtBlank(text, FindNonNested(text, " "));
  py::Assert(pieces.first.ends_with(':'));
  return pieces;
}

py::Object BuildArgInfo(Py_ssize_t arg_i, TextArgument callable_name) {
  return Utf8Concat({kArgPrefix, Decimal(arg_i), callable_name.IsNone() ? "" : " ", callable_name});
}

py::Object BuildConditionalInfo(RequiredText cond, Record info) {
  return Utf8Concat({kConditionalPrefix, "(", cond, ") ", info});
}

py::Object BuildDecoratorInfo(Py_ssize_t index, RequiredText code) {
  return Utf8Concat({kDecoratorPrefix, Decimal(index), " ", code});
}

// ---- string literals in records

namespace {
constexpr std::pair<std::string_view, std::string_view> kEscapes[] = {{":", R"(\x3a)"}, {";", R"(\x3b)"}};

std::string Replace(std::string_view text, std::string_view old, std::string_view by) {
  std::string result;
  for (size_t found; (found = text.find(old)) != text.npos; text.remove_prefix(found + old.size()))
    result.append(text.substr(0, found)).append(by);
  return result.append(text);
}
}  // namespace

py::Object EncodeStringLiteral(PyObject* s) {
  py::Object utf8 = AsUtf8(s);
  if (utf8.IsNone()) py::NoneHasNo("replace");
  std::string_view text = py::ViewBytes(utf8.get());
  if (text.find_first_of(":;") == text.npos) return utf8;
  std::string escaped(text);
  for (auto [plain, escape] : kEscapes) escaped = Replace(escaped, plain, escape);
  return py::MakeBytes(escaped);
}

py::Object DecodeStringLiteral(PyObject* s) {
  py::Object utf8 = AsUtf8(s);
  if (utf8.IsNone()) py::NoneHasNo("replace");
  std::string_view text = py::ViewBytes(utf8.get());
  if (text.find(R"(\x3)") == text.npos) return py::Object::Share(s);
  std::string plain_text(text);
  for (auto [plain, escape] : kEscapes) plain_text = Replace(plain_text, escape, plain);
  return PyBytes_Check(s) ? py::MakeBytes(plain_text) : py::MakeStr(plain_text);
}

// ---- lists of records

py::Object JoinInfoBytes(PyObject* ibytes1, PyObject* ibytes2) {
  auto is_empty = [](PyObject* o) { return py::Convert<SizedRecord>::From(o, "ibytes").empty(); };
  if (is_empty(ibytes1)) return py::Object::Share(ibytes2);
  if (is_empty(ibytes2)) return py::Object::Share(ibytes1);
  return JoinSortedInfoBytes(ibytes1, ibytes2);
}

bool InfoContains(PyObject* ibytes, PyObject* kinds) {
  auto contains = [&](PyObject* kind) {
    if (PyBytes_CheckExact(ibytes) && PyBytes_Check(kind)) [[likely]]
      return py::ViewBytes(ibytes).find(py::ViewBytes(kind)) != std::string_view::npos;
    int found = PySequence_Contains(ibytes, kind);
    py::Check(found);
    return found > 0;
  };
  if (PyBytes_Check(kinds)) return contains(kinds);
  for (const py::Object& kind : py::Each(kinds))
    if (contains(kind.get())) return true;
  return false;
}

bool InfoDefinesScope(PyObject* ibytes) {
  for (const SharedText* prefix : {&kClassPrefix, &kFunctionPrefix, &kMethodPrefix, &kUnboundMethodPrefix})
    if (InfoContains(ibytes, prefix->get())) return true;
  return false;
}
