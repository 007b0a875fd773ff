// Which statement a line is, told from its first tokens without a grammar.
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/stmtspan/builder.hpp"

// The list in the header is expanded here, in MakeStatementTypes and in FindStatementType, so a
// type added there reaches all three; its keyword, if it has one, must be entered in the table by
// hand.
#define DEFINE(name, text) py::Variable name;
STATEMENT_TYPES(DEFINE)
#undef DEFINE

static py::Variable kStmtTypeForKeyword;

// Must run before any line is classified. Interning the texts lets IsOfType tell two types apart
// by their pointers, without comparing characters.
void MakeStatementTypes() {
#define MAKE(name, text) name = Intern(py::ToPython(text).get());
  STATEMENT_TYPES(MAKE)
#undef MAKE
  const struct {
    const char* keyword;
    // A reference to the variable, whose value is read when the dict is filled; the types must
    // have been made by then.
    const py::Variable& type;
  } types[] = {{"class", kClassDef},     {"def", kFunctionDef},
               {"if", kIfBeginning},     {"else", kElseBeginning},
               {"for", kForBeginning},   {"while", kWhileBeginning},
               {"pass", kPass},          {"raise", kRaise},
               {"break", kBreak},        {"try", kTry},
               {"except", kExcept},      {"finally", kFinally},
               {"return", kReturn},      {"import", kImport},
               {"assert", kAssert},      {"from", kFromImport},
               {"print", kPrint},        {"del", kDelete},
               {"elif", kElifBeginning}, {"continue", kContinue},
               {"with", kWith}};
  py::Object dict = py::MakeDict();
  for (auto& [keyword, type] : types) py::SetItem(dict.get(), py::ToPython(keyword).get(), type.get());
  kStmtTypeForKeyword = dict;
}

// Swaps an equal text for the shared constant, so that later checks succeed on identity alone. A
// text that is no statement type comes back as it is.
py::Object FindStatementType(PyObject* text) {
#define RETURN_EQUAL(name, same_text) \
  if (py::Equal(text, name.get())) return name;
  STATEMENT_TYPES(RETURN_EQUAL)
#undef RETURN_EQUAL
  return py::Object::Share(text);
}

// Gives the type and, for a class or def, the name it defines. The order of the tests matters:
// keywords settle most lines at once, words that may also be plain names need a look at what
// follows, and only the rest is scanned for "=".
_CStmtSpanBuilder::StatementType _CStmtSpanBuilder::_FindStmtSpanType() const {
  NeedLength(fToks.OrNone());
  Tokens toks(fToks);
  const Py_ssize_t count = toks.size();
  // Also steps over line continuations, so "async def f" is judged by "def". The result is count
  // when nothing else is left.
  auto skip_async = [&](Py_ssize_t i) {
    while (i < count && (IsText(toks[i], '\\') || IsText(toks[i], "async"))) ++i;
    return i;
  };
  const Py_ssize_t first_i = skip_async(0);
  if (first_i == count) return {kUnknown, {}};

  PyObject* first = toks[first_i];
  if (py::Object type = py::Lookup(kStmtTypeForKeyword.get(), first)) {
    if (type.get() != kClassDef.get() && type.get() != kFunctionDef.get()) return {type, {}};
    Py_ssize_t name_i = skip_async(first_i + 1);
    // Without a name, as while the line is being typed, there is no scope to define, so the line
    // doesn't pass for a class or def.
    if (name_i == count || ::GetTokenType(toks[name_i]) != kTokenId_NAME) return {kUnknown, {}};
    return {type, py::Object::Share(toks[name_i])};
  }
  if (StartsWith(first, '#')) return {kComment, {}};
  // Both words can be ordinary names, so the next token decides: "type X = int" is a type
  // statement, while "type = 3" falls through to the scan below and becomes an assignment.
  if (IsText(first, "type") || IsText(first, "lazy")) {
    Py_ssize_t next_i = NextNonIgnoredIndex(fToks.OrNone(), first_i + 1, count);
    if (next_i < count) {
      if (IsText(first, "type") && AsInt(Items(fTokTypes)[next_i]) == kTokenId_NAME) return {kTypeStatement, {}};
      if (IsText(first, "lazy") && IsText(toks[next_i], "import")) return {kImport, {}};
      if (IsText(first, "lazy") && IsText(toks[next_i], "from")) return {kFromImport, {}};
    }
  }
  if (py::Object type = FindMatchOrCaseType(fToks.OrNone(), first_i, count); !type.IsNone()) return {type, {}};

  bool only_strings = true;
  for (Py_ssize_t i = first_i, depth = 0; i < count; ++i) {
    PyObject* tok = toks[i];
    // Only an "=" outside brackets counts: "x = f(a=1)" is an assignment by its first one,
    // "f(a=1)" is none.
    if (depth == 0 && IsText(tok, '=')) return {kAssignment, {}};
    // A continuation between adjacent literals must not keep them from being a string expression.
    if (IsText(tok, '\\')) continue;
    only_strings = only_strings && ::GetTokenType(tok) == kTokenId_STRING;
    depth = UpdateNestingLevel(depth, tok);
  }
  return {only_strings ? kStringExpression : kUnknown, {}};
}
