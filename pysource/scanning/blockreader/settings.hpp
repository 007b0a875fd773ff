// The scanners' switches, and what they print and count for whoever is debugging them.
#pragma once

#include "pysource/text/handles.hpp"

inline constexpr bool kVerboseLogging = false;
inline constexpr bool kSaveLiteralText = false;          // in the records of literals passed as arguments
inline constexpr Py_ssize_t kMaxDerivedMergedKeys = 20;  // scans that teach a scope; others add only what few have set

// The IDE may change these two.
inline bool kSpecializeGenericsFromArgs = false;  // items.append(1) makes items a list[int]
inline bool kLazyCalledArgEvaluation = true;      // arguments are kept as text, and resolved when somebody asks

// Called behind each derived scan of a file, or of one scope alone, with the file, the times of the files that it has
// read, the names of the imports that it followed, and whether it was all of the file. Whoever keeps that knows when to
// scan again, also what has learned nothing.
inline py::Variable gReadingsListener;  // of the IDE; empty while nobody listens

// ---- statistics of the secondary scans, kept in the caller's dict: ("scan-dup", event) -> count

extern py::Variable _gDbgScanStats;                  // empty while none are kept
extern py::Variable _gDbgSeenCalled, _gDbgSeenArgs;  // sets of what was counted in this slice

// What the scanners call. While statistics are kept they go to the module's functions below, which Python may replace.
void CountScanHit(std::string_view event);
void CountScanEvent(std::string_view event, const py::Variable& seen, std::string_view key);

void _DbgSetScanStats(PyObject* stats);
void _DbgCountScanHit(PyObject* event);
void _DbgCountScanEvent(PyObject* event, PyObject* seen, PyObject* key);  // a key seen before counts as "-dup", too
