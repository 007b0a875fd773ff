// A capsule in the thread-state dict holds the thread's state object and is told when the thread ends.
#include "model.h"

namespace {

// Whatever is registered under the thread's id by now: only the capsule's own object goes. One that reset() took out is
// left as it is, since the debug server may still have to resume the thread with it.
void DiscardPerThread(State& s, PyObject* self) {
  Operation operation(s, "Exception in CPerThread_DiscardPerThread_direct()\n");
  Owned threads = ClassAttribute(s, kPerThread, "_fPerThreadDict"), id = Read(self, Body<CPerThread>(self).fThreadId);
  Owned registered = CallMethod(threads, "get", id);
  if (!registered || registered != self) return;
  CallMethod(threads, "pop", id);
  FinishThread(s, self);
}

void CapsuleDestructor(PyObject* capsule) {
  SavedError error;
  Owned self(static_cast<PyObject*>(py.PyCapsule_GetPointer(capsule, nullptr)));
  Owned module = self ? Read(self, Body<CPerThread>(self).mod) : Owned();
  if (module) {
    State& s = *StateOf(module);
    NoteEndOfThreadState(s, self);
    Operation operation(s, "Exception in CPerThread_CapsuleDestructor()\n");
    if (s.class_types[kPerThread]) DiscardPerThread(s, self);
  }
  py.PyErr_Clear();
}

PyObject* ThreadStateDict() {
  PyObject* dict = py.PyThreadState_GetDict();
  return dict ? dict : Raise(py.PyExc_RuntimeError, "No PyThreadState dict");
}

}  // namespace

bool CreateThreadEndClasses(State&) { return true; }

bool WatchThreadEnd(State& s, PyObject* self) {
  Operation operation(s, "Failure in CPerThread_TryRegisterThreadStateDictCapsule_direct()\n");
  auto& o = Body<CPerThread>(self);
  int own = o.thread_dict ? 0 : AreEqual(Read(self, o.fThreadId), CurrentIdent());
  if (own <= 0) return own == 0;
  PyObject* dict = ThreadStateDict();
  if (!dict) return false;
  Owned capsule(py.PyCapsule_New(self, nullptr, CapsuleDestructor));
  if (!capsule) return false;
  IncRef(self);  // the capsule's
  o.thread_dict = dict;
  return py.PyDict_SetItem(dict, s._gThreadStateDictKey, capsule) == 0;
}

Owned RegisterThread(State& s, PyObject* self, bool replace) {
  Owned threads = ClassAttribute(s, kPerThread, "_fPerThreadDict"), id = Read(self, Body<CPerThread>(self).fThreadId);
  if (!WatchThreadEnd(s, self) || !threads || !id) return {};
  if (!replace) return CallMethod(threads, "setdefault", id, self);
  return Owned::Share(py.PyObject_SetItem(threads, id, self) == 0 ? self : nullptr);
}

Owned PerThreadOfThreadStateDict(State& s) {
  PyObject* dict = ThreadStateDict();
  PyObject* capsule = dict ? py.PyDict_GetItem(dict, s._gThreadStateDictKey) : nullptr;
  auto* self = static_cast<PyObject*>(capsule ? py.PyCapsule_GetPointer(capsule, nullptr) : nullptr);
  bool in_use = self && Body<CPerThread>(self).resets == s.resets && Body<CPerThread>(self).mod;
  return Owned::Share(in_use ? self : nullptr);
}

bool MayCreateThread(State&, PyObject*) { return true; }

void FinishThread(State& s, PyObject* self) {
  SlotDetach(s, Body<CPerThread>(self));
  ClearFields(self, &Body<char>(self), s.classes[kPerThread]->fields, false);
}

bool ForgetThreads(State& s) {
  SlotClear(s);
  PyObject* dict = py.PyThreadState_GetDict();
  if (dict && py.PyDict_DelItem(dict, s._gThreadStateDictKey) != 0) py.PyErr_Clear();
  return true;
}

bool ForgetBusyThreads(State&) { return true; }
