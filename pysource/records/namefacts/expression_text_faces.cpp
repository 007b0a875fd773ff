// Operations on expression text as Python sees them.
#include "binding/by_name.hpp"
#include "pysource/records/namefacts/constants.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/faces.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"
#include "pysource/records/namefacts/token_lists.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/quickreach/quickreach.hpp"

namespace {

// ---- functions for Python alone

Py_ssize_t FindStringEnd(PyObject* text, Py_ssize_t pos) {
  // The item is fetched through Python, which raises its own IndexError or TypeError for a bad
  // position or for None. An item of bytes is an int, equals neither quote, and so gives pos back.
  py::Object quote = py::Object::Take(PyObject_GetItem(text, py::ToPython(pos).get()));
  bool is_quote = py::Equal(quote.get(), py::Name<"\"">()) || py::Equal(quote.get(), py::Name<"'">());
  return is_quote ? GetTokenEnd(text, pos, false) : pos;
}

// Gives the result of a comparison itself, as Python's "and" does: the first one when it is false,
// otherwise the second.
py::Object IsSurrounded(PyObject* text, PyObject* start_char, PyObject* end_char) {
  Py_ssize_t length = py::Length(text);
  // One character can't be both the start and the end, so a lone quote isn't surrounded by quotes.
  if (length < 2) return py::ToPython(false);
  auto is = [&](Py_ssize_t i, PyObject* wanted) {
    return py::Object::Take(PyObject_RichCompare(py::Object::Take(PySequence_GetItem(text, i)).get(), wanted, Py_EQ));
  };
  py::Object starts = is(0, start_char);
  return py::IsTrue(starts.get()) ? is(length - 1, end_char) : starts;
}

// Finds sym at start, either bare or behind the typing module's symbol. Only the beginning is
// compared, and what follows sym is left open.
bool IsNamedTypingSymbol(PyObject* ibytes, PyObject* sym, Py_ssize_t start) {
  auto starts_with = [&](PyObject* prefix, Py_ssize_t at) {
    return py::IsTrue(py::CallMethod(ibytes, py::Name<"startswith">(), prefix, at).get());
  };
  return starts_with(sym, start) ||
         (starts_with(kTypingModuleSymbolDot.get(), start) && starts_with(sym, start + kTypingModuleSymbolDot.size()));
}

// Changes a given list in place and returns that same list; only None leads to a new one. Callers
// have to store the result, since for None nothing else refers to the list.
py::Object AppendToPossiblyNoneList(PyObject* current_list, PyObject* val) {
  py::Object list = current_list == Py_None ? py::MakeList() : py::Object::Share(current_list);
  // A subclass of list goes through its own append, which it may have overridden.
  if (PyList_CheckExact(list.get())) py::Append(list.get(), val);
  else py::Ask<"append">(list, val);
  return list;
}
// The common part of the two functions below, with the same contract as for lists: a given set is
// changed in place, and None starts a new one.
py::Object CallOnPossiblyNoneSet(PyObject* current_set, PyObject* method, PyObject* argument) {
  py::Object set = current_set == Py_None ? py::MakeSet() : py::Object::Share(current_set);
  py::CallMethod(set.get(), method, argument);
  return set;
}
py::Object UpdatePossiblyNoneSet(PyObject* current_set, PyObject* values) {
  return CallOnPossiblyNoneSet(current_set, py::Name<"update">(), values);
}
py::Object AddToPossiblyNoneSet(PyObject* current_set, PyObject* val) {
  return CallOnPossiblyNoneSet(current_set, py::Name<"add">(), val);
}

// Python itself is the shortest way to write a generator.
constexpr const char* kMatchingInfo = R"(
def MatchingInfo(equivs, *prefixes):
    """The records of a joined text that begin with one of the prefixes."""
    if any(prefix in equivs for prefix in prefixes):
        for record in equivs.split(";"):
            if record.startswith(prefixes):
                yield record
)";

