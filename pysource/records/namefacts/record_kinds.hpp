// The kinds of packed records: what a record says about the name it is stored under.
//
// A record begins with ":" and the character of its kind. For each kind there are kSetKind, the character, and
// kSetPrefix, the two bytes.
#pragma once

#include <string_view>

#include "binding/binding.hpp"

// A constant text. Native code reads it in place; get() is the one bytes or str object that Python sees, made when the
// module starts.
struct SharedText : std::string_view {
  py::Variable object;
  constexpr SharedText(const char* text) : std::string_view(text) {}
  PyObject* get() const { return object.get(); }
};

#define RECORD_KINDS(KIND)                                                                 \
  KIND(Set, ":n")         /* assigned; with the index of the logical line */               \
  KIND(Get, ":g")         /* read */                                                       \
  KIND(SetTypeHint, ":H") /* annotated */                                                  \
  KIND(Nonlocal, ":o")                                                                     \
  KIND(Global, ":G")                                                                       \
  KIND(WithinExpr, ":h") /* read inside an expression, at a token */                       \
  KIND(Import, ":p")                                                                       \
  KIND(FromImport, ":f")                                                                   \
  KIND(ImportAsName, ":A") /* follows the import when that names it with "as" */           \
  KIND(Decorator, ":@")                                                                    \
  KIND(SpecificScope, ":s") /* in front of a record: the scope it is meant in */           \
  KIND(SpecificUrl, ":u")   /* in front of a record: the file */                           \
  KIND(BuiltinModule, ":B") /* in front of a record: it is meant in the builtins module */ \
  KIND(TypingModule, ":T")  /* in front of a record: it is meant in the typing module */   \
  KIND(BuiltinClass, ":b")                                                                 \
  KIND(TypedLiteral, ":t")                                                                 \
  KIND(Arg, ":a") /* an argument of a callable */                                          \
  KIND(TypeHint, ":y")                                                                     \
  KIND(ExpressionEquiv, ":O") /* equals an operator expression */                          \
  KIND(Method, ":m")          /* bound to an instance */                                   \
  KIND(UnboundMethod, ":U")                                                                \
  KIND(Function, ":d")                                                                     \
  KIND(Class, ":c")                                                                        \
  KIND(Self, ":l") /* the instance parameter of a method */                                \
  KIND(Instance, ":i")                                                                     \
  KIND(Module, ":M")                                                                       \
  KIND(InferredTypeHint, ":Y")                                                             \
  KIND(Conditional, ":I") /* in front of a record: the condition it depends on */          \
  KIND(Called, ":C")      /* the result of a call */                                       \
  KIND(TypeParameter, ":P")                                                                \
  KIND(GenericTypeAlias, ":E")                                                             \
  KIND(DefLineScope, ":D")                                                                 \
  KIND(LogicalIndex, ":L") /* no record: begins the suffix with the logical line */        \
  KIND(AugAssign, ":W")                                                                    \
  KIND(DiscardCallResultStatement, ":X")                                                   \
  KIND(SetTrailers, ":N") /* something reached through the name is assigned */

#define KIND(name, text)                         \
  inline constexpr char k##name##Kind = text[1]; \
  inline constinit SharedText k##name##Prefix(text);
RECORD_KINDS(KIND)
#undef KIND

// The name equals an expression: that record is the bare expression. It can also be written with this prefix, which
// stands for the kind wherever a prefix is asked for.
inline constexpr char kPlainEquivKind = '!';
inline constinit SharedText kPlainEquivSpec(":!");

inline constexpr Py_ssize_t kPrefixLen = 2;
inline constexpr Py_ssize_t kUnknownLogicalIndex = -10;
