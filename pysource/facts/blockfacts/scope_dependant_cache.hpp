// A cache of values that were worked out from the facts of some scopes, and go when one of those changes.
//
// Values with equal dependencies form a group, and a scope lists the groups that hold it. Nothing is ever searched for
// in these lists: a value that leaves stays listed under its old serial, and a group leaves its place empty. Such
// stale edges are counted, and when they get the upper hand the lists are swept.
//
// A group can have a thousand scopes, and such a one seldom lives long. So a large group is not listed at first: it is
// searched for each scope that changes, until that has cost as much as listing it would.
#pragma once

#include <absl/container/flat_hash_map.h>
#include <absl/container/flat_hash_set.h>

#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <vector>

#include "pysource/facts/blockfacts/dependency_set.hpp"

inline constexpr Py_ssize_t kMaxInternedScopesSeen = 4096;
inline constexpr Py_ssize_t kMinStaleEdgesToCompact = 4096;
inline constexpr Py_ssize_t kMostLetGoAtOnce = 1000;  // answers, each with microseconds of destructors

// The scopes that have changed, by file. It is the argument of "scopes-modified".
using ChangedDict = py::DictOf<Location, py::SetOf<py::Ref<CScope>>>;

// Its owner calls destroy().
//
//   cache = py::New<CScopeDependantCache>();
//   cache->Init(String("bodies"), 2000);
class CScopeDependantCache final : public py::Instance {
 public:
  using Keys = std::vector<py::Object>;

  // What the cache of an inference keeps beside a result. Python sees the value as (result, reason, imports).
  struct Circumstances {
    py::Object reason;  // why the result is incomplete
    ImportSet imports;
    int room = kEnoughRoom;  // how many terms it could look for, where that was too few

    static constexpr int kEnoughRoom = std::numeric_limits<int>::max();
    friend bool operator==(const Circumstances& a, const Circumstances& b) {
      return a.reason.get() == b.reason.get() && a.imports == b.imports && a.room == b.room;
    }
  };
  struct Entry {
    py::Object key, value;
    ScopeSet scopes;
    std::optional<Circumstances> circumstances;
  };

  String fName;
  bool fModified = false;
  py::Object fLogIfInKeyRepr;  // for debugging: keys whose text holds this are printed as they come and go
  bool _fEnableValidityChecks = false;

  // A size of 0 or less: never trimmed unasked. One that watches follows the changes of scopes by itself, and is
  // cleared when import resolution changes.
  void Init(String name, int cache_size, bool watch_for_changes = true, bool track_incomplete_changes = false);
  void destroy();
  void Clear();
  void Trim(Py_ssize_t count = -1);  // to three quarters, once there are that many
  size_t size() const { return size_; }

  // Null when there is none. The entry stands until the cache is next changed: copy from it at once.
  const Entry* LookupInCache(const py::Object& key);
  const Entry* LookupInCache(const py::Object& first, const py::Object& second);  // the key that is this pair
  void AddToCache(const py::Object& key, py::Object value, ScopeSet scopes_seen,
                  std::optional<Circumstances> circumstances = {});
  void RemoveFromCache(const py::Object& key);

  // Those that depend on one of the scopes or on the file's wildcard; without scopes, on anything in the file. The
  // oldest comes first.
  Keys GetDependentKeys(const Location& loc, const Scopes* scope_set);
  // The file's wildcard stands for all its scopes. The keys that went are appended to invalidated_keys.
  void InvalidateScopes(const Location& loc, std::span<const py::Ref<CScope>> scopes, Keys* invalidated_keys = nullptr);
  void InvalidateScopesInChangedDict(const ChangedDict& changed_dict, Keys* invalidated_keys = nullptr);
  void InvalidateAndCount(const ChangedDict& changed_dict, const char* event);  // for the statistics, when they are on

  int VisitReferences(visitproc visit, void* arg) override;
  void DropReferences() override;

 private:
  friend struct ScopeDependantCacheFaces;

