// The names of the typing module that are no ordinary classes.
#pragma once

#include <string_view>

// clang-format off
#define SPECIAL_FORMS(FORM)                                                                                         \
  FORM(Optional) FORM(Union) FORM(Literal) FORM(Callable) FORM(Tuple) FORM(Type) FORM(ClassVar) FORM(Any)           \
  FORM(TypeVar) FORM(Self) FORM(Protocol) FORM(Generic) FORM(Final) FORM(Annotated) FORM(LiteralString)             \
  FORM(NewType) FORM(TypeGuard) FORM(TypeIs) FORM(Never) FORM(NoReturn) FORM(TypedDict) FORM(Required)              \
  FORM(NotRequired) FORM(ReadOnly)
// clang-format on

enum class SpecialForm : unsigned char {
  kNone,
#define FORM(name) k##name,
  SPECIAL_FORMS(FORM)
#undef FORM
};

// Of "Optional", "Optional|0|[int]" or "TypeVar|0|:", whatever the file.
SpecialForm SpecialFormNamed(std::string_view scope_name);
