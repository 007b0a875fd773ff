// The serializer's beginning, and the tables that show Python the static tokens and what each byte is to a text's
// cutting.
#include "pysource/facts/factspacking/serializer.hpp"

static py::Variable gModule;
constexpr uint8_t kNoStaticToken = 0xFF;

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

CBlockFactsSerializer::CBlockFactsSerializer()
    : fWriteBuffer(py::New<CWritableOctetStream>()),
      fHeadBuffer(py::New<CWritableOctetStream>()),
      fFineReader(py::New<_CFineCursor>()),
      fEncodedReader(py::New<CEncodedOctetStreamReader>()),
      fTokens(decltype(fTokens)::New()),
      _fDependsCache(decltype(_fDependsCache)::New()) {
  for (const char* table : {"_kSepFlag", "_kBreakFlag", "_kCharTokId", "_kColon2Id"})
    if (py::Object bytes = py::GetAttr(gModule.get(), String(table).get()); !PyBytes_CheckExact(bytes.get()))
      py::RaiseExpected("bytes", bytes.get());
}

void CBlockFactsSerializer::ResetWriteState() {
  fWriteBuffer->Reset();
  fHeadBuffer->Reset();
  cutter_.Reset();
  if (!fTokens.empty()) fTokens.Clear();
}
