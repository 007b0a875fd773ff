// Copies of records, and several records made into one.
#include <string>

#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/facts/blockfacts/diagnostics.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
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

// Writes the records of one scope so that they keep their meaning among those of another.
class RecordMover {
 public:
  RecordMover(const CScope& from, const CScope& to) : scope_name_(from.name) {
    if (from.loc != to.loc) ((loc_prefix_ += kSpecificUrlPrefix) += EncodeUrl(from.loc.Url())) += ' ';
  }

  // Both lists as one, sorted and without repeats.
  InfoBytes Join(std::string_view present, std::string_view arriving) {
    moved_.clear();
    ends_.clear();
    for (std::string_view record : NonNestedParts(arriving, ';')) Move(record);

    records_.clear();
    for (std::string_view record : NonNestedParts(present, ';')) records_.push_back(record);
    for (size_t start = 0; size_t end : ends_) {
      records_.push_back(std::string_view(moved_).substr(start, end - start));
      start = end;
    }
    std::ranges::sort(records_);
    records_.erase(std::unique(records_.begin(), records_.end()), records_.end());

    joined_.clear();
    for (std::string_view record : records_) (joined_ += record) += ';';
    return InfoBytes(std::string_view(joined_).substr(0, joined_.size() - 1));
  }

 private:
  void Move(std::string_view record) {
    char kind = KindOf(record);
    bool says_where = kind == kSpecificUrlKind || (kind == kSpecificScopeKind && loc_prefix_.empty());
    if (says_where) moved_ += record;
    else (moved_ += loc_prefix_) += PrefixWithLocationAndScope(record, {}, scope_name_.view()).view();
    ends_.push_back(moved_.size());
  }

  ScopeName scope_name_;
  std::string loc_prefix_;  // empty within one file
  std::string moved_, joined_;
  std::vector<size_t> ends_;
  std::vector<std::string_view> records_;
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

void CBlockFacts::MergeTypeEquivs(const CBlockFacts& source, const RecordsByName& target,
                                  const RecordsByName& names) const {
  if (!names) py::NoneHasNo("items");
  if (names.empty()) return;
  if (!target) py::NoneHasNo("get");
  const CScope &from = source.key.For("for_scope").for_scope.For("loc"),
               &to = key.For("for_scope").for_scope.For("loc");
  if (&from == &to) return JoinByName(target, names);

  py::Assert(from.loc != to.loc || source.key->scanned_scope != key->scanned_scope);
  RecordsByName into = target, arriving = names;
  RecordMover mover(from, to);
  for (auto [name, records] : arriving) into.Set(name, mover.Join(into.Get(name), records));
}

void CBlockFacts::Merge(const CBlockFacts& to_merge, bool inst_only) {
  incomplete |= to_merge.incomplete;
  does_not_exist &= to_merge.does_not_exist;
  UnshareDicts();
  if (!inst_only) {
    MergeTypeEquivs(to_merge, type_equivs, to_merge.type_equivs);
    if (to_merge._domains) JoinByName(MadeIfAbsent(_domains), to_merge._domains);
  }
  if (to_merge.inst_type_equivs) MergeTypeEquivs(to_merge, MadeIfAbsent(inst_type_equivs), to_merge.inst_type_equivs);
  if (to_merge._inst_domains) JoinByName(MadeIfAbsent(_inst_domains), to_merge._inst_domains);
}

void MergeBlockFactsSeq(CBlockFacts& primary_info, std::span<const Facts> other_info_seq,
                        std::span<const Facts> inst_info_seq) {
  if (other_info_seq.empty() && inst_info_seq.empty()) return;
  std::vector<FactsKey> keys = {primary_info.key};
  auto merge = [&](const Facts& info, bool inst_only) {
    py::Assert(info || inst_only);
    if (!info) return;
    primary_info.Merge(*info, inst_only);
    keys.push_back(info->key);
  };
  for (const Facts& info : other_info_seq) merge(info, false);
  for (const Facts& info : inst_info_seq) merge(info, true);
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
