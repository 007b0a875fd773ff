#include "gui/widgetnative/idle.hpp"

#include <QTimerEvent>
#include <algorithm>
#include <map>
#include <vector>

struct CIdleEntry {
  int priority;
  quint64 id;
  int running;  // calls of it in progress: it is never entered twice
  py::Object callback;
};

struct CPriorityGroup {
  int priority;
  int busy = 0;                     // while above 0 somebody stands in this group, and it is not freed
  std::vector<CIdleEntry> entries;  // by id
};

constexpr int kFallbackInterval = 50;  // ms

class VexaGuiIdleCallbackSupport::Queue {
 public:
  explicit Queue(QObject* owner) : owner(owner) {}

  QObject* owner;  // null when the object is gone; whoever called Python asks before going on
  py::Object ended_callback;
  int runs_in_progress = 0;                             // idle runs in progress, one inside the other
  std::vector<int> timers;                              // the timer at k drives a run that starts at depth k
  std::vector<std::unique_ptr<CPriorityGroup>> groups;  // by priority
  quint64 next_id = 1;
  std::map<quint64, int> priority_by_id;
  bool is_blocked = false;
  bool is_logging = false;
  int fallback_timer = 0;
  bool zero_timer_fired = false;

  void SetTimerCount(size_t count) {
    if (!owner) return;
    while (timers.size() > count) {
      owner->killTimer(timers.back());
      timers.pop_back();
    }
    while (timers.size() < count) timers.push_back(owner->startTimer(0, Qt::CoarseTimer));
    if (timers.empty() && fallback_timer) {
      owner->killTimer(std::exchange(fallback_timer, 0));
      zero_timer_fired = false;
    } else if (!timers.empty() && !fallback_timer)
      fallback_timer = owner->startTimer(kFallbackInterval, Qt::CoarseTimer);
  }

  auto GroupPlace(int priority) {
    return std::ranges::lower_bound(groups, priority, {}, [](auto& group) { return group->priority; });
  }
  CPriorityGroup* FindGroup(int priority, bool create) {
    auto place = GroupPlace(priority);
    if (place != groups.end() && (*place)->priority == priority) return place->get();
    if (!create) return nullptr;
    auto group = std::make_unique<CPriorityGroup>();
    group->priority = priority;
    return groups.insert(place, std::move(group))->get();
  }
  static size_t FindEntry(const CPriorityGroup& group, quint64 id) {
    return std::ranges::lower_bound(group.entries, id, {}, &CIdleEntry::id) - group.entries.begin();
  }

  bool DropGroupIfIdle(CPriorityGroup& group) {
    if (!group.entries.empty() || group.busy) return false;
    groups.erase(GroupPlace(group.priority));
    if (groups.empty()) SetTimerCount(0);
    return true;
  }

  void EndEntry(CPriorityGroup& group, size_t b) {
    PythonLock lock;
    quint64 id = group.entries[b].id;
    py::Object callback = std::move(group.entries[b].callback), ended = ended_callback;
    group.entries.erase(group.entries.begin() + b);
    ++group.busy;
    if (ended) {
      py::Object number = py::Object::Adopt(PyLong_FromUnsignedLongLong(id));
      if (number) py::Object::Adopt(PyObject_CallOneArg(ended.get(), number.get()));
      PrintError();
    }
    callback = {};
    --group.busy;
    DropGroupIfIdle(group);
  }

  // Calls the callables that stand in the group now, each once; returns how many.
  int RunGroup(CPriorityGroup& group) {
    auto& entries = group.entries;
    if (entries.empty()) return 0;
    ++group.busy;
    const quint64 last = entries.back().id;
    int called = 0;
    for (size_t b = 0; b < entries.size() && entries[b].id <= last;) {
      if (entries[b].running) {
        ++b;
        continue;
      }
      const quint64 id = entries[b].id;
      ++entries[b].running;
      bool keep = RunIdleCallback(entries[b]);
      ++called;
      if (!owner) break;
      b = FindEntry(group, id);  // Python ran: entries may have come and gone
      if (b == entries.size()) break;
      if (entries[b].id != id) continue;
      --entries[b].running;
      if (keep) ++b;
      else EndEntry(group, b);
      if (!owner) break;
    }
    --group.busy;
    return called;
  }