constexpr Py_ssize_t kToEnd = PY_SSIZE_T_MAX;

// ---- texts as Python gives them

template <auto F>
auto OfSlice(_CExprOps& ops, py::Str s, Py_ssize_t start, Py_ssize_t end) {
  // Positions count characters and are resolved here, so the method behind F sees just the cut as
  // UTF-8.
  return (ops.*F)(Slice(s, start, end));
}
template <auto F>
TextPieces SplitSlice(py::Str s, Py_ssize_t start, Py_ssize_t end, bool strip) {
  return F(Slice(s, start, end), strip);
}
template <auto F>
py::Object Pieces(SizedText text) {  // made while the text lives
  // The conversion happens while F's result still exists. That matters for Trailers, which own the
  // copies that some of their pieces view.
  return py::ToPython(F(text));
}

bool AppendOneTrailer(py::NotNone<py::List> trailer_list, py::Buffer text, Py_ssize_t start_pos, Py_ssize_t end_pos) {
  // A negative start becomes 0 and one past the end becomes the size. Below, the end is raised to
  // at least the start, so the range can't be reversed.
  start_pos = std::clamp<Py_ssize_t>(start_pos, 0, text.size);
  Trailers one;
  // Only a part at position 0 may be something other than a trailer, such as the "a" of "a.b".
  // Later ones have to begin with a dot or a bracket.
  if (!one.Add(Within(text, start_pos, std::max(start_pos, end_pos)), start_pos == 0)) return false;
  // The part may view a copy held by `one`, so the str is made before `one` goes out of scope.
  py::Append(trailer_list.value, String(one[0]).get());
  return true;
}

String Substitute(PyObject* hint, py::DictOf<String, py::Object> mapping, PyObject*) {
  InfoBytes text(AsUtf8(hint));
  // Lives outside the lambda because the view returned for a token points into this object's text.
  // It has to last until the next token is looked up.
  py::Object found;
  auto replacement = [&](std::string_view token) {
    // Checked at each lookup and not on entry, so a missing mapping is an error only once a token
    // is asked for.
    if (!mapping) py::NoneHasNo("get");
    found = mapping.Get(String(token));
    // An empty piece tells SubstituteTypeHints to leave the token as it is.
    return found.IsNone() ? TextPiece() : py::ViewStr(found.get());
  };
  return text ? SubstituteTypeHints(text, replacement) : nullptr;
}

py::ListOf<InfoBytes> FirstArgList(PyObject* ibytes) {
  // Called for its error alone: None, having no length, fails here before the check for bytes is
  // reached.
  py::Length(ibytes);
  if (!PyBytes_CheckExact(ibytes)) py::RaiseExpected("bytes", ibytes);
  std::optional<TextPieces> args = GetFirstArgList(py::ViewBytes(ibytes));
  // Leaves the list unset, unlike the empty list that New() would give when a call is found but
  // yields no arguments.
  if (!args) return {};
  auto list = py::ListOf<InfoBytes>::New();
  for (std::string_view arg : *args) list.Append(InfoBytes(arg));
  return list;
}

