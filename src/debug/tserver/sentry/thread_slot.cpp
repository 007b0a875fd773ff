// The slot that every system thread has for this module. It holds the address of a record that names the thread's state
// object; or, when the thread state is being torn down, that state's number and a bit that no address has.
//
// Any thread may put a state object out of use. Under a global lock it empties the record, which borrows the object.
// Without one the record's own thread may free it at the same moment, so the object only forgets the record; that has a
// reference, which goes when its thread looks again.
#include <stdlib.h>

#include "model.h"

namespace {

bool RecordsHaveReferences() { return py.pyobject_offsets.mutex >= 0; }

bool IsNumber(void* slot) { return uintptr_t(slot) & 1; }
void* NumberOf(PyThreadState* tstate) { return reinterpret_cast<void*>(py.PyThreadState_GetID(tstate) << 1 | 1); }

void* Slot(State& s) { return s._gPerThreadTssKey ? py.PyThread_tss_get(s._gPerThreadTssKey) : nullptr; }

void Free(ThreadRecord* record) {
  Owned per_thread(RecordsHaveReferences() ? record->per_thread : nullptr);
  free(record);
}

}  // namespace

void SlotClear(State& s) {
  void* slot = Slot(s);
  if (!slot || IsNumber(slot)) return;
  py.PyThread_tss_set(s._gPerThreadTssKey, nullptr);
  auto* record = static_cast<ThreadRecord*>(slot);
  if (record->per_thread) {
    auto& thread = Body<CPerThread>(record->per_thread);
    if (thread._fPyTssDataPtr == record) SlotForget(thread);
  }
  Free(record);
}

Owned SlotGet(State& s) {
  void* slot = Slot(s);
  if (!slot || IsNumber(slot)) return {};
  auto* record = static_cast<ThreadRecord*>(slot);
  if (record->per_thread) {
    auto& thread = Body<CPerThread>(record->per_thread);
    if (thread._fPyTssDataPtr == record && record->tstate == py.PyThreadState_Get() && thread.resets == s.resets)
        [[likely]]
      return Owned(NewRef(record->per_thread));
  }
  SlotClear(s);
  return {};
}

// Without memory or a slot the thread does without.
void SlotStore(State& s, PyObject* per_thread) {
  auto* record = static_cast<ThreadRecord*>(calloc(1, sizeof(ThreadRecord)));
  if (!record) return;
  SlotClear(s);
  if (!s._gPerThreadTssKey || py.PyThread_tss_set(s._gPerThreadTssKey, record) != 0) return free(record);
  auto& thread = Body<CPerThread>(per_thread);
  SlotForget(thread);  // which may be in another thread's slot
  if (RecordsHaveReferences()) IncRef(per_thread);
  *record = {per_thread, py.PyThreadState_Get()};
  thread._fPyTssDataPtr = record;
}

void SlotForget(CPerThread& thread) {
  ThreadRecord* record = thread._fPyTssDataPtr;
  thread._fPyTssDataPtr = nullptr;
  if (record && !RecordsHaveReferences()) *record = {};
}

void SlotDetach(State& s, CPerThread& thread) {
  ThreadRecord* record = thread._fPyTssDataPtr;
  if (!record) return;
  if (record == Slot(s)) return SlotClear(s);
  SlotForget(thread);
  // The thread that has it in its slot frees it. A child that was just forked has no other threads.
  if (py.cached_pid != s._gThisProcessPid) Free(record);
}

void SlotMarkEnding(State& s) {
  SlotClear(s);
  if (s._gPerThreadTssKey) py.PyThread_tss_set(s._gPerThreadTssKey, NumberOf(py.PyThreadState_Get()));
}

bool IsEnding(State& s) {
  void* slot = Slot(s);
  PyThreadState* tstate = py.PyThreadState_Get();
  // After a reset() nothing marks the end of a thread that has had no event since. Its state may tell.
  return (IsNumber(slot) && slot == NumberOf(tstate)) || HasFlag(tstate, kFinalizing);
}