  // ---- the store: slots in order of use, found by the hashes of their keys
  using SlotIndex = int32_t;
  static constexpr SlotIndex kNoSlot = -1;
  struct Slot : Entry {
    Py_ssize_t serial = -1;  // of this version of the entry; -1 in a free slot
    Py_hash_t hash = 0;
    SlotIndex newer = kNoSlot, older = kNoSlot;
    bool is_collected = false;  // whether the cycle collector knows of its key or value
    SlotIndex next = kNoSlot;   // with the same hash, or the next free one
  };
  std::vector<Slot> slots_;
  absl::flat_hash_map<Py_hash_t, SlotIndex> slot_for_hash_;
  SlotIndex newest_ = kNoSlot, oldest_ = kNoSlot, first_free_ = kNoSlot;
  size_t size_ = 0;
  size_t changes_ = 0;  // comparing keys and values can run code that comes back here

  template <class Matches>
  SlotIndex Find(Py_hash_t hash, Matches matches);
  SlotIndex Find(const py::Object& key, Py_hash_t hash);
  const Entry* Found(SlotIndex i);
  bool HoldsAlready(SlotIndex i, const Entry& entry);
  SlotIndex Occupy(Py_hash_t hash);
  Entry Vacate(SlotIndex i);  // letting go of what it gives can run any code: do so when the tables agree again
  void LinkAsNewest(SlotIndex i);
  void Unlink(SlotIndex i);
  void NoteUse(SlotIndex i);
  void Empty();
  std::vector<Slot> Entries() const;  // a copy, the newest first
  void ReportKey(const char* format, py::Object key) const;
  void Count(const char* event, Py_ssize_t count) const;

  // ---- who depends on what
  struct Member {
    Py_ssize_t serial;
    SlotIndex slot;
  };
  using GroupIndex = int32_t;
  struct Group {
    Py_ssize_t gid = -1;  // by which Python knows it; never given twice
    ScopeSet scopes;      // empty once it is gone
    absl::InlinedVector<Member, 1> members;
  };
  struct UnlistedGroup {
    GroupIndex group;
    Py_ssize_t searches_left;
  };
  struct Index {
    std::vector<Group> groups;
    std::vector<GroupIndex> free_places;  // that no list names
    absl::flat_hash_map<ScopeSet, GroupIndex> group_for_dep_set;
    absl::flat_hash_map<py::Ref<CScope>, absl::InlinedVector<GroupIndex, 4>> groups_for_scope;
    absl::flat_hash_map<Location, absl::flat_hash_set<py::Ref<CScope>>> scopes_for_loc;
    std::vector<UnlistedGroup> unlisted;
  } index_;
  absl::flat_hash_set<ScopeSet> _fInternedScopesSeen;
  Py_ssize_t _fNextSerial = 0, _fNextGid = 0, _fLiveEdges = 0, _fStaleEdges = 0;

  struct Dropped;
  bool IsLive(const Member& member) const { return slots_[member.slot].serial == member.serial; }
  ScopeSet Intern(ScopeSet scopes);
  void RegisterDependencies(SlotIndex i);
  GroupIndex AddGroup(const ScopeSet& scopes);
  void ListGroup(GroupIndex group);
  void ListAllGroups();
  void RetireEdge() { --_fLiveEdges, ++_fStaleEdges; }
  void CompactIfStale();
  void SweepGroups(Dropped& dropped);
  void SweepLists(Dropped& dropped);
  void InvalidateScope(const py::Ref<CScope>& scope, Dropped& dropped);
  void InvalidateUnlisted(std::span<const py::Ref<CScope>> scopes, Dropped& dropped);
  void InvalidateGroup(GroupIndex index, Dropped& dropped, bool is_listed = true);
  bool MayDependOn(const Location& loc) const {
    return !index_.unlisted.empty() || index_.scopes_for_loc.contains(loc);
  }
  void AssertValid() {
    if (_fEnableValidityChecks && py::gAssertions) AssertValidImpl();
  }
  void AssertValidImpl();

  // ---- signals and idle time
  int _fTrimCount = 0;
  bool _fTrackIncompleteChanges = false;
  std::vector<Entry> outdated_;  // they have left the tables, and idle moments let go of them
  py::Object idle_trim_tag_;
  py::ListOf<std::pair<py::Object, py::Object>> class_connections_;  // (class, handler)

  void WatchForChanges();
  void ScheduleIdle();
  void ScheduleIdleTrim();
  void OnIdleTrim();
  void OnImportResolutionChanged();
  void OnScopeLogicalsModified(PyObject* ana, PyObject* scope_names);
  void OnBlockFactsModified(PyObject* info_cache, PyObject* changed, PyObject* incomplete_changed);
};
