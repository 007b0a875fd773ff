// The primary scan of one module, class or function: what its own lines define, without the bodies nested in it.
#pragma once

#include <optional>
#include <span>

#include "pysource/scanning/blockreader/name_table.hpp"
#include "pysource/scanning/blockreader/per_file_info.hpp"
#include "pysource/scanning/blockreader/scanner.hpp"

class CBlockFacts;
class _CScopeStackItem;

class CSingleScopePrimaryScanner final : public _CScannerBase {
 public:
  Logical fScopeDef;            // the def or class line; empty for a module, and when the scope wasn't found
  Logical fContainingClassDef;  // of a method
  bool fFileDoesntExist = false;
  bool _fNotFound = false;
  py::Ref<CBlockFacts> fInfo;  // the result, once the scan has finished

  PY_COLLECTED(_CScannerBase, fScopeDef, fContainingClassDef, fInfo, fPerFileInfo, fAnalysis, fBody, fDecoratorLogicals)

  // On its own the scanner looks up the file and the scope's lines. It keeps the set, if there is one, up to date.
  void Init(py::Ref<CScope> scope, py::SetOf<ScopeName> incomplete_scope_set, py::Ref<CLogger> log);
  ScanState Scan(double end_time) override;
  int SaveToInfoCache(bool can_write = false);  // the info cache's answer; kAddDiscarded unless the scan has finished

 private:
  py::Ref<_CPerFileInfo> fPerFileInfo;
  FileAnalysis fAnalysis;
  Logicals fBody, fDecoratorLogicals;
};
