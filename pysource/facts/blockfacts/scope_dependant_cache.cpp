// The cache's store: finding, adding, removing and trimming. Who depends on what is in scope_dependencies.cpp.
#include "pysource/facts/blockfacts/scope_dependant_cache.hpp"

#include <bit>

#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/diagnostics.hpp"
#include "pysource/records/namefacts/fully_scoped_name.hpp"

namespace {

constexpr size_t kMostSlotsMoved = 1024;
constexpr Py_ssize_t kMostSlotsReserved = 1 << 17;

bool IsPair(PyObject* key) { return PyTuple_Check(key) && PyTuple_GET_SIZE(key) == 2; }

// A pair's hash is made of its items' in a way of our own, so that it is found without being made.
Py_hash_t HashOfPair(PyObject* first, PyObject* second) {
  return Py_hash_t(std::rotl(size_t(py::Hash(first)), 17) ^ size_t(py::Hash(second)));
}
Py_hash_t HashOfKey(PyObject* key) {
  if (auto* term = py::NativeOrNull<CFullyScopedName>(key)) return Py_hash_t(HashOf(Term(term)));
  return IsPair(key) ? HashOfPair(PyTuple_GET_ITEM(key, 0), PyTuple_GET_ITEM(key, 1)) : py::Hash(key);
}

bool Same(PyObject* a, PyObject* b) { return a == b || py::Equal(a, b); }

}  // namespace

// ---- beginning and end

void CScopeDependantCache::Init(String name, int cache_size, bool watch_for_changes, bool track_incomplete_changes) {
  if (class_connections_) destroy();
  fName = std::move(name);
  fModified = _fEnableValidityChecks = false;
  fLogIfInKeyRepr = {};
  _fTrackIncompleteChanges = track_incomplete_changes;
  _fTrimCount = cache_size;
  _fNextSerial = _fNextGid = 0;
  class_connections_ = decltype(class_connections_)::New();
  if (watch_for_changes) WatchForChanges();
}

void CScopeDependantCache::destroy() {
  for (auto [cls, handler] : decltype(class_connections_)(class_connections_))
    py::Ask<"class_disconnect">(cls, handler);
  Clear();
}

void CScopeDependantCache::Clear() {
  if (fLogIfInKeyRepr)
    for (const Entry& entry : Entries()) ReportKey("Clearing %S cache that contains %U", entry.key);
  Empty();
  if (py::Object tag = std::exchange(idle_trim_tag_, {}))
    py::Ask<"idle_remove">(BlockFactsGlobal(py::Name<"timeout">()), tag);
}

void CScopeDependantCache::Empty() {
  auto slots = std::exchange(slots_, {});
  auto outdated = std::exchange(outdated_, {});
  auto index = std::exchange(index_, {});
  auto interned = std::exchange(_fInternedScopesSeen, {});
  slot_for_hash_ = {};
  newest_ = oldest_ = first_free_ = kNoSlot;
  size_ = _fLiveEdges = _fStaleEdges = 0;
  ++changes_;
}

int CScopeDependantCache::VisitReferences(visitproc visit, void* arg) {
  for (const Slot& slot : slots_)
    if (int stop = slot.is_collected ? py::VisitEach(visit, arg, slot.key, slot.value) : 0) return stop;
  return py::VisitEach(visit, arg, fLogIfInKeyRepr, idle_trim_tag_, class_connections_);
}

void CScopeDependantCache::DropReferences() {
  Empty();
  fLogIfInKeyRepr = idle_trim_tag_ = {};
  class_connections_ = {};
}

// ---- slots

template <class Matches>
CScopeDependantCache::SlotIndex CScopeDependantCache::Find(Py_hash_t hash, Matches matches) {
  while (true) {
    auto first = slot_for_hash_.find(hash);
    if (first == slot_for_hash_.end()) return kNoSlot;
    const size_t changes_before = changes_;
    for (SlotIndex i = first->second;; i = slots_[i].next) {
      if (i == kNoSlot) return kNoSlot;
      bool found = matches(py::Object(slots_[i].key).get());
      if (changes_ != changes_before) break;
      if (found) return i;
    }
  }
}

