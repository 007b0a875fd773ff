// The table for compiled code outside the library. Its order is fixed, so that stands here; the functions enter it
// where their faces are registered.
#include "pysource/records/namefacts/faces.hpp"
#include "pysource/records/namefacts/namefacts.hpp"

// The order of the calls below is the order of the table, so a new entry in the middle moves those
// behind it. The texts are entered by their .object, which RegisterConstants fills, so it has to
// have run before.
static void RegisterVariables(py::Module& m) {
  // A kind like the others, but only Python code asks for its constants.
  auto is_exported = [](std::string_view kind) { return kind != "AugAssign"; };
// The filter compares the name of the kind as text, since the macro list can't be expanded in
// part. A kind added to RECORD_KINDS lands in the table too, unless it is excluded above.
#define KIND(name, text) \
  if (is_exported(#name)) m.Entry("k" #name "Prefix", k##name##Prefix.object);
  RECORD_KINDS(KIND)
#undef KIND
#define TEXT(name) m.Entry(#name, name.object);
  TEXT(kPlainEquivSpec)
  TEXT(kClassInstanceSuffix)
  m.Entry("kEmptyFrozenSet", kEmptyFrozenSet);
  // The lists in constants.hpp can't be expanded here: this order mixes str and bytes constants
  // and leaves some out, such as kScopeNameSep and kPackageDirScope.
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
  // Numbers are entered as the C++ constants themselves, whereas RegisterConstants gives Python
  // int objects made from them.
  m.Entry("kUnknownLogicalIndex", kUnknownLogicalIndex);
// The list is expanded a second time because the kinds stand in a block of their own, apart from
// the prefixes. Both passes use the same filter, so each exported prefix has its kind.
#define KIND(name, text) \
  if (is_exported(#name)) m.Entry("k" #name "Kind", k##name##Kind);
  RECORD_KINDS(KIND)
#undef KIND
  m.Entry("kPlainEquivKind", kPlainEquivKind);
  // These four end the variables; the listed functions come behind them.
  m.Entry("builtintypenames", builtintypenames);
  m.Entry("exprops", exprops);
  m.Entry("packedops", packedops);
  m.Entry("scopenameops", scopenameops);
}

// Where a name stands in this list decides where its function stands in the table, behind the
// variables. The order follows neither the alphabet nor the headers, so sorting it would change
// the table. Inserting a name moves the functions listed after it by one place.
static constexpr const char* kFunctionOrder[] = {"AppendScopeSuffixes",
                                                 "PrefixWithLocationAndScope",
                                                 "PrefixExprWithLocationAndScope",
                                                 "NonNestedSplitBytes",
                                                 "NonNestedSplitUnicode",
                                                 "BuildLiteralInfo",
                                                 "JoinInfoBytes",
                                                 "JoinTwoScopeNames",
                                                 "SpecializeScopeName",
                                                 "NonNestedSplit",
                                                 "CreateSingleResolvedForModule",
                                                 "DecodeStringLiteral",
                                                 "EncodeStringLiteral",
                                                 "EncodeUrl",
                                                 "EnsureScopeNameIndicies",
                                                 "GetClassForInstanceName",
                                                 "GetInstanceNameForClass",
                                                 "LeafScopeName",
                                                 "ObjectForStringLiteral",
                                                 "ParentAndLeafScopeNames",
                                                 "ParentScopeName",
                                                 "PopLeadingPrefixes",
                                                 "RemoveAllScopeNameSubscripts",
                                                 "ScopeNameDefinedByInfo",
                                                 "SplitScopeNameFromSuffixes",
                                                 "SplitScopeNames",
                                                 "SplitTrailers",
                                                 "StripSubscriptsFromLeafScopeName",
                                                 "CreateSingleResolvedForClass",
                                                 "CreateSingleResolvedForInstance",
                                                 "FindExplicitLocationAndScope",
                                                 "RemoveAllScopeIndicies",
                                                 "RemoveAllScopeSuffixes",
                                                 "SplitArguments",
                                                 "SplitSubscripts",
                                                 "BuildArgInfo",
                                                 "BuildDecoratorInfo",
                                                 "NonNestedFind",
                                                 "NonNestedFindBytes",
                                                 "FindEndOfPossibleIndexSuffix",
                                                 "NextMatchingTokTypeIndex",
                                                 "FindEndSubscript",
                                                 "_NonInlineNextNonNestedUtf8PtrIndex",
                                                 "InfoContains",
                                                 "ScopeNameMatches",
                                                 "AllDotsInSlice",
                                                 "IsAfterNameTok",
                                                 "IsSingleNameWithSuffixes",
                                                 "InfoDefinesScope",
                                                 "IsDictLiteral",
                                                 "IsFloat",
                                                 "IsInstanceScope",
                                                 "IsPrivateName",
                                                 "IsSingleScopeName",
                                                 "IsTupleLiteral",
                                                 "IsWrappedInParens",
                                                 "IsSemiPrivateName",
                                                 "UnpackDefInfoStr",
                                                 "FullyScopedName",
                                                 "FullyScopedForScopeName",
                                                 "FullyScopedNameWithScope",
                                                 "NormalizedScope",
                                                 "Scope",
                                                 "GlobalScope",
                                                 "WildcardScope",
                                                 "SingleResolvedInfo",
                                                 "SingleResolvedInfoWithScope"};

// Has to run after the constants are made and the functions' faces are registered, because it
// rearranges entries that are already there and makes none for functions itself.
void RegisterExports(py::Module& m) {
  // Comes before the loop, which moves the listed functions to the end and so behind these
  // variables.
  RegisterVariables(m);
  // This is the module's own dict, so the changes below need no writing back.
  py::DictOf<String, py::Object> table(py::GetAttr(m.get(), py::Name<"__exports__">()));
  // Each listed function goes to the end in turn, which leaves them in the order of the list. With
  // A, B, C in the table and C, A listed, the result is B, C, A: a function that isn't listed
  // stays ahead of the listed ones.
  for (const char* function : kFunctionOrder) {
    String name(function);
    // Holds a reference of its own, so the entry outlives its removal from the dict.
    py::Object entry = table.Get(name);
    // A Python dict keeps a key's place when its value is set again. Only taking the key out first
    // makes Set put it at the end.
    table.Erase(name);
    table.Set(name, entry);
  }
}
