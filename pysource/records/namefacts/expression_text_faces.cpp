// Operations on expression text as Python sees them.
#include "pysource/records/namefacts/constants.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/faces.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/quickreach/quickreach.hpp"

namespace {

// ---- functions for Python alone

py::Variable gSpareSearch;  // for whoever searches from Python: taken with _Obtain, given back with _Release

py::Ref<CNonNestedSearch> _ObtainNonNestedSearch() {
  py::Ref<CNonNestedSearch> spare(std::exchange(gSpareSearch.value, {}));
  return spare ? spare : py::New<CNonNestedSearch>();
}
void _ReleaseNonNestedSearch(py::Ref<CNonNestedSearch> non_nested) { gSpareSearch = non_nested; }

Py_ssize_t FindStringEnd(PyObject* text, Py_ssize_t pos) {
  py::Object quote = py::Object::Take(PyObject_GetItem(text, py::ToPython(pos).get()));
  bool is_quote = py::Equal(quote.get(), py::Name<"\"">()) || py::Equal(quote.get(), py::Name<"'">());
  return is_quote ? GetTokenEnd(text, pos, false) : pos;
}

py::Object IsSurrounded(PyObject* text, PyObject* start_char, PyObject* end_char) {
  Py_ssize_t length = py::Length(text);
  if (length < 2) return py::ToPython(false);
  auto is = [&](Py_ssize_t i, PyObject* wanted) {
    return py::Object::Take(PyObject_RichCompare(py::Object::Take(PySequence_GetItem(text, i)).get(), wanted, Py_EQ));
  };
  py::Object starts = is(0, start_char);
  return py::IsTrue(starts.get()) ? is(length - 1, end_char) : starts;
}

bool IsNamedTypingSymbol(PyObject* ibytes, PyObject* sym, Py_ssize_t start) {
  auto starts_with = [&](PyObject* prefix, Py_ssize_t at) {
    return py::IsTrue(py::CallMethod(ibytes, py::Name<"startswith">(), prefix, at).get());
  };
  return starts_with(sym, start) ||
         (starts_with(kTypingModuleSymbolDot.get(), start) && starts_with(sym, start + kTypingModuleSymbolDot.size()));
}

py::Object AppendToPossiblyNoneList(PyObject* current_list, PyObject* val) {
  py::Object list = current_list == Py_None ? py::MakeList() : py::Object::Share(current_list);
  if (PyList_CheckExact(list.get())) py::Append(list.get(), val);
  else py::CallMethod(list.get(), py::Name<"append">(), val);
  return list;
}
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

void RegisterSearch(py::Module& m) {
  m.Function<&NonNestedFind>("NonNestedFind",
                             {{"text_obj"}, {"to_find"}, {"start", 0}, {"end", kToEnd}, {"last", false}});
  m.Function<&NonNestedFindBytes>("NonNestedFindBytes",
                                  {{"text_bytes"}, {"s_bytes"}, {"start", 0}, {"end", kToEnd}, {"last", false}});
  m.Function<&NonNestedSplit>("NonNestedSplit", {{"text"}, {"sep"}, {"start", 0}, {"end", kToEnd}, {"strip", false}});
  m.Function<&NonNestedSplitBytes>("NonNestedSplitBytes", {{"text"}, {"sep"}, {"start"}, {"end"}, {"strip"}});
  m.Function<&NonNestedSplitUnicode>("NonNestedSplitUnicode", {{"text"}, {"sep"}, {"start"}, {"end"}, {"strip"}});
  m.Function<[](PyObject* text, py::Bytes sep_bytes, Py_ssize_t start, Py_ssize_t end, bool strip) {
    return NonNestedSplit(text, sep_bytes, start, end, strip);
  }>("_NonNestedSplitImpl", {{"text"}, {"sep_bytes"}, {"start"}, {"end"}, {"strip"}});
  m.Function<[](py::Buffer text, Py_ssize_t start_i, Py_ssize_t end_i, bool as_str, bool strip) {
    start_i = std::clamp<Py_ssize_t>(start_i, 0, text.size), end_i = std::clamp(end_i, start_i, text.size);
    return CreateSinglePart({text.data + start_i, size_t(end_i - start_i)}, as_str, strip);
  }>("_CreateSinglePart", {{"ptr"}, {"start_i"}, {"end_i"}, {"as_str"}, {"strip"}});
  m.Function<&FindEndSubscript>("FindEndSubscript", {{"s"}});
  // From Python the positions are kept within the text.
  m.Function<[](py::Buffer text, Py_ssize_t pos, Py_ssize_t end_pos) {
    return NextNonNestedUtf8PtrIndex(text.data, std::max<Py_ssize_t>(pos, 0), std::min(end_pos, text.size));
  }>("NextNonNestedUtf8PtrIndex", {{"utf8_ptr"}, {"pos"}, {"end_pos"}});
  m.Function<[](py::Buffer text, Py_ssize_t pos, Py_ssize_t end_pos) {
    return _NonInlineNextNonNestedUtf8PtrIndex(text.data, std::max<Py_ssize_t>(pos, 0), std::min(end_pos, text.size));
  }>("_NonInlineNextNonNestedUtf8PtrIndex", {{"utf8_ptr"}, {"pos"}, {"end_pos"}});
  gSpareSearch = py::New<CNonNestedSearch>();
  m.Function<&_ObtainNonNestedSearch>("_ObtainNonNestedSearch");
  m.Function<&_ReleaseNonNestedSearch>("_ReleaseNonNestedSearch", {{"non_nested"}});
}

void RegisterSplitting(py::Module& m) {
  py::Class<_CExprOps>(m, "_CExprOps")
      .Method<&_CExprOps::IsDottedName>("IsDottedName", {{"expr"}, {"start", 0}, {"end", kToEnd}})
      .Method<&_CExprOps::IsSlotName>("IsSlotName", {{"expr"}, {"start", 0}, {"end", kToEnd}})
      .Method<&_CExprOps::SplitSubscriptsIntoTerms>("SplitSubscriptsIntoTerms",
                                                    {{"s"}, {"scope"}, {"start", 0}, {"end", kToEnd}, {"strip", true}})
      .Method<&_CExprOps::GetLocAndScopeFromDotImportStr>("GetLocAndScopeFromDotImportStr",
                                                          {{"s"}, {"start", 0}, {"end", kToEnd}})
      .Method<&ReduceToType>("__reduce__")
      .Done();
  m.Function<&SplitArguments>("SplitArguments", {{"s"}, {"start", 0}, {"end", kToEnd}, {"strip", true}});
  m.Function<&SplitSubscripts>("SplitSubscripts", {{"s"}, {"start", 0}, {"end", kToEnd}, {"strip", true}});
  m.Function<&SplitTrailers>("SplitTrailers", {{"s"}});
  m.Function<[](py::NotNone<py::List> trailer_list, py::Buffer text, Py_ssize_t start_pos, Py_ssize_t end_pos) {
    start_pos = std::clamp<Py_ssize_t>(start_pos, 0, text.size), end_pos = std::clamp(end_pos, start_pos, text.size);
    return _AppendOneTrailer(trailer_list.value, {text.data, size_t(text.size)}, start_pos, end_pos);
  }>("_AppendOneTrailer", {{"trailer_list"}, {"utf8_ptr"}, {"start_pos"}, {"end_pos"}});

  m.Function<&SplitDefSignature>("SplitDefSignature", {{"signature"}});
  m.Function<&SplitUnionTypeHint>("SplitUnionTypeHint", {{"hint"}});
  m.Function<[](PyObject* hint, py::Dict mapping, PyObject*) { return SubstituteTypeHints(hint, mapping); }>(
      "SubstituteTypeHints", {{"hint"}, {"mapping"}, {"multi_tok_mapping", Py_None}});
  m.Function<&GetFirstArgList>("GetFirstArgList", {{"ibytes"}});
  m.Function<&IsNamedTypingSymbol>("IsNamedTypingSymbol", {{"ibytes"}, {"sym"}, {"start", 0}});
  m.Function<&SplitImportModFromAttrib>("SplitImportModFromAttrib", {{"dotted_name"}});
  m.Function<&_DropParens>("_DropParens", {{"s"}});
  m.Function<&FindStringEnd>("FindStringEnd", {{"text"}, {"pos", 0}});
  py::Object globals = py::Object::Share(PyModule_GetDict(m.get()));
  py::Object::Take(PyRun_String(kMatchingInfo, Py_file_input, globals.get(), globals.get()));
}

void RegisterTests(py::Module& m) {
  m.Function<&AllDotsInSlice>("AllDotsInSlice", {{"s"}, {"start"}, {"end"}});
  m.Function<&IsWrappedInParens>("IsWrappedInParens", {{"s"}});
  m.Function<&IsSurrounded>("IsSurrounded", {{"text"}, {"start_char"}, {"end_char"}});
  m.Function<&IsIndexedArgName>("IsIndexedArgName", {{"s"}});
  m.Function<&IsTupleLiteral>("IsTupleLiteral", {{"code"}});
  m.Function<&IsDictLiteral>("IsDictLiteral", {{"s"}});
  m.Function<&IsFloat>("IsFloat", {{"o"}});
  m.Function<&IsAtomExpr>("IsAtomExpr", {{"s"}});
  m.Function<&IsSingleNameToken>("IsSingleNameToken", {{"s"}});
  m.Function<&IsAfterNameTok>("IsAfterNameTok", {{"s"}, {"after_pos"}, {"end_pos"}});
  m.Function<[](char b) { return IsAsciiAlpha(b) || IsAsciiDigit(b) || b == '_'; }>("_TokenBytePartOfAlnum", {{"b"}});
}

void RegisterValues(py::Module& m) {
  NotAConstant = py::Object::Take(PyErr_NewExceptionWithDoc(
      "pysource.namefacts.NotAConstant",
      "Raised for text that parses but is no constant. It is a SyntaxError, so that who doesn't care whether the text "
      "parses catches both.",
      PyExc_SyntaxError, nullptr));
  m.Add("NotAConstant", NotAConstant);
  m.Function<&ObjectForStringLiteral>("ObjectForStringLiteral", {{"s"}});
  m.Function<&ObjectForConstantLiteral>("ObjectForConstantLiteral", {{"s"}});
  m.Function<&AsInt>("AsInt", {{"digits"}, {"fail_value", Py_None}});

  m.Function<&JoinTokens>("JoinTokens", {{"toks"}});
  m.Function<&FindNestingEnd>("FindNestingEnd", {{"tok_list"}, {"pos"}});
  m.Function<&FindNonNestedTokenInList>("FindNonNestedTokenInList", {{"tok_list"}, {"tok"}, {"start"}});
  m.Function<&NextMatchingTokTypeIndex>(
      "NextMatchingTokTypeIndex",
      {{"tok_type_list"}, {"to_find"}, {"start_i", 0}, {"end_i", kToEnd}, {"non_nested", false}});

  m.Function<&AppendToPossiblyNoneList>("AppendToPossiblyNoneList", {{"current_list"}, {"val"}});
  m.Function<&UpdatePossiblyNoneSet>("UpdatePossiblyNoneSet", {{"current_set"}, {"values"}});
  m.Function<&AddToPossiblyNoneSet>("AddToPossiblyNoneSet", {{"current_set"}, {"val"}});
}

}  // namespace

void RegisterExpressionText(py::Module& m) {
  RegisterSearch(m);
  RegisterSplitting(m);
  RegisterTests(m);
  RegisterValues(m);
}

void MakeRecordSingletons(py::Module& m) {
  m.Add("builtintypenames", builtintypenames = py::Call(reinterpret_cast<PyObject*>(py::type<_CBuiltinTypeNames>)));
  m.Add("exprops", exprops = py::New<_CExprOps>());
  m.Add("packedops", packedops = py::New<_CPackedOps>());
}
