// Byte strings built piece by piece, and read back: texts, raw bytes, integers of variable length, and references into
// a table of tokens.
//
// An integer is one byte 0x80 + value up to 127. Otherwise it is cut into groups of 6 bits, the lowest first: 0x40 +
// group, and 0xC0 + group for the last.
#pragma once

#include <cstdint>
#include <vector>

#include "binding/binding.hpp"

// A growing buffer. Its first 4096 bytes lie in the object itself, so that one on the stack allocates nothing for the
// usual short texts:
//
//     CWritableOctetStream stream;
//     stream.Write("name="), stream.WriteObject(value);
//     return stream.ToBytes();
class CWritableOctetStream final : public py::Instance {
 public:
  CWritableOctetStream() {}
  CWritableOctetStream(const CWritableOctetStream&) = delete;
  CWritableOctetStream& operator=(const CWritableOctetStream&) = delete;
  ~CWritableOctetStream() override;

  void WriteSingleByte(uint8_t val) {
    if (length_ + 1 >= allocated_size_) [[unlikely]]
      Grow(length_ + 1);
    buffer_[length_++] = val;
  }
  void Write(std::string_view text) {
    if (length_ + text.size() >= allocated_size_) [[unlikely]]
      Grow(length_ + text.size());
    memcpy(buffer_ + length_, text.data(), text.size());
    length_ += text.size();
  }
  void WriteCharPtrAndLen(const char* ptr, Py_ssize_t length) { Write({ptr, size_t(length)}); }
  void WriteBytes(PyObject* s) { Write(py::ViewBytes(s)); }
  void WriteStr(PyObject* s) { Write(py::ViewStr(s)); }
  void WriteObject(PyObject* o);  // bytes as they are, anything else as its str()
  void WriteEncodedInt(uint64_t value);

  void Reset() { length_ = 0; }  // the storage stays
  size_t Length() const { return length_; }
  std::string_view View() const { return {reinterpret_cast<const char*>(buffer_), length_}; }
  py::Object ToBytes() const { return py::MakeBytes(View()); }
  py::Object ToBytesWithTail(const CWritableOctetStream& tail) const;

 private:
  void Grow(size_t needed);

  unsigned char* buffer_ = static_buffer_;
  unsigned char static_buffer_[4096];
  size_t allocated_size_ = sizeof(static_buffer_);
  size_t length_ = 0;
};

// A pool of streams that keep the storage they have grown to, for Python code and for great texts. A released stream
// belongs to the pool.
py::Ref<CWritableOctetStream> ObtainWritableOctetStream();
void ReleaseWritableOctetStream(CWritableOctetStream* buffer);

// Reads an encoded byte string: a table of tokens (their count, then each as its length and its bytes), and after it
// what the caller knows to follow. Everything read is checked against the end of the data: ValueError. After a failure
// the reader must be given a string anew.
class CEncodedOctetStreamReader final : public py::Instance {
 public:
  CEncodedOctetStreamReader() = default;
  explicit CEncodedOctetStreamReader(PyObject* s) { InitWithBytes(s); }

  void InitWithBytes(py::NotNone<py::Bytes> s);
  void ReadTokens();  // a table of tokens, which join those read before
  uint64_t ReadInt() {
    bool is_single = next_ != end_ && (*next_ & 0x80);
    return is_single ? *next_++ & 0x7F : ReadLongInt();
  }
  std::string_view ReadView(uint64_t length);  // raw bytes in place
  py::Object ReadBytes(uint64_t length) { return py::MakeBytes(ReadView(length)); }
  // A chain of tokens, each as (index << 1) | whether it is the last. A single one is the table's own object.
  py::Object ReadTokenizedBytes() { return ReadTokenizedBytesUpTo(SIZE_MAX); }
  py::Object ReadTokenizedBytesUpTo(size_t longest);  // few bytes can name a long token many times
  // A count, and for each entry two chains of tokens. Values stay bytes. Gives d.
  py::Object ReadStrDictInto(py::Dict d, bool str_keys);

 private:
  uint64_t ReadLongInt();
  const py::Object& TokenAt(uint64_t index) const;

  py::Object source_;
  const char* next_ = nullptr;
  const char* end_ = nullptr;
  std::vector<py::Object> tokens_;
};
