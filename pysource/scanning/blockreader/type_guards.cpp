// A call of a function that returns TypeGuard[T] or TypeIs[T] says that its first argument may be a T: in the whole
// scope, as one more of its values.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/scanning/blockreader/scope_secondary_scanner.hpp"

namespace {

// Spares most callees the unpacking of their record. The hint may be in quotes.
bool MayReturnSubscript(const Answer& def) {
  const std::string_view signature = SplitDefRecord(def->Text()).signature;
  return signature.ends_with(']') || signature.ends_with('"') || signature.ends_with('\'');
}

// For "typing.TypeGuard[int]" the parts are "typing", ".TypeGuard" and "[int]": the last gives the
// type, and the rest must resolve to one of the two special forms. Any other hint gives no
// answers.
Answers GuardedTypes(const Answer& def, CDeduceCore& engine, CInferContext& parent_ctx) {
  const py::Ref<CDefInfo> info = engine.Callables().GetUnpackedDefInfo(def);
  const String hint = info ? info->return_hint : String();
  const std::optional<Trailers> parts = hint.ends_with(']') ? SplitTrailers(hint) : std::nullopt;
  if (!parts || parts->size() < 2 || !parts->back().starts_with('[')) return {};

  SubContext ctx(parent_ctx);
  // The hint is resolved where the def stands, not where the call does, so an alias known only
  // there, as in t.TypeIs[int], still works.
  const py::Ref<CScope> def_line = def->GetDefinedScope().For("GetDefLineScope").GetDefLineScope();
  const String form =
      engine.Typing().GetSpecialFormCanonicalName(def_line.For("ExprIn").ExprIn(WithoutLastTrailer(*parts)), ctx);
  // "[int]" has 5 characters, so 3 are taken from index 1: "int".
  const std::string_view guarded = StripStr(parts->back().substr(1, parts->back().size() - 2));
  if ((form != "TypeGuard" && form != "TypeIs") || guarded.empty()) return {};
  return engine.ResolveHint(def_line->ExprIn(guarded), ctx);
}

}  // namespace

// A call may resolve to several functions; the types from all their guards are gathered together,
// and what is neither an instance nor a literal is left out.
Answers CSingleScopeSecondaryScanner::_GuardTypesForResolved(const Answers& resolved, CInferContext& ctx) {
  Answers types;
  for (const Answer& single : resolved)
    if (single->IsDef() && MayReturnSubscript(single))
      for (const Answer& type : GuardedTypes(single, Engine(), ctx))
        if (type->IsInstance() || type->IsLiteral()) types.Add(type);
  return types;
}

void CSingleScopeSecondaryScanner::_AddGuardNarrowing(std::string_view called_ibytes, std::string_view guard_ibytes,
                                                      CInferContext& ctx) {
  if (!_AddDerivedFor(ScannedScope().loc)) return;
  const TextPieces arguments = SplitArguments(PackedOps().UnpackCalled(called_ibytes).second);
  // is_str(x.name) goes on with "x.name"; for is_str(), is_str(f(x)) or is_str(a[0]) nothing is
  // recorded.
  if (arguments.empty() || !_IsPlainDottedName(arguments[0])) return;
  if (const Facts derived = DerivedInfo(fScope, ctx))
    _AddDerivedInfoForName(*derived, false, String(arguments[0]), guard_ibytes);
}

bool CSingleScopeSecondaryScanner::_IsPlainDottedName(std::string_view text) {
  const std::optional<Trailers> parts = SplitTrailers(text);
  // An empty list is ruled out here because all_of, used for the parts, is true of it.
  return parts && !parts->empty() && _IsPlainDottedNameParts(*parts);
}

bool CSingleScopeSecondaryScanner::_IsPlainDottedNameParts(std::span<const std::string_view> parts) {
  // starts_with gives 1 or 0, the number of characters to skip: ".name" is tested as "name", while
  // "[0]" stays whole and fails.
  return std::ranges::all_of(
      parts, [](std::string_view part) { return IsSingleNameToken(part.substr(part.starts_with('.'))); });
}
