/*
 * Implements the writer: growth of the storage, encoding of objects and integers, and the pool.
 * Writes append at length_, and Grow moves the content from the object's own array to the heap
 * once that is too small.
 */
#include "pysource/text/octetstream/octetstream.hpp"

CWritableOctetStream::~CWritableOctetStream() {
  if (buffer_ != static_buffer_) free(buffer_);
}

// realloc can extend the block in place, so that growing by a fixed amount doesn't copy each time.
void CWritableOctetStream::Grow(size_t needed) {
  size_t size = needed + sizeof(static_buffer_);
  bool is_first = buffer_ == static_buffer_;
  // The array inside the object can't be given to realloc, so the first growth allocates and
  // copies by hand. On failure buffer_ still holds the old storage, which the destructor frees.
  void* grown = realloc(is_first ? nullptr : buffer_, size);
  if (!grown) py::Raise(PyExc_MemoryError, "malloc failed");
  if (is_first) memcpy(grown, static_buffer_, length_);
  buffer_ = static_cast<unsigned char*>(grown);
  allocated_size_ = size;
}

void CWritableOctetStream::WriteObject(PyObject* o) {
  if (PyBytes_Check(o)) {
    if (!PyBytes_CheckExact(o)) py::RaiseExpected("bytes", o);
    WriteBytes(o);
  } else if (PyUnicode_Check(o)) {
    if (!PyUnicode_CheckExact(o)) py::RaiseExpected("str", o);
    WriteStr(o);
  } else WriteStr(py::Object::Take(PyObject_Str(o)).get());
}

// 127 becomes 0xFF, while 128 becomes 0x40 0xC2. A longer number never begins with the high bit
// set, which is how ReadInt tells the two forms apart.
void CWritableOctetStream::WriteEncodedInt(uint64_t value) {
  if (value <= 127) return WriteSingleByte(0x80 + value);
  for (; value > 0x3F; value >>= 6) WriteSingleByte(0x40 + (value & 0x3F));
  WriteSingleByte(0xC0 + value);
}

py::Object CWritableOctetStream::ToBytesWithTail(const CWritableOctetStream& tail) const {
  py::Object both = py::Object::Take(PyBytes_FromStringAndSize(nullptr, length_ + tail.length_));
  memcpy(PyBytes_AS_STRING(both.get()), buffer_, length_);
  memcpy(PyBytes_AS_STRING(both.get()) + length_, tail.buffer_, tail.length_);
  return both;
}

static std::vector<py::Ref<CWritableOctetStream>>& Pool() {
  static auto& pool = *new std::vector<py::Ref<CWritableOctetStream>>;  // outlives the interpreter
  return pool;
}

py::Ref<CWritableOctetStream> ObtainWritableOctetStream() {
  if (Pool().empty()) return py::New<CWritableOctetStream>();
  py::Ref<CWritableOctetStream> stream = std::move(Pool().back());
  Pool().pop_back();
  return stream;
}

void ReleaseWritableOctetStream(CWritableOctetStream* buffer) {
  // Emptied before it is pooled, because ObtainWritableOctetStream hands it out as it is.
  buffer->Reset();
  Pool().emplace_back(buffer);
}
