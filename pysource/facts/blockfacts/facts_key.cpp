// Keys of facts, and the requests for scans that make them anew.
#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/text/textkit/textkit.hpp"

void CBlockFactsKey::_Init(py::Ref<CScope> about, const String& scan, py::Ref<CScope> scanned) {
  py::Assert(about && about->loc && (!scanned || scanned->loc) && (!scan || scan.starts_with(':')));
  for_scope = std::move(about);
  scan_name = !scan || PyUnicode_CHECK_INTERNED(scan.get()) ? scan : String(Intern(scan.get()));
  scanned_scope = std::move(scanned);
  _cached_hash_value = {};
}

Py_hash_t CBlockFactsKey::Hash() {
  return _cached_hash_value(
      [&] { return py::Hash(py::ToPython(std::tuple(for_scope, scan_name, scanned_scope)).get()); });
}

FactsKey BlockFactsKey(py::Ref<CScope> for_scope, const String& scan_name, py::Ref<CScope> scanned_scope) {
  FactsKey key = py::New<CBlockFactsKey>();
  key->_Init(std::move(for_scope), scan_name, std::move(scanned_scope));
  return key;
}

static bool AbsentOrBefore(const py::Ref<CScope>& a, const py::Ref<CScope>& b) {
  return a && b ? SortsBefore(a, b) : bool(b);
}

bool SortsBefore(const ScanRequest& a, const ScanRequest& b) {
  return a.scope != b.scope ? AbsentOrBefore(a.scope, b.scope) : SortsBefore(a.scan_name, b.scan_name);
}

bool SortsBefore(const FactsKey& a, const FactsKey& b) {
  if (!a || !b) return bool(b);
  if (a->for_scope != b->for_scope) return AbsentOrBefore(a->for_scope, b->for_scope);
  return SortsBefore(a->Request(), b->Request());
}

ScanRequest py::Convert<ScanRequest>::From(PyObject* o, const char*) {
  auto [scope, scan_name] = As<std::pair<Ref<CScope>, String>>(o);
  scope.For("loc");
  return {std::move(scope), std::move(scan_name)};
}

PyObject* py::Convert<ScanRequest>::To(const ScanRequest& request) {
  return MakeTuple(Object(request.scope), Object(request.scan_name)).release();
}
