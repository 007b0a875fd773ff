// The one object through which facts pass between the cache and the database.
#pragma once

#include <optional>

#include "pysource/facts/blockfacts/serialized_record.hpp"
#include "pysource/facts/factspacking/cursor.hpp"
#include "pysource/facts/factspacking/cutter.hpp"
#include "pysource/text/octetstream/octetstream.hpp"

// Facts on their way to the database or back, a tuple of eleven: for-scope location and name, scan name, scanned
// location and name, (scopes seen, their files' times), class records, import records, the encoded record, -1, resolved
// imports.
using DatabaseTuple = py::Object;

// What a scan has read. All three are empty handles where nothing was recorded.
using Depends = std::tuple<py::SetOf<py::Ref<CScope>>, DepMtimes, py::SetOf<ResolvedImport>>;

// One of the database's two maps between locations and file ids.
struct DatabaseLookup {
  py::Object function;
  py::Object cache;  // anything with get(), asked first; or empty
  py::Object operator()(const py::Object& key) const;
};

// What the database has stored as bytes. When there is nothing it may say so with None or any empty value.
inline InfoBytes StoredBytes(PyObject* data) {
  return data == Py_None || py::Length(data) == 0 ? InfoBytes() : py::As<InfoBytes>(data);
}

inline bool _LocationTypesMatch(const Location& a, const Location& b) {
  return Py_TYPE(a.OrNone()) == Py_TYPE(b.OrNone());
}

class CBlockFactsSerializer final : public py::Instance {
 public:
  py::Ref<CWritableOctetStream> fWriteBuffer;
  py::Ref<CWritableOctetStream> fHeadBuffer;  // the token table in front of dependencies
  py::Ref<_CFineCursor> fFineReader;
  py::Ref<CEncodedOctetStreamReader> fEncodedReader;
  py::DictOf<InfoBytes, size_t> fTokens;  // of the dependencies being written
  py::DictOf<py::Object, InfoBytes> _fDependsCache;

  PY_COLLECTED(py::Instance, _fDependsCache)

  CBlockFactsSerializer();  // py::New<CBlockFactsSerializer>() is ready for use

  // ---- facts and token tables (record_bytes.cpp)

  InfoBytes WriteBlockFacts(CBlockFacts& info, CPerFileTokens& per_file_tokens);
  // Empty when the bytes are damaged.
  py::Ref<CBlockFacts> ReadBlockFacts(CBlockFactsKey& info_key, double disk_mtime, bool incomplete,
                                      const InfoBytes& data, CPerFileTokens& per_file_tokens);
  InfoBytes EncodeTokenTable(CPerFileTokens& per_file_tokens);      // always the whole table
  py::Ref<CPerFileTokens> DecodeTokenTable(const InfoBytes& data);  // ValueError when they are damaged

  // ---- dependencies, with files as the database's ids (dependency_bytes.cpp)

  InfoBytes SerializeDepends(const Location& for_loc, uint64_t for_file_id,
                             const py::SetOf<py::Ref<CScope>>& scopes_seen,
                             const py::Object& dep_mtimes,  // any mapping, or none
                             const py::SetOf<ResolvedImport>& resolved_imports, const DatabaseLookup& id_of_file);
  Depends DeserializeDepends(const Location& for_loc, uint64_t for_file_id, const InfoBytes& serialized,
                             const DatabaseLookup& file_of_id);
  void ClearDependsCache() { _fDependsCache.Clear(); }  // whenever file ids are forgotten
  void WriteTokens();

  // ---- rows (database_rows.cpp)

  static py::Ref<_CSerializedRecord> SerializedRecordForInfo(CBlockFacts& info, CPerFileTokens* per_file_tokens);
  static py::Ref<_CSerializedRecord> SerializedRecordForDatabaseTuple(const DatabaseTuple& db_tuple, double disk_mtime);
  static DatabaseTuple DatabaseTupleForSerializedRecord(const _CSerializedRecord& record);
  static DatabaseTuple DatabaseRecordForInfo(CBlockFacts& info, CPerFileTokens* per_file_tokens);
  static py::Object KeyTuple(const CBlockFactsKey& key);  // the first five items
  static DatabaseTuple _CreateDatabaseRecord(const py::Object& key_tuple, py::Object scopes_seen,
                                             py::Object resolved_imports, py::Object classes_bytes,
                                             py::Object imports_bytes, py::Object info_data);
  static std::pair<InfoBytes, InfoBytes> _ExtractClassesAndImports(const CBlockFacts& info);

 private:
  // The buffers are empty when it begins and when it ends, however that is.
  struct Writing {
    CBlockFactsSerializer& serializer;
    explicit Writing(CBlockFactsSerializer& s) : serializer(s) { serializer.ResetWriteState(); }
    ~Writing() { serializer.ResetWriteState(); }
  };

  void ResetWriteState();
  void WriteStr(std::string_view text, CPerFileTokens& tokens);
  void WriteStrDict(const RecordsByName& dict, CPerFileTokens& tokens);
  void WriteIntBehindTexts(uint64_t value, CPerFileTokens& tokens);
  void WriteStr(std::string_view text);
  size_t GetTokenIndex(std::string_view token);

  TextCutter cutter_;
};

void AddByteTables(py::Module& m);
