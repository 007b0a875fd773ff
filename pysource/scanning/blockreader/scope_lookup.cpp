// How a primary scanner that runs on its own finds its file and the lines of its scope.
#include "pysource/records/analysis_manager.hpp"
#include "pysource/scanning/blockreader/body_stash.hpp"
#include "pysource/scanning/blockreader/scope_logicals.hpp"
#include "pysource/scanning/blockreader/scope_primary_scanner.hpp"

namespace {

FileAnalysis CreateAnalysis(const Location& loc) {
  const py::Object cache_mgr = FromAnalysisMgr<"fCacheMgr">();
  if (py::gAssertions && cache_mgr.IsNone())
    py::Raise(PyExc_AssertionError, "CSingleScopePrimaryScanner standalone path requires fCacheMgr");
  const py::Object keywords = py::MakeTuple(py::Object::Share(py::Name<"create">()));
  PyObject* arguments[] = {cache_mgr.get(), loc.OrNone(), Py_True};
  return FileAnalysis(
      py::Object::Take(PyObject_VectorcallMethod(py::Name<"GetAnalysis">(), arguments, 2, keywords.get())));
}

Logical ContainingClassDef(const FileAnalysis& analysis, const Logical& scope_def) {
  if (!IsDefLogical(scope_def.native())) return {};
  const ScopeName container = scope_def->fScopeName;
  Logical container_def = container.empty() ? Logical() : analysis.ScopeDefFor(container);
  return IsClassLogical(container_def.native()) ? container_def : Logical();
}

}  // namespace

bool CSingleScopePrimaryScanner::GetAnalysis(double end_time) {
  if (analysis_known_) return false;
  const FileAnalysis analysis = CreateAnalysis(ScannedScope().loc);
  UseAnalysis(analysis);
  if (!analysis) {
    fFileDoesntExist = true;
    return OutOfTime(end_time);
  }
  const FileLogicalCache cache = analysis.LogicalCache();
  cache.ConnectModified(self());
  if (!analysis.UpdateFromCache()) {
    _SetScanState(kWaitingForData);
    return false;
  }
  PerFile().NoteTextOf(cache);
  return OutOfTime(end_time);
}

void CSingleScopePrimaryScanner::_CB_LogicalCacheModified(FileLogicalCache logical_cache, PyObject*) {
  if (PerFile().fMatchedDiskMTime.IsNone()) PerFile().NoteTextOf(logical_cache);
  if (fScanState == kWaitingForData) _SetScanState(kReadyToScan);
}

bool CSingleScopePrimaryScanner::GetScopeDef(double end_time) {
  if (logicals_given_) return false;
  const bool is_module = ScannedScope().IsTopLevelModule();
  fScopeDef = analysis_ && !is_module ? analysis_.ScopeDefFor(ScannedScope().name) : Logical();
  if (!analysis_ || (!is_module && !fScopeDef)) {
    fContainingClassDef = {};
    _fNotFound = true;
    return false;
  }
  is_async_def_ = IsAsyncDef(ScopeDef());
  fContainingClassDef = ContainingClassDef(analysis_, Logical(fScopeDef));
  decorator_logicals_ = _FindDecoratorLogicals();
  return OutOfTime(end_time);
}

Logicals CSingleScopePrimaryScanner::_FindDecoratorLogicals() {
  if (!ScopeDef() || !analysis_) return Logicals::New();
  const int32_t lineno = ScopeDef()->fFirstLine;
  const FileLogicalCache cache = analysis_.LogicalCache();
  const Py_ssize_t scope_i = cache.IndexForLineno(lineno);
  return FindDecoratorLogicals(scope_i, cache.List());
}

bool CSingleScopePrimaryScanner::_GetBody(double end_time) {
  if (body_) return false;
  if (!analysis_) {
    body_ = Logicals::New();
    return false;
  }
  if (!analysis_.UpdateFromCache()) return false;
  if (py::Equal(analysis_.LogicalCache().MatchedDiskMTime().get(), py::ToPython(0).get())) fFileDoesntExist = true;
  body_ = _GetBodyOfNamedScope(ScannedScope().ReplaceLoc(PerFile().fLocation));
  return OutOfTime(end_time);
}

Logicals CSingleScopePrimaryScanner::_GetBodyOfNamedScope(py::Ref<CScope> scope) {
  const py::Ref<CScannerBodyStash> stash = PerFile().fScannerBodyStash;
  return stash ? stash->GetBody(std::move(scope)) : Logicals::New();
}

Logical CSingleScopePrimaryScanner::_GetFirstLogicalFromBodyOfLogical(CStmtSpan& logical) {
  if (!IsScopeStartLogical(logical)) return {};
  if (py::Object known = py::Lookup(PerFile().first_body_line.OrNone(), logical.self())) return py::As<Logical>(known);
  const FileAnalysis analysis = analysis_ ? analysis_ : PerFile().GetAnalysis();
  if (!analysis || !analysis.UpdateFromCache()) return {};
  const FileLogicalCache cache = analysis.LogicalCache();
  const Py_ssize_t scope_i = cache.IndexForLineno(logical.fFirstLine);
  const Logicals lines = cache.List();
  return scope_i >= 0 && scope_i < lines.size() ? FirstLogicalOfBody(scope_i, lines) : Logical();
}
