// What all scanners share. Their owner calls Scan until it answers something else than kTimedOut, and ends them with
// destroy(). One that waits for its file's text says that it can go on by the signal "scan-state-changed".
#pragma once

#include "pysource/records/namefacts/scope.hpp"
#include "pysource/text/quickreach/quickreach.hpp"
#include "vexabase/destroyable/destroyable.hpp"

// One of the six objects below, compared by identity.
class ScanState : public py::Handle {
 public:
  using Handle::Handle;
  friend bool operator==(const ScanState& a, const ScanState& b) { return a.get() == b.get(); }
};

struct NamedScanState {
  py::Variable object;  // a CNamedConstant, made when the module starts
  operator ScanState() const { return ScanState(object.value); }
};
inline constinit NamedScanState kReadyToScan;
inline constinit NamedScanState kWaitingForData;  // the file's text is still being read
inline constinit NamedScanState kFinishedScanning;
inline constinit NamedScanState kScanAbandoned;    // the text changed under the scan, or can't be had
inline constinit NamedScanState kTimedOut;         // these two are answers of Scan, and never a scanner's state
inline constinit NamedScanState kWaitingForScans;  // see GetNeedsScanLocs

inline bool HasEnded(const ScanState& state) { return state == kFinishedScanning || state == kScanAbandoned; }

class CScanner : public CDestroyable {
 public:
  virtual ScanState Scan(double end_time);  // goes on where the last call stopped

  template <class T>
  struct FromPython : CDestroyable::FromPython<T> {
    PY_OVERRIDES(ScanState, Scan, (double end_time), (end_time))
  };
};

class _CScannerBase : public CScanner {
 public:
  ScanState fScanState;
  bool _fScanCalled = false;
  py::Ref<CLogger> _fLog;
  py::Ref<CScope> fScope;  // "*" for a whole file
  String fScanName;

  PY_COLLECTED(CScanner, fScanState, _fLog, fScope)

  void Init(py::Ref<CScope> scope, String scan_name, py::Ref<CLogger> log);  // without a log it is silent
  virtual void _SetScanState(ScanState state);

  template <class T>
  struct FromPython : CScanner::FromPython<T> {
    PY_OVERRIDES(void, _SetScanState, (ScanState state), (state))
  };

 protected:
  CScope& ScannedScope() const { return fScope.For("loc"); }
  CLogger& Log() const { return _fLog.For("Log1"); }

 private:
  void LogState(const ScanState& state) const;
};

// PY_OVERRIDES for an operation that is private to its class: Python has it as _Class__name.
#define PY_OVERRIDES_PRIVATE(Class, Result, name, parameters, arguments)                                            \
  Result name parameters override {                                                                                 \
    if (::py::Object method = ::py::FindOverride(this->self(), ::py::Name<"_" #Class "__" #name>(), ::py::type<T>)) \
      return ::py::Override<Result>{method} arguments;                                                              \
    return T::name arguments;                                                                                       \
  }