  bool RunIdleCallback(const CIdleEntry& entry) {
    PythonLock lock;
    py::Object callback = entry.callback;
    if (is_logging) Log(PyUnicode_FromFormat("Calling idle: %R\n", callback.get()));
    py::Object result = py::Object::Adopt(PyObject_CallNoArgs(callback.get()));
    int truth = result ? PyObject_IsTrue(result.get()) : -1;
    PrintError();
    if (is_logging) Log(PyUnicode_FromFormat("Idle returned %d\n", truth));
    return truth == 1;
  }
  static void Log(PyObject* made) {
    py::Object line = py::Object::Adopt(made);
    PyObject* stream = PySys_GetObject("stdout");
    if (line && stream) PyFile_WriteObject(line.get(), stream, Py_PRINT_RAW);
    PrintError();
  }

  void Run() {  // the first group, by priority, in which something can run
    const int depth = runs_in_progress;
    runs_in_progress = depth + 1;
    SetTimerCount(depth + 2);  // the second for an event loop that a callable opens
    for (size_t i = 0; i < groups.size();) {
      CPriorityGroup& group = *groups[i];
      int called = RunGroup(group);
      if (!owner) return;
      if (!DropGroupIfIdle(group)) ++i;
      if (called > 0) break;
    }
    runs_in_progress = depth;
  }

  void End() {  // the object goes; callables that are left are neither called nor reported
    SetTimerCount(0);
    owner = nullptr;
    Release(ended_callback);
    for (auto& group : groups)
      for (auto& entry : group->entries) Release(entry.callback);
  }
};

VexaGuiIdleCallbackSupport::VexaGuiIdleCallbackSupport(PyObject* callback) : queue_(std::make_shared<Queue>(this)) {
  queue_->ended_callback = py::Object::Share(callback);
}
VexaGuiIdleCallbackSupport::~VexaGuiIdleCallbackSupport() { queue_->End(); }

quint64 VexaGuiIdleCallbackSupport::AddCallback(PyObject* callback, int priority) {
  const quint64 id = queue_->next_id++;
  queue_->FindGroup(priority, true)->entries.push_back({priority, id, 0, py::Object::Share(callback)});
  queue_->priority_by_id[id] = priority;
  queue_->SetTimerCount(queue_->runs_in_progress + 1);
  return id;
}

bool VexaGuiIdleCallbackSupport::RemoveCallback(quint64 idle_id) {
  std::shared_ptr<Queue> queue = queue_;
  auto found = queue->priority_by_id.find(idle_id);
  if (found == queue->priority_by_id.end()) return false;
  CPriorityGroup* group = queue->FindGroup(found->second, false);
  queue->priority_by_id.erase(found);
  if (!group) return false;
  size_t b = Queue::FindEntry(*group, idle_id);
  if (b == group->entries.size() || group->entries[b].id != idle_id) return false;
  queue->EndEntry(*group, b);
  return true;
}

void VexaGuiIdleCallbackSupport::SetBlocked(bool blocked) { queue_->is_blocked = blocked; }
bool VexaGuiIdleCallbackSupport::GetBlocked() const { return queue_->is_blocked; }
void VexaGuiIdleCallbackSupport::SetEnableDebugLogging(bool enable) { queue_->is_logging = enable; }
bool VexaGuiIdleCallbackSupport::GetEnableDebugLogging() const { return queue_->is_logging; }

void VexaGuiIdleCallbackSupport::timerEvent(QTimerEvent* e) {
  std::shared_ptr<Queue> queue = queue_;
  Queue& q = *queue;
  if (q.is_blocked || !q.ended_callback) return;
  const int timer = e->timerId(), depth = q.runs_in_progress;
  if (timer == q.fallback_timer && depth == 0) {  // it only steps in where the other timers are not delivered
    if (std::exchange(q.zero_timer_fired, false)) return;
  } else if (size_t(depth) < q.timers.size() && timer == q.timers[depth]) {
    if (depth == 0) q.zero_timer_fired = true;
  } else return;
  q.Run();
}