void RegisterSplitting(py::Module& m) {
  py::Class<_CExprOps>(m, "_CExprOps")
      .Method<&OfSlice<&_CExprOps::IsDottedName>>("IsDottedName", {{"expr"}, {"start", 0}, {"end", kToEnd}})
      .Method<&OfSlice<&_CExprOps::IsSlotName>>("IsSlotName", {{"expr"}, {"start", 0}, {"end", kToEnd}})
      .Method<[](_CExprOps& ops, py::Str s, py::Ref<CScope> scope, Py_ssize_t start, Py_ssize_t end, bool strip) {
        return ops.SplitSubscriptsIntoTerms(Slice(s, start, end), scope, strip);
      }>("SplitSubscriptsIntoTerms", {{"s"}, {"scope"}, {"start", 0}, {"end", kToEnd}, {"strip", true}})
      .Method<&OfSlice<&_CExprOps::GetLocAndScopeFromDotImportStr>>("GetLocAndScopeFromDotImportStr",
                                                                    {{"s"}, {"start", 0}, {"end", kToEnd}})
      .Method<&ReduceToType>("__reduce__")
      .Done();
  m.Exported<&SplitSlice<&SplitArguments>>("SplitArguments", {{"s"}, {"start", 0}, {"end", kToEnd}, {"strip", true}});
  m.Exported<&SplitSlice<&SplitSubscripts>>("SplitSubscripts", {{"s"}, {"start", 0}, {"end", kToEnd}, {"strip", true}});
  m.Exported<&Pieces<&SplitTrailers>>("SplitTrailers", {{"s"}});
  m.Function<&AppendOneTrailer>("_AppendOneTrailer", {{"trailer_list"}, {"utf8_ptr"}, {"start_pos"}, {"end_pos"}});

  m.Function<[](Given<"startswith"> signature) { return py::ToPython(SplitDefSignature(signature)); }>(
      "SplitDefSignature", {{"signature"}});
  // The name in StrOnly picks the error that None raises, so it differs among these functions on
  // purpose-neutral grounds: here it is the TypeError of len, for SplitImportModFromAttrib the
  // missing attribute rfind.
  m.Function<&Reading<&SplitUnionTypeHint, StrOnly<"len">>>("SplitUnionTypeHint", {{"hint"}});
  m.Function<&Substitute>("SubstituteTypeHints", {{"hint"}, {"mapping"}, {"multi_tok_mapping", Py_None}});
  m.Function<&FirstArgList>("GetFirstArgList", {{"ibytes"}});
  m.Function<&IsNamedTypingSymbol>("IsNamedTypingSymbol", {{"ibytes"}, {"sym"}, {"start", 0}});
  m.Function<&Reading<&SplitImportModFromAttrib, StrOnly<"rfind">>>("SplitImportModFromAttrib", {{"dotted_name"}});
  m.Function<[](StrOnly<"startswith"> s) {
    std::string_view inner = _DropParens(s);
    // Equal sizes mean that no parentheses were dropped, and then the given str goes back instead
    // of a new one.
    return inner.size() == s.size() ? String(s) : String(inner);
  }>("_DropParens", {{"s"}});
  m.Function<&FindStringEnd>("FindStringEnd", {{"text"}, {"pos", 0}});
  // A module's dict is a borrowed reference, hence Share. It serves as globals and as locals, so
  // that the "def" binds MatchingInfo in the module itself.
  py::Object globals = py::Object::Share(PyModule_GetDict(m.get()));
  py::Object::Take(PyRun_String(kMatchingInfo, Py_file_input, globals.get(), globals.get()));
}

void RegisterTests(py::Module& m) {
  // An empty or reversed range gives true, as no character speaks against it.
  m.Exported<[](PyObject* s, Py_ssize_t start, Py_ssize_t end) {
    while (start < end && OrdAt(s, start) == '.') ++start;
    return start >= end;
  },
             -2>("AllDotsInSlice", {{"s"}, {"start"}, {"end"}});
  // The length is asked first, so None raises a TypeError, whereas bytes get as far as the type
  // check and give false.
  m.Exported<[](PyObject* s) { return py::Length(s) >= 2 && PyUnicode_Check(s) && IsWrappedInParens(py::ViewStr(s)); },
             -2>("IsWrappedInParens", {{"s"}});
  m.Function<&IsSurrounded>("IsSurrounded", {{"text"}, {"start_char"}, {"end_char"}});
  // The second character is looked at only behind a colon.
  m.Function<[](PyObject* s) { return OrdAt(s, 0) == ':' && OrdAt(s, 1) == kArgKind; }>("IsIndexedArgName", {{"s"}});
  m.Exported<&Reading<&IsTupleLiteral, SizedText>, -2>("IsTupleLiteral", {{"code"}});
  m.Exported<&Reading<&IsDictLiteral, StrOnly<"startswith">>, -2>("IsDictLiteral", {{"s"}});
  m.Exported<&Reading<&IsFloat, SizedText>, -2>("IsFloat", {{"o"}});
  m.Function<&Reading<&IsAtomExpr, SizedText>>("IsAtomExpr", {{"s"}});
  // None is answered before its UTF-8 is asked for, and is simply no name.
  m.Function<[](PyObject* s) { return s != Py_None && IsSingleNameToken(InfoBytes(AsUtf8(s))); }>("IsSingleNameToken",
                                                                                                  {{"s"}});
  m.Exported<&IsAfterNameTok, -2>("IsAfterNameTok", {{"s"}, {"after_pos"}, {"end_pos"}});
  // Looks at one byte and knows ASCII only, so the bytes of a longer UTF-8 character give false.
  m.Function<[](char b) { return IsAsciiAlpha(b) || IsAsciiDigit(b) || b == '_'; }>("_TokenBytePartOfAlnum", {{"b"}});
}

