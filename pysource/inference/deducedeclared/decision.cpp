// The walk over a name's records, and what follows from it.
#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/info_bytes_iter.hpp"
#include "pysource/inference/deducedeclared/deducedeclared.hpp"
#include "pysource/records/placestash/placestash.hpp"

namespace {

CScope& PrimaryScope(const CBlockFacts& info) { return info.key.For("for_scope").for_scope.For("loc"); }

}  // namespace

// Walks the records until the answer is certain and leaves the rest to WhereDefined. A binding in
// the scope's own file settles it at once with scope.loc. One in another stub is only remembered,
// because a later record may still outweigh it.
Location CIsDefinedSupport::_IsDefinedInBytes(const Term& fully_scoped, const InfoBytes& compound_ibytes,
                                              CBlockFacts& info, const tIsDefinedFlags& flags, CInferContext& ctx) {
  if (compound_ibytes.empty()) return {};
  const String& name = fully_scoped.For("name").name;
  CScope& scope = PrimaryScope(info);
  tIsDefinedLoopData seen = {.pyi_file_only = flags.pyi_only};
  Location pyi_loc;

  // pyi_only has no part in the choice of filter. It travels in seen, and ProcessBinding applies
  // it to each binding.
  CInfoBytesIter records(compound_ibytes, scope, Engine(), ctx, _GetInfoFilter(flags, false).native());
  while (records.GetNext()) {
    Location loc = ProcessCurrentMatch(records, name, scope.loc, seen);
    // With local_only the walk must go on after a binding, since a global or nonlocal record
    // further on still makes the answer empty.
    if (seen.set_seen && !flags.local_only) return scope.loc;
    if (seen.nonlocal_seen && flags.local_only) return {};
    // The first stub that binds the name is kept. Records that bind nothing give an empty
    // location, which leaves pyi_loc open for the next one.
    if (!pyi_loc && loc != scope.loc) pyi_loc = std::move(loc);
  }
  return WhereDefined(name, compound_ibytes, info, pyi_loc, seen, ctx);
}

Location CIsDefinedSupport::ProcessCurrentMatch(CInfoBytesIter& matching_iter, const String& name,
                                                const Location& primary_loc, tIsDefinedLoopData& seen) {
  const InfoEntry& entry = matching_iter.current();
  seen.last_was_set_in_pyi = false;
  switch (entry.kind()) {
    // A use or a type parameter counts as a binding here. The filter lets such records through
    // only when the flags ask for them.
    case kGetKind:
    case kSetKind:
    case kSetTypeHintKind:
    case kTypeParameterKind:
      return ProcessBinding(entry.loc, entry.kind() == kSetTypeHintKind, primary_loc, seen);
    case kGlobalKind:
    case kNonlocalKind:
      seen.nonlocal_seen = true;
      break;
    case kImportKind:
    case kFromImportKind:
      seen.import_seen = true;
      // One matching import among several is enough, so a later import that doesn't match can't
      // clear the flag.
      seen.import_name_matches = seen.import_name_matches || PackedOps().ImportBindsName(entry.record, name);
      break;
    case kImportAsNameKind:
      seen.import_as_seen = true;
      break;
    case kArgKind:
      seen.arg_seen = true;
      break;
  }
  return {};
}

// A stub that is the scope's own file has loc equal to primary_loc, so its bindings count as plain
// ones. For a.py, a record from a.pyi sets only the "in pyi" flags.
Location CIsDefinedSupport::ProcessBinding(const Location& loc, bool is_hint, const Location& primary_loc,
                                           tIsDefinedLoopData& seen) {
  if (loc != primary_loc && Places().IsPyiLocation(loc)) {
    seen.last_was_set_in_pyi = true;
    (is_hint ? seen.hint_set_seen_in_pyi : seen.set_seen_in_pyi) = true;
    return loc;
  }
  if (seen.pyi_file_only && !Places().IsPyiLocation(loc)) return {};
  (is_hint ? seen.hint_set_seen : seen.set_seen) = true;
  return loc;
}

Location CIsDefinedSupport::WhereDefined(const String& name, const InfoBytes& compound_ibytes, CBlockFacts& info,
                                         const Location& pyi_loc, const tIsDefinedLoopData& seen, CInferContext& ctx) {
  // A binding or hint that isn't "in pyi" wins over what stubs say. Import and argument records
  // set none of the four binding flags, so alone they give an empty location.
  if (seen.set_seen || seen.hint_set_seen) return PrimaryScope(info).loc;
  if (!seen.set_seen_in_pyi && !seen.hint_set_seen_in_pyi) return {};
  return ExistsAtRunTime(name, compound_ibytes, info, pyi_loc, seen, ctx) ? PrimaryScope(info).loc : pyi_loc;
}

// Of a name that only a stub binds.
bool CIsDefinedSupport::ExistsAtRunTime(const String& name, const InfoBytes& compound_ibytes, CBlockFacts& info,
                                        const Location& pyi_loc, const tIsDefinedLoopData& seen, CInferContext& ctx) {
  CScope& scope = PrimaryScope(info);
  // A lambda, so that __all__ is looked up only on the paths that need it.
  auto is_exported = [&] { return NamesInAll(pyi_loc, info, ctx).Contains(name); };
  // An import is decided here and skips the tests below. "import a as b" in a stub exports nothing
  // by itself, so the name then has to be in __all__.
  if (seen.import_seen) return (seen.import_as_seen && seen.import_name_matches) || is_exported();  // "import a as a"
  if (seen.arg_seen) return false;
  // Comes before the decorator test: a semi-private module name that __all__ lists exists,
  // whatever decorates it. In classes and defs the underscore doesn't matter.
  if (scope.IsTopLevelModule() && IsSemiPrivateName(name)) return is_exported();
  if (IsTypeCheckOnly(compound_ibytes, pyi_loc, ctx)) return false;
  return !(scope.IsTopLevelModule() && name == "ellipsis" && Places().IsBuiltinLoc(scope.loc));
}
