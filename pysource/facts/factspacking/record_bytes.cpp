// The bytes of facts: the scope's own record, four dictionaries, and whether it is missing. And those of a token table.
#include <absl/container/fixed_array.h>

#include "pysource/facts/factspacking/serializer.hpp"
#include "pysource/text/textkit/textkit.hpp"
#include "pysource/text/uncollected.hpp"

// ---- writing

namespace {

struct Entry {
  uint64_t prefix;  // the first eight bytes of the name, as a number that sorts as they do
  PyObject *name, *records;

  friend bool operator<(const Entry& a, const Entry& b) {
    return a.prefix != b.prefix ? a.prefix < b.prefix : GetUtf8PtrAndSize(a.name) < GetUtf8PtrAndSize(b.name);
  }
};

uint64_t PrefixOf(std::string_view name) {
  size_t size = std::min<size_t>(name.size(), 8);
  uint64_t bytes = 0;
  if (size >= 4) bytes = NumberAt<uint32_t>(&name[0]) | uint64_t(NumberAt<uint32_t>(&name[size - 4])) << 8 * (size - 4);
  else
    for (size_t i = 0; i < size; ++i) bytes |= uint64_t(uint8_t(name[i])) << 8 * i;
  return __builtin_bswap64(bytes);
}

}  // namespace

// The text waits in the cutter until something else is to be written.
void CBlockFactsSerializer::WriteStr(std::string_view text, CPerFileTokens& tokens) {
  if (!text.empty()) return cutter_.Add(text);
  WriteIntBehindTexts(2 * kEmptyTokenId + 1, tokens);
}

void CBlockFactsSerializer::WriteIntBehindTexts(uint64_t value, CPerFileTokens& tokens) {
  cutter_.WriteTo(*fWriteBuffer, tokens);
  fWriteBuffer->WriteEncodedInt(value);
}

// Sorted, so that equal facts give equal bytes.
[[gnu::flatten]] void CBlockFactsSerializer::WriteStrDict(const RecordsByName& dict, CPerFileTokens& tokens) {
  absl::FixedArray<Entry, 128> entries(dict.size());
  Py_ssize_t at = 0;
  for (Entry& entry : entries) {
    PyDict_Next(dict.get(), &at, &entry.name, &entry.records);
    for (PyObject* text : {entry.name, entry.records}) __builtin_prefetch(text), __builtin_prefetch(text + 3);
  }
  WriteIntBehindTexts(entries.size(), tokens);
  for (Entry& entry : entries) entry.prefix = PrefixOf(GetUtf8PtrAndSize(entry.name));
  std::sort(entries.begin(), entries.end());
  for (const Entry& entry : entries) {
    WriteStr(GetUtf8PtrAndSize(entry.name), tokens);
    WriteStr(GetUtf8PtrAndSize(entry.records), tokens);
  }
}

InfoBytes CBlockFactsSerializer::WriteBlockFacts(CBlockFacts& info, CPerFileTokens& per_file_tokens) {
  per_file_tokens.Synchronize();
  Writing writing(*this);
  WriteStr(GetUtf8PtrAndSize(info.scope_ibytes.OrNone()), per_file_tokens);
  for (const RecordsByName* names : {&info.type_equivs, &info._domains, &info.inst_type_equivs, &info._inst_domains})
    WriteStrDict(*names, per_file_tokens);
  WriteIntBehindTexts(info.does_not_exist, per_file_tokens);
  return InfoBytes(fWriteBuffer->View());
}

// ---- reading

Facts CBlockFactsSerializer::ReadBlockFacts(CBlockFactsKey& info_key, double disk_mtime, bool incomplete,
                                            const InfoBytes& data, CPerFileTokens& per_file_tokens) try {
  per_file_tokens.Synchronize();
  _CFineCursor& cursor = *fFineReader;
  cursor.Init(data, &per_file_tokens);
  Facts info = py::New<CBlockFacts>(FactsKey(&info_key), cursor.ReadTokenized(), disk_mtime, incomplete);
  for (RecordsByName* names : {&info->type_equivs, &info->_domains, &info->inst_type_equivs, &info->_inst_domains})
    if (auto count = int64_t(cursor.ReadVarint()); count > 0)
      *names = LeaveToReferenceCount(cursor.ReadTokenizedPairs(count));
  info->does_not_exist = cursor.ReadVarint() != 0;
  info->FinishedBuilding();
  return info;
} catch (const py::Error& error) {
  if (!error.Is(PyExc_ValueError)) throw;
  return {};
}

// ---- token tables: their number, then each with its length

InfoBytes CBlockFactsSerializer::EncodeTokenTable(CPerFileTokens& per_file_tokens) {
  per_file_tokens.Synchronize();
  auto own = per_file_tokens.ById().subspan(kStaticTokenCount);
  absl::FixedArray<char> room(per_file_tokens.TextSize() + kLongestVarint * (own.size() + 1) + ShortText::kRoom);
  char* out = PutVarint(room.data(), own.size());
  for (const CPerFileTokens::Token& token : own) {
    std::string_view text = token.Text();
    out = PutVarint(out, text.size());
    if (token.short_text.IsTooLong()) text.copy(out, text.size());
    else token.short_text.CopyTo(out);
    out += text.size();
  }
  return InfoBytes(std::string_view(room.data(), out));
}

py::Ref<CPerFileTokens> CBlockFactsSerializer::DecodeTokenTable(const InfoBytes& data) {
  if (data.empty()) return py::New<CPerFileTokens>();
  constexpr size_t kUsualTokenSize = 8;
  auto tokens = py::New<CPerFileTokens>(data.size() / kUsualTokenSize);  // the count that it claims may be anything
  fFineReader->Init(data, nullptr);
  for (auto count = int64_t(fFineReader->ReadVarint()); count > 0; --count) {
    std::string_view text = fFineReader->ReadTokenBytes();
    bool is_padded = size_t(data.view().end() - text.begin()) >= ShortText::kRoom;
    if (!tokens->AddStored(text, is_padded))
      py::Raise(PyExc_ValueError, "token occurs twice");  // would shift all later ids
  }
  tokens->MarkWritten();
  return tokens;
}
