// The kinds of tokens. Their ids are those that the grammars' numbering is made from.
#pragma once

#include <array>

// X(name, id, text): the text as the token is written, a placeholder where that varies.
#define TOKEN_IDS(X)                 \
  X(ENDMARKER, 0, nullptr)           \
  X(NAME, 1, "<name>")               \
  X(NUMBER, 2, "<token>")            \
  X(STRING, 3, "'<string>'")         \
  X(NEWLINE, 4, "\n")                \
  X(INDENT, 5, "<indent>")           \
  X(DEDENT, 6, "<dedent>")           \
  X(LPAR, 7, "(")                    \
  X(RPAR, 8, ")")                    \
  X(LSQB, 9, "[")                    \
  X(RSQB, 10, "]")                   \
  X(COLON, 11, ":")                  \
  X(COMMA, 12, ",")                  \
  X(SEMI, 13, ";")                   \
  X(PLUS, 14, "+")                   \
  X(MINUS, 15, "-")                  \
  X(STAR, 16, "*")                   \
  X(SLASH, 17, "/")                  \
  X(VBAR, 18, "|")                   \
  X(AMPER, 19, "&")                  \
  X(LESS, 20, "<")                   \
  X(GREATER, 21, ">")                \
  X(EQUAL, 22, "=")                  \
  X(DOT, 23, ".")                    \
  X(PERCENT, 24, "%")                \
  X(BACKQUOTE, 25, "`")              \
  X(LBRACE, 26, "{")                 \
  X(RBRACE, 27, "}")                 \
  X(EQEQUAL, 28, "==")               \
  X(NOTEQUAL, 29, "!=")              \
  X(LESSEQUAL, 30, "<=")             \
  X(GREATEREQUAL, 31, ">=")          \
  X(TILDE, 32, "~")                  \
  X(CIRCUMFLEX, 33, "^")             \
  X(LEFTSHIFT, 34, "<<")             \
  X(RIGHTSHIFT, 35, ">>")            \
  X(DOUBLESTAR, 36, "**")            \
  X(PLUSEQUAL, 37, "+=")             \
  X(MINEQUAL, 38, "-=")              \
  X(STAREQUAL, 39, "*=")             \
  X(SLASHEQUAL, 40, "/=")            \
  X(PERCENTEQUAL, 41, "%=")          \
  X(AMPEREQUAL, 42, "&=")            \
  X(VBAREQUAL, 43, "|=")             \
  X(CIRCUMFLEXEQUAL, 44, "^=")       \
  X(LEFTSHIFTEQUAL, 45, "<<=")       \
  X(RIGHTSHIFTEQUAL, 46, ">>=")      \
  X(DOUBLESTAREQUAL, 47, "**=")      \
  X(DOUBLESLASH, 48, "//")           \
  X(DOUBLESLASHEQUAL, 49, "//=")     \
  X(AT, 50, "@")                     \
  X(RARROW, 51, "->")                \
  X(ELLIPSIS, 52, "...")             \
  X(COLONEQUAL, 53, ":=")            \
  X(OP, 54, "<op>")                  \
  X(AWAIT, 55, nullptr)              \
  X(ASYNC, 56, nullptr)              \
  X(TYPE_IGNORE, 57, nullptr)        \
  X(TYPE_COMMENT, 58, nullptr)       \
  X(EXCLAMATION, 59, "!")            \
  X(SOFT_KEYWORD, 60, nullptr)       \
  X(FSTRING_START, 61, nullptr)      \
  X(FSTRING_MIDDLE, 62, nullptr)     \
  X(FSTRING_END, 63, nullptr)        \
  X(ERRORTOKEN, 201, "<errortoken>") \
  X(COMMENT, 202, "#<comment>")      \
  X(BACKSLASH, 203, "\\")

enum TokenId : int {  // kTokenId_NAME and so on
#define DEFINE_ID(name, id, text) kTokenId_##name = id,
  TOKEN_IDS(DEFINE_ID)
#undef DEFINE_ID
};

// The texts by id.
inline constexpr auto kTokenTexts = [] {
  std::array<const char*, kTokenId_BACKSLASH + 1> texts{};
#define ADD_TEXT(name, id, text) texts[id] = text;
  TOKEN_IDS(ADD_TEXT)
#undef ADD_TEXT
  return texts;
}();
