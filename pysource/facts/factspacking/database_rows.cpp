// Between facts, their serialized record, and its row of the database.
#include "pysource/facts/factspacking/serializer.hpp"
#include "pysource/records/namefacts/namefacts.hpp"

// Few values do, and those that don't are not split.
static bool MayHoldClassOrImport(std::string_view records) {
  auto begins_one = [](auto first, auto second) {
    return (first == ':') & ((second == kClassKind) | (second == kImportKind) | (second == kFromImportKind));
  };
  using Bytes = char __attribute__((vector_size(8)));
  if (records.size() <= sizeof(Bytes)) return std::ranges::adjacent_find(records, begins_one) != records.end();
  uint64_t found = 0;
  for (size_t next = 1; next < records.size(); next += sizeof(Bytes)) {
    const char* at = &records[std::min(next, records.size() - sizeof(Bytes))];
    found |= uint64_t(begins_one(NumberAt<Bytes>(at - 1), NumberAt<Bytes>(at)));
  }
  return found;
}

std::pair<InfoBytes, InfoBytes> CBlockFactsSerializer::_ExtractClassesAndImports(const CBlockFacts& info) {
  std::string classes, imports;
  auto append = [](std::string& joined, std::string_view record) { (joined += joined.empty() ? "" : ";") += record; };
  if (info.key.For("for_scope").for_scope == info.key->scanned_scope) {
    for (auto [name, value] : py::DictOf<py::Object, py::Object>(py::Object(info.type_equivs))) {
      if (!PyBytes_Check(value.get())) py::Raise(PyExc_TypeError, "Both sub and whole must be strings");
      std::string_view records = py::ViewBytes(value.get());
      if (!MayHoldClassOrImport(records)) continue;
      for (std::string_view record : NonNestedParts(records, ';')) {
        char kind = KindOf(record);
        if (kind == kClassKind) append(classes, record);
        else if (kind == kImportKind || kind == kFromImportKind) append(imports, record);
      }
    }
  }
  return {InfoBytes(std::string_view(classes)), InfoBytes(std::string_view(imports))};
}

static py::Object FrozenImports(const CBlockFacts& info) { return py::ToPython(info.resolved_imports); }

py::Ref<_CSerializedRecord> CBlockFactsSerializer::SerializedRecordForInfo(CBlockFacts& info,
                                                                           CPerFileTokens* per_file_tokens) {
  InfoBytes data = info.GetSerializedData(per_file_tokens);
  auto [classes, imports] = _ExtractClassesAndImports(info);
  py::Object scopes_seen = info.scopes_seen ? info.scopes_seen.Get().AsFrozenset() : py::Object();
  py::Ref<_CSerializedRecord> record = _SerializedRecord(
      info.key, data, classes, imports, scopes_seen.OrNone(), FrozenImports(info).get(), info.incomplete, true,
      info.DiskMtime().value_or(kFileDoesNotExistMtime), info.depends_transient, {});
  if (py::gAssertions) py::Assert(record->DbgValidate());
  return record;
}

py::Ref<_CSerializedRecord> CBlockFactsSerializer::SerializedRecordForDatabaseTuple(const DatabaseTuple& db_tuple,
                                                                                    double disk_mtime) {
  auto items = [&](int from, int to) { return py::Object::Take(PySequence_GetSlice(db_tuple.OrNone(), from, to)); };
  auto item = [&](int i) { return py::Object::Take(PySequence_GetItem(db_tuple.OrNone(), i)); };
  auto [for_loc, for_name, scan_name, scanned_loc, scanned_name] =
      py::As<std::tuple<Location, ScopeName, String, Location, ScopeName>>(items(0, 5));
  FactsKey key =
      BlockFactsKey(NormalizedScope(for_loc, for_name), scan_name, NormalizedScope(scanned_loc, scanned_name));
  auto data = py::As<InfoBytes>(item(8));
  auto [classes, imports] = py::As<std::pair<InfoBytes, InfoBytes>>(items(6, 8));
  auto [scopes_seen, dep_mtimes] = py::As<std::pair<py::Object, DepMtimes>>(item(5));
  py::Object resolved_imports = item(10);
  return _SerializedRecord(key, data, classes, imports, py::As<py::FrozenSet>(scopes_seen),
                           py::As<py::FrozenSet>(resolved_imports), false, false, disk_mtime, false, dep_mtimes);
}

py::Object CBlockFactsSerializer::KeyTuple(const CBlockFactsKey& key) {
  const CScope &about = key.for_scope.For("loc"), &scanned = key.scanned_scope.For("loc");
  return py::MakeTuple(about.loc, about.name, key.scan_name, scanned.loc, scanned.name);
}

DatabaseTuple CBlockFactsSerializer::_CreateDatabaseRecord(const py::Object& key_tuple, py::Object scopes_seen,
                                                           py::Object resolved_imports, py::Object classes_bytes,
                                                           py::Object imports_bytes, py::Object info_data) {
  py::Object rest =
      py::MakeTuple(scopes_seen, classes_bytes, imports_bytes, info_data, py::ToPython(-1), resolved_imports);
  return py::Object::Take(PySequence_Concat(key_tuple.get(), rest.get()));
}

DatabaseTuple CBlockFactsSerializer::DatabaseTupleForSerializedRecord(const _CSerializedRecord& record) {
  return _CreateDatabaseRecord(KeyTuple(record.key.For("for_scope")),
                               py::MakeTuple(record.scopes_seen, record.dep_mtimes), record.resolved_imports,
                               record.class_ibytes, record.import_ibytes, record.serialized_data);
}

DatabaseTuple CBlockFactsSerializer::DatabaseRecordForInfo(CBlockFacts& info, CPerFileTokens* per_file_tokens) {
  InfoBytes data = info.GetSerializedData(per_file_tokens);
  auto [classes, imports] = _ExtractClassesAndImports(info);
  return _CreateDatabaseRecord(KeyTuple(*info.key), py::MakeTuple(info.scopes_seen.Show(), py::Object()),
                               FrozenImports(info), classes, imports, data);
}
