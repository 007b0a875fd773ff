/*
 * Decodes what the writer encodes. InitWithBytes takes the data and reads the token table at its
 * head; the other calls then move one shared position forward, so they must come in the order in
 * which the data was written. Texts are chains of references into that table.
 */
#include "pysource/text/octetstream/octetstream.hpp"
#include "pysource/text/textkit/textkit.hpp"

void CEncodedOctetStreamReader::InitWithBytes(py::NotNone<py::Bytes> s) {
  // This reference keeps the bytes alive, into which next_, end_ and the views from ReadView
  // point.
  source_ = py::Object::Share(s.value);
  std::string_view data = py::ViewBytes(s.value);
  next_ = data.data();
  end_ = data.data() + data.size();
  tokens_.clear();
  ReadTokens();
}

// Takes the lowest group first: 0x48 0xC3 gives 8 + (3 << 6) = 200. At most eleven bytes are read,
// with shifts 0 to 60; if none of them ends the number, it is too large.
uint64_t CEncodedOctetStreamReader::ReadLongInt() {
  uint64_t value = 0;
  for (int shift = 0; shift < 64; shift += 6) {
    if (next_ == end_) py::Raise(PyExc_ValueError, "Invalid encoded byte string: buffer too short in ReadInt");
    auto byte = static_cast<unsigned char>(*next_++);
    value |= uint64_t(byte & 0x3F) << shift;
    if (byte & 0x80 && value != UINT64_MAX) return value;  // compiled callers take the highest value for a failure
  }
  py::Raise(PyExc_ValueError, "Invalid encoded byte string: integer too large in ReadInt");
}

std::string_view CEncodedOctetStreamReader::ReadView(uint64_t length) {
  // Compared with what is left, since adding an unchecked length to next_ could overflow.
  if (length > uint64_t(end_ - next_))
    py::Raise(PyExc_ValueError, "Invalid encoded byte string: buffer too short in ReadBytes");
  next_ += length;
  return {next_ - length, length};
}

void CEncodedOctetStreamReader::ReadTokens() {
  // Each token takes at least the byte of its length, so a count that is too high runs into the
  // end of the data and raises.
  for (uint64_t count = ReadInt(); count; --count) tokens_.push_back(ReadBytes(ReadInt()));
}

const py::Object& CEncodedOctetStreamReader::TokenAt(uint64_t index) const {
  if (index >= tokens_.size())
    py::Raise(PyExc_ValueError, "Bad token reference: = %llu, token list len = %zu", index, tokens_.size());
  return tokens_[index];
}

py::Object CEncodedOctetStreamReader::ReadTokenizedBytesUpTo(size_t longest) {
  const char* chain = next_;
  uint64_t reference = ReadInt();
  const py::Object& first = TokenAt(reference >> 1);
  // A reference of 11 is token 5 and the last of its chain. A lone token is shared, not copied,
  // and longest isn't applied to it.
  if (reference & 1) return first;

  // The chain is read twice, for its length and for its bytes, which is cheaper than to copy them twice.
  size_t size = PyBytes_GET_SIZE(first.get());
  while (!(reference & 1)) {
    reference = ReadInt();
    size += PyBytes_GET_SIZE(TokenAt(reference >> 1).get());
  }
  if (size > longest) py::Raise(PyExc_ValueError, "Invalid encoded byte string: text too long in ReadTokenizedBytes");
  py::Object joined = py::Object::Take(PyBytes_FromStringAndSize(nullptr, size));
  char* to = PyBytes_AS_STRING(joined.get());
  // Back to the first reference. The second pass meets the same tokens as the first, so they fill
  // the new object exactly.
  next_ = chain;
  do {
    reference = ReadInt();
    std::string_view token = py::ViewBytes(TokenAt(reference >> 1).get());
    to = std::copy(token.begin(), token.end(), to);
  } while (!(reference & 1));
  return joined;
}

py::Object CEncodedOctetStreamReader::ReadStrDictInto(py::Dict d, bool str_keys) {
  for (uint64_t count = ReadInt(); count; --count) {
    py::Object key = ReadTokenizedBytes();
    if (str_keys) key = AsStr(key.get());
    py::Object value = ReadTokenizedBytes();
    // Checked for each entry, so None passes when the count is zero.
    if (d.IsNone()) py::Raise(PyExc_TypeError, "'NoneType' object does not support item assignment");
    py::SetItem(d, key.get(), value.get());
  }
  return py::Object::Share(d);
}
