// The serializer's beginning, and the tables that tell it what each byte is.
#include "pysource/facts/factspacking/serializer.hpp"

static py::Variable gModule;

void AddByteTables(py::Module& m) {
  gModule = py::Object::Share(m.get());
  auto ids = CPerFileTokens::Ids::New();
  std::string of_char(256, char(kNoStaticToken)), behind_colon = of_char;
  for (size_t id = 0; id < kStaticTokenCount; ++id) {
    std::string_view token = kStaticTokens[id];
    ids.Set(InfoBytes(token), id);
    if (token.size() == 1) of_char[token[0]] = char(id);
    if (token.size() == 2 && token[0] == ':') behind_colon[token[1]] = char(id);
  }
  auto flags = [](std::string_view bytes) {
    std::string table(256, 0);
    for (char byte : bytes) table[byte] = 1;
    return py::MakeBytes(table);
  };
  m.Add("_ALPHABET", py::Object::Take(PySequence_Tuple(ids.get())));
  m.Add("_ALPHA_ID", ids);
  m.Add("_G", py::ToPython(kStaticTokenCount));
  m.Add("_kCharTokId", py::MakeBytes(of_char));
  m.Add("_kColon2Id", py::MakeBytes(behind_colon));
  m.Add("_kUnit0Id", py::ToPython(kFirstIndexTokenId));
  m.Add("_kEmptyId", py::ToPython(kEmptyTokenId));
  m.Add("_kSepFlag", flags(" (),.;[]"));
  m.Add("_kBreakFlag", flags(" (),.;[]|:"));
}

static std::array<uint8_t, 256> ReadByteTable(PyObject* name) {
  auto bytes = py::As<InfoBytes>(py::GetAttr(gModule.get(), name));
  std::array<uint8_t, 256> table;
  if (bytes.size() != table.size()) py::Raise(PyExc_TypeError, "%U must be 256 bytes", name);
  std::ranges::copy(bytes.view(), table.begin());
  return table;
}

CBlockFactsSerializer::CBlockFactsSerializer()
    : fWriteBuffer(py::New<CWritableOctetStream>()),
      fHeadBuffer(py::New<CWritableOctetStream>()),
      fFineReader(py::New<_CFineCursor>()),
      fEncodedReader(py::New<CEncodedOctetStreamReader>()),
      fTokens(decltype(fTokens)::New()),
      _fDependsCache(decltype(_fDependsCache)::New()),
      _pSep(ReadByteTable(py::Name<"_kSepFlag">())),
      _pBreak(ReadByteTable(py::Name<"_kBreakFlag">())),
      _pChar(ReadByteTable(py::Name<"_kCharTokId">())),
      _pColon2(ReadByteTable(py::Name<"_kColon2Id">())) {}

void CBlockFactsSerializer::_ResetWriteState() {
  fWriteBuffer->Reset();
  fHeadBuffer->Reset();
  if (!fTokens.empty()) fTokens.Clear();
}
