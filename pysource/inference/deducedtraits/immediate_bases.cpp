// The bases that the class statements of a source and its stub name, as they are for one specialization of the class.
#include <algorithm>
#include <string>

#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/details_store.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/placestash/placestash.hpp"

namespace {

// Classes that are being made at once. A chain of bases can be thousands long, or grow for ever.
constexpr size_t kMaxUnfinishedClasses = 100;

// Where typing defines its names for the builtin containers as classes, they hand their subscripts on.
constexpr struct ContainerAlias {
  std::string_view name, base, subscripts;
} kContainerAliases[] = {
    {"Dict", "dict", "[KT,VT]"}, {"List", "list", "[T]"}, {"Set", "set", "[T]"}, {"FrozenSet", "frozenset", "[T_co]"}};

bool IsKeywordItem(std::string_view item) { return FindNonNestedByte(item, '=') >= 0; }

// These say something about the base's name, not about the class that is asking.
bool StaysWithTheBase(const Reason& reason) {
  return reason == CInferContext::kRecursiveInference || reason == CInferContext::kTooManyTerms ||
         reason == CInferContext::kMissingImportStar;
}

std::string_view WithoutSubscripts(std::string_view base) { return base.substr(0, base.find('[')); }
std::string_view PlainLeaf(std::string_view scope_name) { return CutSuffixes(LeafOfScopeName(scope_name)).plain; }

// Branches can bind the name of a base to several classes. The one that bears the name goes before what stands in for
// it, and a class with its subscripts, as a branch for type checkers has it, before the bare one.
void KeepLikeliest(Answers& singles, std::string_view written) {
  if (singles.size() < 2) return;
  std::string_view name = WithoutSubscripts(written);
  name = name.substr(name.rfind('.') + 1);
  auto is_other = [&](const Answer& single) {
    return !single->IsClass() || PlainLeaf(single->GetDefinedScopeName()) != name;
  };
  if (!std::ranges::all_of(singles, is_other)) singles.RemoveIf(is_other);
  Scopes bound;
  for (const Answer& single : singles)
    if (single->IsClass() && single->HasSubscripts()) bound.Add(single->GetDefinedScope()->Unspecialized());
  singles.RemoveIf(
      [&](const Answer& single) { return single->IsClass() && bound.Contains(single->GetDefinedScope()); });
}

}  // namespace

std::vector<String> _CDetailsStoreImpl::_GetBaseNameList(const Answer& leaf_cls, CInferContext& ctx,
                                                         CUnpackedClassInfo* unpacked) {
  if (!leaf_cls->IsClass()) return {};
  String bases = unpacked ? unpacked->bases_text : PackedOps().UnpackClassInfo(leaf_cls->Text())->bases_text;
  if (StripStr(bases).empty()) {  // an answer that was made up, not read from a file
    Definitions real = Typing()._FindAllClsOrDefSingles(*leaf_cls->GetDefinedScope(), kClassKind, ctx);
    if (!real.empty() && real.front()) bases = PackedOps().UnpackClassInfo(real.front()->Text())->bases_text;
  }
  std::string text(StripStr(bases));
  if (!text.starts_with('(') || !text.ends_with(')')) text = "(" + text + ")";
  std::vector<String> names;
  for (std::string_view item : SplitArguments(text))  // a keyword may have a lambda
    if (!item.empty()) names.emplace_back(item);
  return names;
}

_CDetailsStoreImpl::BaseList _CDetailsStoreImpl::_FindImmediateBaseList(CClassDetails& cls,
                                                                        const Definitions& all_singles,
                                                                        CInferContext& ctx) {
  if (auto* form = py::NativeOrNull<CSpecialFormDetails>(cls.self()))
    if (std::optional<BaseList> effective = FindEffectiveBaseList(*form, ctx)) return *effective;

  Definitions definitions = all_singles;
  std::ranges::sort(definitions, [](const Answer& a, const Answer& b) { return SortsBefore(a, b); });
  std::ranges::stable_partition(definitions,
                                [&](const Answer& single) { return Places().IsPyiLocation(single->loc()); });

  BaseList bases;
  Scopes resolved;
  for (const Answer& definition : definitions) {
    for (const String& text : BaseTexts(cls, definition, ctx)) {
      BasePair base = ResolveBase(cls, definition->loc(), text, ctx);
      if (!base.second || resolved.Add(base.second->fDefinedScope)) bases.push_back(std::move(base));
    }
  }

  if (resolved.empty()) {
    CScope& scope = cls.DefinedScope();
    if (CutSuffixes(scope.name).plain != "object" || !Places().IsBuiltinLoc(scope.loc))
      bases.emplace_back(String::Constant<"object">(), ResolveObjectClass(ctx));
    return bases;
  }
  // Beside another base, object says nothing.
  BasePair first = bases.front();
  std::erase_if(bases, [&](const BasePair& base) { return _IsBuiltinObjectClass(base.second); });
  if (bases.empty()) bases.push_back(std::move(first));
  return bases;
}

