// The table for compiled code outside the library. Its order is fixed, so all of it stands here.
#include "pysource/records/namefacts/faces.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/placestash/placestash.hpp"

static void RegisterVariables(py::Module& m) {
  // A kind like the others, but only Python code asks for its constants.
  auto is_exported = [](std::string_view kind) { return kind != "AugAssign"; };
#define KIND(name, text) \
  if (is_exported(#name)) m.Entry("k" #name "Prefix", k##name##Prefix.object);
  RECORD_KINDS(KIND)
#undef KIND
#define TEXT(name) m.Entry(#name, name.object);
  TEXT(kPlainEquivSpec)
  TEXT(kClassInstanceSuffix)
  m.Entry("kEmptyFrozenSet", kEmptyFrozenSet);
  TEXT(kIterationSubscript)
  TEXT(kModuleScopeName)
  TEXT(kScopeIndexSep)
  TEXT(kSelfTypeVarName)
  TEXT(kSpecificScopePrefixStr)
  TEXT(kSpecificUrlPrefixStr)
  TEXT(kTypingModuleSymbol)
  TEXT(kTypingModuleSymbolStr)
  TEXT(kTypingModuleSymbolDot)
  TEXT(kTypingModuleSymbolDotStr)
  TEXT(kTypingModuleSymbolDotAny)
  TEXT(kTypingModuleSymbolDotAnyStr)
  TEXT(kWildcardScope)
#undef TEXT
  m.Entry("kPrefixLen", kPrefixLen);
  m.Entry("kUnknownLogicalIndex", kUnknownLogicalIndex);
#define KIND(name, text) \
  if (is_exported(#name)) m.Entry("k" #name "Kind", k##name##Kind);
  RECORD_KINDS(KIND)
#undef KIND
  m.Entry("kPlainEquivKind", kPlainEquivKind);
  m.Entry("builtintypenames", builtintypenames);
  m.Entry("exprops", exprops);
  m.Entry("packedops", packedops);
  m.Entry("scopenameops", scopenameops);
}

void RegisterExports(py::Module& m) {
  RegisterVariables(m);
  m.Entry<&AppendScopeSuffixes>("AppendScopeSuffixes");
  m.Entry<&PrefixWithLocationAndScope>("PrefixWithLocationAndScope");
  m.Entry<&PrefixExprWithLocationAndScope>("PrefixExprWithLocationAndScope");
  m.Entry<&NonNestedSplitBytes>("NonNestedSplitBytes");
  m.Entry<&NonNestedSplitUnicode>("NonNestedSplitUnicode");
  m.Entry<&BuildLiteralInfo>("BuildLiteralInfo");
  m.Entry<&JoinInfoBytes>("JoinInfoBytes");
  m.Entry<&JoinTwoScopeNames>("JoinTwoScopeNames");
  m.Entry<&SpecializeScopeName>("SpecializeScopeName");
  m.Entry<&NonNestedSplit>("NonNestedSplit");
  m.Entry<&CreateSingleResolvedForModule>("CreateSingleResolvedForModule");
  m.Entry<&DecodeStringLiteral>("DecodeStringLiteral");
  m.Entry<&EncodeStringLiteral>("EncodeStringLiteral");
  m.Entry<&EncodeUrl>("EncodeUrl");
  m.Entry<&EnsureScopeNameIndicies>("EnsureScopeNameIndicies");
  m.Entry<&GetClassForInstanceName>("GetClassForInstanceName");
  m.Entry<&GetInstanceNameForClass>("GetInstanceNameForClass");
  m.Entry<&LeafScopeName>("LeafScopeName");
  m.Entry<&ObjectForStringLiteral>("ObjectForStringLiteral");
  m.Entry<&ParentAndLeafScopeNames>("ParentAndLeafScopeNames");
  m.Entry<&ParentScopeName>("ParentScopeName");
  m.Entry<&PopLeadingPrefixes>("PopLeadingPrefixes");
  m.Entry<&RemoveAllScopeNameSubscripts>("RemoveAllScopeNameSubscripts");
  m.Entry<&ScopeNameDefinedByInfo>("ScopeNameDefinedByInfo");
  m.Entry<&SplitScopeNameFromSuffixes>("SplitScopeNameFromSuffixes");
  m.Entry<&SplitScopeNames>("SplitScopeNames");
  m.Entry<&SplitTrailers>("SplitTrailers");
  m.Entry<&StripSubscriptsFromLeafScopeName>("StripSubscriptsFromLeafScopeName");
  m.Entry<&CreateSingleResolvedForClass>("CreateSingleResolvedForClass");
  m.Entry<&CreateSingleResolvedForInstance>("CreateSingleResolvedForInstance");
  m.Entry<[](PyObject* expr, Py_ssize_t start, Py_ssize_t end, CPlaceStash*) {
    return FindExplicitLocationAndScope(expr, start, end);
  }>("FindExplicitLocationAndScope");
  m.Entry<&RemoveAllScopeIndicies>("RemoveAllScopeIndicies");
  m.Entry<&RemoveAllScopeSuffixes>("RemoveAllScopeSuffixes");
  m.Entry<&SplitArguments>("SplitArguments");
  m.Entry<&SplitSubscripts>("SplitSubscripts");
  m.Entry<&BuildArgInfo>("BuildArgInfo");
  m.Entry<&BuildDecoratorInfo>("BuildDecoratorInfo");
  m.Entry<&NonNestedFind, -2>("NonNestedFind");
  m.Entry<&NonNestedFindBytes, -2>("NonNestedFindBytes");
  m.Entry<&FindEndOfPossibleIndexSuffix, -2>("FindEndOfPossibleIndexSuffix");
  m.Entry<&NextMatchingTokTypeIndex, -2>("NextMatchingTokTypeIndex");
  m.Entry<&FindEndSubscript, -2>("FindEndSubscript");
  m.Entry<&_NonInlineNextNonNestedUtf8PtrIndex, -1>("_NonInlineNextNonNestedUtf8PtrIndex");
  m.Entry<&InfoContains, -2>("InfoContains");
  m.Entry<&ScopeNameMatches, -2>("ScopeNameMatches");
  m.Entry<&AllDotsInSlice, -2>("AllDotsInSlice");
  m.Entry<&IsAfterNameTok, -2>("IsAfterNameTok");
  m.Entry<[](PyObject* b, Py_ssize_t start_pos) { return IsSingleNameWithSuffixes(b, start_pos); }, -2>(
      "IsSingleNameWithSuffixes");
  m.Entry<&InfoDefinesScope, -2>("InfoDefinesScope");
  m.Entry<&IsDictLiteral, -2>("IsDictLiteral");
  m.Entry<&IsFloat, -2>("IsFloat");
  m.Entry<&IsInstanceScope, -2>("IsInstanceScope");
  m.Entry<&IsPrivateName, -2>("IsPrivateName");
  m.Entry<[](PyObject* s) { return IsSingleScopeName(s); }, -2>("IsSingleScopeName");
  m.Entry<&IsTupleLiteral, -2>("IsTupleLiteral");
  m.Entry<&IsWrappedInParens, -2>("IsWrappedInParens");
  m.Entry<&IsSemiPrivateName, -2>("IsSemiPrivateName");
  m.Entry<&UnpackDefInfoStr>("UnpackDefInfoStr");
  m.Entry<&FullyScopedName>("FullyScopedName");
  m.Entry<&FullyScopedForScopeName>("FullyScopedForScopeName");
  m.Entry<&FullyScopedNameWithScope>("FullyScopedNameWithScope");
  m.Entry<&NormalizedScope>("NormalizedScope");
  m.Entry<&Scope>("Scope");
  m.Entry<&GlobalScope>("GlobalScope");
  m.Entry<&WildcardScope>("WildcardScope");
  m.Entry<&SingleResolvedInfo>("SingleResolvedInfo");
  m.Entry<&SingleResolvedInfoWithScope>("SingleResolvedInfoWithScope");
}
