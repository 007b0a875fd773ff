#include "pysource/scanning/blockreader/file_analysis.hpp"

#include "binding/by_name.hpp"
#include "pysource/text/stmtspan/stmtspan.hpp"

bool FileLogicalCache::Update() const { return py::Ask<"Update", bool>(*this); }

Logicals FileLogicalCache::List() const { return py::Attr<"_fLogicalList", Logicals>(*this); }

Py_ssize_t FileLogicalCache::IndexForLineno(Py_ssize_t lineno) const {
  return py::Ask<"_IndexForLineno", Py_ssize_t>(*this, lineno);
}

py::Object FileLogicalCache::MatchedDiskMTime() const { return py::Attr<"fMatchedDiskMTime">(*this); }

py::Object FileLogicalCache::EOLBlindChecksum() const { return py::Ask<"GetEOLBlindChecksum">(*this); }

void FileLogicalCache::ConnectModified(PyObject* scanner) const {
  py::Ask<"connect_while_alive">(*this, py::Name<"modified">(),
                                 py::GetAttr(scanner, py::Name<"_CB_LogicalCacheModified">()), scanner);
}

FileAnalysis FileAnalysis::Of(const Location& loc) {
  return py::Ask<"GetAnalysisForLoc", FileAnalysis>(py::Loaded<"pysource.utils">(), loc);
}

bool FileAnalysis::UpdateFromCache() const { return py::Ask<"UpdateFromCache", bool>(*this); }

FileLogicalCache FileAnalysis::LogicalCache() const { return FileLogicalCache(py::Attr<"fLogicalCache">(*this)); }

Logical FileAnalysis::ScopeDefFor(const ScopeName& full_name) const {
  return py::Ask<"_GetScopeDefForFullName", Logical>(*this, full_name);
}

void FileAnalysis::SaveParseError(CStmtSpan& logical, py::Object error) const {
  std::vector<std::pair<Logical, py::Object>> errors = {{Logical(&logical), std::move(error)}};
  py::Ask<"SaveParseErrors">(*this, errors);
}