void RegisterValues(py::Module& m) {
  // Made at registration because creating an exception type needs a running interpreter. The
  // variable is set before the functions that raise it are added, and Python gets the same object
  // under the module's name.
  NotAConstant = py::Object::Take(PyErr_NewExceptionWithDoc(
      "pysource.namefacts.NotAConstant",
      "Raised for text that parses but is no constant. It is a SyntaxError, so that who doesn't care whether the text "
      "parses catches both.",
      PyExc_SyntaxError, nullptr));
  m.Add("NotAConstant", NotAConstant);
  m.Exported<[](PyObject* s) { return s == Py_None ? String() : ObjectForStringLiteral(InfoBytes(AsUtf8(s))); }>(
      "ObjectForStringLiteral", {{"s"}});
  m.Function<&Reading<&ObjectForConstantLiteral, SizedText>>("ObjectForConstantLiteral", {{"s"}});
  // Reads through IntIn, so a long number comes back whole, not cut to a Py_ssize_t as by the C++
  // AsInt. When no int is read, the caller gets its own fail_value object.
  m.Function<[](PyObject* digits, PyObject* fail_value) {
    py::Object value = IntIn(py::As<SizedRecord>(AsUtf8(digits)));
    return value ? value : py::Object::Share(fail_value);
  }>("AsInt", {{"digits"}, {"fail_value", Py_None}});

  m.Function<&JoinTokens>("JoinTokens", {{"toks"}});
  m.Function<&FindNestingEnd>("FindNestingEnd", {{"tok_list"}, {"pos"}});
  m.Function<&FindNonNestedTokenInList>("FindNonNestedTokenInList", {{"tok_list"}, {"tok"}, {"start"}});
  m.Exported<&NextMatchingTokTypeIndex, -2>(
      "NextMatchingTokTypeIndex",
      {{"tok_type_list"}, {"to_find"}, {"start_i", 0}, {"end_i", kToEnd}, {"non_nested", false}});

  m.Function<&AppendToPossiblyNoneList>("AppendToPossiblyNoneList", {{"current_list"}, {"val"}});
  m.Function<&UpdatePossiblyNoneSet>("UpdatePossiblyNoneSet", {{"current_set"}, {"values"}});
  m.Function<&AddToPossiblyNoneSet>("AddToPossiblyNoneSet", {{"current_set"}, {"val"}});
}

}  // namespace

void RegisterExpressionText(py::Module& m) {
  RegisterSplitting(m);
  RegisterTests(m);
  RegisterValues(m);
}

// Each instance goes into its C++ variable and into the module in one step, so both sides share
// it. ExprOps() reads exprops without a check, so this has to run before anything calls it.
void MakeRecordSingletons(py::Module& m) {
  m.Add("builtintypenames", builtintypenames = py::Call(reinterpret_cast<PyObject*>(py::type<_CBuiltinTypeNames>)));
  m.Add("exprops", exprops = py::New<_CExprOps>());
  m.Add("packedops", packedops = py::New<_CPackedOps>());
}