CScopeDependantCache::SlotIndex CScopeDependantCache::Find(const py::Object& key, Py_hash_t hash) {
  return Find(hash, [&](PyObject* stored) { return Same(stored, key.OrNone()); });
}

void CScopeDependantCache::Unlink(SlotIndex i) {
  const Slot& slot = slots_[i];
  (slot.newer == kNoSlot ? newest_ : slots_[slot.newer].older) = slot.older;
  (slot.older == kNoSlot ? oldest_ : slots_[slot.older].newer) = slot.newer;
}

void CScopeDependantCache::LinkAsNewest(SlotIndex i) {
  slots_[i].newer = kNoSlot;
  slots_[i].older = newest_;
  (newest_ == kNoSlot ? oldest_ : slots_[newest_].newer) = i;
  newest_ = i;
}

void CScopeDependantCache::NoteUse(SlotIndex i) {
  if (i == newest_) return;
  Unlink(i);
  LinkAsNewest(i);
}

CScopeDependantCache::SlotIndex CScopeDependantCache::Occupy(Py_hash_t hash) {
  if (first_free_ == kNoSlot) {
    // Room that is never written costs nothing, while moving tens of thousands of slots is a pause.
    if (size_ == kMostSlotsMoved)
      slots_.reserve(std::clamp(2 * Py_ssize_t(_fTrimCount), Py_ssize_t(0), kMostSlotsReserved));
    slots_.emplace_back();
    first_free_ = SlotIndex(slots_.size() - 1);
  }
  SlotIndex& first_with_hash = slot_for_hash_.try_emplace(hash, kNoSlot).first->second;
  SlotIndex i = std::exchange(first_free_, slots_[first_free_].next);
  slots_[i].hash = hash;
  slots_[i].next = std::exchange(first_with_hash, i);
  LinkAsNewest(i);
  ++size_;
  return i;
}

CScopeDependantCache::Entry CScopeDependantCache::Vacate(SlotIndex i) {
  Slot& slot = slots_[i];
  auto first = slot_for_hash_.find(slot.hash);
  SlotIndex* link = &first->second;
  while (*link != i) link = &slots_[*link].next;
  *link = slot.next;
  if (first->second == kNoSlot) slot_for_hash_.erase(first);

  Unlink(i);
  slot.next = std::exchange(first_free_, i);
  slot.serial = -1;
  RetireEdge();
  --size_, ++changes_;
  return std::exchange(static_cast<Entry&>(slot), {});
}

std::vector<CScopeDependantCache::Slot> CScopeDependantCache::Entries() const {
  std::vector<Slot> entries;
  for (SlotIndex i = newest_; i != kNoSlot; i = slots_[i].older) entries.push_back(slots_[i]);
  return entries;
}

// ---- lookup

const CScopeDependantCache::Entry* CScopeDependantCache::Found(SlotIndex i) {
  const size_t changes_before = changes_;
  if (kDbgCacheStats) Count(i == kNoSlot ? "miss" : "hit", 1);
  if (i == kNoSlot || changes_ != changes_before) return nullptr;
  NoteUse(i);
  return &slots_[i];
}

const CScopeDependantCache::Entry* CScopeDependantCache::LookupInCache(const py::Object& key) {
  return Found(Find(key, HashOfKey(key.OrNone())));
}

const CScopeDependantCache::Entry* CScopeDependantCache::LookupInCache(const py::Object& first,
                                                                       const py::Object& second) {
  return Found(Find(HashOfPair(first.OrNone(), second.OrNone()), [&](PyObject* key) {
    return IsPair(key) && Same(PyTuple_GET_ITEM(key, 0), first.OrNone()) &&
           Same(PyTuple_GET_ITEM(key, 1), second.OrNone());
  }));
}

// ---- adding and removing

ScopeSet CScopeDependantCache::Intern(ScopeSet scopes) {
  if (std::ssize(_fInternedScopesSeen) > kMaxInternedScopesSeen) std::exchange(_fInternedScopesSeen, {});
  if (auto equal = _fInternedScopesSeen.find(scopes); equal != _fInternedScopesSeen.end()) return *equal;
  for ([[maybe_unused]] py::Ref<CScope> checked : scopes) continue;  // Python may have put anything in
  _fInternedScopesSeen.insert(scopes);
  return scopes;
}

