// The functions and constants that both modules show.
#include "model.h"

namespace {

constexpr const char* kNoName = nullptr;  // a parameter that eventsentry takes by position only
constexpr const char* kNoLine = nullptr;

PyObject* NoneIf(bool done) { return done ? NewNone() : nullptr; }

PyObject* Dprintf(State& s, const Value* a) {
  if (!IsLogged(s, a[0].n)) return NewNone();
  Owned text = IsInstance(a[1].o, py.PyUnicode_Type_ptr) ? Owned(NewRef(a[1].o)) : Call(a[1].o);
  if (text && !IsInstance(text, py.PyUnicode_Type_ptr))
    return Raise(py.PyExc_TypeError, "s must be a string or a callable that returns a string");
  return NoneIf(text && Log(s, a[0].n, "%U", text.get()));
}

PyObject* SetInternalPathnameDict(State& s, const Value* a) {
  Write(s.module, s._gInternalPathnameDict, a[0].o);
  return NewNone();
}

PyObject* KindOfPathname(State& s, const Value* a) {
  PathnameKind kind = GetPathnameKind(s, a[0].o);
  return kind == kNoText ? nullptr : Int(kind).release();
}

PyObject* AnswerIsInternalFrame(State& s, const Value* a) {
  int internal = IsInternalFrame(s, a[0].o);
  return internal < 0 ? nullptr : py.PyBool_FromLong(internal);
}

PyObject* NonInternalFrame(State& s, const Value* a) {
  int64_t count = IsNone(a[0].o) ? 0 : py.PyLong_AsLongLong(a[0].o);
  if (kFrameCountsHave32Bits) count = int32_t(count);
  if (count == -1 && py.PyErr_Occurred()) {
    if (kFrameCountsHave32Bits || !Pending(py.PyExc_OverflowError)) return nullptr;
    py.PyErr_Clear();
    count = py.PyObject_RichCompareBool(a[0].o, Int(0), Py_GT) ? INT64_MAX : 0;
  }
  return GetNonInternalFrame(s, count).release();
}

bool EnterProcess(State& s) {
  if (s._gThisProcessPid != py.cached_pid && !ForgetBusyThreads(s)) return false;
  s._gThisProcessPid = py.cached_pid;
  return true;
}

// State objects of the program's code and threads stay where they are; by their count the next event knows them as old.
// It goes up last, as other threads may enter something in tables that are yet to be emptied.
PyObject* Reset(State& s, const Value*) {
  bool done = EnterProcess(s) && ResetLog(s) && ResetPathnames(s) && ResetClass(s, kPerFile) &&
              ResetClass(s, kPerCodeObject) && ForgetThreads(s) && ResetClass(s, kPerThread);
  ++s.resets;
  return NoneIf(done);
}

constexpr Function kFunctions[] = {
    {"set_dprintf_file",
     [](State& s, const Value* a) { return NoneIf(SetLogFile(s, a[0].o, a[1], a[2])); },
     kPlain,
     {{Either(kNoName, "f"), kAny},
      {Either(kNoName, "fileno"), Either(kWord, kAny)},
      {Either(kNoName, "win32_handle"), Either(kWord, kAny)}},
     kNoLine,
     kNotLogged,
     Either(
         "Set the dprintf file. Args are (file_obj, fileno, win32_handle), Invalid fileno is -1; invalid win32_handle "
         "is 0",
         kNoDoc)},
    {"set_dprintf_mask",
     [](State& s, const Value* a) { return NoneIf(SetLogMask(s, a[0].n)); },
     kPlain,
     {{Either(kNoName, "mask"), Either(kInt, kWord)}},
     kNoLine,
     kNotLogged,
     Either("Set the dprintf mask -- use bitwise or'd (|'d) kLog* constants", kNoDoc)},
    {"get_dprintf_mask",
     [](State& s, const Value*) { return Int(GetLogMask(s)).release(); },
     kPlain,
     {},
     kNoLine,
     kNotLogged,
     Either("Set the dprintf mask -- use bitwise or'd (|'d) kLog* constants", kNoDoc)},
    {"dprintf",
     Dprintf,
     kPlain,
     {{"domain", Either(kInt, kWord)}, {"s", kAny}},
     "Failure in dprintf_wrap()\n",
     kItsOwn,
     Either(
         "dprintf(domain: int, s: str | callable) -- writes s to dprintf log if enabled for given domain. The s arg "
         "mayy "
         "be a callback to be called if domain is enabled; callable will be called w/o args and needs to return a str",
         kNoDoc)},
    {"lookup_canonical_pathname",
     [](State& s, const Value* a) { return LookupCanonicalPathname(s, a[0].o, a[1].o).release(); },
     kPlain,
     {{"pathname", kStr}, {"checksum", kStrOrNone, kNone}}},
    {"register_canonical_pathname",
     [](State& s, const Value* a) { return RegisterCanonicalPathname(s, a[0].o, a[1].o, a[2].o).release(); },
     kPlain,
     {{"pathname", kStr}, {"checksum", kStrOrNone, kNone}, {"kind", Either(kEnd, kIntOrNone), kNone}}},
    {"get_canonical_pathname",
     [](State& s, const Value* a) { return GetCanonicalPathname(s, a[0].o, a[1].o).release(); },
     kPlain,
     {{"pathname", kStr}, {"checksum", kStrOrNone, kNone}},
     "Failure in get_canonical_pathname()\n",
     kItsOwn},
    {"set_checksum_callback",
     [](State& s, const Value* a) { return NoneIf(SetChecksumCallback(s, a[0].o)); },
     kPlain,
     {{"callback", kAny}},
     "Failure in set_checksum_callback()\n",
     kItsOwn},
    {"get_checksum_callback", [](State& s, const Value*) { return GetChecksumCallback(s).release(); }, kPlain, {}},
    {"SetInternalPathnameDict",
     SetInternalPathnameDict,
     kPlain,
     {{"d", kDict}},
     "Exception in SetInternalPathnameDict\n",
     kAllFailures},
    {"IsInternalFrame",
     AnswerIsInternalFrame,
     kPlain,
     {{Either("frame", "f"), kAny}},
     "Exception in IsInternalFrame\n",
     kAllFailures},
    {"GetNonInternalFrame",
     NonInternalFrame,
     kPlain,
     {{Either("back_count", "depth"), kIntOrNone, kNone}},
     "Exception in GetNonInternalFrame\n",
     kAllFailures},
    {"GetPathnameKind", KindOfPathname, kPlain, {{"pathname", kStr}}, "Exception in GetPathnameKind\n", kAllFailures},
    {"UpdateThisProcessPid",
     [](State& s, const Value*) { return NoneIf(EnterProcess(s)); },
     kPlain,
     {},
     "Exception in UpdateThisProcessPid\n",
     kAllFailures},
    {"AddToThreadStateTracing",
     [](State& s, const Value* a) { return NoneIf(AddToThreadStateTracing(s, a[0].o)); },
     kPlain,
     {{"count", kIntObject}},
     "Exception in AddToThreadStateTracing\n",
     kAllFailures},
    {"reset", Reset, kPlain, {}, "Exception in eventsentry_reset\n", kAllFailures},
};

constexpr struct {
  const char* name;
  int value;
} kConstants[] = {
    {"kLogOther", kLogOther},
    {"kLogFilenames", kLogFilenames},
    {"kLogCore", kLogCore},
    {"kLogBreakpoints", kLogBreakpoints},
    {"kLogExceptions", kLogExceptions},
    {"kLogIO", kLogIO},
    {"kLogInternalFailures", kLogInternalFailures},
    {"kLogThreading", kLogThreading},
    {"kLogInitialMonitoringCallbacks", kLogInitialMonitoringCallbacks},
    {"kLogSecondMonitoringCallbacks", kLogSecondMonitoringCallbacks},
    {"kRegularPathname", kRegularPathname},
    {"kFrozenImportLibPathname", kFrozenImportLibPathname},
    {"kPseudoPathname", kPseudoPathname},
    {"kVexaShellPathname", kVexaShellPathname},
};

}  // namespace

bool CallUnobserved(State& s, PyObject* callback, PyObject* o) {
  Operation operation(s, "Exception in CallNewObjectCallback_direct\n");
  if (!callback) return Missing();
  if (IsNone(callback)) return true;
  if (!AddToThreadStateTracing(s, 1)) return false;
  if (Call(callback, o)) return AddToThreadStateTracing(s, -1);
  Owned error(py.PyErr_GetRaisedException());
  Handling handling(error);
  if (AddToThreadStateTracing(s, -1)) py.PyErr_SetRaisedException(error.release());
  return false;
}

bool AddFunctions(State& s, std::span<const Function> functions) {
  for (const Function& function : functions) {
    if (!AddToModule(s, function.name, MakeFunction(s, function))) return false;
  }
  return true;
}

bool AddSharedFunctions(State& s) {
  for (const auto& constant : kConstants) {
    if (!AddToModule(s, constant.name, Int(constant.value))) return false;
  }
  return AddFunctions(s, kFunctions);
}
