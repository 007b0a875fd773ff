// What tests and debugging can have counted, called and printed. None of it changes what is scanned.
#pragma once

#include "pysource/text/handles.hpp"
#include "pysource/text/statistics.hpp"

inline bool _gMemTraceEnabled = false;  // a line for each scanner that begins to wait for data
inline bool _gDbgDerivedStats = false;  // requests are counted by the site that makes them
inline py::Variable kDbgScanHook;       // called with each item before it is scanned
inline py::Variable kDbgRefineStats;    // a dict for the refinement policy's answers and the collections within bursts

void ReadDebugSwitchesFromEnvironment();

void CountQueued(const char* site, const String& scan_name, Py_ssize_t asked, Py_ssize_t added);
void _DbgReportDerived(py::Object tag, py::Object coord);
