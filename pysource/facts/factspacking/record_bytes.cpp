// The bytes of a record: its own text, four dictionaries, and whether its scope is missing. And those of a token table.
#include "pysource/facts/factspacking/serializer.hpp"
#include "pysource/text/textkit/textkit.hpp"
#include "pysource/text/uncollected.hpp"

static bool IsDigitByte(char c) { return c >= '0' && c <= '9'; }

// Of "|12|" at the beginning of the text; of any other bar, 1.
static size_t IndexLength(std::string_view text) {
  size_t end = 1;
  while (end < text.size() && IsDigitByte(text[end])) ++end;
  return end > 1 && end < text.size() && text[end] == '|' ? end + 1 : 1;
}

// ---- writing

inline std::pair<size_t, size_t> CBlockFactsSerializer::FirstToken(std::string_view text,
                                                                   CPerFileTokens& tokens) const {
  uint8_t first = text[0];
  size_t length = 1;
  if (_pSep[first]) return {_pChar[first], 1};
  if (first == '|') {
    if (text.starts_with("|0|")) return {kFirstIndexTokenId, 3};
    length = IndexLength(text);
  } else if (first == ':' && text.size() > 1) {
    if (uint8_t id = _pColon2[uint8_t(text[1])]; id != kNoStaticToken) return {id, 2};
    length = 2;
  } else {
    while (length < text.size() && !_pBreak[uint8_t(text[length])]) ++length;
    if (length == 1 && _pChar[first] != kNoStaticToken) return {_pChar[first], 1};
  }
  return {tokens.IdOf(text.substr(0, length)), length};
}

void CBlockFactsSerializer::_WriteStr(std::string_view text, CPerFileTokens& tokens) {
  CWritableOctetStream& out = *fWriteBuffer;
  if (text.empty()) return out.WriteEncodedInt(2 * kEmptyTokenId + 1);
  // References of one byte and of two are gathered here, without a branch on which it is.
  char gathered[256];
  size_t size = 0;
  while (!text.empty()) {
    auto [id, length] = FirstToken(text, tokens);
    text.remove_prefix(length);
    size_t reference = 2 * id + text.empty(), is_single = reference < 0x80;
    if (reference >= 0x1000 || size + 2 > sizeof(gathered)) [[unlikely]] {
      out.Write({gathered, std::exchange(size, 0)});
      out.WriteEncodedInt(reference);
      continue;
    }
    gathered[size] = char((reference & (0x3F | is_single << 6)) | 0x40 << is_single);
    gathered[size + 1] = char(0xC0 | reference >> 6);
    size += 2 - is_single;
  }
  out.Write({gathered, size});
}

// Sorted, so that equal facts give equal bytes.
void CBlockFactsSerializer::_WriteStrDict(const RecordsByName& dict, CPerFileTokens& tokens) {
  fWriteBuffer->WriteEncodedInt(dict.size());
  if (dict.empty()) return;
  absl::InlinedVector<std::pair<std::string_view, std::string_view>, 32> entries;
  entries.reserve(dict.size());
  PyObject *key, *value;
  for (Py_ssize_t at = 0; PyDict_Next(dict.get(), &at, &key, &value);)
    entries.emplace_back(GetUtf8PtrAndSize(key), GetUtf8PtrAndSize(value));
  std::ranges::sort(entries, {}, [](const auto& entry) { return entry.first; });
  for (auto [name, records] : entries) {
    _WriteStr(name, tokens);
    _WriteStr(records, tokens);
  }
}

InfoBytes CBlockFactsSerializer::WriteBlockFacts(CBlockFacts& info, CPerFileTokens& per_file_tokens) {
  per_file_tokens.Synchronize();
  Writing writing(*this);
  _WriteStr(GetUtf8PtrAndSize(info.scope_ibytes.OrNone()), per_file_tokens);
  for (const RecordsByName* names : {&info.type_equivs, &info._domains, &info.inst_type_equivs, &info._inst_domains})
    _WriteStrDict(*names, per_file_tokens);
  fWriteBuffer->WriteEncodedInt(info.does_not_exist);
  return InfoBytes(fWriteBuffer->View());
}

// ---- reading

static void ReadSection(_CFineCursor& cursor, RecordsByName& names) {  // an absent one stays so if it has no entries
  for (auto count = int64_t(cursor.ReadVarint()); count > 0; --count) {
    if (!names) names = LeaveToReferenceCount(RecordsByName::New());
    String name = cursor.ReadTokenizedName();
    py::SetItem(names.get(), name.get(), cursor.ReadTokenized().get());
  }
}

Facts CBlockFactsSerializer::ReadBlockFacts(CBlockFactsKey& info_key, double disk_mtime, bool incomplete,
                                            const InfoBytes& data, CPerFileTokens& per_file_tokens) try {
  per_file_tokens.Synchronize();
  _CFineCursor& cursor = *fFineReader;
  cursor.Init(data, &per_file_tokens);
  Facts info = py::New<CBlockFacts>(FactsKey(&info_key), cursor.ReadTokenized(), disk_mtime, incomplete);
  for (RecordsByName* names : {&info->type_equivs, &info->_domains, &info->inst_type_equivs, &info->_inst_domains})
    ReadSection(cursor, *names);
  info->does_not_exist = cursor.ReadVarint() != 0;
  return info;
} catch (const py::Error& error) {
  if (!error.Is(PyExc_ValueError)) throw;
  return {};
}

// ---- token tables: their number, then each with its length

InfoBytes CBlockFactsSerializer::EncodeTokenTable(CPerFileTokens& per_file_tokens) {
  per_file_tokens.Synchronize();
  auto own = per_file_tokens.ById().subspan(kStaticTokenCount);
  CWritableOctetStream out;
  out.WriteEncodedInt(own.size());
  for (const CPerFileTokens::Token& token : own) {
    out.WriteEncodedInt(token.text.size());
    out.Write(token.text);
  }
  return InfoBytes(out.View());
}

py::Ref<CPerFileTokens> CBlockFactsSerializer::DecodeTokenTable(const InfoBytes& data) {
  if (data.empty()) return py::New<CPerFileTokens>();
  constexpr size_t kUsualTokenSize = 8;
  auto tokens = py::New<CPerFileTokens>(data.size() / kUsualTokenSize);  // the count that it claims may be anything
  fFineReader->Init(data, nullptr);
  for (auto count = int64_t(fFineReader->ReadVarint()); count > 0; --count) {
    size_t next_id = tokens->ById().size();
    // It would shift the ids of all that follow.
    if (tokens->IdOf(fFineReader->ReadTokenBytes()) != next_id) py::Raise(PyExc_ValueError, "token occurs twice");
  }
  tokens->MarkWritten();
  return tokens;
}
