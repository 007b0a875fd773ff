// What a scan has learned about one scope, and the key under which that is kept.
#pragma once

#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "pysource/facts/blockfacts/dependency_set.hpp"

class CPerFileTokens;

// Modification times that are none. A real one is above 1.
inline constexpr double kFileModifiedInMemoryMtime = -1.0;
inline constexpr double kFileDoesNotExistMtime = 0.0;
inline constexpr double kFileWaitingForInspectMtime = 1.0;

// How facts differ from those whose place they take.
enum FactsChange { kNoChange, kInfoChanged, kIncompleteChanged };

// A scan that has to run. Python sees a pair.
struct ScanRequest {
  py::Ref<CScope> scope;
  String scan_name;

  friend bool operator==(const ScanRequest&, const ScanRequest&) = default;
  template <class State>
  friend State AbslHashValue(State state, const ScanRequest& request) {
    return State::combine(std::move(state), request.scope, request.scan_name);
  }
};
using ScanRequests = OrderedSet<ScanRequest>;
bool SortsBefore(const ScanRequest& a, const ScanRequest& b);

// ---- keys

// Where facts came from. Those of a derived scan are often about another scope than the one that was scanned; merged
// facts have neither a scan name nor a scanned scope. A key never changes.
class CBlockFactsKey final : public py::Instance {
 public:
  static constexpr int kKept = 200;

  py::Ref<CScope> for_scope;
  String scan_name;  // interned
  py::Ref<CScope> scanned_scope;

  void _Init(py::Ref<CScope> for_scope, const String& scan_name, py::Ref<CScope> scanned_scope);
  ScanRequest Request() const { return {scanned_scope, scan_name}; }  // the scan that makes these facts anew
  bool operator==(const CBlockFactsKey& other) const {
    return for_scope == other.for_scope && scan_name.get() == other.scan_name.get() &&
           scanned_scope == other.scanned_scope;
  }
  Py_hash_t Hash();

 private:
  py::CachedHash _cached_hash_value;
};

// Keys compare and hash by value.
using FactsKey = py::Ref<CBlockFactsKey>;
using FactsKeys = OrderedSet<FactsKey>;
inline bool operator==(const FactsKey& a, const FactsKey& b) { return a.get() == b.get() || (a && b && *a == *b); }
template <class State>
State AbslHashValue(State state, const FactsKey& key) {
  if (!key) return state;
  return State::combine(std::move(state), key->for_scope, key->scan_name.get(), key->scanned_scope);
}
bool SortsBefore(const FactsKey& a, const FactsKey& b);

FactsKey BlockFactsKey(py::Ref<CScope> for_scope, const String& scan_name, py::Ref<CScope> scanned_scope);

// ---- facts

class CBlockFacts;
using Facts = py::Ref<CBlockFacts>;
using RecordsByName = py::DictOf<String, InfoBytes>;

// Whoever builds one fills its fields; once it is stored, or was got from a cache, nobody changes it.
//
//   Facts facts = py::New<CBlockFacts>(key, scope_ibytes, disk_mtime, incomplete);
class CBlockFacts final : public py::Instance {
 public:
  static constexpr int kKept = 200;

  FactsKey key;
  InfoBytes scope_ibytes;          // the record that defines the scope; may be ""
  RecordsByName type_equivs;       // what each name of the scope is
  RecordsByName inst_type_equivs;  // the same for the names set on its instances. This and the next two may be absent
  RecordsByName _domains;          // the domain words of each name, joined by ";"
  RecordsByName _inst_domains;
  char scope_kind = 0;  // of a module, instance, class, function, method or unbound method; else 0
  bool does_not_exist = false;
  bool incomplete = false;

  // What it rests on.
  GrowingSet<py::Ref<CScope>> scopes_seen;
  std::optional<ImportSet> resolved_imports;
  bool depends_transient = false;  // on text that no file holds

  // Of merged facts, copies and views.
  py::SetOf<FactsKey> merged_keys;  // frozen; empty unless something was merged in
  ScopeName specialized_scope_name;
  bool from_import_star = false;
  py::SetOf<String> import_all_set;  // the names that the star import brings; absent: those without "_"

  InfoBytes _serialized_data;

  PY_COLLECTED(py::Instance, disk_mtime, type_equivs, inst_type_equivs, _domains, _inst_domains, scopes_seen,
               merged_keys, import_all_set)

  CBlockFacts() = default;
  CBlockFacts(FactsKey key, InfoBytes scope_ibytes, std::optional<double> disk_mtime, bool incomplete,
              bool does_not_exist = false);

  // The time of the file that the facts were read from.
  std::optional<double> DiskMtime() const { return py::As<std::optional<double>>(disk_mtime); }
  void SetDiskMtime(double mtime);
  bool IsTransient() const;  // rests on something that is not on disk, and so never goes to the database
  InfoBytes GetSerializedData(CPerFileTokens* per_file_tokens = nullptr);  // made once

  // Names. What isn't there is empty.
  InfoBytes GetInfoBytes(const String& name, bool inst = false) const {
    const RecordsByName& names = inst ? inst_type_equivs : type_equivs;
    return names ? py::As<InfoBytes>(py::Lookup(names.get(), name.OrNone())) : InfoBytes();
  }
  std::vector<String> GetDomainSeq(const String& symbol) const { return DomainWords(_domains, symbol); }
  std::vector<String> GetInstDomainSeq(const String& symbol) const { return DomainWords(_inst_domains, symbol); }
  bool _IsNameFilteredOut(const String& name) const {  // by a star import
    return from_import_star && (import_all_set ? !import_all_set.Contains(name) : name.starts_with('_'));
  }
  void _SetInfoBytes(const String& name, const InfoBytes& ibytes, bool inst = false);
  void FinishedBuilding() {}  // builders call it when every field is set; nothing is left to do then

  FactsChange IsEquivalent(const CBlockFacts* other) const;
  bool IsArgOnlyRecord() const;  // holds nothing but what callers passed

  // The same facts as another object, without what they rest on. That costs next to nothing: the dictionaries are
  // shared until the copy is changed through one of the operations here.
  Facts Copy(bool inst_only = false, bool keep_key = true) const;
  Facts SpecializedCopy(ScopeName specialized_scope_name) const;
  Facts ImportStarCopy(py::SetOf<String> import_all_set) const;

  // Records of another scope get that scope, and its file, as their prefix.
  void Merge(std::span<const Facts> whole, std::span<const Facts> only_instances);
  void MergeScopesSeen(const ScopeSet& scopes, bool transient = false);
  void MergeResolvedImports(const ImportSet& imports);

 private:
  friend struct BlockFactsFaces;

  py::Object disk_mtime;  // a float or nothing, unless Python gave something else
  bool shares_dicts_ = false;

  void DeriveScopeKind();
  void UnshareDicts();
  static std::vector<String> DomainWords(const RecordsByName& domains, const String& symbol);
};

// Merges the others whole into the primary facts, and of the last ones the instance names. Absent ones are skipped.
void MergeBlockFactsSeq(CBlockFacts& primary_info, std::span<const Facts> other_info_seq,
                        std::span<const Facts> inst_info_seq);

// The modules in a package's folders as facts in which each is imported. A pair is the package's `__init__` that
// offers the module, and its name.
Facts CreateImplicitImportsInfo(const Location& mod_loc, const std::vector<std::pair<Location, String>>& pair_list);

namespace py {
template <>
struct Convert<FactsChange> : Convert<int> {};
template <>
struct Convert<ScanRequest> {
  static ScanRequest From(PyObject* o, const char* name);
  static PyObject* To(const ScanRequest& request);
};
}  // namespace py
