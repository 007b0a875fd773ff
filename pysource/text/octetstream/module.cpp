/*
 * Offers the octet streams to Python: the writer with its pool, and the reader. Most methods are
 * bound as they are; the wrappers here check arguments that the C++ methods take on trust, such as
 * None or a length beyond the buffer.
 */
#include "pysource/text/octetstream/octetstream.hpp"

// None arrives as a null pointer. Looking up the attribute on None raises the AttributeError that
// Python code would give, before the pointer is used.
static void Release(CWritableOctetStream* buffer) {
  if (!buffer) py::GetAttr(Py_None, py::Name<"Reset">());
  ReleaseWritableOctetStream(buffer);
}

// The length is checked while it is still signed: the stream casts it to size_t, where -1 would
// become a huge count.
static void WriteRange(CWritableOctetStream& stream, py::Buffer ptr, Py_ssize_t length) {
  if (length < 0 || length > ptr.size) py::Raise(PyExc_ValueError, "length outside the text");
  stream.WriteCharPtrAndLen(ptr.data, length);
}

static py::Object WithTail(CWritableOctetStream& stream, CWritableOctetStream* tail) {
  if (!tail) py::GetAttr(Py_None, py::Name<"fLength">());
  return stream.ToBytesWithTail(*tail);
}

static void Start(py::Module& m) {
  m.Exported<&Release>("ReleaseWritableOctetStream", {{"buffer"}});
  m.Exported<&ObtainWritableOctetStream>("ObtainWritableOctetStream");

  using Stream = CWritableOctetStream;
  py::Class<Stream>(m, "CWritableOctetStream")
      .Method<&Stream::WriteSingleByte>("WriteSingleByte", {{"val"}})
      .Method<[](Stream& stream, py::NotNone<py::Bytes> s) { stream.WriteBytes(s.value); }>("WriteBytes", {{"s"}})
      .Method<[](Stream& stream, py::NotNone<py::Str> s) { stream.WriteStr(s.value); }>("WriteStr", {{"s"}})
      .Method<&Stream::WriteObject>("WriteObject", {{"o"}})
      .Method<&WriteRange>("WriteCharPtrAndLen", {{"ptr"}, {"length"}})
      .Method<&Stream::WriteEncodedInt>("WriteEncodedInt", {{"value"}})
      .Method<&Stream::Reset>("Reset")
      .Method<&Stream::ToBytes>("ToBytes")
      .Method<&WithTail>("ToBytesWithTail", {{"tail"}})
      .Done();

  using Reader = CEncodedOctetStreamReader;
  // InitWithBytes has to come first. Until then both ends of the data are null, and ReadInt raises
  // ValueError.
  py::Class<Reader>(m, "CEncodedOctetStreamReader")
      .Method<&Reader::InitWithBytes>("InitWithBytes", {{"s"}})
      .Method<&Reader::ReadInt>("ReadInt")
      .Method<&Reader::ReadTokens>("ReadTokens")
      .Method<&Reader::ReadTokenizedBytes>("ReadTokenizedBytes")
      .Method<&Reader::ReadBytes>("ReadBytes", {{"length"}})
      .Method<&Reader::ReadStrDictInto>("ReadStrDictInto", {{"d"}, {"str_keys"}})
      .Done();

  py::Import("pysource.textkit");
}

PY_MODULE(pysource, octetstream, Start)
