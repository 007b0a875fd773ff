// The cross-file index as Python sees it.
#include "pysource/facts/blockfacts/cross_file_data.hpp"
#include "pysource/facts/blockfacts/faces.hpp"
#include "pysource/facts/blockfacts/ide_calls.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"

namespace {

using T = _CCrossFileData;

std::optional<T::ScanNames> ScanNamesOrAll(py::Set scan_name_set) {
  if (scan_name_set.IsNone()) return {};
  T::ScanNames names;
  names.Add(py::As<std::vector<String>>(scan_name_set.get()));
  return names;
}

void AssertIsLocation(const Location& loc) {
  if (!py::gAssertions) return;
  py::Assert(
      py::IsInstance(loc.OrNone(), py::Attr<"CResourceLocation">(BlockFactsGlobal(py::Name<"location">())).get()));
}

template <auto Query>
FactsKeys Filtered(T& index, const Location& loc, PyObject* scope_set, PyObject* scan_name_set) {
  std::optional<Scopes> scopes = ScopesOrAll(py::As<py::Set>(scope_set));
  std::optional<T::ScanNames> scan_names = ScanNamesOrAll(py::As<py::Set>(scan_name_set));
  AssertIsLocation(loc);
  return (index.*Query)(loc, OrNull(scopes), OrNull(scan_names));
}

size_t CountKeys(T& index, const Location& loc, PyObject* scope_set, PyObject* scan_name_set) {
  return Filtered<&T::GetInfoKeysByForLoc>(index, loc, scope_set, scan_name_set).size();
}

void InvalidateForScannedLoc(T& index, const Location& loc, PyObject* scope_set, PyObject* /* scan_name_set */) {
  AssertIsLocation(loc);
  index.InvalidateForScannedLoc(loc, OrNull(ScopesOrAll(py::As<py::Set>(scope_set))));
}

FactsKeys GetDependentScanKeys(T& index, const Location& loc, PyObject* scope_set) {
  return index.GetDependentScanKeys(loc, OrNull(ScopesOrAll(py::As<py::Set>(scope_set))));
}

template <auto Operation>
auto OnKeySet(T& index, PyObject* key_set) {
  return (index.*Operation)(KeysIn(key_set));
}

template <KeyIndex T::*keys, auto table>
auto TableOf(T& index) {
  return index.*keys.*table;
}

template <KeyIndex T::*keys>
py::Object CopyOf(T& index) {
  return py::Object::Take(PySet_New((index.*keys).all.get()));
}

}  // namespace

void RegisterCrossFileData(py::Module& m) {
  const py::Args query = {{"loc"}, {"scope_set", nullptr}, {"scan_name_set", nullptr}};
  py::Class<T>(m, "_CCrossFileData")
      .Extends<CDestroyable>()
      .Init<&T::Init>({{"info_cache"}, {"active_scope_trim_count"}})
      .Method<&T::Clear>("Clear")

      .Method<&T::AddInfoKey>("AddInfoKey", {{"key"}})
      .Method<&T::RemoveInfoKey>("RemoveInfoKey", {{"key"}})
      .Method<&OnKeySet<&T::RemoveInfoKeySet>>("RemoveInfoKeySet", {{"key_set"}})
      .Method<&Filtered<&T::GetInfoKeysByForLoc>>("GetInfoKeysByForLoc", query)
      .Method<&Filtered<&T::GetScannedLocInfoKeys>>("GetScannedLocInfoKeys", query)
      .Method<&T::GetForLocDict>("GetForLocDict", {{"for_loc"}})

      .Method<&T::AddNeedsScanInfoKey>("AddNeedsScanInfoKey", {{"key"}, {"emit", false}})
      .Method<&OnKeySet<&T::AddNeedsScanInfoKeySet>>("AddNeedsScanInfoKeySet", {{"key_set"}})
      .Method<&T::RemoveNeedsScanInfoKey>("RemoveNeedsScanInfoKey", {{"key"}})
      .Method<&OnKeySet<&T::RemoveNeedsScanInfoKeySet>>("RemoveNeedsScanInfoKeySet", {{"key_set"}})
      .Method<&InvalidateForScannedLoc>("InvalidateForScannedLoc", query)
      .Method<&Filtered<&T::GetScannedLocNeedsScanInfoKeys>>("GetScannedLocNeedsScanInfoKeys", query)
      .Method<&Filtered<&T::GetForLocNeedsScanInfoKeys>>("GetForLocNeedsScanInfoKeys", query)

      .Method<&T::GetInfoDictForScope>("GetInfoDictForScope", {{"scope"}})
      .Method<&T::GetInfoCountForScope>("GetInfoCountForScope", {{"scope"}, {"include_trimmed", true}})
      .Method<&T::GetScopesWithExistingInfo>("GetScopesWithExistingInfo", {{"loc"}, {"include_trimmed", true}})
      .Method<&T::PopTrimmedTransientInfoDictForScope>("PopTrimmedTransientInfoDictForScope", {{"scope"}})
      .Method<&GetDependentScanKeys>("GetDependentScanKeys", {{"loc"}, {"scope_set"}})
      .Method<&T::Trim>("Trim", {{"count", -1}})

      .Method<&T::UpdateExistingSourceInfo>("_DbgUpdateExistingSourceInfo", {{"key"}, {"info"}})
      .Method<&T::LookupExistingSourceInfo>("_DbgLookupExistingSourceInfo", {{"key"}})
      .Method<&CountKeys>("_DbgGetInfoKeyCount", query)
      .Method<&CopyOf<&T::registered>>("_DbgAllInfoKeys")
      .Method<&CopyOf<&T::marked>>("_DbgAllNeedsScanInfoKeys")

      .ReadOnly<&T::_fInfoCache>("_fInfoCache")
      .ReadOnly<&T::_fActiveScopeTrimCount>("_fActiveScopeTrimCount")
      .Computed<&TableOf<&T::registered, &KeyIndex::all>>("_fAllInfoKeys")
      .Computed<&TableOf<&T::registered, &KeyIndex::by_scanned_loc>>("_fInfoKeysByScannedLoc")
      .Computed<&TableOf<&T::registered, &KeyIndex::by_for_loc>>("_fInfoKeysByForLoc")
      .Computed<&TableOf<&T::marked, &KeyIndex::all>>("_fAllNeedsScanInfoKeys")
      .Computed<&TableOf<&T::marked, &KeyIndex::by_scanned_loc>>("_fNeedsScanInfoKeyByScannedLoc")
      .Computed<&TableOf<&T::marked, &KeyIndex::by_for_loc>>("_fNeedsScanInfoKeyByForLoc")
      .ReadOnly<&T::_fInfoDictByScope>("_fInfoDictByScope")
      .ReadOnly<&T::_fDependentScans>("_fDependentScans")
      .ReadOnly<&T::_fTrimmedTransientInfoDict>("_fTrimmedTransientInfoDict")
      .Done();
}
