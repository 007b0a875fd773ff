// Copies of facts, and those of several scans or scopes made into one.
#include <string>

#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/facts/blockfacts/diagnostics.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/text/ordered.hpp"
#include "pysource/text/uncollected.hpp"

// ---- copies

Facts CBlockFacts::Copy(bool inst_only, bool keep_key) const {
  Facts copy = LeaveToReferenceCount(py::New<CBlockFacts>());
  const py::Ref<CScope>& scope = key.For("for_scope").for_scope;
  copy->key = keep_key ? key : BlockFactsKey(scope, {}, {});
  copy->scope_ibytes = scope_ibytes;
  copy->scope_kind = scope_kind;
  copy->disk_mtime = disk_mtime;
  copy->incomplete = incomplete;
  copy->does_not_exist = does_not_exist;
  copy->specialized_scope_name = specialized_scope_name;
  copy->merged_keys = merged_keys;

  if (!inst_only && !type_equivs) py::NoneHasNo("items");
  copy->type_equivs = inst_only ? LeaveToReferenceCount(RecordsByName::New()) : type_equivs;
  if (!inst_only) copy->_domains = _domains;
  copy->inst_type_equivs = inst_type_equivs;
  copy->_inst_domains = _inst_domains;
  copy->shares_dicts_ = true;
  return copy;
}

Facts CBlockFacts::SpecializedCopy(ScopeName name) const {
  Facts copy = Copy();
  copy->specialized_scope_name = std::move(name);
  return copy;
}

Facts CBlockFacts::ImportStarCopy(py::SetOf<String> names) const {
  Facts copy = Copy();
  copy->from_import_star = true;
  copy->import_all_set = std::move(names);
  return copy;
}

void CBlockFacts::UnshareDicts() {
  if (!shares_dicts_) return;
  for (RecordsByName* names : {&type_equivs, &inst_type_equivs, &_domains, &_inst_domains})
    if (*names) *names = LeaveToReferenceCount(names->Copy());
  shares_dicts_ = false;
}

// ---- merging

namespace {

void JoinByName(RecordsByName target, RecordsByName source) {
  for (auto [name, records] : source) {
    InfoBytes present = target.Get(name);
    target.Set(name, present.empty() ? records : JoinInfoBytes(present, records));
  }
}

const RecordsByName& MadeIfAbsent(RecordsByName& names) {
  return names ? names : names = LeaveToReferenceCount(RecordsByName::New());
}

// Merges the names of any number of scopes into those of one. Records that come from another scope are joined when all
// are there: each method of a class may set the same attribute, and to sort that one's records anew each time would
// take the square of their number.
class NameMerger {
 public:
  NameMerger(const CBlockFacts& into, const RecordsByName& target) : into_(into), target_(target) {}

  void Add(const CBlockFacts& source, RecordsByName names) {
    if (!names) py::NoneHasNo("items");
    if (names.empty()) return;
    if (!target_) py::NoneHasNo("get");
    const CScope &from = source.key.For("for_scope").for_scope.For("loc"),
                 &to = into_.key.For("for_scope").for_scope.For("loc");
    if (&from == &to) return JoinByName(target_, names);

    py::Assert(from.loc != to.loc || source.key->scanned_scope != into_.key->scanned_scope);
    loc_prefix_.clear();
    if (from.loc != to.loc) ((loc_prefix_ += kSpecificUrlPrefix) += EncodeUrl(from.loc.Url())) += ' ';
    for (auto [name, records] : names) {
      std::string& moved = arrived_[name];
      for (std::string_view record : NonNestedParts(records, ';')) Move(record, from.name, moved);
    }
  }

  void Finish() {
    std::vector<std::string_view> records;
    std::string joined;
    for (const auto& [name, moved] : arrived_) {
      const InfoBytes present = target_.Get(name);
      records.clear();
      for (std::string_view list : {std::string_view(present), std::string_view(moved)})
        for (std::string_view record : NonNestedParts(list, ';')) records.push_back(record);
      std::ranges::sort(records);
      records.erase(std::unique(records.begin(), records.end()), records.end());

      joined.clear();
      for (std::string_view record : records) (joined += record) += ';';
      target_.Set(name, InfoBytes(std::string_view(joined).substr(0, joined.size() - 1)));
    }
  }

