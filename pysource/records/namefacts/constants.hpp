// Constant texts that the modules of the analysis share, besides the kinds of records. Native code reads them in place;
// get() is the object that Python sees.
#pragma once

#include "pysource/records/namefacts/record_kinds.hpp"

#define STR_CONSTANTS(TEXT)                                                       \
  TEXT(kScopeNameSep, ".") /* scope names: see scope_names.hpp */                 \
  TEXT(kScopeIndexSep, "|")                                                       \
  TEXT(kModuleScopeName, "")                                                      \
  TEXT(kWildcardScope, "*")                                                       \
  TEXT(kPackageDirScope, "<dir>")                                                 \
  TEXT(kClassInstanceSuffixAsStr, ":")                                            \
  TEXT(kSelfTypeVarName, ":l") /* the type variable of a method's own instance */ \
  TEXT(kSpecificScopePrefixStr, ":s")                                             \
  TEXT(kSpecificUrlPrefixStr, ":u")                                               \
  TEXT(kArgPrefixStr, ":a")                                                       \
  TEXT(kIterationSubscriptStr, "[]")                                              \
  TEXT(kTypingModuleSymbolStr, "()")                                              \
  TEXT(kTypingModuleSymbolDotStr, "().")                                          \
  TEXT(kTypingModuleSymbolDotAnyStr, "().Any")

#define BYTES_CONSTANTS(TEXT)                                                              \
  TEXT(kClassInstanceSuffix, ":")                                                          \
  TEXT(kIterationSubscript, "[]") /* in an expression: an element of what stands before */ \
  TEXT(kTypingModuleSymbol, "()") /* in an expression: the typing module */                \
  TEXT(kTypingModuleSymbolDot, "().")                                                      \
  TEXT(kTypingModuleSymbolDotAny, "().Any")

#define TEXT(name, text) inline constinit SharedText name(text);
STR_CONSTANTS(TEXT)
BYTES_CONSTANTS(TEXT)
#undef TEXT

extern py::Variable kEmptyFrozenSet;
