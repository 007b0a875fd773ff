// What Python sees of the tokenizer, and its table for compiled code.
#include <string>

#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/textkit/textkit.hpp"

namespace {

// Keeps the module at hand so that GetStringForTokenId can look up its table.
py::Variable gModule;

py::Object GetStringForTokenId(int tok_id) {
  // The table is read from the module on each call, so a replaced attribute takes effect at once
  // and a deleted one gives a NameError.
  py::Object texts = py::GetAttrOrEmpty(gModule.get(), py::Name<"kTokenTextById">());
  if (!texts) py::Raise(PyExc_NameError, "name 'kTokenTextById' is not defined");
  // Ids outside the table give None, as do ids whose entry is None. Negative ids must be caught
  // here, since a Python sequence would count them from its end.
  if (tok_id < 0 || tok_id >= py::Length(texts.get())) return py::Object::None();
  py::Object text = py::Object::Take(PySequence_GetItem(texts.get(), tok_id));
  if (!text.IsNone() && !PyUnicode_CheckExact(text.get())) py::RaiseExpected("str", text.get());
  return text;
}

py::Object _TokBytes(CCodeLexer& lexer, Py_ssize_t start, Py_ssize_t end) {
  // start and end are positions as the lexer reports them, not buffer offsets; TokText converts
  // them and clamps them to the buffer.
  return py::MakeBytes(lexer.TokText(start, end));
}

// Most functions of the table take unsigned bytes.
template <auto F>
auto OfBytes(const unsigned char* buf, Py_ssize_t start, Py_ssize_t end) {
  // F is a template argument, so each wrapped function becomes a plain function of its own that
  // the table can hold. Only the pointer type changes.
  return F(reinterpret_cast<const char*>(buf), start, end);
}

Py_ssize_t FindStringStateForEntry(const unsigned char* buf, Py_ssize_t pos, Py_ssize_t end, CNestingState* state) {
  // Looks for a string before touching state: where none starts, the answer is -1 even for a null
  // state. Only a string that is found needs a state to be noted in.
  if (OfBytes<&_ScanStringPrefix>(buf, pos, end) < 0) return -1;
  if (!state) py::NoneHasNo("fQuoteChar");
  return FindStringState(reinterpret_cast<const char*>(buf), pos, end, *state);
}

py::Object FirstCharacter(PyObject* src, Py_ssize_t start, Py_ssize_t end) {
  // Where there is no character the code point is 0, so Python gets the one-character string "\0"
  // and not an empty one.
  return py::Object::Take(PyUnicode_FromOrdinal(GetFirstCodeUnit(src, start, end)));
}

void AddTokenIds(py::Module& module) {
// Makes one constant per entry of TOKEN_IDS. The text is not used here; it comes from kTokenTexts
// below.
#define ADD(name, id, text) module.Add("kTokenId_" #name, py::ToPython(id));
  TOKEN_IDS(ADD)
#undef ADD
  module.Add("kMaxFstringNesting", py::ToPython(kMaxFstringNesting));
  py::Object texts = py::MakeList();
  // An id without a fixed text gets None as a placeholder. Leaving it out would shift later
  // entries, and GetStringForTokenId uses the id as index.
  for (const char* text : kTokenTexts) py::Append(texts.get(), text ? py::ToPython(text).get() : Py_None);
  module.Add("kTokenTextById", py::Object::Take(PyList_AsTuple(texts.get())));
}

void Start(py::Module& module) {
  gModule = py::Object::Share(module.get());
  // is_raw and is_field_of_raw have no attribute in Python. Reset and CopyFrom still handle them,
  // so copying a state attribute by attribute loses them, while CopyFrom does not.
  py::Class<CNestingState>(module, "CNestingState")
      .Method<&CNestingState::Reset>("Reset")
      .Method<[](CNestingState& state, CNestingState& other) { state.CopyFrom(other); }>("CopyFrom", {{"other"}})
      .Writable<&CNestingState::fBraceNestingCount>("fBraceNestingCount")
      .Writable<&CNestingState::fSqbNestingCount>("fSqbNestingCount")
      .Writable<&CNestingState::fParNestingCount>("fParNestingCount")
      .Writable<&CNestingState::fQuoteChar>("fQuoteChar")
      .Writable<&CNestingState::fIsTriple>("fIsTriple")
      .Writable<&CNestingState::fIsFstring>("fIsFstring")
      .Writable<&CNestingState::fInConversionSpec>("fInConversionSpec")
      .Writable<&CNestingState::fInFormatSpec>("fInFormatSpec")
      .Done();
  // The lexer's own fields are read-only, but fNesting hands out the live state, whose fields can
  // be written and then steer the lexer. SetSourceBuf is not offered: from Python a source comes
  // in only as an object that the lexer can hold on to.
  py::Class<CCodeLexer>(module, "CCodeLexer")
      .Init<[](CCodeLexer& lexer, PyObject* src) { lexer.InitWith(src); }>({{"src", nullptr}})
      .Method<&CCodeLexer::InitWith>("InitWith", {{"src"}})
      .Method<&CCodeLexer::SetSource>("SetSource", {{"src"}})
      .Method<&CCodeLexer::SetRegion>("SetRegion", {{"start"}, {"end"}, {"start_pos"}})
      .Method<&CCodeLexer::Next>("Next")
      .Method<&CCodeLexer::AdvanceUntilMatchingFstringEnd>("AdvanceUntilMatchingFstringEnd")
      .Method<&CCodeLexer::InFstring>("InFstring")
      .Method<&CCodeLexer::InFstringField>("InFstringField")
      .Method<&CCodeLexer::NestingDepth>("NestingDepth")
      .Method<&CCodeLexer::CurrTokAsBytes>("CurrTokAsBytes")
      .Method<&CCodeLexer::CurrTokAsStr>("CurrTokAsStr")
      .ReadOnly<&CCodeLexer::fSource>("fSource")
      .ReadOnly<&CCodeLexer::fBytes>("fBytes")
      .ReadOnly<&CCodeLexer::fNext>("fNext")
      .ReadOnly<&CCodeLexer::fDone>("fDone")
      .ReadOnly<&CCodeLexer::fTokenId>("fTokenId")
      .ReadOnly<&CCodeLexer::fStartPos>("fStartPos")
      .ReadOnly<&CCodeLexer::fEndPos>("fEndPos")
      .ReadOnly<&CCodeLexer::fComplete>("fComplete")
      .Computed<&CCodeLexer::NestingForPython>("fNesting")
      .Done();
  // The constructor runs InitWith, so the first token is there at once. fStartPos and fEndPos
  // count UTF-8 bytes; CurrStartPos gives the start in characters if the source is a str.
  py::Class<CStringTokenizer>(module, "CStringTokenizer")
      .Init<[](CStringTokenizer& tokens, PyObject* s, bool split) { tokens.InitWith(s, split); }>(
          {{"s"}, {"split_fstrings", false}})
      .Method<&CStringTokenizer::InitWith>("InitWith", {{"s"}, {"split_fstrings", false}})
      .Method<&CStringTokenizer::Next>("Next")
      .Method<&CStringTokenizer::CurrTokAsStr>("CurrTokAsStr")
      .Method<&CStringTokenizer::CurrStartPos>("CurrStartPos")
      .ReadOnly<&CStringTokenizer::fDone>("fDone")
      .ReadOnly<&CStringTokenizer::fTokenID>("fTokenID")
      .ReadOnly<&CStringTokenizer::fStartPos>("fStartPos")
      .ReadOnly<&CStringTokenizer::fEndPos>("fEndPos")
      .ReadOnly<&CStringTokenizer::fPriorNestingCount>("fPriorNestingCount")
      .Done();

  module.Exported<&GetStringForTokenId>("GetStringForTokenId", {{"tok_id"}});
  module.Entry<&_TokBytes>("_TokBytes");
  // This name is registered twice: the entry here returns the code point as a number, while the
  // function of the same name below returns a one-character string.
  module.Entry<&GetFirstCodeUnit, -2>("GetFirstCodeUnit");
  module.Exported<&GetTokenEnd, -2>("GetTokenEnd", {{"s"}, {"start"}, {"split_fstrings"}});
  module.Exported<&CountTokens, -2>("CountTokens", {{"src"}});
  module
      .Exported<[](Py_ssize_t level, py::Str t, bool forward) { return UpdateNestingLevel(level, t, forward); }, -1000>(
          "UpdateNestingLevel", {{"level"}, {"t"}, {"forward", true}});
  module.Entry<&GetTokenEndBuf, -2>("GetTokenEndBuf");
  // The functions wrapped in OfBytes are called with unsigned bytes; GetTokenEndBuf and
  // GetTokenTypeBuf are entered as they are and take plain char pointers.
  module.Entry<&OfBytes<&_ScanStringPrefix>>("_ScanStringPrefix");
  module.Entry<&FindStringStateForEntry, -2>("FindStringState");
  module.Exported<&GetIdForTokenStart, -2>("GetIdForTokenStart", {{"src"}, {"start", 0}, {"end", -1}});
  module.Exported<&GetTokenType, -2>("GetTokenType", {{"s"}, {"start", 0}, {"fstring_types_ok", false}});
  module.Entry<&GetTokenTypeBuf, -2>("GetTokenTypeBuf");
  module.Exported<&IsFstringToken>("IsFstringToken", {{"tok_id"}});
  module.Entry<&OfBytes<&GetIdForTokenStartBuf>>("GetIdForTokenStartBuf");
  module.Entry<&OfBytes<&MatchOp>>("MatchOp");

  module.Function<&FirstCharacter>("GetFirstCodeUnit", {{"src"}, {"start", 0}, {"end", -1}});
  module.Function<&Tokenize>("Tokenize",
                             {{"src"}, {"start_list", nullptr}, {"tok_type_list", nullptr}, {"split_fstrings", false}});

  AddTokenIds(module);
  // Makes textkit reachable as an attribute of this module, which also means that it gets imported
  // whenever this one starts.
  module.Add("textkit", py::Import("pysource.textkit"));
  ShowInlineTextFunctions(module);
}

}  // namespace

PY_MODULE(pysource, codelexer, Start)
