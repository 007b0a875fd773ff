#include "pysource/text/octetstream/octetstream.hpp"

CWritableOctetStream::~CWritableOctetStream() {
  if (fBuffer != fStaticBuffer) free(fBuffer);
}

// realloc can extend the block in place, so that growing by a fixed amount doesn't copy each time.
void CWritableOctetStream::_Grow(size_t needed) {
  size_t size = needed + sizeof(fStaticBuffer);
  bool is_first = fBuffer == fStaticBuffer;
  void* grown = realloc(is_first ? nullptr : fBuffer, size);
  if (!grown) py::Raise(PyExc_MemoryError, "malloc failed");
  if (is_first) memcpy(grown, fStaticBuffer, fLength);
  fBuffer = static_cast<unsigned char*>(grown);
  fAllocatedSize = size;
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

void CWritableOctetStream::WriteEncodedInt(uint64_t value) {
  if (value <= 127) return WriteSingleByte(0x80 + value);
  for (; value > 0x3F; value >>= 6) WriteSingleByte(0x40 + (value & 0x3F));
  WriteSingleByte(0xC0 + value);
}

py::Object CWritableOctetStream::ToBytesWithTail(const CWritableOctetStream& tail) const {
  py::Object both = py::Object::Take(PyBytes_FromStringAndSize(nullptr, fLength + tail.fLength));
  memcpy(PyBytes_AS_STRING(both.get()), fBuffer, fLength);
  memcpy(PyBytes_AS_STRING(both.get()) + fLength, tail.fBuffer, tail.fLength);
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
  buffer->Reset();
  Pool().emplace_back(buffer);
}
