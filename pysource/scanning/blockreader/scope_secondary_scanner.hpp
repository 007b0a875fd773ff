// The secondary scan of one scope. It goes through the records of the primary scan, resolves the calls and the targets
// of assignments among them, and stores what they teach in derived facts of the scopes that they reach:
//
//     g(n, 2)            g gets ":a0" = n as this scope reads it, and ":a1" = an int
//     shop.owner = x     the instances of shop's class get "owner"
//     global count       the module gets what this scope assigns to count
//     is_text(x)         x gets the type that the function guards
#pragma once

#include <absl/container/flat_hash_map.h>

#include <memory>

#include "pysource/facts/blockfacts/info_cache.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"
#include "pysource/scanning/blockreader/record_collector.hpp"
#include "pysource/scanning/blockreader/scanner.hpp"
#include "pysource/scanning/blockreader/shared_objects.hpp"

class CInferContext;

// What holds locations and answers `in`: a set, or a dict by its keys.
class LocationContainer : public py::Handle {
 public:
  using Handle::Handle;
  bool Contains(const Location& loc) const { return py::Check(PySequence_Contains(OrNone(), loc.OrNone())); }
};

class CSingleScopeSecondaryScanner final : public _CScannerBase {
 public:
  using ArgIndexes = py::SetOf<Py_ssize_t>;   // an empty handle: none
  using ArgRecords = std::vector<InfoBytes>;  // of a call, by position; an empty handle where nothing is known

  // One callee of a call.
  struct DerivedEntry {
    Facts derived;
    Py_ssize_t offset = 0;  // 1 for a bound method, whose first parameter is not written in the call
    ArgIndexes hinted;      // positions in the call whose parameters have hints, and so learn nothing from it
  };
  struct Callees {
    std::vector<DerivedEntry> derived_list;
    std::vector<Answer> typevar_methods;
    Answers guard_types;
  };

  Facts primary_facts;  // merged: with what callers and stubs have added, all of it behind prefixes
  py::Ref<_CSharedObjectsForSecondaryScanners> _fSharedObjects;
  bool _fScanningWholeFile = false;

  PY_COLLECTED(_CScannerBase, primary_facts, _fSharedObjects, fDerivedInfoDict, needs_scan_locs_)

  // Without shared objects it takes them from ana_mgr, and without that from the current analysis manager.
  void Init(Facts primary_info, py::Ref<CLogger> log, py::Ref<_CSharedObjectsForSecondaryScanners> shared_objects = {},
            py::Object ana_mgr = {}, bool scanning_whole_file = false);
  ScanState Scan(double end_time) override;  // saves its facts when it finishes

  py::SetOf<Location> GetNeedsScanLocs() { return needs_scan_locs_; }  // whose primary scans kWaitingForScans asked for
  bool NeedsSecondRound() const { return needs_second_round_; }  // it has taught a scope that it had searched in vain
  bool DependsOnLocs(LocationContainer locs, Location skip_loc = {});  // whether what is not yet saved was read there

  // The steps of Scan follow. Those that scan an item answer whether it must be tried again; where they give nothing,
  // the answer that they needed is not complete yet. On an item's final try what there is has to do.

  ScanRequests _PrimaryScansNeeded(CInferContext& ctx);
  std::optional<Answers> _ResolveInThisScope(std::string_view expr_text, bool reduce_resolved, CInferContext& ctx);

  // ---- the facts being built (derived_facts.cpp)
  py::DictOf<py::Ref<CScope>, Facts> DerivedInfoDict();
  bool _AddDerivedFor(const Location& loc);
  // Empty when the scope takes no more, or no more of that attribute. It notes what the context has read so far: ask
  // after resolving.
  Facts DerivedInfo(const py::Ref<CScope>& scope, CInferContext& ctx, const String& attribute = {});
  void _AddDerivedInfoForName(CBlockFacts& derived, bool inst, const String& name, std::string_view ibytes);
  InfoBytes _PrefixInfoBytes(std::string_view ibytes, const CBlockFacts& derived);
  void _SaveDerivedInfoDict();

  // ---- calls (called_names.cpp)
  bool _ScanCalledName(std::string_view name, std::string_view called_ibytes, CInferContext& parent_ctx);
  std::optional<Callees> _ProcessCalledResolved(const Answers& resolved, bool specialize_generics, CInferContext& ctx);
  std::optional<DerivedEntry> _DerivedEntryForDef(const py::Ref<CScope>& def_scope, ArgIndexes hinted, bool bound,
                                                  CInferContext& ctx);
  static ArgIndexes _FullyHintedArgIndexes(std::span<const DerivedEntry> derived_list);

  // ---- their arguments (called_arguments.cpp)
  ArgRecords _GetArgInfoBytesList(std::string_view called_ibytes, CInferContext& ctx, const ArgIndexes& skip = {});
  InfoBytes _GetInfoBytesForResolvedArgText(std::string_view arg_text, CInferContext& ctx);
  void _AddInfoForUsedArgs(std::span<const DerivedEntry> derived_list, const ArgRecords& arguments);

  // ---- functions that return TypeGuard[T] or TypeIs[T] (type_guards.cpp)
  Answers _GuardTypesForResolved(const Answers& resolved, CInferContext& ctx);
  void _AddGuardNarrowing(std::string_view called_ibytes, std::string_view guard_ibytes, CInferContext& ctx);
  static bool _IsPlainDottedName(std::string_view text);
  static bool _IsPlainDottedNameParts(std::span<const std::string_view> parts);

  // ---- assignments to the names of other scopes (outside_assignments.cpp)
  bool _ScanForSetAttr(const String& name, CInferContext& parent_ctx);
  void _AddInfoForGlobal(const String& name, CInferContext& ctx);
  void _AddInfoForNonlocal(const String& name, CInferContext& ctx);

