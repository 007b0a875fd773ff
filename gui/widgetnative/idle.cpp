#include "gui/widgetnative/idle.hpp"

#include <QTimerEvent>
#include <algorithm>
#include <map>
#include <vector>

struct CIdleEntry {
  int fPriority;
  quint64 fIdleId;
  int fRunning;  // calls of it in progress: it is never entered twice
  py::Object fCallback;
};

struct CPriorityGroup {
  int fPriority;
  int fBusy = 0;                     // while above 0 somebody stands in this group, and it is not freed
  std::vector<CIdleEntry> fEntries;  // by id
};

constexpr int kFallbackInterval = 50;  // ms

class VexaGuiIdleCallbackSupport::Queue {
 public:
  explicit Queue(QObject* owner) : fOwner(owner) {}

  QObject* fOwner;  // null when the object is gone; whoever called Python asks before going on
  py::Object fIdleEndedCallback;
  int fDepth = 0;                                                // idle runs in progress, one inside the other
  std::vector<int> fTimerIds;                                    // the timer at k drives a run that starts at depth k
  std::vector<std::unique_ptr<CPriorityGroup>> fPriorityGroups;  // by priority
  quint64 fNextIdleId = 1;
  std::map<quint64, int> fPriorityById;
  bool fBlocked = false;
  bool fEnableDebugLogging = false;
  int fFallbackTimerId = 0;
  bool fZeroTimerFired = false;

  void SetTimerCount(size_t count) {
    if (!fOwner) return;
    while (fTimerIds.size() > count) {
      fOwner->killTimer(fTimerIds.back());
      fTimerIds.pop_back();
    }
    while (fTimerIds.size() < count) fTimerIds.push_back(fOwner->startTimer(0, Qt::CoarseTimer));
    if (fTimerIds.empty() && fFallbackTimerId) {
      fOwner->killTimer(std::exchange(fFallbackTimerId, 0));
      fZeroTimerFired = false;
    } else if (!fTimerIds.empty() && !fFallbackTimerId)
      fFallbackTimerId = fOwner->startTimer(kFallbackInterval, Qt::CoarseTimer);
  }

  auto GroupPlace(int priority) {
    return std::ranges::lower_bound(fPriorityGroups, priority, {}, [](auto& group) { return group->fPriority; });
  }
  CPriorityGroup* FindGroup(int priority, bool create) {
    auto place = GroupPlace(priority);
    if (place != fPriorityGroups.end() && (*place)->fPriority == priority) return place->get();
    if (!create) return nullptr;
    auto group = std::make_unique<CPriorityGroup>();
    group->fPriority = priority;
    return fPriorityGroups.insert(place, std::move(group))->get();
  }
  static size_t FindEntry(const CPriorityGroup& group, quint64 id) {
    return std::ranges::lower_bound(group.fEntries, id, {}, &CIdleEntry::fIdleId) - group.fEntries.begin();
  }

  bool DropGroupIfIdle(CPriorityGroup& group) {
    if (!group.fEntries.empty() || group.fBusy) return false;
    fPriorityGroups.erase(GroupPlace(group.fPriority));
    if (fPriorityGroups.empty()) SetTimerCount(0);
    return true;
  }

  void EndEntry(CPriorityGroup& group, size_t b) {
    PythonLock lock;
    quint64 id = group.fEntries[b].fIdleId;
    py::Object callback = std::move(group.fEntries[b].fCallback), ended = fIdleEndedCallback;
    group.fEntries.erase(group.fEntries.begin() + b);
    ++group.fBusy;
    if (ended) {
      py::Object number = py::Object::Adopt(PyLong_FromUnsignedLongLong(id));
      if (number) py::Object::Adopt(PyObject_CallOneArg(ended.get(), number.get()));
      PrintError();
    }
    callback = {};
    --group.fBusy;
    DropGroupIfIdle(group);
  }

  // Calls the callables that stand in the group now, each once; returns how many.
  int RunGroup(CPriorityGroup& group) {
    auto& entries = group.fEntries;
    if (entries.empty()) return 0;
    ++group.fBusy;
    const quint64 last = entries.back().fIdleId;
    int called = 0;
    for (size_t b = 0; b < entries.size() && entries[b].fIdleId <= last;) {
      if (entries[b].fRunning) {
        ++b;
        continue;
      }
      const quint64 id = entries[b].fIdleId;
      ++entries[b].fRunning;
      bool keep = RunIdleCallback(entries[b]);
      ++called;
      if (!fOwner) break;
      b = FindEntry(group, id);  // Python ran: entries may have come and gone
      if (b == entries.size()) break;
      if (entries[b].fIdleId != id) continue;
      --entries[b].fRunning;
      if (keep) ++b;
      else EndEntry(group, b);
      if (!fOwner) break;
    }
    --group.fBusy;
    return called;
  }

