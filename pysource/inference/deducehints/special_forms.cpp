// Recognizing the special forms, and the other names of the typing module that get special treatment.
#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/info_bytes_iter.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/placestash/placestash.hpp"

static constexpr std::string_view kFormNames[] = {"",
#define FORM(name) #name,
                                                  SPECIAL_FORMS(FORM)
#undef FORM
};

// This is asked of every name that is looked up: most are refused by their first letter.
SpecialForm SpecialFormNamed(std::string_view scope_name) {
  if (scope_name.starts_with(kInstancePrefix)) scope_name.remove_prefix(kPrefixLen);
  if (scope_name.empty() || scope_name[0] < 'A' || scope_name[0] > 'U') return SpecialForm::kNone;
  size_t length = std::ranges::find_if_not(scope_name, IsAsciiAlpha) - scope_name.begin();
  std::string_view name = scope_name.substr(0, length);
  auto* found = std::ranges::find(kFormNames, name);
  if (found == std::end(kFormNames) || CutSuffixes(scope_name).plain != name) return SpecialForm::kNone;
  return SpecialForm(found - kFormNames);
}

SpecialForm CTypingGenericSupport::SpecialFormOf(const Location& loc, std::string_view name) {
  SpecialForm form = SpecialFormNamed(name);
  return form != SpecialForm::kNone && Places().IsTypingLoc(loc) ? form : SpecialForm::kNone;
}

SpecialForm CTypingGenericSupport::SpecialFormOf(const Answer& single) {
  char kind = single->kind();
  if (kind == kInstanceKind) return SpecialFormOf(single->scope->loc, single->scope->name);
  if (!IsDefOrClassKind(kind) || !single->scope->IsTopLevelModule() || !Places().IsTypingLoc(single->loc()))
    return SpecialForm::kNone;
  if (kind != kClassKind && !single->HasDecorator("_SpecialForm") && !single->HasDecorator("_TypedCacheSpecialForm"))
    return SpecialForm::kNone;
  return SpecialFormNamed(single->GetDefinedScope()->name);
}

Term CTypingGenericSupport::AwaitedOf(CScope& type) {
  if (!Places().IsTypingLoc(type.loc)) return {};
  std::string_view name = CutSuffixes(type.name).plain;
  Terms subscripts = name == "Awaitable" || name == "Coroutine" ? type.LeafSubTermList() : Terms();
  return subscripts.empty() ? nullptr : subscripts.back();
}

ScopeName CTypingGenericSupport::IsSpecialFormReturnsName(const Answer& single) {
  if (SpecialFormOf(single) == SpecialForm::kNone) return {};
  return single->kind() == kInstanceKind ? single->scope_name() : single->GetDefinedScopeName();
}

ScopeName CTypingGenericSupport::IsSpecialFormReturnsName(const Answers& resolved) {
  for (const Answer& single : resolved)
    if (ScopeName name = IsSpecialFormReturnsName(single)) return name;
  return {};
}

String CTypingGenericSupport::GetSpecialFormName(const Answer& single_r) {
  if (!Places().IsTypingLoc(single_r->loc()) || (!single_r->IsFunction() && !single_r->IsClass())) return {};
  std::string_view name = CutSuffixes(single_r->GetDefinedScope()->name).plain;
  return IsSpecialForm(single_r->loc(), name) ? String(name) : String();
}

String CTypingGenericSupport::GetSpecialFormCanonicalName(const Term& term, CInferContext& ctx) {
  ScopeName name = IsSpecialFormReturnsName(Engine().Resolve(term, ctx));
  return name ? RemoveAllScopeIndicies(name) : name;
}

bool CTypingGenericSupport::IsSpecialFormHintSingle(const Answer& single) {
  return (single->kind() == kTypeHintKind || single->kind() == kClassKind) &&
         AfterPrefix(single->Text()).starts_with("_SpecialForm") && Places().IsTypingLoc(single->loc());
}

py::Ref<CBlockFacts> CTypingGenericSupport::GetSpecialFormInfo(CScope& scope) {
  if (!IsSpecialFormName(scope)) return {};
  py::Object mtime = py::Ask<"GetLastModificationTime">(scope.loc);
  py::Ref<CScope> own(&scope);
  return py::New<CBlockFacts>(BlockFactsKey(own, {}, own), InfoBytes(""), py::As<std::optional<double>>(mtime),
                              /*incomplete=*/false);
}

bool CTypingGenericSupport::IsTypingGenericName(const Answer& cls_single) {
  static constexpr std::string_view kNames[] = {"Generic", "Tuple", "Callable", "Optional", "Protocol", "_Protocol"};
  ScopeName name = cls_single->GetDefinedScopeName();
  if (!name) py::NoneHasNo("startswith");
  return Places().IsTypingLoc(cls_single->loc()) && std::ranges::count(kNames, CutSuffixes(name).plain);
}

bool CTypingGenericSupport::IsTypingPyiDummyVariable(const Term& resolved_name, const InfoBytes& compound_ibytes,
                                                     CInferContext& ctx) {
  const Location& loc = resolved_name->loc;
  if (!resolved_name->scope_name.empty() || !Places().IsTypingLoc(loc) || loc == Places().GetTypingLoc()) return false;
  for (const InfoEntry& entry : CInfoBytesIter(compound_ibytes, *resolved_name->scope, Engine(), ctx))
    if (entry.kind() != kGetKind && entry.kind() != kSetKind && entry.record != "object()") return false;
  return true;
}
