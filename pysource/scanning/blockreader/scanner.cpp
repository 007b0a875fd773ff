#include "pysource/scanning/blockreader/scanner.hpp"

ScanState CScanner::Scan(double) { py::Raise(PyExc_NotImplementedError); }

void _CScannerBase::Init(py::Ref<CScope> scope, String scan_name, py::Ref<CLogger> log) {
  static py::Variable signals;
  if (!signals) signals = py::MakeTuple(py::ToPython("scan-state-changed"));
  CDestroyable::Init(signals.get());
  fScanState = kReadyToScan;
  _fScanCalled = false;
  _fLog = log ? std::move(log) : py::New<CLogger>();
  fScope = std::move(scope);
  fScanName = std::move(scan_name);
  LogState(fScanState);
}

void _CScannerBase::_SetScanState(ScanState state) {
  if (state == fScanState) return;
  LogState(state);
  fScanState = std::move(state);
  Emit(this, py::Name<"scan-state-changed">(), self());
}

void _CScannerBase::LogState(const ScanState& state) const {
  const CScope& scope = ScannedScope();
  Log().Log1("Scan state changed to %s for %r scope: %r scan: %r", state, scope.loc, scope.name, fScanName);
}
