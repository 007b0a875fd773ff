// The slot that every system thread has for this module. It holds the address of a record that names the thread's state
// object; or, when the thread state is being torn down, that state's number and a bit that no address has.
#include <stdlib.h>

#include "model.h"

namespace {

// In an interpreter without a global lock a record may be emptied by one thread while its own reads it.
class SlotLock {
 public:
  SlotLock() {
    if (needed()) py.PyMutex_Lock(reinterpret_cast<PyMutex*>(&mutex_));
  }
  ~SlotLock() {
    if (needed()) py.PyMutex_Unlock(reinterpret_cast<PyMutex*>(&mutex_));
  }

 private:
  static bool needed() { return py.pyobject_offsets.mutex >= 0; }
  static inline uint8_t mutex_;
};

bool IsNumber(void* slot) { return uintptr_t(slot) & 1; }
void* NumberOf(PyThreadState* tstate) { return reinterpret_cast<void*>(py.PyThreadState_GetID(tstate) << 1 | 1); }

void* Slot(State& s) { return s._gPerThreadTssKey ? py.PyThread_tss_get(s._gPerThreadTssKey) : nullptr; }

void Unlink(ThreadRecord* record) {
  if (record->per_thread) Body<CPerThread>(record->per_thread)._fPyTssDataPtr = nullptr;
  *record = {};
}

void DropSlot(State& s) {
  void* slot = Slot(s);
  if (!slot || IsNumber(slot)) return;
  py.PyThread_tss_set(s._gPerThreadTssKey, nullptr);
  Unlink(static_cast<ThreadRecord*>(slot));
  free(slot);
}

}  // namespace

Owned SlotGet(State& s) {
  SlotLock lock;
  void* slot = Slot(s);
  if (!slot || IsNumber(slot)) return {};
  auto* record = static_cast<ThreadRecord*>(slot);
  if (record->per_thread && record->tstate == py.PyThreadState_Get() &&
      Body<CPerThread>(record->per_thread).resets == s.resets) [[likely]]
    return Owned(NewRef(record->per_thread));
  DropSlot(s);
  return {};
}

// Without memory or a slot the thread does without.
void SlotStore(State& s, PyObject* per_thread) {
  auto* record = static_cast<ThreadRecord*>(calloc(1, sizeof(ThreadRecord)));
  if (!record) return;
  SlotLock lock;
  DropSlot(s);
  if (!s._gPerThreadTssKey || py.PyThread_tss_set(s._gPerThreadTssKey, record) != 0) return free(record);
  auto& thread = Body<CPerThread>(per_thread);
  if (thread._fPyTssDataPtr) *thread._fPyTssDataPtr = {};  // in another thread's slot, which frees it
  thread._fPyTssDataPtr = record;
  *record = {per_thread, py.PyThreadState_Get()};
}

void SlotClear(State& s) {
  SlotLock lock;
  DropSlot(s);
}

void SlotDetach(State& s, CPerThread& thread) {
  SlotLock lock;
  ThreadRecord* record = thread._fPyTssDataPtr;
  if (!record) return;
  if (record == Slot(s)) return DropSlot(s);
  Unlink(record);
  // The thread that has it in its slot frees it. A child that was just forked has no other threads.
  if (py.cached_pid != s._gThisProcessPid) free(record);
}

void SlotMarkEnding(State& s) {
  SlotLock lock;
  DropSlot(s);
  if (s._gPerThreadTssKey) py.PyThread_tss_set(s._gPerThreadTssKey, NumberOf(py.PyThreadState_Get()));
}

bool IsEnding(State& s) {
  void* slot = Slot(s);
  return IsNumber(slot) && slot == NumberOf(py.PyThreadState_Get());
}
