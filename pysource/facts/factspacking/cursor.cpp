#include "pysource/facts/factspacking/cursor.hpp"

#include <absl/container/fixed_array.h>

// What the interpreter builds its own displays with: a dict that has its size from the start, and knows that its keys
// are all str.
extern "C" PyObject* _PyDict_FromItems(PyObject* const* keys, Py_ssize_t key_step, PyObject* const* values,
                                       Py_ssize_t value_step, Py_ssize_t count);

[[noreturn]] static void Refuse(const char* fault) { py::Raise(PyExc_ValueError, "%s", fault); }

// What one huge record needed isn't kept for good.
template <class T>
static void Shrink(std::vector<T>& buffer) {
  if (constexpr size_t kMostKept = 1 << 20; buffer.size() * sizeof(T) > kMostKept) buffer = std::vector<T>();
}

void _CFineCursor::Init(const InfoBytes& data, CPerFileTokens* tokens) {
  if (!data) Refuse("no data");
  Shrink(references_), Shrink(joined_text_), Shrink(ends_);
  _fBuf = data;
  begin_ = next_ = reinterpret_cast<const uint8_t*>(data.view().data());
  end_ = begin_ + data.size();
  _fToks = py::Ref<CPerFileTokens>(tokens);
  text_allowed_ = MostTextIn(data.size() + (tokens ? tokens->TextSize() : 0));
  if (tokens) FindReferences();
}

// Of several bytes, only one from 0xC0 is the last.
uint64_t _CFineCursor::ReadLongVarint() {
  uint64_t value = 0;
  for (int shift = 0; shift < 64; shift += 6) {
    if (next_ == end_) Refuse("varint past end of data");
    uint8_t byte = *next_++;
    if (byte < 0x40) Refuse("invalid varint byte");
    value |= uint64_t(byte & 0x3F) << shift;
    if (byte >= 0xC0) return value;
  }
  Refuse("varint too long");
}

std::string_view _CFineCursor::ReadTokenBytes() {
  uint64_t length = ReadVarint();
  if (length > uint64_t(end_ - next_)) Refuse("token text past end of data");
  return {reinterpret_cast<const char*>(std::exchange(next_, next_ + length)), length};
}

// ---- texts. Whether a reference has one byte or two, and whether it ends a text, nobody could foresee: so the usual
// ones are read without a branch on either.

// Times a reference, this gives where its token lies, plus the step to the next text if it ends one.
constexpr uint16_t kScale = 16;
constexpr uint16_t kUnusual = 0xFFF * kScale;
constexpr size_t kLongestRun = 1024;  // of usual references: so room for their tokens can be made beforehand
constexpr size_t kRoomForRun = kLongestRun * ShortText::kRoom;

using Lanes = int16_t __attribute__((vector_size(16)));
using UnsignedLanes = uint16_t __attribute__((vector_size(16)));
constexpr size_t kLanes = 8;

static Lanes LanesAt(const uint8_t* bytes) {
  using Halves = uint64_t __attribute__((vector_size(16)));
  using Bytes = uint8_t __attribute__((vector_size(16)));
  constexpr Bytes kInterleaved = {0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23};
  return Lanes(__builtin_shuffle(Bytes(Halves{NumberAt<uint64_t>(bytes), 0}), Bytes{}, kInterleaved));
}

// For each byte, kScale times the integer of one byte or two that begins there, or else kUnusual. A byte that continues
// an integer gets 0: as a reference, that is the empty token and ends no text, so it needn't be skipped.
void _CFineCursor::FindReferences() {
  size_t size = end_ - begin_;
  if (references_.size() <= size) references_.resize(size + 1);
  uint16_t* references = references_.data();
  const uint8_t* bytes = begin_;
  references[0] = bytes[0] >= 0x80 ? (bytes[0] - 0x80) * kScale : kUnusual;
  references[size] = kUnusual;
  if (size <= kLanes) return std::fill(references, references + size, kUnusual);
  for (size_t next = 1; next < size; next += kLanes) {  // a comparison that holds sets all bits of its lane
    size_t at = std::min(next, size - kLanes);          // behind the last byte of a bytes object lies a zero
    Lanes before = LanesAt(bytes + at - 1), first = LanesAt(bytes + at), second = LanesAt(bytes + at + 1);
    Lanes of_two = (first < 0x40) | (second < 0xC0) | (first & 0x3F) | (second & 0x3F) << 6;
    Lanes found = (before > 0x7F) & (first > 0x7F ? first & 0x7F : of_two);
    UnsignedLanes scaled = UnsignedLanes(found) * kScale;
    memcpy(references + at, &scaled, sizeof(scaled));
  }
  for (size_t at = kLongestRun; at < size; at += kLongestRun) references[at] = kUnusual;
}

template <class T>
static T* Advanced(T* pointer, size_t bytes) {
  return reinterpret_cast<T*>(reinterpret_cast<char*>(pointer) + bytes);
}

