#include "pysource/facts/factspacking/factspacking.hpp"

namespace {

using Serializer = CBlockFactsSerializer;

template <class T>
T& Demanded(T* given, const char* complaint) {
  if (!given) py::Raise(PyExc_ValueError, "%s", complaint);
  return *given;
}
CBlockFacts& Demanded(CBlockFacts* info) { return Demanded(info, "info is required"); }

template <py::Text name>
py::Object Attribute(const py::Object& o) {
  return py::GetAttr(o.OrNone(), py::Name<name>());
}

// ---- facts and token tables

void WriteInt(Serializer& serializer, PyObject* value) {
  if (py::gAssertions) py::Assert(py::Check(PyObject_RichCompareBool(value, py::ToPython(0).get(), Py_GE)));
  serializer.fWriteBuffer->WriteEncodedInt(py::As<unsigned long long>(value));
}

InfoBytes WriteBlockFacts(Serializer& serializer, CBlockFacts* info, CPerFileTokens* tokens) {
  CBlockFacts& facts = Demanded(info);
  return serializer.WriteBlockFacts(facts, Demanded(tokens, "per_file_tokens is required for per-file encoding"));
}

Facts ReadBlockFacts(Serializer& serializer, CBlockFactsKey* key, double disk_mtime, bool incomplete, PyObject* data,
                     CPerFileTokens* tokens) {
  CPerFileTokens& table = Demanded(tokens, "per_file_tokens is required for per-file decoding");
  InfoBytes bytes = py::As<InfoBytes>(data);
  return serializer.ReadBlockFacts(FactsKey(key).For("for_scope"), disk_mtime, incomplete, bytes, table);
}

InfoBytes EncodeTokenTable(Serializer& serializer, py::Ref<CPerFileTokens> tokens) {
  return serializer.EncodeTokenTable(tokens.For("fTokens"));
}

// ---- dependencies

InfoBytes SerializeDepends(Serializer& serializer, Location for_loc, unsigned long long for_file_id,
                           py::Object scopes_seen, py::Object dep_mtimes, py::FrozenSet resolved_imports,
                           py::Object get_file_id_func, py::Object file_id_cache) {
  if (!scopes_seen.IsNone()) scopes_seen = py::Object::Take(PyFrozenSet_New(scopes_seen.get()));  // of any iterable
  return serializer.SerializeDepends(for_loc, for_file_id, py::SetOf<py::Ref<CScope>>(scopes_seen), dep_mtimes,
                                     py::SetOf<ResolvedImport>(py::Object::Share(resolved_imports)),
                                     {get_file_id_func, file_id_cache});
}

Depends DeserializeDepends(Serializer& serializer, Location for_loc, unsigned long long for_file_id,
                           PyObject* serialized, py::Object get_location_func, py::Object loc_cache) {
  return serializer.DeserializeDepends(for_loc, for_file_id, StoredBytes(serialized),
                                       {get_location_func, loc_cache});
}

// ---- rows. A key or a record is anything with its attributes.

DatabaseTuple CreateDatabaseRecord(Serializer&, py::Object key, py::Object scopes_seen, py::Object resolved_imports,
                                   py::Object classes_bytes, py::Object imports_bytes, py::Object info_data) {
  py::Object about = Attribute<"for_scope">(key), scanned = Attribute<"scanned_scope">(key);
  py::Object key_tuple = py::MakeTuple(Attribute<"loc">(about), Attribute<"name">(about), Attribute<"scan_name">(key),
                                       Attribute<"loc">(scanned), Attribute<"name">(scanned));
  return Serializer::_CreateDatabaseRecord(key_tuple, scopes_seen, resolved_imports, classes_bytes, imports_bytes,
                                           info_data);
}

DatabaseTuple DatabaseTupleForSerializedRecord(Serializer& serializer, py::Object record) {
  return CreateDatabaseRecord(serializer, Attribute<"key">(record),
                              py::MakeTuple(Attribute<"scopes_seen">(record), Attribute<"dep_mtimes">(record)),
                              Attribute<"resolved_imports">(record), Attribute<"class_ibytes">(record),
                              Attribute<"import_ibytes">(record), Attribute<"serialized_data">(record));
}

template <auto Make>
auto MadeOfInfo(Serializer&, CBlockFacts* info, CPerFileTokens* per_file_tokens) {
  return Make(Demanded(info), per_file_tokens);
}

void RegisterSerializer(py::Module& m) {
  py::Class<Serializer>(m, "CBlockFactsSerializer")
      .Init<[](Serializer&) {}>()
      .ReadOnly<&Serializer::fWriteBuffer>("fWriteBuffer")
      .ReadOnly<&Serializer::fHeadBuffer>("fHeadBuffer")
      .ReadOnly<&Serializer::fFineReader>("fFineReader")
      .ReadOnly<&Serializer::fEncodedReader>("fEncodedReader")
      .ReadOnly<&Serializer::fTokens>("fTokens")
      .ReadOnly<&Serializer::_fDependsCache>("_fDependsCache")
      .Method<&Serializer::ClearDependsCache>("ClearDependsCache")
      .Method<&WriteInt>("WriteInt", {{"value"}})
      .Method<&Serializer::WriteTokens>("WriteTokens")
      .Method<&WriteBlockFacts>("WriteBlockFacts", {{"info"}, {"per_file_tokens"}})
      .Method<&ReadBlockFacts>("ReadBlockFacts",
                               {{"info_key"}, {"disk_mtime"}, {"incomplete"}, {"data"}, {"per_file_tokens"}})
      .Method<&EncodeTokenTable>("EncodeTokenTable", {{"per_file_tokens"}})
      .Method<[](Serializer& serializer, PyObject* data) {
        return serializer.DecodeTokenTable(StoredBytes(data));
      }>("DecodeTokenTable", {{"data"}})
      .Method<[](Serializer&, Location loc1, Location loc2) { return _LocationTypesMatch(loc1, loc2); }>(
          "_LocationTypesMatch", {{"loc1"}, {"loc2"}})
      .Method<&SerializeDepends>("SerializeDepends", {{"for_loc"},
                                                      {"for_file_id"},
                                                      {"scopes_seen"},
                                                      {"dep_mtimes"},
                                                      {"resolved_imports"},
                                                      {"get_file_id_func"},
                                                      {"file_id_cache", nullptr}})
      .Method<&DeserializeDepends>(
          "DeserializeDepends",
          {{"for_loc"}, {"for_file_id"}, {"serialized"}, {"get_location_func"}, {"loc_cache", nullptr}})
      .Method<&CreateDatabaseRecord>(
          "_CreateDatabaseRecord",
          {{"key"}, {"scopes_seen"}, {"resolved_imports"}, {"classes_bytes"}, {"imports_bytes"}, {"info_data"}})
      .Method<&MadeOfInfo<&Serializer::DatabaseRecordForInfo>>("DatabaseRecordForInfo", {{"info"}, {"per_file_tokens"}})
      .Method<&DatabaseTupleForSerializedRecord>("DatabaseTupleForSerializedRecord", {{"record"}})
      .Method<&MadeOfInfo<&Serializer::SerializedRecordForInfo>>("SerializedRecordForInfo",
                                                                 {{"info"}, {"per_file_tokens"}})
      .Method<[](Serializer&, py::Object db_tuple, double disk_mtime) {
        return Serializer::SerializedRecordForDatabaseTuple(db_tuple, disk_mtime);
      }>("SerializedRecordForDatabaseTuple", {{"db_tuple"}, {"disk_mtime"}})
      .Method<[](Serializer&, CBlockFacts* info) { return Serializer::_ExtractClassesAndImports(Demanded(info)); }>(
          "_ExtractClassesAndImports", {{"info"}})
      .Done();
}

void Start(py::Module& m) {
  py::Class<_CFineCursor>(m, "_CFineCursor")
      .Init<[](_CFineCursor&) {}>()
      .ReadOnly<&_CFineCursor::_fBuf>("_fBuf")
      .Done();

  using Tokens = CPerFileTokens;
  py::Class<Tokens>(m, "CPerFileTokens")
      .Init<&Tokens::Init>({{"tokens", nullptr}})
      .Computed<&Tokens::Dictionary>("fTokens")
      .ReadOnly<&Tokens::fWrittenCount>("fWrittenCount")
      .Method<&Tokens::TokenList>("TokenList")
      .Method<&Tokens::NeedsWrite>("NeedsWrite")
      .Method<&Tokens::MarkWritten>("MarkWritten")
      .Method<&Tokens::MarkUnpersisted>("MarkUnpersisted")
      .Done();
  RegisterSerializer(m);
  AddByteTables(m);

  m.Import("pysource.", {"textkit", "_quickreach", "octetstream", "namefacts", "blockfacts"});
}

}  // namespace

PY_MODULE(pysource, factspacking, Start)
