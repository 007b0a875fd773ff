// The kinds of records that each question needs. Nearly every lookup asks, so the filters are made beforehand.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedeclared/deducedeclared.hpp"
#include "pysource/records/placestash/placestash.hpp"

namespace {

// Each flag has a bit of its own, so the sums run from 0 to 31 and fill the 32 places of
// _fInfoFilterList exactly. A new bit would need an array twice as long.
enum FilterBit : size_t { kNames = 1, kTypeParams = 2, kUsed = 4, kLocalOnly = 8, kCompletionKinds = 16 };

}  // namespace

void CIsDefinedSupport::Init(py::Ref<CDeduceCore> engine, py::Ref<CPlaceStash> loc_cache) {
  _fEngine = std::move(engine);
  _fLocCache = std::move(loc_cache);
  _fAllNamesForTypeshedLoc = decltype(_fAllNamesForTypeshedLoc)::New();
  for (size_t i = 0; i < _fInfoFilterList.size(); ++i) {
    // Reads the index back into flags, the reverse of InfoFilterIndex, so both must use the same
    // bits. For example, i = 5 is 1 + 4, the filter for names and uses.
    tIsDefinedFlags flags = {.include_used = bool(i & kUsed),
                             .local_only = bool(i & kLocalOnly),
                             .include_names = bool(i & kNames),
                             .include_type_params = bool(i & kTypeParams)};
    if (!_fInfoFilterList[i]) _fInfoFilterList[i] = BuildInfoFilter(flags, i & kCompletionKinds);  // walks borrow it
  }
}

// Names with local_only give 1 + 8 = 9. pyi_only is left out, so questions that differ only in it
// share a filter.
size_t CIsDefinedSupport::InfoFilterIndex(const tIsDefinedFlags& flags, bool include_completion_kinds) {
  return flags.include_names * kNames + flags.include_type_params * kTypeParams + flags.include_used * kUsed +
         flags.local_only * kLocalOnly + include_completion_kinds * kCompletionKinds;
}

const py::Ref<CKindFilter>& CIsDefinedSupport::_GetInfoFilter(const tIsDefinedFlags& flags,
                                                              bool include_completion_kinds) const {
  // The reference points into the array itself, so it is good only as long as this object is, and
  // the place is null until Init has run.
  return _fInfoFilterList[InfoFilterIndex(flags, include_completion_kinds)];
}

py::Ref<CKindFilter> CIsDefinedSupport::BuildInfoFilter(const tIsDefinedFlags& flags, bool include_completion_kinds) {
  std::vector<PyObject*> prefixes;
  auto add = [&](const auto&... prefix) { (prefixes.push_back(prefix.get()), ...); };
  if (flags.include_names)
    add(kSetPrefix, kSetTypeHintPrefix, kImportPrefix, kFromImportPrefix, kImportAsNamePrefix, kArgPrefix);
  if (flags.include_type_params) add(kTypeParameterPrefix);
  if (flags.include_used) add(kGetPrefix);
  // Without these two kinds a walk wouldn't meet the declarations that set nonlocal_seen, and a
  // name declared global would pass for a local one.
  if (flags.local_only) add(kGlobalPrefix, kNonlocalPrefix);
  if (include_completion_kinds)
    for (const SharedText* prefix : kCompletionPrefixes) add(*prefix);

  py::Ref<CKindFilter> filter = py::New<CKindFilter>();
  filter->Init({py::TupleOf<PyObject*>::Of(prefixes)});
  return filter;
}
