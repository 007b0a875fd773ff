// What every details record does: it stands for a scope, and carries its subscripts over to what is found in it.
#include "pysource/inference/deducedtraits/details_store.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/placestash/placestash.hpp"

// Turns what was found in a generic declaration into its form for given subscripts, by writing
// these into scope names. Init ties a record to its scope and reads the subscripts off the last
// part of its name; _Finalize may run once after that. SpecializeSingle and Specialize decide
// which record and subscripts apply, then hand over to _SpecializeWithGivenSubscripts, which
// rewrites both the scope of a single and the name in its text. Names go through
// _SpecializeScopeName, which tries the record itself, then the flat list of bases of a class,
// then the enclosing records.
void CDeducedTraits::Init(py::Ref<CScope> defined_scope, Answer primary_single, Details parent_details,
                          py::Ref<_CDetailsStoreImpl> details_store) {
  // The single of a def line is that of its def, which is another scope.
  if (primary_single && !ScopeNameOps().IsDefLinePseudoName(defined_scope.For("name").name))
    if (py::Ref<CScope> defined = primary_single->GetDefinedScope()) defined_scope = std::move(defined);
  // The subscripts come from the scope that the single may have put in place above, and must be
  // read before the next line moves it away.
  fSubscripts = defined_scope.For("name").LeafSubscripts().ToStr();
  fDefinedScope = std::move(defined_scope);
  fPrimarySingle = std::move(primary_single);
  fParentDetails = std::move(parent_details);
  fFinalized = false;
  _fSingleFileDetailsDict = py::DictOf<Location, FileTypeVars>::New();
  _fDetailsStore = std::move(details_store);
}

void CDeducedTraits::_Finalize() {
  py::Assert(!fFinalized);
  fFinalized = true;
}

bool CDeducedTraits::IsInSameModule(const Location& loc) const {
  return loc == DefinedScope().loc || Store().Places().ArePrimaryLocsEquivalent(loc, DefinedScope().loc);
}

bool CDeducedTraits::_NameMatches(const Location& loc, const ScopeName& cls_name, bool no_subscript_match) {
  if (!IsInSameModule(loc)) return false;
  // Only the record's own name is stripped, so with no_subscript_match cls_name must carry no
  // subscripts.
  return cls_name == (no_subscript_match ? DefinedScope().UnspecializedName() : DefinedScope().name);
}

Answer CDeducedTraits::Specialize(const String& subscripts, CInferContext& ctx) {
  if (auto* cls = py::NativeOrNull<CClassDetails>(self()); cls && !cls->fIsSubscriptable) return {};
  // SpecializeOwnPart refuses subscripts that differ from the record's own, so Box[int] can't
  // become Box[str] directly. The generic Box is asked instead.
  if (fSubscripts) {
    Details generic = Store().GetDetails(DefinedScope().UnspecializedLeaf(), ctx);
    // The test for absent subscripts keeps this from calling itself without end.
    if (generic && !generic->fSubscripts) return generic->Specialize(subscripts, ctx);
  }
  return _SpecializeWithGivenSubscripts(Answer(&PrimarySingle()), subscripts);
}

Answer CDeducedTraits::SpecializeSingle(const Answer& single) {
  // A literal needs its scope only for the names in a tuple.
  char kind = single->kind();
  if (!fSubscripts || !(IsDefOrClassKind(kind) || kind == kInstanceKind || kind == kTypeHintKind ||
                        kind == kPlainEquivKind || kind == kExpressionEquivKind || kind == kTypedLiteralKind))
    return single;
  auto* cls = py::NativeOrNull<CClassDetails>(self());
  if (cls && single->IsMethod()) {  // it takes the subscripts of the class that defines it, which may be a base
    py::Ref<CScope> owner_scope = single->GetDefinedScope().For("Parent").Parent();
    // Subscripts are ignored in the search because the single comes from the generic declaration.
    py::Ref<CClassDetails> owner = owner_scope ? cls->FindMatchingClassDetails(owner_scope, true) : nullptr;
    if (!owner) return single;
    // If D[str] derives from B[int], a method written in B takes [int] from the record of B. The
    // second call finds that record as its own owner, since a class is tested before its bases,
    // and so goes no further.
    if (owner.native() != cls) return owner->SpecializeSingle(single);
  }
  return _SpecializeWithGivenSubscripts(single, fSubscripts);
}

