// Whether the facts of one scope define a name, and with which records.
#include "binding/by_name.hpp"
#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/deducecursors/single_resolved_iter.hpp"
#include "pysource/inference/deducedeclared/deducedeclared.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/location_prefixes.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/source_pieces.hpp"

namespace {

bool AreDigits(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return IsAsciiDigit(c); }) || py::Ask<"isdigit", bool>(String(text));
}

String WithoutIndex(const String& name) {
  if (!name.ends_with('|') || !LeafScopeNameHasIndex(name)) return name;
  py::Print("__LookupInSingleScope called with name w/ index");
  return String(CutSuffixes(name).plain);
}

// What a def returns, yields and is given: no statement binds these.
bool IsDefinedWhereRecorded(const String& name, const Term& term) {
  return name == "return" || IsIndexedArgName(name) || (name == "yield" && !IsTopLevelModuleScope(term->scope_name));
}

const py::Ref<CScope>& ScopeOf(const CBlockFacts& info) {
  info.key.For("for_scope").for_scope.For("loc");
  return info.key->for_scope;
}

// The scope as it is in that file, and with the subscripts for which its facts were asked.
py::Ref<CScope> AsDefiningScope(const py::Ref<CScope>& scope, const Location& loc, const ScopeName& specialized) {
  if (specialized) return NormalizedScope(loc, SpecializeScopeName(scope->name, specialized));
  return scope->loc == loc ? scope : scope->ReplaceLoc(loc);
}

ScopeFinding Defined(Term name, const Location& secondary_file, InfoBytes records) {
  if (secondary_file && name->loc == secondary_file) return {{}, std::move(name), std::move(records)};
  return {std::move(name), {}, std::move(records)};
}

// The annotations in a class's body describe its instances, and are read in that body.
InfoBytes WithHintsOfClass(CDeduceCoreImpl& engine, const InfoBytes& inst_records, const InfoBytes& class_records,
                           CScope& scope, const ScopeName& cls_name, CInferContext& ctx) {
  OrderedSet<InfoBytes, 4> records;
  for (std::string_view record : NonNestedParts(inst_records, ';')) records.Add(InfoBytes(record));
  for (const Answer& hint : CSingleResolvedIter(class_records, scope, engine, ctx, KindsOf(kTypeHintKindFilter))) {
    if (InfoContains(hint->Text(), "ClassVar[")) continue;
    records.Add(
        PrefixWithLocationAndScope(hint->ibytes, hint->loc() == scope.loc ? Location() : hint->loc(), cls_name));
  }
  std::string joined;
  for (const InfoBytes& record : records) joined.append(joined.empty() ? "" : ";").append(record.view());
  return InfoBytes(joined);
}

}  // namespace

bool CDeduceCoreImpl::_IsSingleNameToLookup(std::string_view name) {
  if (name.empty()) return true;
  if (IsIndexedArgName(name)) return AreDigits(AfterPrefix(name));
  name.remove_prefix(name.starts_with('.'));
  if (!StartsWithName(name)) return false;
  std::string_view rest = name.substr(GetTokenEndBuf(name.data(), name.size(), 0, false));
  return rest.empty() ||
         (rest.size() >= 3 && rest.front() == '|' && rest.back() == '|' && AreDigits(rest.substr(1, rest.size() - 2)));
}

ScopeFinding CDeduceCoreImpl::LookupInSingleScope(const Term& term, CBlockFacts& info, const Location& secondary_file,
                                                  bool in_instance, tIsDefinedFlags& query, CInferContext& ctx) {
  String name = WithoutIndex(term->name);
  if (info._IsNameFilteredOut(name)) return {};
  py::Ref<CScope> scope = ScopeOf(info);
  auto counts = [&](const Location& loc) { return loc && (loc == scope->loc || loc == secondary_file); };

  InfoBytes inst_records = in_instance ? info.GetInfoBytes(name, true) : InfoBytes();
  if (inst_records)
    if (Location loc = Definedness()._IsDefinedInBytes(term, inst_records, info, query, ctx); counts(loc))
      return LookupResultsFromInstInfoBytes(info, name, inst_records, loc, secondary_file, ctx);

  InfoBytes records = info.GetInfoBytes(name);
  if (inst_records) records = records ? JoinInfoBytes(records, inst_records) : inst_records;
  if (!records) return {};

  Location loc = scope->loc;
  if (!IsDefinedWhereRecorded(name, term)) {
    query.local_only = !scope->IsTopLevelModule();
    loc = Definedness()._IsDefinedInBytes(term, records, info, query, ctx);
  }
  if (!loc) return {{}, {}, records};
  py::Ref<CScope> defining = AsDefiningScope(scope, loc, info.specialized_scope_name);
  Term defined = defining == term->scope ? term : defining->ExprIn(term->name);
  return loc == scope->loc ? ScopeFinding{defined, {}, records} : ScopeFinding{{}, defined, records};
}

ScopeFinding CDeduceCoreImpl::LookupResultsFromInstInfoBytes(CBlockFacts& info, const String& name,
                                                             const InfoBytes& inst_records, const Location& match_loc,
                                                             const Location& secondary_file, CInferContext& ctx) {
  py::Ref<CScope> scope = ScopeOf(info);
  py::Ref<CScope> instance = scope->IsInstance() ? scope : scope->InstanceForClass();
  ScopeName specialized = instance->LeafSubscripts().IsNone() ? info.specialized_scope_name : ScopeName();
  Term defined = AsDefiningScope(instance, match_loc, specialized)->ExprIn(name);

  InfoBytes class_records = info.GetInfoBytes(name);
  if (!class_records) return Defined(defined, secondary_file, inst_records);
  return Defined(
      defined, secondary_file,
      WithHintsOfClass(*this, inst_records, class_records, *scope, GetClassForInstanceName(instance->name), ctx));
}