 private:
  const CBlockFacts& into_;
  const RecordsByName& target_;              // a field, which may be filled on the way
  std::string loc_prefix_;                   // empty within one file
  OrderedMap<String, std::string> arrived_;  // the moved records of each name

  // Writes a record of one scope so that it keeps its meaning among those of another.
  void Move(std::string_view record, const ScopeName& scope_name, std::string& moved) {
    if (!moved.empty()) moved += ';';
    const char kind = KindOf(record);
    const bool says_where = kind == kSpecificUrlKind || (kind == kSpecificScopeKind && loc_prefix_.empty());
    if (says_where) moved += record;
    else (moved += loc_prefix_) += PrefixWithLocationAndScope(record, {}, scope_name.view()).view();
  }
};

void PrintLargeMerge(const CBlockFacts& merged, size_t others, size_t instances, std::vector<FactsKey> keys) {
  py::Print(py::Format("Merged scope info instances for %R", merged.key.OrNone()));
  py::Print(py::Format("  len(other_info_seq) = %zu", others));
  py::Print(py::Format("  len(inst_info_seq) = %zu", instances));
  py::Print(py::Format("  len(merged_key_list) = %zu", keys.size()));
  py::Print(py::Format("  len(primary_info.merged_keys) = %zd", merged.merged_keys.size()));
  keys.resize(std::min<size_t>(keys.size(), 50));
  py::Print(py::Format("  merged_key_list = %R", py::ToPython(keys).get()));
}

}  // namespace

void CBlockFacts::Merge(std::span<const Facts> whole, std::span<const Facts> only_instances) {
  UnshareDicts();
  NameMerger names(*this, type_equivs), inst_names(*this, inst_type_equivs);
  auto merge = [&](const CBlockFacts& source, bool inst_only) {
    incomplete |= source.incomplete;
    does_not_exist &= source.does_not_exist;
    if (!inst_only) {
      names.Add(source, source.type_equivs);
      if (source._domains) JoinByName(MadeIfAbsent(_domains), source._domains);
    }
    if (source.inst_type_equivs) {
      MadeIfAbsent(inst_type_equivs);
      inst_names.Add(source, source.inst_type_equivs);
    }
    if (source._inst_domains) JoinByName(MadeIfAbsent(_inst_domains), source._inst_domains);
  };
  for (const Facts& source : whole)
    if (source) merge(*source, false);
  for (const Facts& source : only_instances)
    if (source) merge(*source, true);
  names.Finish();
  inst_names.Finish();
}

void MergeBlockFactsSeq(CBlockFacts& primary_info, std::span<const Facts> other_info_seq,
                        std::span<const Facts> inst_info_seq) {
  if (other_info_seq.empty() && inst_info_seq.empty()) return;
  py::Assert(std::ranges::all_of(other_info_seq, &Facts::operator bool));
  primary_info.Merge(other_info_seq, inst_info_seq);

  std::vector<FactsKey> keys = {primary_info.key};
  for (std::span<const Facts> merged : {other_info_seq, inst_info_seq})
    for (const Facts& info : merged)
      if (info) keys.push_back(info->key);
  primary_info.merged_keys = LeaveToReferenceCount(py::SetOf<FactsKey>::Frozen(keys));

  if (other_info_seq.size() + inst_info_seq.size() > 20 &&
      py::As<bool>(BlockFactsGlobal(py::Name<"kPrintLargeMerges">())))
    PrintLargeMerge(primary_info, other_info_seq.size(), inst_info_seq.size(), std::move(keys));
}

void CBlockFacts::MergeScopesSeen(const ScopeSet& scopes, bool transient) {
  scopes_seen.Add(scopes);
  depends_transient |= transient;
}

void CBlockFacts::MergeResolvedImports(const ImportSet& imports) {
  if (resolved_imports) resolved_imports->Add(imports);
  else resolved_imports = imports;
}