  bool RunIdleCallback(const CIdleEntry& entry) {
    PythonLock lock;
    py::Object callback = entry.fCallback;
    if (fEnableDebugLogging) Log(PyUnicode_FromFormat("Calling idle: %R\n", callback.get()));
    py::Object result = py::Object::Adopt(PyObject_CallNoArgs(callback.get()));
    int truth = result ? PyObject_IsTrue(result.get()) : -1;
    PrintError();
    if (fEnableDebugLogging) Log(PyUnicode_FromFormat("Idle returned %d\n", truth));
    return truth == 1;
  }
  static void Log(PyObject* made) {
    py::Object line = py::Object::Adopt(made);
    PyObject* stream = PySys_GetObject("stdout");
    if (line && stream) PyFile_WriteObject(line.get(), stream, Py_PRINT_RAW);
    PrintError();
  }

  void Run() {  // the first group, by priority, in which something can run
    const int depth = fDepth;
    fDepth = depth + 1;
    SetTimerCount(depth + 2);  // the second for an event loop that a callable opens
    for (size_t i = 0; i < fPriorityGroups.size();) {
      CPriorityGroup& group = *fPriorityGroups[i];
      int called = RunGroup(group);
      if (!fOwner) return;
      if (!DropGroupIfIdle(group)) ++i;
      if (called > 0) break;
    }
    fDepth = depth;
  }

  void End() {  // the object goes; callables that are left are neither called nor reported
    SetTimerCount(0);
    fOwner = nullptr;
    Release(fIdleEndedCallback);
    for (auto& group : fPriorityGroups)
      for (auto& entry : group->fEntries) Release(entry.fCallback);
  }
};

VexaGuiIdleCallbackSupport::VexaGuiIdleCallbackSupport(PyObject* callback) : fQueue(std::make_shared<Queue>(this)) {
  fQueue->fIdleEndedCallback = py::Object::Share(callback);
}
VexaGuiIdleCallbackSupport::~VexaGuiIdleCallbackSupport() { fQueue->End(); }

quint64 VexaGuiIdleCallbackSupport::AddCallback(PyObject* callback, int priority) {
  const quint64 id = fQueue->fNextIdleId++;
  fQueue->FindGroup(priority, true)->fEntries.push_back({priority, id, 0, py::Object::Share(callback)});
  fQueue->fPriorityById[id] = priority;
  fQueue->SetTimerCount(fQueue->fDepth + 1);
  return id;
}

bool VexaGuiIdleCallbackSupport::RemoveCallback(quint64 idle_id) {
  std::shared_ptr<Queue> queue = fQueue;
  auto found = queue->fPriorityById.find(idle_id);
  if (found == queue->fPriorityById.end()) return false;
  CPriorityGroup* group = queue->FindGroup(found->second, false);
  queue->fPriorityById.erase(found);
  if (!group) return false;
  size_t b = Queue::FindEntry(*group, idle_id);
  if (b == group->fEntries.size() || group->fEntries[b].fIdleId != idle_id) return false;
  queue->EndEntry(*group, b);
  return true;
}

void VexaGuiIdleCallbackSupport::SetBlocked(bool blocked) { fQueue->fBlocked = blocked; }
bool VexaGuiIdleCallbackSupport::GetBlocked() const { return fQueue->fBlocked; }
void VexaGuiIdleCallbackSupport::SetEnableDebugLogging(bool enable) { fQueue->fEnableDebugLogging = enable; }
bool VexaGuiIdleCallbackSupport::GetEnableDebugLogging() const { return fQueue->fEnableDebugLogging; }

void VexaGuiIdleCallbackSupport::timerEvent(QTimerEvent* e) {
  std::shared_ptr<Queue> queue = fQueue;
  Queue& q = *queue;
  if (q.fBlocked || !q.fIdleEndedCallback) return;
  const int timer = e->timerId(), depth = q.fDepth;
  if (timer == q.fFallbackTimerId && depth == 0) {  // it only steps in where the other timers are not delivered
    if (std::exchange(q.fZeroTimerFired, false)) return;
  } else if (size_t(depth) < q.fTimerIds.size() && timer == q.fTimerIds[depth]) {
    if (depth == 0) q.fZeroTimerFired = true;
  } else return;
  q.Run();
}
