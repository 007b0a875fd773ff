// The facts of a scope: what it is, its names, how they compare.
#include "pysource/facts/blockfacts/block_facts.hpp"

#include "pysource/facts/blockfacts/ide_calls.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/factspacking/factspacking.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/text/uncollected.hpp"

CBlockFacts::CBlockFacts(FactsKey key, InfoBytes scope_ibytes, std::optional<double> disk_mtime, bool incomplete,
                         bool does_not_exist)
    : key(std::move(key)),
      scope_ibytes(scope_ibytes ? std::move(scope_ibytes) : InfoBytes("")),
      type_equivs(LeaveToReferenceCount(RecordsByName::New())),
      does_not_exist(does_not_exist),
      incomplete(incomplete),
      merged_keys(py::Object(kEmptyFrozenSet)),
      disk_mtime(py::ToPython(disk_mtime)) {
  LeaveToReferenceCount(Facts(this));
  DeriveScopeKind();
}

void CBlockFacts::DeriveScopeKind() {
  CScope& scope = key.For("for_scope").for_scope.For("IsTopLevelModule");
  char defined_as = KindOf(scope_ibytes);
  if (scope.IsTopLevelModule()) scope_kind = kModuleKind;
  else if (scope.IsInstance()) scope_kind = kInstanceKind;
  else scope_kind = IsDefOrClassKind(defined_as) ? defined_as : 0;
}

void CBlockFacts::SetDiskMtime(double mtime) {
  PyObject* present = disk_mtime.OrNone();
  if (!PyFloat_CheckExact(present) || PyFloat_AS_DOUBLE(present) != mtime) disk_mtime = py::ToPython(mtime);
}

bool CBlockFacts::IsTransient() const {
  return !ValidOnDiskMtime(DiskMtime().value_or(kFileDoesNotExistMtime), false) || depends_transient;
}

InfoBytes CBlockFacts::GetSerializedData(CPerFileTokens* per_file_tokens) {
  if (_serialized_data) return _serialized_data;
  if (!per_file_tokens) py::Raise(PyExc_ValueError, "per_file_tokens is required");
  auto cache = FromManager<"fInfoCache", py::Ref<CInfoCache>>();
  auto serializer = py::Attr<"fInfoSerializer", py::Ref<CBlockFactsSerializer>>(cache);
  return _serialized_data = serializer.For("WriteBlockFacts").WriteBlockFacts(*this, *per_file_tokens);
}

// ---- names

std::vector<String> CBlockFacts::DomainWords(const RecordsByName& domains, const String& symbol) {
  std::vector<String> words;
  InfoBytes joined = domains.Get(symbol);
  if (!joined) return words;
  std::string_view rest = joined;
  for (size_t end; (end = rest.find(';')) != rest.npos; rest.remove_prefix(end + 1))
    words.emplace_back(rest.substr(0, end));
  words.emplace_back(rest);
  return words;
}

void CBlockFacts::_SetInfoBytes(const String& name, const InfoBytes& ibytes, bool inst) {
  UnshareDicts();
  const RecordsByName& names = inst ? inst_type_equivs : type_equivs;
  if (!names) py::Raise(PyExc_TypeError, "'NoneType' object is not subscriptable");
  names.Set(name, ibytes);
}

// ---- comparing

FactsChange CBlockFacts::IsEquivalent(const CBlockFacts* other) const {
  if (!other || key != other->key) return kInfoChanged;
  for (auto names : {&CBlockFacts::type_equivs, &CBlockFacts::inst_type_equivs, &CBlockFacts::_domains,
                     &CBlockFacts::_inst_domains}) {
    RecordsByName mine = this->*names, theirs = other->*names;
    // A scan makes an empty dict where facts that were read back have none.
    if (names == &CBlockFacts::inst_type_equivs && mine.empty() && theirs.empty()) continue;
    if (!py::Equal(mine.OrNone(), theirs.OrNone())) return kInfoChanged;
  }
  return incomplete == other->incomplete ? kNoChange : kIncompleteChanged;
}

static bool NamesOnlyArguments(const RecordsByName& names) {
  for (auto [name, records] : py::DictOf<String, py::Object>(py::Object(names)))
    if (!name.starts_with(kArgPrefix)) return false;
  return true;
}

bool CBlockFacts::IsArgOnlyRecord() const {
  if (!inst_type_equivs.empty() || !_inst_domains.empty() || type_equivs.empty()) return false;
  return NamesOnlyArguments(type_equivs) && NamesOnlyArguments(_domains);
}

// ---- the modules of a package

Facts CreateImplicitImportsInfo(const Location& mod_loc, const std::vector<std::pair<Location, String>>& pair_list) {
  FactsKey key =
      BlockFactsKey(GlobalScope(mod_loc), {}, NormalizedScope(mod_loc, ScopeName(std::string_view(kPackageDirScope))));
  Facts info = py::New<CBlockFacts>(key, InfoBytes(""), kFileModifiedInMemoryMtime, false);
  InfoBytes assigned = PackedOps().PackSet(-1);
  for (const auto& [loc, name] : pair_list) {
    std::string imported(PackedOps().PackFromImport(".", name.view()).view());
    if (!py::Equal(loc.OrNone(), mod_loc.OrNone()))
      imported = PrefixExprWithLocationAndScope(imported, loc, std::string_view(kModuleScopeName), false).view();
    info->_SetInfoBytes(name, InfoBytes(Utf8Concat({assigned, ";", imported})));
  }
  info->FinishedBuilding();
  return info;
}