bool CScopeDependantCache::HoldsAlready(SlotIndex i, const Entry& entry) {
  const Slot& slot = slots_[i];
  if (slot.scopes != entry.scopes || slot.circumstances != entry.circumstances) return false;
  return Same(py::Object(slot.value).OrNone(), entry.value.OrNone());
}

void CScopeDependantCache::AddToCache(const py::Object& key, py::Object value, ScopeSet scopes_seen,
                                      std::optional<Circumstances> circumstances) {
  AssertValid();
  Entry entry{py::Object::Share(key.OrNone()), std::move(value), Intern(std::move(scopes_seen)),
              std::move(circumstances)};
  const Py_hash_t hash = HashOfKey(entry.key.get());
  SlotIndex i = Find(entry.key, hash);
  const size_t changes_before = changes_;
  if (i != kNoSlot) {
    NoteUse(i);
    if (HoldsAlready(i, entry)) return;
  }
  if (fLogIfInKeyRepr) ReportKey("Setting key in %S cache: %U", entry.key);
  if (changes_ != changes_before) i = Find(entry.key, hash);

  const bool is_new = i == kNoSlot;
  if (is_new) i = Occupy(hash);
  else RetireEdge();
  std::swap(static_cast<Entry&>(slots_[i]), entry);
  slots_[i].serial = _fNextSerial++;
  slots_[i].is_collected =
      PyObject_GC_IsTracked(slots_[i].key.get()) || PyObject_GC_IsTracked(slots_[i].value.OrNone());
  fModified = true;
  ++changes_;
  RegisterDependencies(i);

  CompactIfStale();
  if (is_new && _fTrimCount > 0 && size_ > size_t(_fTrimCount)) ScheduleIdleTrim();
  AssertValid();
}

void CScopeDependantCache::RemoveFromCache(const py::Object& key) {
  AssertValid();
  SlotIndex i = Find(key, HashOfKey(key.OrNone()));
  if (i == kNoSlot) return;
  Vacate(i);
  AssertValid();
}

// ---- trimming

void CScopeDependantCache::Trim(Py_ssize_t count) {
  if (count <= 0) count = _fTrimCount;
  if (Py_ssize_t(size_) < count) return;
  std::exchange(_fInternedScopesSeen, {});
  for (size_t target = std::max<Py_ssize_t>(count, 0) * 3 / 4; size_ > target;) Vacate(oldest_);
  CompactIfStale();
}

void CScopeDependantCache::ScheduleIdleTrim() {
  if (size_ >= 2 * size_t(_fTrimCount)) {
    py::Object text = py::Format("CScopeDependantCache(%S has > 2 * trim count items", fName.OrNone());
    text = py::Ask<"replace">(text, "%", "%%");
    py::Call(BlockFactsGlobal(py::Name<"CriticalLog">()).get(), text);
  }
  ScheduleIdle();
}

void CScopeDependantCache::ScheduleIdle() {
  if (idle_trim_tag_) return;
  py::Object callback = py::BoundMethod<"_CScopeDependantCache__CB_IdleTrim">(this);
  idle_trim_tag_ = py::Ask<"idle_add">(BlockFactsGlobal(py::Name<"timeout">()), callback);
}

void CScopeDependantCache::OnIdleTrim() {
  idle_trim_tag_ = {};
  if (_fTrimCount > 0) Trim();
  const auto first = outdated_.end() - std::min(std::ssize(outdated_), kMostLetGoAtOnce);
  std::vector<Entry> let_go(std::make_move_iterator(first), std::make_move_iterator(outdated_.end()));
  outdated_.erase(first, outdated_.end());
  if (!outdated_.empty()) ScheduleIdle();
}

// ---- debugging

void CScopeDependantCache::ReportKey(const char* format, py::Object key) const {
  py::Object text = py::Object::Take(PyObject_Repr(key.OrNone())), wanted = fLogIfInKeyRepr;
  if (wanted && py::Check(PySequence_Contains(text.get(), wanted.get())))
    py::Print(py::Format(format, fName.OrNone(), text.get()));
}

void CScopeDependantCache::Count(const char* event, Py_ssize_t count) const {
  _DbgRecordCacheEvent(py::As<py::Dict>(kDbgCacheStats.get()), fName, String(event), count);
}