// Goes on until the texts are complete or something unusual comes. Gives the first text that isn't complete.
[[gnu::noinline]] _CFineCursor::TextEnd* _CFineCursor::JoinUsualTokens(TextEnd* text, TextEnd* behind, size_t& joined) {
  static_assert(sizeof(Token) == 2 * kScale && sizeof(TextEnd) == kScale);
  std::span<Token> tokens = _fToks->ById();
  char* scratch = joined_text_.data();
  size_t size = joined, limit = std::min<size_t>(tokens.size_bytes(), kUnusual);
  const uint16_t *first = &references_[next_ - begin_], *next = first;
  for (; text != behind && *next < limit; ++next) {
    size_t step = *next & kScale;
    Token* token = Advanced(tokens.data(), *next - step);
    size_t token_size = token->short_text.size();
    if (token_size > ShortText::kLongest) [[unlikely]]
      break;
    text->last_token = token;
    token->short_text.CopyTo(scratch + size);
    text->position = size += token_size;
    text = Advanced(text, step);
  }
  next_ += next - first;
  if (next != first && next_[-1] < 0x80) ++next_;  // the second byte of the last reference
  joined = size;
  return text;
}

_CFineCursor::TextEnd* _CFineCursor::JoinAnyToken(TextEnd* text, size_t& size) {
  uint64_t reference = ReadVarint();
  if (reference / 2 >= _fToks->ById().size()) Refuse("token reference out of range");
  Token& token = _fToks->ById()[reference / 2];
  std::string_view piece = token.Text();
  size_t needed = size + piece.size() + kRoomForRun;
  if (needed > text_allowed_) Refuse("texts too long");
  if (needed > joined_text_.size()) joined_text_.resize(needed + needed / 4);
  size += piece.copy(&joined_text_[size], piece.size());
  *text = {&token, size};
  return text + reference % 2;
}

void _CFineCursor::JoinTexts(uint64_t count) {
  if (!_fToks) Refuse("cursor has no token list");
  if (count > uint64_t(end_ - next_)) Refuse("varint past end of data");
  if (ends_.size() <= count) ends_.resize(count + 1);
  if (joined_text_.empty()) joined_text_.resize(2 * kRoomForRun);
  size_t size = 0;
  for (TextEnd *text = ends_.data() + 1, *behind = text + count; text != behind;) {
    text = JoinUsualTokens(text, behind, size);
    if (text != behind) text = JoinAnyToken(text, size);
  }
  if (size > text_allowed_) Refuse("texts too long");
  text_allowed_ -= size;
}

// ---- their objects

// Quicker than the general decoder, for a text with room behind it. The hash would be needed at once in any case.
static String MakeName(std::string_view text) {
  uint64_t all = 0;
  for (size_t i = 0; i < text.size(); i += 16)
    all |= NumberAt<uint64_t>(&text[i]) | NumberAt<uint64_t>(text.data() + i + 8);
  if (text.size() < 2 || all & 0x8080808080808080) return String(text);  // not ASCII
  py::Object name = py::Object::Take(PyUnicode_New(text.size(), 127));
  text.copy(static_cast<char*>(PyUnicode_DATA(name.get())), text.size());
  py::Hash(name.get());
  return String(std::move(name));
}

String _CFineCursor::NameAt(size_t number) const {
  std::string_view text = TextAt(number);
  Token& last = *ends_[number + 1].last_token;
  if (text.size() != last.Text().size()) return MakeName(text);
  return last.name ? last.name : last.name = MakeName(text);
}

InfoBytes _CFineCursor::BytesAt(size_t number) {
  std::string_view text = TextAt(number);
  Token& last = *ends_[number + 1].last_token;
  if (text.size() == last.Text().size()) return last.Bytes();
  if (text.size() >= sizeof(uint64_t)) return InfoBytes(text);
  uint64_t key = NumberAt<uint64_t>(text.data()) << (64 - 8 * text.size()) | text.size();
  auto& [known, bytes] = tiny_texts_[key * 0x9E3779B97F4A7C15 >> 55];
  if (known != key) bytes = InfoBytes(text), known = key;
  return bytes;
}

InfoBytes _CFineCursor::ReadTokenized() {
  JoinTexts(1);
  return BytesAt(0);
}

[[gnu::flatten]] py::DictOf<String, InfoBytes> _CFineCursor::ReadTokenizedPairs(uint64_t count) {
  JoinTexts(2 * count);
  absl::FixedArray<py::Object, 128> items(2 * count);
  for (size_t i = 0; i < items.size(); i += 2) items[i] = NameAt(i), items[i + 1] = BytesAt(i + 1);
  auto* first = reinterpret_cast<PyObject* const*>(items.data());
  return py::DictOf<String, InfoBytes>(py::Object::Take(_PyDict_FromItems(first, 2, first + 1, 2, count)));
}