std::vector<String> _CDetailsStoreImpl::BaseTexts(CClassDetails& cls, const Answer& definition, CInferContext& ctx) {
  std::vector<String> texts = _GetBaseNameList(definition, ctx);
  std::erase_if(texts, IsKeywordItem);
  if (texts.empty() || !Places().IsTypingLoc(definition->loc())) return texts;
  std::string_view name = CutSuffixes(cls.DefinedScope().name).plain;
  for (const ContainerAlias& alias : kContainerAliases)
    if (name == alias.name && texts.front() == alias.base)
      texts.front() = StrConcat({alias.base, cls.fSubscripts ? cls.fSubscripts.view() : alias.subscripts});
  return texts;
}

BasePair _CDetailsStoreImpl::ResolveBase(CClassDetails& cls, const Location& loc, const String& written,
                                         CInferContext& ctx) {
  py::Ref<CScope> parent(&cls.DefinedScope().Parent().For("ReplaceLoc"));
  // In typing's stubs Protocol is a mere variable; the class stands in the module itself.
  bool is_protocol = written.starts_with("Protocol") && Places().IsTypingPyiLoc(loc);
  Location resolved_in = is_protocol ? Places().GetTypingLoc() : loc;
  String text = SpecializeBase(cls, *parent->ReplaceLoc(loc), resolved_in, written, ctx);
  Details base = FindSingleImmediateBase(parent->ReplaceLoc(resolved_in)->ExprIn(text), ctx, &cls.DefinedScope());
  return {std::move(text), std::move(base)};
}

// Mapping[K, V] is Mapping[str,int] where the class binds the variables, and Mapping where it binds none.
String _CDetailsStoreImpl::SpecializeBase(CClassDetails& cls, CScope& scope, const Location& resolved_in,
                                          const String& text, CInferContext& ctx) {
  std::optional<Trailers> parts = text.ends_with(']') ? SplitTrailers(text) : std::nullopt;
  if (!parts || parts->size() < 2 || !parts->back().starts_with('[')) return text;
  std::string_view subscripts = parts->back();
  parts->pop_back();
  std::string base;
  for (std::string_view part : *parts) base += part;

  TypeVarSubstitutions substitutions = cls.GetTypeVarSubstitionDict(resolved_in);
  TypeVarNames own_name{String(CutSuffixes(cls.DefinedScope().name).plain)}, bound;
  for (auto [type_var, term] : substitutions) bound.Add(type_var);
  TextPieces items = SplitSubscripts(subscripts);
  // Tree[T] is no variable, and resolved now, while the class may be Tree itself, it would be remembered as nothing.
  bool may_be_variables = std::ranges::none_of(items, [](std::string_view item) { return item.ends_with(']'); });
  if (may_be_variables && Typing()._AreAllSubscriptsUnboundTypeVars(subscripts, &own_name, &bound, ctx, &scope))
    return String(base);

  base += '[';
  for (const std::string_view& item : items) {
    if (&item != &items.front()) base += ',';
    base += Typing().SubstituteBoundTypeVars(scope.ExprIn(item), substitutions, ctx)->name.view();
  }
  return String(base + ']');
}

// After "from web import Request" the base of class Request(Request) is the imported one; without it, what the name
// means further out.
Answers _CDetailsStoreImpl::NamedByBase(Term base, CScope* derived, CInferContext& sub, CInferContext& ctx) {
  auto is_derived = [&](const Answer& single) {
    py::Ref<CScope> cls = derived && single->IsClass() ? single->GetDefinedScope() : nullptr;
    return cls && cls->UnspecializedName() == derived->UnspecializedName() &&
           Places().ArePrimaryLocsEquivalent(cls->loc, derived->loc);
  };
  bool has_its_name = derived && WithoutSubscripts(base->name) == PlainLeaf(derived->name);
  while (true) {
    py::Ref<CResolveResult> result = Engine().ResolveToResult(base, sub);
    Answers singles = Engine()._EnsureTypingReplaced(base, result.For("resolved"), ctx);
    singles.RemoveIf(is_derived);
    py::Ref<CScope> around = base->scope->IsTopLevelModule() ? Places().GetBuiltinScope() : base->scope->Parent();
    if (!singles.empty() || !has_its_name || !around || around == base->scope) return singles;
    base = around->ExprIn(base->name);
  }
}

Details _CDetailsStoreImpl::FindSingleImmediateBase(const Term& base, CInferContext& ctx, CScope* derived) {
  if (unfinished_.size() > kMaxUnfinishedClasses) return {};
  SubContext sub(ctx, SubContext::kIsolated);
  Answers singles = NamedByBase(base, derived, sub, ctx);
  KeepLikeliest(singles, base->name);
  Details details = GetDetails(singles, sub);
  // With "Base = object" for the case that an import fails, it is the other class that says something.
  if (singles.size() > 1 && _IsBuiltinObjectClass(details)) {
    singles.RemoveIf(
        [](const Answer& single) { return single->IsClass("object") || single->ClassNameMatches("None"); });
    if (auto other = GetClassDetails(singles, sub)) details = other;
  }
  if (sub->fIncomplete && !StaysWithTheBase(sub->fReasonIncomplete)) ctx.MarkAsIncomplete(sub->fReasonIncomplete);
  return DetailsAs<CClassDetails>(details) || DetailsAs<CCallableDetails>(details) ? details : Details();
}

Details _CDetailsStoreImpl::ResolveObjectClass(CInferContext& ctx) {
  py::Ref<CScope> builtins = Places().GetBuiltinScope();
  return builtins ? FindSingleImmediateBase(builtins->ExprIn(String::Constant<"object">()), ctx) : Details();
}
