#include "pysource/scanning/blockreader/file_analysis.hpp"

#include "binding/by_name.hpp"
#include "pysource/text/stmtspan/stmtspan.hpp"

bool FileLogicalCache::Update() const { return py::As<bool>(py::CallMethod(OrNone(), py::Name<"Update">())); }

Logicals FileLogicalCache::List() const { return py::As<Logicals>(py::GetAttr(OrNone(), py::Name<"_fLogicalList">())); }

Py_ssize_t FileLogicalCache::IndexForLineno(Py_ssize_t lineno) const {
  return py::As<Py_ssize_t>(py::CallMethod(OrNone(), py::Name<"_IndexForLineno">(), lineno));
}

py::Object FileLogicalCache::MatchedDiskMTime() const { return py::GetAttr(OrNone(), py::Name<"fMatchedDiskMTime">()); }

py::Object FileLogicalCache::EOLBlindChecksum() const {
  return py::CallMethod(OrNone(), py::Name<"GetEOLBlindChecksum">());
}

void FileLogicalCache::ConnectModified(PyObject* scanner) const {
  py::CallMethod(OrNone(), py::Name<"connect_while_alive">(), py::Name<"modified">(),
                 py::GetAttr(scanner, py::Name<"_CB_LogicalCacheModified">()), scanner);
}

FileAnalysis FileAnalysis::Of(const Location& loc) {
  return py::Ask<"GetAnalysisForLoc", FileAnalysis>(py::Loaded<"pysource.utils">(), loc);
}

bool FileAnalysis::UpdateFromCache() const {
  return py::As<bool>(py::CallMethod(OrNone(), py::Name<"UpdateFromCache">()));
}

FileLogicalCache FileAnalysis::LogicalCache() const {
  return FileLogicalCache(py::GetAttr(OrNone(), py::Name<"fLogicalCache">()));
}

Logical FileAnalysis::ScopeDefFor(const ScopeName& full_name) const {
  return py::As<Logical>(py::CallMethod(OrNone(), py::Name<"_GetScopeDefForFullName">(), full_name));
}

void FileAnalysis::SaveParseError(CStmtSpan& logical, py::Object error) const {
  std::vector<std::pair<Logical, py::Object>> errors = {{Logical(&logical), std::move(error)}};
  py::CallMethod(OrNone(), py::Name<"SaveParseErrors">(), errors);
}