Answer CDeducedTraits::_SpecializeWithGivenSubscripts(const Answer& given, const String& subscripts) {
  Answer single = given;
  const Location& loc = given->loc();
  const ScopeName& found_in = given->scope_name();
  // The old name is also the fallback, so a name that doesn't change makes no new single.
  if (ScopeName name = _SpecializeScopeName(loc, found_in, subscripts, found_in); name && name != found_in)
    single = SingleResolvedInfo(given->ibytes, loc, name, given->conditional);

  std::string_view record = given->Text();
  if (IsDefOrClassKind(given->kind())) {
    // The name ends at the first '(' outside brackets, or at the end of the text when there is
    // none. What follows is put back unchanged.
    size_t name_end = std::min<size_t>(FindNonNestedByte(record, '('), record.size());
    ScopeName name(AfterPrefix(record.substr(0, name_end)));
    if (ScopeName specialized = _SpecializeScopeName(loc, name, subscripts, name); specialized && specialized != name) {
      InfoBytes ibytes = Utf8Concat({given->Prefix(), specialized.view(), record.substr(name_end)});
      // The scope is taken from single, not from given, as it may have been specialized just
      // above.
      return SingleResolvedInfoWithScope(ibytes, single->scope, single->conditional);
    }
  } else if (given->kind() == kGenericTypeAliasKind) {
    // Subscripts behind the name of an alias without parameters would read as their declaration.
    if (UnpackedTypeAlias alias = PackedOps().UnpackTypeAlias(record); !alias.params.empty()) {
      String name = StrConcat({std::string_view(alias.name), subscripts.view()});
      InfoBytes params = PackedOps()._PackDeclTypeParams(alias.params);
      return single->ReplaceInfoBytes(PackedOps().PackTypeAlias(name.view(), params, alias.definition));
    }
  }
  return single;
}

// The name with the subscripts behind the part that this record defines; empty when it has no such part.
ScopeName CDeducedTraits::SpecializeOwnPart(const ScopeName& scope_name, const String& subscripts) const {
  if (!subscripts || (fSubscripts && fSubscripts != subscripts)) return {};
  std::string_view own = DefinedScope().name, name = scope_name;
  py::Ref<CScope> parent = DefinedScope().Parent();
  // The leaf starts behind the parent's name and a dot: for A|0|.Box|0| the parent has 4
  // characters, so the leaf starts at 5. Directly in a module it starts at 0.
  size_t leaf_start = parent && !parent->IsTopLevelModule() ? parent->name.size() + 1 : 0;
  if (leaf_start > own.size() || !name.starts_with(own.substr(0, leaf_start))) return {};

  // For List|0|.pop|0| the part ends at 7. With [int] the result is List|0|, then [int], then
  // .pop|0|. A dot inside subscripts doesn't end the part.
  size_t part_end = std::min<size_t>(FindNonNestedByte(name, '.', leaf_start), name.size());
  std::string_view part = name.substr(leaf_start, part_end - leaf_start);
  if (!ScopeNameOps().NamesMatch(own.substr(leaf_start), part, false, true)) return {};
  return ScopeName(StrConcat({own, fSubscripts ? std::string_view() : subscripts.view(), name.substr(part_end)}));
}

// As a base answers: the list of bases is flat, so that neither it nor the scopes around it need ask theirs.
ScopeName CDeducedTraits::SpecializeWithoutBases(const Location& loc, const ScopeName& scope_name,
                                                 const String& given) {
  const String& subscripts = given ? given : fSubscripts;
  if ((!subscripts && !fParentDetails) || !IsInSameModule(loc)) return {};
  if (ScopeName specialized = SpecializeOwnPart(scope_name, subscripts)) return specialized;
  py::Recursion level;
  return fParentDetails ? fParentDetails->SpecializeWithoutBases(loc, scope_name, subscripts) : ScopeName();
}

ScopeName CDeducedTraits::_SpecializeScopeName(const Location& loc, const ScopeName& scope_name, const String& given,
                                               const ScopeName& fallback) {
  if (IsTopLevelModuleScope(scope_name)) return fallback;
  const String& subscripts = given ? given : fSubscripts;
  bool same_module = IsInSameModule(loc);
  if (same_module)
    if (ScopeName specialized = SpecializeOwnPart(scope_name, subscripts)) return specialized;

  // Bases are asked only when the subscripts in use are the record's own, because other ones would
  // not fit what the bases were bound to. The empty argument lets each base use its own.
  if (auto* cls = py::NativeOrNull<CClassDetails>(self()); cls && subscripts == fSubscripts)
    for (const Details& base : cls->fAllBaseDetailsList)
      if (ScopeName specialized = base ? base->SpecializeWithoutBases(loc, scope_name, {}) : ScopeName())
        return specialized;

  // This test has to come after the bases, which may lie in another module.
  if (!same_module || !fParentDetails) return fallback;
  py::Recursion level;
  ScopeName specialized = fParentDetails->_SpecializeScopeName(loc, scope_name, subscripts, fallback);
  return specialized ? specialized : fallback;
}