  // ---- what is put into a generic container (generic_bindings.cpp)
  bool _ScanSubscriptTarget(std::string_view name, std::string_view record, CInferContext& parent_ctx);
  bool _AddInfoForSpecializedGenerics(std::string_view name, std::span<const Answer> methods,
                                      const ArgRecords& arguments, CInferContext& ctx);
  bool _MethodWithTypeVariable(const Answer& method, CInferContext& ctx);
  std::vector<Answer> _GetTypevarMethodList(std::span<const Answer> resolved, CInferContext& ctx);
  bool _ProcessSingleCalledTypevarMethod(const String& obj_name, const CScope& obj_class, const Answer& method,
                                         const ArgRecords& arguments, CInferContext& ctx);
  bool _OneArgMatches(const Answer& callable, const CArgTextInfo& arg_def, const Answers& values, CInferContext& ctx);

  // ---- answers as texts that mean the same in another scope (portable_answers.cpp)
  InfoBytes _GetHintFromResolved(const Answers& resolved);
  InfoBytes _GetInfoBytesForReducedResolved(const Answers& resolved);  // empty when there is nothing to say

 private:
  struct WorkItem {
    String name;
    std::string_view record;
    InfoBytes holder;  // of the record
    int tries = 0;     // after the first
    bool takes_incomplete = false;
  };
  std::vector<WorkItem> items_to_scan_;  // the next one last
  std::optional<WorkItem> interrupted_item_;
  bool interrupted_needs_scan_ = false;
  bool is_final_try_ = false;  // incomplete answers have to do
  bool has_more_time_ = true;  // an item that isn't finished in time is tried again
  py::SetOf<Location> needs_scan_locs_;
  ScanRequests completed_needs_scan_;  // each is waited for once

  py::DictOf<py::Ref<CScope>, Facts> fDerivedInfoDict;
  RecordCollector collector_;
  ScopeSet unsaved_scopes_read_;
  ScopeSet searched_in_vain_;  // for what is called, or has an attribute set: other scans may teach that later
  bool needs_second_round_ = false, is_second_round_ = false;

  struct CalledMemo {
    Callees callees;
    InfoBytes guard_ibytes;
    ScopeSet searched_in_vain;
    ScopeSet scopes_seen;  // these two only with a guard or type-variable methods
    ImportSet resolved_imports;
  };
  absl::flat_hash_map<std::string, std::shared_ptr<const CalledMemo>> called_memo_;  // by the called expression

  // What the caches have answered in this slice: between two slices anything may change.
  struct SliceMemory {
    absl::flat_hash_map<Location, bool> wants_derived, is_on_disk;
    absl::flat_hash_map<py::Ref<CScope>, Py_ssize_t> facts_counts, positional_counts;
  } slice_;
  template <class Key, class Value>
  Value Remembered(absl::flat_hash_map<Key, Value>& memory, const Key& key, auto ask) {
    if (auto known = memory.find(key); known != memory.end()) return known->second;
    const Value value = ask();
    if (_fScanCalled) memory.emplace(key, value);
    return value;
  }

  const _CSharedObjectsForSecondaryScanners& Shared() const { return _fSharedObjects.For("fInfoCache"); }
  CInfoCache& Cache() const { return Shared().fInfoCache.For("GetBlockFacts"); }
  CDeduceCore& Engine() const { return Shared().fDeduceCore.For("ResolveToResult"); }
  CPlaceStash& Places() const { return Shared().fLocCache.For("WantDerivedInfo"); }
  _CDetailsStoreImpl& DetailsStore() const { return Shared().fDetailsStore.For("GetDetails"); }
  const CBlockFacts& Primary() const { return primary_facts.For("key"); }

  void ListItems();
  ScanState ScanRound(double end_time);
  ScanState ScanItems(double end_time, CInferContext& slice_ctx);
  WorkItem TakeItem();
  bool ScanItem(const WorkItem& item, CInferContext& ctx);
  bool BeginWaitingForScans(CInferContext& ctx);
  bool IsUnfinished(CInferContext& ctx);
  void NoteFileRead(const Location& loc);
  void NoteWhatWasRead(CInferContext& ctx);
  void NoteSearchedInVain(const ScopeSet& scopes);

  bool HasRoomFor(const FactsKey& key, const String& attribute);
  Py_ssize_t CountFacts(const py::Ref<CScope>& target, CInferContext& ctx);
  bool IsOnDisk(const Location& loc);
  bool RestsOnTransient(const ScopeSet& scopes_seen, CInferContext& ctx);
  std::shared_ptr<const CalledMemo> FindCallees(const Term& called, CInferContext& ctx);
  bool AddConstructors(CScope& cls, Callees& callees, std::vector<Answer>& defs, CInferContext& ctx);
  InfoBytes RecordForExpression(std::string_view text, CInferContext& ctx);
  Py_ssize_t CountPositionalParameters(const py::Ref<CScope>& def_scope);
  bool HasMethodNamed(CScope& instance_scope, const String& name, CInferContext& ctx);
  void CopyValues(const String& name, const py::Ref<CScope>& owner, bool defines, CInferContext& ctx);
  InfoBytes PortableRecord(const Answer& single);
  InfoBytes PrefixedClassName(const Answer& instance, std::string_view suffix);
};

inline std::string WithoutLastTrailer(const TextPieces& parts) {  // "a.b" of "a", ".b" and ".c"
  std::string text;
  for (size_t i = 0; i + 1 < parts.size(); ++i) text += parts[i];
  return text;
}
