// Questions about whole files. They are answered from memory, and then the database is asked once for the rest.
#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/cross_file_data.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/per_file_entry.hpp"
#include "pysource/facts/blockfacts/record_store.hpp"
#include "pysource/facts/factspacking/factspacking.hpp"
#include "pysource/records/namefacts/namefacts.hpp"

// ---- scopes

std::vector<Facts> CInfoCacheImpl::GetMultipleBlockFacts(const Location& loc,
                                                         const std::vector<py::Ref<CScope>>& scope_seq,
                                                         bool merge_secondary) {
  PerFile per_file = _GetPerFile(loc, true);
  std::vector<py::Ref<CScope>> unread;
  for (const py::Ref<CScope>& scope : scope_seq)
    if (Store().GetDatabaseReadNeeded(scope.For("IsSpecialized"))) unread.push_back(scope);
  if (!unread.empty()) Store().ReadRecordsFromDb(*per_file, std::move(unread));

  std::vector<Facts> facts;
  for (const py::Ref<CScope>& scope : scope_seq) facts.push_back(GetBlockFacts(scope, merge_secondary));
  return facts;
}

OrderedSet<ScopeName> CInfoCacheImpl::GetAllScopeNames(const Location& loc, bool include_inst_scopes,
                                                       bool include_secondary_files) {
  OrderedSet<ScopeName> names = _GetPerFile(loc, true)->GetAllScopeNames();
  if (include_secondary_files)
    for (const Location& file : py::As<std::vector<Location>>(_GetSecondaryFiles(loc)))
      names.Add(GetAllScopeNames(file));
  if (!include_inst_scopes) names.RemoveIf([](const ScopeName& name) { return IsInstanceScope(name); });
  return names;
}

void CInfoCacheImpl::ReadUnreadRecords(const Location& loc) { Store().ReadUnreadRecordsFromDb(loc); }

// ---- imports

InfoBytes CInfoCacheImpl::GetAllInMemoryImports(_CPerFileEntry& per_file) {
  Scopes scopes = Store().GetScopesForLoc(per_file.loc, true);
  scopes.Add(Index().GetScopesWithExistingInfo(per_file.loc));
  std::string joined;
  for (const py::Ref<CScope>& scope : scopes) {
    FactsKey key = BlockFactsKey(scope, PrimaryScanName(), scope);
    InfoBytes imports;
    if (py::Ref<_CSerializedRecord> record = Store().LookupSerializedRecord(*key, false, true))
      imports = record->import_ibytes;
    else if (Facts info = Index().LookupExistingSourceInfo(key))
      imports = CBlockFactsSerializer::_ExtractClassesAndImports(*info).second;
    if (!imports.empty()) (joined += joined.empty() ? "" : ";") += imports.view();
  }
  return joined.empty() ? InfoBytes() : InfoBytes(std::string_view(joined));
}

CInfoCacheImpl::RecordsOfFiles CInfoCacheImpl::GetAllImports(const std::vector<Location>& loc_seq) {
  RecordsOfFiles imports = RecordsOfFiles::New();
  std::vector<Location> unknown;
  for (const Location& loc : loc_seq) {
    PerFile per_file = _GetPerFile(loc, false);
    if (!per_file) unknown.push_back(loc);
    else if (InfoBytes records = GetAllInMemoryImports(*per_file)) imports.Append({per_file->loc, records});
  }
  if (unknown.empty()) return imports;
  py::Object stored = py::Ask<"GetAllImports">(Database(), unknown, PrimaryScanName());
  py::Check(PyList_Extend(imports.get(), stored.get()));
  return imports;
}

// ---- classes

void CInfoCacheImpl::AddClassesFromParent(const py::Ref<CScope>& scope, const RecordsOfFiles& classes) {
  py::Ref<CScope> parent = scope->Parent();
  Facts facts = parent ? GetBlockFacts(parent) : Facts();
  if (!facts) return;
  InfoBytes records = facts->GetInfoBytes(RemoveAllScopeIndicies(scope->LeafName(true, true)));
  for (std::string_view record : NonNestedParts(records, ';'))
    if (KindOf(record) == kClassKind) classes.Append({scope->loc, InfoBytes(record)});
}

CInfoCacheImpl::RecordsOfFiles CInfoCacheImpl::GetAllInMemoryClasses(_CPerFileEntry& per_file) {
  RecordsOfFiles classes = RecordsOfFiles::New();
  for (const py::Ref<CScope>& scope : per_file.GetScopesInMemory()) {
    if (scope->IsTopLevelModule() || scope->IsInstance()) continue;
    Facts facts = GetBlockFacts(scope, false);
    if (!facts) AddClassesFromParent(scope, classes);
    else if (KindOf(facts->scope_ibytes) == kClassKind) classes.Append({per_file.loc, facts->scope_ibytes});
  }
  return classes;
}

static bool IsClassOfAFile(PyObject* item) {
  auto refuse = [](const char* complaint, PyObject* what) {
    if (py::gAssertions) py::Raise(PyExc_AssertionError, "%s%R", complaint, what);
    return false;
  };
  if (!PyTuple_Check(item)) return refuse("Not a tuple: item=", item);
  if (!PyTuple_CheckExact(item)) py::RaiseExpected("tuple", item);
  if (PyTuple_GET_SIZE(item) != 2 || !PyBytes_Check(PyTuple_GET_ITEM(item, 1)))
    return refuse("Not a pair with pair[1] bytes: pair=", item);
  InfoBytes record = py::As<InfoBytes>(PyTuple_GET_ITEM(item, 1));
  return KindOf(record) == kClassKind || refuse("Not class ibytes: ibytes=", record.get());
}

CInfoCacheImpl::RecordsOfFiles CInfoCacheImpl::GetAllClasses(const std::vector<Location>& loc_seq) {
  RecordsOfFiles classes = RecordsOfFiles::New();
  std::vector<Location> to_ask;
  bool answered_twice = false;
  for (const Location& loc : loc_seq) {
    if (PerFile per_file = _GetPerFile(loc, false)) {
      py::Check(PyList_Extend(classes.get(), GetAllInMemoryClasses(*per_file).get()));
      if (per_file->GetScopeNamesNotInMemory().empty()) continue;
      answered_twice = true;
    }
    to_ask.push_back(loc);
  }
  if (to_ask.empty()) return classes;

  py::Object stored = py::Ask<"GetAllClasses">(Database(), to_ask, PrimaryScanName());
  if (!PyList_CheckExact(stored.get())) py::RaiseExpected("list", stored.get());
  for (const py::Object& item : py::Each(stored.get()))
    if (IsClassOfAFile(item.get())) py::Append(classes.get(), item.get());
  if (!answered_twice) return classes;

  py::Object distinct = py::Object::Take(PySequence_List(py::Object::Take(PySet_New(classes.get())).get()));
  py::Check(PyList_Sort(distinct.get()));
  return RecordsOfFiles(distinct);
}
