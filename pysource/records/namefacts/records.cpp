/*
 * Builds packed records by joining a prefix, a payload and its separators, and takes them apart
 * again by position. A reader typically checks the kind, cuts off the prefix and the suffix with
 * the logical line, and splits the rest at a blank or a parenthesis. A builder and its reader
 * therefore have to agree on the separator, and a change to one needs the same change in the
 * other. The methods keep no state of their own, but Payload reaches the suffix search through
 * packedops, so that object must exist before records are read. String literals are escaped here
 * too, and sorted lists of records merged.
 */
#include "pysource/records/namefacts/records.hpp"

#include <charconv>

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/scope_names.hpp"

// PackedOps() dereferences this, so it has to be filled before the first call that uses Payload.
py::Variable packedops;

void RefuseRecord(const char* complaint, std::string_view record) {
  // The complaint is an argument, not the format, so a percent sign in it does no harm. The
  // temporary bytes object lives until the message has been made.
  py::Raise(PyExc_ValueError, "%s%R", complaint, py::MakeBytes(record).get());
}

namespace {

// The bytes [start, end) of a record, as many of them as there are.
std::string_view Slice(std::string_view record, size_t start, size_t end) {
  // Both ends are clamped, so substr can't throw and a start behind the end gives an empty view.
  // UnpackFromImport relies on this when the only blank is the one that begins the suffix.
  end = std::min(end, record.size());
  return record.substr(std::min(start, end), end - std::min(start, end));
}

// What a record says, between its prefix and the suffix with the logical line.
std::string_view Payload(std::string_view record) {
  // For ":n12 :L4" this is "12". The result is a view into the record and is valid only as long as
  // the record's bytes are.
  return Slice(record, kPrefixLen, PackedOps().FindNonSuffixEnd(record));
}

// The two sides of the blank at a position; all is the first one when there is none.
TwoPieces CutAtBlank(std::string_view text, size_t blank) {
  // Callers also pass the -1 of FindNonNested, which becomes npos when converted to size_t.
  if (blank == text.npos) return {text, text.substr(text.size())};
  return {text.substr(0, blank), text.substr(blank + 1)};
}

// Two empty texts, as opposed to the default pieces that UnpackFromImport returns for a record
// without a blank, which UnpackFullImportName tests with IsNone.
TwoPieces Nothing() { return {"", ""}; }

// Whether a record is of the kind that an operation reads.
bool Is(std::string_view record, char kind) {
  bool is = KindOf(record) == kind;
  py::Assert(is);
  return is;
}

// The number as text, for use inside one Utf8Concat call. The Utf8Part points into digits_, so it
// must not outlive this object.
class Decimal {
 public:
  // The longest 64-bit value, -9223372036854775808, has exactly 20 characters, so to_chars has
  // room and its error code needs no check. No null byte is added.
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
  // Walks back over the digits and then wants " :L" in front of them. In "os.path :L4" it stops at
  // the L, index 9, and the answer is 7. The test i >= 2 keeps the reads inside the record. A
  // suffix without digits is found as well; GetLogicalIndex deals with that.
  Py_ssize_t i = Py_ssize_t(ibytes.size()) - 1;
  while (i >= 0 && IsAsciiDigit(ibytes[i])) --i;
  return i >= 2 && ibytes[i - 2] == ' ' && ibytes[i - 1] == ':' && ibytes[i] == kLogicalIndexKind ? i - 2 : -1;
}

Py_ssize_t _CPackedOps::FindNonSuffixEnd(SizedRecord ibytes) const {
  Py_ssize_t start = FindLogicalIndexSuffixStart(ibytes);
  return start < 0 ? ibytes.size() : start;
}

Py_ssize_t _CPackedOps::GetLogicalIndex(SizedRecord ibytes, Py_ssize_t suffix_start) const {
  // A negative position, as the default is, means that the suffix is still to be found. One that
  // is given is not checked.
  if (suffix_start < 0) suffix_start = FindLogicalIndexSuffixStart(ibytes);
  Py_ssize_t size = ibytes.size();
  // Unknown covers no suffix, a record that is nothing but a suffix, and a suffix without digits.
  // For "os.path :L4" the size is 11 and the start 7; 8 > 7, so the digits are read from index 10.
  if (suffix_start <= 0 || size - 3 <= suffix_start) return kUnknownLogicalIndex;
  return IntegerForUtf8Ptr(ibytes.data(), suffix_start + 3, size);
}

InfoBytes _CPackedOps::StripLogicalIndexSuffix(const InfoBytesArg& ibytes) const {
  Py_ssize_t start = FindLogicalIndexSuffixStart(ibytes);
  return start < 0 ? InfoBytes(ibytes) : InfoBytes(ibytes.view().substr(0, start));
}

InfoBytes _CPackedOps::AppendLogicalIndexBytesSuffix(Record ibytes, Record logical_i_bytes) const {
  // An existing suffix is not looked for. After a second call only the last one counts as the
  // suffix, and the earlier one would be read as part of the payload.
  return Utf8Concat({ibytes, " ", kLogicalIndexPrefix, logical_i_bytes});
}

// ---- assignments and expressions

InfoBytes _CPackedOps::PackSet(Py_ssize_t logical_index) const {
  return Utf8Concat({kSetPrefix, Decimal(logical_index)});
}

Py_ssize_t _CPackedOps::UnpackSet(Record ibytes) const {
  // The -1 is also the line of what is set before the body, so the answer alone doesn't tell that
  // the kind was wrong.
  if (!Is(ibytes, kSetKind)) return -1;
  std::string_view index = Payload(ibytes);
  return IntegerForUtf8Ptr(index.data(), 0, index.size());
}

InfoBytes _CPackedOps::PackWithinExpr(Py_ssize_t tok_i) const {
  return Utf8Concat({kWithinExprPrefix, Decimal(tok_i)});
}

Py_ssize_t _CPackedOps::UnpackWithinExpr(Record packed) const {
  // A wrong kind raises ValueError here, whether or not assertions are on.
  if (KindOf(packed) != kWithinExprKind) RefuseRecord("Invalid packed info: packed=", packed);
  try {
    // Reads up to the end of the record, so a suffix is not removed first.
    return IntegerForUtf8Ptr(packed.data(), kPrefixLen, packed.size());
  } catch (const py::Error& error) {
    // Only a ValueError is replaced, by one that shows the whole record; other errors go on
    // unchanged.
    if (!error.Is(PyExc_ValueError)) throw;
    py::Handling handling(error);
    RefuseRecord("Invalid packed info: packed=", packed);
  }
}

InfoBytes _CPackedOps::PackExpression(StrArgument expr) const { return Utf8Concat({kExpressionEquivPrefix, expr}); }

TextPiece _CPackedOps::UnpackExpression(SizedRecord packed) const { return Slice(packed, kPrefixLen, packed.size()); }

InfoBytes _CPackedOps::PackAugAssignment(TextArgument op, TextArgument rhs) const {
  // The first blank is the border when this is read, so op must hold none, while rhs may: ":W+ a +
  // b" gives "+" and "a + b".
  return Utf8Concat({kAugAssignPrefix, op, " ", rhs});
}

TwoPieces _CPackedOps::UnpackAugAssignment(Record ibytes, Py_ssize_t start, Py_ssize_t end) const {
  Py_ssize_t size = ibytes.size();
  // Only an end beyond the record leaves out the suffix. An end equal to the size is taken
  // literally and keeps it.
  end = end > size ? FindNonSuffixEnd(ibytes) : AdjustPosArg(end, size);
  std::string_view record = Slice(ibytes, AdjustPosArg(start, size), end);
  if (KindOf(record) != kAugAssignKind) return Nothing();
  record.remove_prefix(kPrefixLen);
  return CutAtBlank(record, record.find(' '));
}

TextPiece _CPackedOps::UnpackPlainEquiv(Record ibytes) const {
  if (!Is(ibytes, kPlainEquivKind)) return "";
  // KindOf takes an empty record for a plain expression, so it gets past the check above and has
  // to be refused here.
  if (ibytes.empty()) py::Raise(PyExc_IndexError, "string index out of range");
  // Accepts both spellings: "os.path :L4" and ":!os.path" both give "os.path".
  return Slice(ibytes, ibytes[0] == ':' ? kPrefixLen : 0, FindNonSuffixEnd(ibytes));
}

InfoBytes _CPackedOps::PackSetTrailers(TextArgument trailers_text, TextArgument expr_text) const {
  return Utf8Concat({kSetTrailersPrefix, trailers_text, " ", expr_text});
}

TwoPieces _CPackedOps::UnpackSetTrailers(Record ibytes) const {
  if (!Is(ibytes, kSetTrailersKind)) return Nothing();
  std::string_view text = Payload(ibytes);
  // Blanks in brackets don't count: ":N.x[i, j] v + 1" gives ".x[i, j]" and "v + 1".
  Py_ssize_t blank = FindNonNested(text, " ");  // trailers hold none, the value may
  py::Assert(blank >= 0);
  // Without a blank everything is taken for the value, whereas CutAtBlank would put it into the
  // first piece.
  if (blank < 0) return {"", text};
  return CutAtBlank(text, blank);
}

InfoBytes _CPackedOps::PackDiscardCallResultStatement(TextArgument stmt_text) const {
  return Utf8Concat({kDiscardCallResultStatementPrefix, stmt_text});
}

TextPiece _CPackedOps::UnpackDiscardCallResultStatement(Record ibytes) const {
  return Is(ibytes, kDiscardCallResultStatementKind) ? Payload(ibytes) : "";
}

InfoBytes _CPackedOps::PackCalled(TextArgument trailer, TextArgument args_text) const {
  // Nothing marks the border between the two; UnpackCalled finds it at the last "(" outside
  // brackets. So args_text must be a single parenthesized group.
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

InfoBytes _CPackedOps::PackFromImport(RequiredText from_name, RequiredText import_name) const {
  return Utf8Concat({kFromImportPrefix, from_name, " ", import_name});
}

TwoPieces _CPackedOps::UnpackFromImport(Record ibytes) const {
  if (!Is(ibytes, kFromImportKind)) return Nothing();
  size_t blank = ibytes.find(' ');
  if (blank == ibytes.npos) return {};
  return {Slice(ibytes, kPrefixLen, blank), Slice(ibytes, blank + 1, FindNonSuffixEnd(ibytes))};
}

String _CPackedOps::UnpackFullImportName(Record ibytes) const {
  if (KindOf(ibytes) == kImportKind) return TextPiece(Payload(ibytes)).ToStr();
  if (KindOf(ibytes) != kFromImportKind) return {};
  auto [from_name, import_name] = UnpackFromImport(ibytes);
  if (from_name.IsNone()) return {};
  // A relative import has its dots already: "from . import b" gives ".b", and "from a import b"
  // gives "a.b".
  return StrConcat({from_name, AllDots(from_name) ? "" : ".", import_name});
}

bool _CPackedOps::ImportBindsName(Record ibytes, StrArgument name) const {
  if (KindOf(ibytes) == kImportKind) return Payload(ibytes) == name;
  if (KindOf(ibytes) != kFromImportKind) return false;
  size_t blank = ibytes.find(' '), end = FindNonSuffixEnd(ibytes);
  // The blank must lie before the suffix, or the one in " :L4" would pass for the separator.
  // Without a blank, npos fails the same test.
  return blank < end && Slice(ibytes, blank + 1, end) == name;
}

// ---- type hints, literals, arguments and conditions

InfoBytes _CPackedOps::PackTypeHint(TextArgument hint) const { return Utf8Concat({kTypeHintPrefix, hint}); }

TextPiece _CPackedOps::UnpackTypeHint(Record ibytes) const {
  // Raises even where assertions are off, unlike the readers that go through Is.
  if (KindOf(ibytes) != kTypeHintKind) RefuseRecord("Not a type hint: ibytes=", ibytes);
  return Payload(ibytes);
}

InfoBytes _CPackedOps::PackInferredTypeHint(TextArgument hint) const {
  return Utf8Concat({kInferredTypeHintPrefix, hint});
}

TextPiece _CPackedOps::UnpackInferredTypeHint(Record ibytes) const {
  if (KindOf(ibytes) != kInferredTypeHintKind) RefuseRecord("Not an inferred type hint: ibytes=", ibytes);
  return Payload(ibytes);
}

InfoBytes BuildLiteralInfo(std::string_view type_name, TextArgument literal) {
  ScopeName name =
      EnsureScopeNameIndicies(IsInstanceScope(type_name) ? ScopeName(type_name) : GetInstanceNameForClass(type_name));
  py::Assert(IsInstanceScope(name));
  // The blank is written only before a literal that has text. Without it UnpackTypedLiteral
  // returns the whole as the type's name and an empty literal.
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

InfoBytes BuildArgInfo(Py_ssize_t arg_i, TextArgument callable_name) {
  // No name and an empty name stay distinct: ":a0" against ":a0 " with a blank, which
  // UnpackArgInfo tells apart.
  return Utf8Concat({kArgPrefix, Decimal(arg_i), callable_name.IsNone() ? "" : " ", callable_name});
}

InfoBytes BuildConditionalInfo(RequiredText cond, Record info) {
  // The parentheses make separators inside the condition nested, so they don't split the record:
  // ":I(x > 1) :n12".
  return Utf8Concat({kConditionalPrefix, "(", cond, ") ", info});
}

InfoBytes BuildDecoratorInfo(Py_ssize_t index, RequiredText code) {
  return Utf8Concat({kDecoratorPrefix, Decimal(index), " ", code});
}

// ---- string literals in records

namespace {
// Used in both directions. The escapes contain neither ":" nor ";", so the order of the
// replacements doesn't matter.
constexpr std::pair<std::string_view, std::string_view> kEscapes[] = {{":", R"(\x3a)"}, {";", R"(\x3b)"}};

// Goes from left to right and doesn't search inserted text again. The old text must not be empty,
// or the loop would never advance.
std::string Replace(std::string_view text, std::string_view old, std::string_view by) {
  std::string result;
  for (size_t found; (found = text.find(old)) != text.npos; text.remove_prefix(found + old.size()))
    result.append(text.substr(0, found)).append(by);
  return result.append(text);
}
}  // namespace

InfoBytes EncodeStringLiteral(const InfoBytesArg& s) {
  if (s.view().find_first_of(":;") == std::string_view::npos) return s;
  std::string escaped(s.view());
  for (auto [plain, escape] : kEscapes) escaped = Replace(escaped, plain, escape);
  return InfoBytes(escaped);
}

std::string DecodeStringLiteral(std::string_view s) {
  std::string text(s);
  // A quick test for the common beginning of both escapes; a text such as "\x31" passes it but is
  // left as it is.
  if (s.find(R"(\x3)") != s.npos)
    for (auto [plain, escape] : kEscapes) text = Replace(text, escape, plain);
  return text;
}

// ---- lists of records

InfoBytes JoinInfoBytes(const InfoBytes& ibytes1, const InfoBytes& ibytes2) {
  // The second test asks whether there is an object at all, not whether it has content. If there
  // is none, the first list is returned, though it is empty.
  if (ibytes1.empty()) return ibytes2 ? ibytes2 : ibytes1;
  if (ibytes2.empty()) return ibytes1;
  return InfoBytes(JoinSortedInfoBytes(ibytes1.get(), ibytes2.get()));
}

bool InfoDefinesScope(std::string_view ibytes) {
  return InfoContains(ibytes, kClassPrefix) || InfoContains(ibytes, kFunctionPrefix) ||
         InfoContains(ibytes, kMethodPrefix) || InfoContains(ibytes, kUnboundMethodPrefix);
}

// ---- small records

std::optional<Py_ssize_t> GetLogicalIndexFromInfoBytes(std::string_view ibytes) {
  char kind = KindOf(ibytes);
  if (kind != kSetKind && kind != kGetKind && kind != kSetTypeHintKind) return {};
  // Reads all that follows the prefix, without cutting off a suffix as UnpackSet does.
  return AsInt(AfterPrefix(ibytes));
}

UnpackedArg UnpackArgInfo(std::string_view ibytes) {
  py::Assert(IsIndexedArgName(ibytes));
  std::string_view arg = AfterPrefix(ibytes);
  size_t blank = arg.find(' ');
  // Without a blank, substr(0, npos) takes the whole text as the index, and the name is none
  // rather than empty.
  return {AsInt(arg.substr(0, blank)), blank == arg.npos ? TextPiece() : arg.substr(blank + 1)};
}

InfoBytes BuildTypingExprForInferredTypeHint(Record name) { return Utf8Concat({kTypingModuleSymbolDot, name}); }

TextPiece UnpackTypingExprFromInferredTypeHint(Record info) {
  return info.starts_with(kTypingModuleSymbolDot) ? info.substr(kTypingModuleSymbolDot.size()) : TextPiece();
}
