// What Python sees of logical lines, and the table for compiled code.
#include <algorithm>

#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/stmtspan/builder.hpp"
#include "pysource/text/stmtspan/quotes.hpp"
#include "pysource/text/stmtspan/reader.hpp"
#include "pysource/text/textkit/textkit.hpp"

static ScopeName StrOrEmpty(PyObject* o) {
  if (o != Py_None && !PyUnicode_CheckExact(o)) py::RaiseExpected("str", o);
  return ScopeName(py::Object::Share(o));
}

py::Object _GetWordsFromText(PyObject* txt);

namespace {

// Integers of a fixed width, whose errors name it.
template <class T>
struct Sized {
  T value;
  operator T() const { return value; }
};
using Int32 = Sized<int32_t>;
using Int8 = Sized<int8_t>;

// A str, tuple or the like, or None, whose error doesn't name the argument.
template <class T>
struct Unnamed {
  T value;
  operator PyObject*() const { return value; }
};

}  // namespace

template <class T>
struct py::Convert<Sized<T>> {
  static Sized<T> From(PyObject* o, const char*) {
    int overflow;
    Py_ssize_t value = PyLong_AsLongAndOverflow(Object::Take(PyNumber_Index(o)).get(), &overflow);
    if (overflow || value != static_cast<T>(value))
      Raise(PyExc_OverflowError, "value too large to convert to %s", sizeof(T) == 4 ? "int32_t" : "int8_t");
    return {static_cast<T>(value)};
  }
};
template <class T>
struct py::Convert<Unnamed<T>> {
  static Unnamed<T> From(PyObject* o, const char*) { return {Convert<T>::From(o, nullptr)}; }
};

namespace {

py::Variable kNotSpecified;  // the default of a local scope name that is to be found out
py::Variable gNamespace;     // of the module
py::Variable gFindTokenEndPosition;

constexpr auto Own = &py::Object::ShareUnlessNone;

template <class Sequence, class Str, class Tuple>
void InitLine(CStmtSpan& line, Int32 indent, Int32 start_line, Int32 line_count, Sequence toks, Sequence ttypes,
              Sequence positions, bool spaces_in_indent, bool tabs_in_indent, bool incomplete, Str line_text, Str ltype,
              PyObject* embedded_exp_info, Tuple end_position, Int32 first_col, Str local_scope) {
  if (!PyObject_GC_IsTracked(line.self())) PyObject_GC_Track(line.self());
  line._Init(indent, start_line, line_count, py::Object::Share(toks), py::Object::Share(ttypes),
             py::Object::Share(positions), spaces_in_indent, tabs_in_indent, incomplete, {Own(line_text)}, Own(ltype),
             Own(embedded_exp_info), Own(end_position), first_col, Own(local_scope));
}

py::Object ListOf(const _CStmtSpanBuilder::Lines& lines) {
  py::Object list = py::MakeList();
  for (auto& line : lines) py::Append(list.get(), line.get());
  return list;
}

py::Object TypeOrEmpty(PyObject* ltype) { return ltype == Py_None ? py::Object() : FindStatementType(ltype); }

py::Ref<CStmtSpan> BuilderCreateLogical(_CStmtSpanBuilder& builder, Int32 indent, Int32 start_line, Int32 line_count,
                                        PyObject* toks, PyObject* ttypes, PyObject* positions, bool spaces_in_indent,
                                        bool tabs_in_indent, bool incomplete, Unnamed<py::Str> line_text,
                                        Unnamed<py::Str> ltype, py::Tuple end_position, Int32 first_col,
                                        PyObject* local_scope, bool owns_lists) {
  auto own_list = [&](PyObject* items) {
    return owns_lists ? py::Object::Share(items) : py::Object::Take(PySequence_List(items));
  };
  const TokenLists lists{own_list(toks), own_list(ttypes), own_list(positions)};
  _CStmtSpanBuilder::_ConvertTokens(lists.toks.get());
  for (const py::Object& list : {lists.toks, lists.ttypes, lists.positions})
    if (!PyList_CheckExact(list.get())) RaiseExpected("list", list.get());
  const bool find_local_scope = local_scope == kNotSpecified.get();
  if (!find_local_scope) py::Convert<py::Str>::From(local_scope, "local_scope");
  return builder.Build({.indent = indent,
                        .start_line = start_line,
                        .line_count = line_count,
                        .spaces_in_indent = spaces_in_indent,
                        .tabs_in_indent = tabs_in_indent,
                        .incomplete = incomplete,
                        .line_text = {Own(line_text)},
                        .ltype = TypeOrEmpty(ltype),
                        .end_position = Own(end_position),
                        .first_col = first_col,
                        .local_scope = find_local_scope ? py::Object() : Own(local_scope),
                        .find_local_scope = find_local_scope},
                       lists);
}

py::Object CreateLogical(Int32 indent, Int32 start_line, Int32 line_count, PyObject* toks, PyObject* ttypes,
                         PyObject* positions, bool spaces_in_indent, bool tabs_in_indent, bool incomplete,
                         Unnamed<py::Str> line_text, Unnamed<py::Str> ltype, py::Tuple end_position, Int32 first_col,
                         PyObject* local_scope) {
  return WithBuilder([&](_CStmtSpanBuilder& builder) {
    return BuilderCreateLogical(builder, indent, start_line, line_count, toks, ttypes, positions, spaces_in_indent,
                                tabs_in_indent, incomplete, line_text, ltype, end_position, first_col, local_scope,
                                false);
  });
}

bool HasType(PyObject* logical, const py::Variable& type) {
  return py::Equal(py::GetAttr(logical, py::Name<"fType">()).get(), type.get());
}

py::Object FindMatchingTokenIndices(CStmtSpan* logical, PyObject* to_match) {
  if (!logical) py::Raise(PyExc_AttributeError, "'NoneType' object has no attribute '%.30s'", "fToks");
  py::Object found = py::MakeList();
  Tokens toks(logical->fToks);
  for (Py_ssize_t i = 0; i < toks.size(); ++i) {
    int matches = PyUnicode_Check(to_match) ? py::Equal(toks[i], to_match) : PySequence_Contains(to_match, toks[i]);
    py::Check(matches);
    if (matches) py::Append(found.get(), py::ToPython(i).get());
  }
  return found;
}

py::Object Pairs(const CStmtSpan& line) {
  py::Object pairs = py::MakeList();
  Items toks(line.fToks), positions(line.fPositions.OrNone());
  for (Py_ssize_t i = 0; i < std::min(toks.size(), positions.size()); ++i)
    py::Append(pairs.get(), py::MakeTuple(py::Object::Share(toks[i]), py::Object::Share(positions[i])).get());
  return py::Object::Take(PyList_AsTuple(pairs.get()));
}

// The arguments that all ways of making a line begin with.
#define LINE_DATA                                                                                        \
  {"indent"}, {"start_line"}, {"line_count"}, {"toks"}, {"ttypes"}, {"positions"}, {"spaces_in_indent"}, \
      {"tabs_in_indent"}, {"incomplete"}, {                                                              \
    "line_text"                                                                                          \
  }

void AddLines(py::Module& module) {
  const py::Args data = {LINE_DATA, {"ltype"}, {"embedded_exp_info"}, {"end_position"}, {"first_col"}, {"local_scope"}};
  using Line = CStmtSpan;
  py::Class<Line>(module, "CStmtSpan")
      .Init<&InitLine<PyObject*, Unnamed<py::Str>, Unnamed<py::Tuple>>>({LINE_DATA,
                                                                         {"ltype", nullptr},
                                                                         {"embedded_exp_info", nullptr},
                                                                         {"end_position", nullptr},
                                                                         {"first_col", 0},
                                                                         {"local_scope", nullptr}})
      .Method<&InitLine<py::Tuple, py::Str, py::Tuple>>("_Init", data)
      .Method<&Line::Copy>("Copy")
      .Method<[](Line& line, PyObject*) { return line.Copy(); }>("__deepcopy__", {{"memo", nullptr}})
      .Method<&Line::GetTokenString>("GetTokenString", {{"i"}, {"skip_error_prefix", false}})
      .Method<&Line::GetTokenType>("GetTokenType", {{"i"}, {"skip_error_prefix", false}})
      .Method<&Line::AppendTypeEquiv>("AppendTypeEquiv", {{"name"}, {"ibytes"}})
      .Method<&Line::AppendArgTypeEquiv>("AppendArgTypeEquiv", {{"name"}, {"ibytes"}})
      .Method<[](Line& line, PyObject* first_lineno, PyObject* line_count) {
        line.fFirstLine = py::Convert<Int32>::From(first_lineno, nullptr);
        line.fLineCount = py::Convert<Int32>::From(line_count, nullptr);
      }>("SetLineRange", {{"first_lineno"}, {"line_count"}})
      .Method<[](Line& line, Int8 parsed) { line.SetParsed(parsed); }>("SetParsed", {{"parsed"}})
      .Method<[](Line& line, PyObject* name) { line.SetScopeName(StrOrEmpty(name)); }>("SetScopeName", {{"scope_name"}})
      .Method<[](Line& line, PyObject* name) { line.SetLocalScopeName(StrOrEmpty(name)); }>("SetLocalScopeName",
                                                                                            {{"scope_name"}})
      .Method<&Line::ClearDerivedInfo>("ClearDerivedInfo")
      .Method<&Line::ExpLogicalsAt>("GetExpLogicals", {{"lineno", -1}, {"col", -1}})
      .Method<[](Line& line, PyObject* token_i) {
        if (py::Equal(token_i, py::ToPython(-1).get())) return line._GetEndPosition();
        const Py_ssize_t i = PyNumber_AsSsize_t(token_i, nullptr);  // cut to what fits
        if (i == -1) throw py::Error{};
        return line._GetEndPosition(i);
      }>("_GetEndPosition", {{"token_i", -1}})
      .Method<&Line::_GetWords>("_GetWords", {{"include_exp_logicals"}})
      .Method<[](Line& line, Py_ssize_t diff, py::Dict code, py::Dict strings, py::Dict comments) {
        line.UpdateWordDicts(diff, code, strings, comments);
      }>("UpdateWordDicts", {{"diff"}, {"code_word_dict"}, {"str_word_dict"}, {"comment_word_dict"}})
      .Method<[](Line&, Py_ssize_t diff, py::List words, py::Dict dict) {
        Line::_UpdateSingleWordDict(diff, words, dict);
      }>("_UpdateSingleWordDict", {{"diff"}, {"word_list"}, {"word_dict"}})
      // lines are born converted and joined; code that still asks for it gets nothing done
      .Method<[](Line&, PyObject*) {}>("_ConvertTokens", {{"toks"}})
      .Method<[](Line&, py::Rest, py::Keywords) {}>("_JoinAndReplaceFstringTokens")
      .ReadOnly<&Line::fType>("fType")
      .ReadOnly<&Line::fToks>("fToks")
      .ReadOnly<&Line::fTokTypes>("fTokTypes")
      .ReadOnly<&Line::fPositions>("fPositions")
      .ReadOnly<&Line::fParsed>("fParsed")
      .ReadOnly<&Line::fTabsInIndent>("fTabsInIndent")
      .ReadOnly<&Line::fSpacesInIndent>("fSpacesInIndent")
      .ReadOnly<&Line::fIncomplete>("fIncomplete")
      .ReadOnly<&Line::fIndentLevel>("fIndentLevel")
      .ReadOnly<&Line::fFirstLine>("fFirstLine")
      .ReadOnly<&Line::fFirstCol>("fFirstCol")
      .ReadOnly<&Line::fLineCount>("fLineCount")
      .ReadOnly<&Line::fTokenCount>("fTokenCount")
      .Computed<[](Line& line) { return line.ListOf(line.fTypeEquivs); }>("fTypeEquivs")
      .Computed<[](Line& line) { return line.ListOf(line.fArgTypeEquivs); }>("fArgTypeEquivs")
      .ReadOnly<&Line::fLocalScopeName>("fLocalScopeName")
      .ReadOnly<&Line::fLineText>("fLineText")
      .ReadOnly<&Line::fScopeName>("fScopeName")
      .ReadOnly<&Line::fEndPosition>("fEndPosition")
      .ReadOnly<&Line::_fEmbeddedExpInfo>("_fEmbeddedExpInfo")
      .Computed<&Pairs>("fTokens")
      .Pickled<&Line::_fEmbeddedExpInfo, &Line::fArgTypeEquivs, &Line::fEndPosition, &Line::fFirstCol,
               &Line::fFirstLine, &Line::fIncomplete, &Line::fIndentLevel, &Line::fLineCount, &Line::fLineText,
               &Line::fLocalScopeName, &Line::fParsed, &Line::fPositions, &Line::fScopeName, &Line::fSpacesInIndent,
               &Line::fTabsInIndent, &Line::fTokTypes, &Line::fTokenCount, &Line::fToks, &Line::fType,
               &Line::fTypeEquivs>()
      .Done();

  using Info = _CEmbeddedExpInfo;
  py::Class<Info>(module, "_CEmbeddedExpInfo")
      .Init<&Info::Init>({{"exp_logicals"}, {"toks"}, {"tok_types"}, {"positions"}})
      .Method<&Info::Copy>("Copy")
      .ReadOnly<&Info::fAllToks>("fAllToks")
      .ReadOnly<&Info::fAllTokTypes>("fAllTokTypes")
      .ReadOnly<&Info::fAllPositions>("fAllPositions")
      .ReadOnly<&Info::fExpLogicals>("fExpLogicals")
      .Pickled<&Info::fAllPositions, &Info::fAllTokTypes, &Info::fAllToks, &Info::fExpLogicals>()
      .Done();
}

void AddReader(py::Module& module) {
  py::Class<CStmtSpanParser>(module, "CStmtSpanParser")
      .Method<[](CStmtSpanParser&, PyObject* readline, Py_ssize_t lineno, Py_ssize_t line_count) {
        return CStmtSpanParser::GetStmtSpanList(readline, lineno, line_count);
      }>("GetStmtSpanList", {{"readline"}, {"lineno", 0}, {"line_count", -1}})
      .Pickled()
      .Done();
  // each read makes its own of these
  py::Class<_CTokenizeContext>(module, "_CTokenizeContext")
      .Init<[](_CTokenizeContext&, CStmtSpanParser*, CCodeLexer*) {}>({{"parser"}, {"tokenizer"}})
      .Pickled()
      .Done();
  py::Class<_CReadState>(module, "_CReadState")
      .Init<[](_CReadState& state, PyObject* readline, Py_ssize_t lineno) {
        state.readline = py::Object::Share(readline);
        state.lineno = lineno;
      }>({{"readline"}, {"lineno"}})
      .Pickled<&_CReadState::lineno, &_CReadState::readline>()
      .Done();
}

using Builder = _CStmtSpanBuilder;

template <py::Object Builder::*list>
py::Object Shown(Builder& builder) {
  builder.ShowLists();
  return builder.*list;
}

void AddBuilder(py::Module& module) {
  py::Class<Builder>(module, "_CStmtSpanBuilder")
      .Init<[](Builder&, py::Rest, py::Keywords) {}>()
      .Method<&BuilderCreateLogical>("CreateLogical", {LINE_DATA,
                                                       {"ltype", nullptr},
                                                       {"end_position", nullptr},
                                                       {"first_col", 0},
                                                       {"local_scope", kNotSpecified.value},
                                                       {"owns_lists", false}})
      .Method<[](Builder&, PyObject* toks) { Builder::_ConvertTokens(toks); }>("_ConvertTokens", {{"toks"}})
      .Method<[](Builder& builder) {
        Builder::StatementType found = builder._FindStmtSpanType();
        return py::MakeTuple(found.type, found.local_scope);
      }>("_FindStmtSpanType")
      .Method<&Builder::_FindAllExpLogicals>("_FindAllExpLogicals")
      .Method<[](Builder& builder, py::List to_add) {
        if (to_add.IsNone()) return;
        Builder::Lines lines;
        for (py::Object line : py::Each(to_add))
          lines.push_back(py::Convert<py::Ref<CStmtSpan>>::From(line.get(), "to_add_list"));
        builder._AddToExpLogicals(lines);
      }>("_AddToExpLogicals", {{"to_add_list"}})
      .Method<&Builder::_PrepForListChanges>("_PrepForListChanges")
      .Method<&Builder::_IsTypeParamDeclHint>("_IsTypeParamDeclHint", {{"token_i"}, {"nesting_count"}})
      .Method<&Builder::_ScanBackForHintPrefixToken>(
          "_ScanBackForHintPrefixToken", {{"token_i"}, {"nesting_count"}, {"hint_colon_level"}, {"include_arrow"}})
      .Method<[](Builder& builder, Py_ssize_t token_i, Py_ssize_t sqb_count, Py_ssize_t curly_count,
                 Py_ssize_t paren_count) {
        builder.FindValueIndex();
        return builder._InTypeHint(token_i, sqb_count, curly_count, paren_count);
      }>("_InTypeHint", {{"token_i"}, {"sqb_count"}, {"curly_count"}, {"paren_count"}})
      .Method<[](Builder& builder, Py_ssize_t start_i, Py_ssize_t end_i) {
        return ListOf(builder._FindFstringFields(start_i, end_i));
      }>("_FindFstringFields", {{"start_i"}, {"end_i"}})
      .Method<[](Builder& builder, Py_ssize_t start_i, Py_ssize_t end_i) {
        return ListOf(builder._FindFromSingleFstringField(start_i, end_i));
      }>("_FindFromSingleFstringField", {{"start_i"}, {"end_i"}})
      .Method<[](Builder& builder, Py_ssize_t row, Py_ssize_t col) {
        PyObject* bytes = Items(builder.ListOfBytesForLineText())[row];
        return py::MakeStr(std::string(CharOffsetForUtf8Offset(bytes, col), ' '));
      }>("_GetSpacePrefix", {{"row"}, {"col"}})
      .Method<[](Builder& builder, Py_ssize_t row) {
        return py::Object::Share(Items(builder.ListOfBytesForLineText())[row]);
      }>("_GetBytesForRow", {{"row"}})
      .Method<&Builder::_GetOrigStrForTokens>("_GetOrigStrForTokens", {{"start_i"}, {"end_i"}})
      .Method<[](Builder&, PyObject* ttypes, Py_ssize_t start_i) { return _FindFstringEnd(ttypes, start_i); }>(
          "_FindFstringEnd", {{"tok_type_list"}, {"fstring_start_i"}})
      .Method<[](Builder&, py::Str s) {
        Py_ssize_t offset = s.IsNone() ? -1 : _FindCommentedTypeHintOffset(py::ViewStr(s));
        return offset == -1 ? -1 : CharOffsetForUtf8Offset(s, offset);
      }>("_FindCommentedTypeHintOffset", {{"s"}})
      .Method<&Builder::_CreateCommentedTypeExpLogical>("_CreateCommentedTypeExpLogical", {{"tok_i"}})
      .Method<&Builder::_CreateStringifiedTypeHintExpLogical>("_CreateStringifiedTypeHintExpLogical", {{"tok_i"}})
      .Method<[](Builder& builder, py::NotNone<py::Str> text, py::Str ltype, Py_ssize_t lineno, Py_ssize_t col) {
        return builder._CreateExpLogicalFromText(py::ViewStr(text.value), TypeOrEmpty(ltype), lineno, col);
      }>("_CreateExpLogicalFromText", {{"text"}, {"ltype"}, {"first_lineno"}, {"first_col"}})
      .Computed<&Shown<&Builder::fOrigToks>>("fOrigToks")
      .Computed<&Shown<&Builder::fOrigTokTypes>>("fOrigTokTypes")
      .Computed<&Shown<&Builder::fOrigPositions>>("fOrigPositions")
      .Computed<&Shown<&Builder::fToks>>("fToks")
      .Computed<&Shown<&Builder::fTokTypes>>("fTokTypes")
      .Computed<&Shown<&Builder::fPositions>>("fPositions")
      .ReadOnly<&Builder::fFirstLine>("fFirstLine")
      .ReadOnly<&Builder::fLineText>("fLineText")
      .Computed<&Shown<&Builder::fListOfBytesForLineText>>("fListOfBytesForLineText")
      .ReadOnly<&Builder::fStmtType>("fStmtType")
      .ReadOnly<&Builder::_fExpLogicals>("_fExpLogicals")
      .Method<[](PyObject* self) { return py::Reduce(self, py::Native<Builder>(self)->State()); }>("__reduce__")
      .Method<&Builder::SetState>("__setstate__", {{"state"}})
      .Done();
}

// The variables of the table for compiled code, by name, and the statement types for Python.
void AddValues(py::Module& module) {
  std::vector<std::pair<const char*, py::Variable*>> variables = {{"kErrorTokenPrefixBytes", &kErrorTokenPrefixBytes},
                                                                  {"kStartKeywords", &kStartKeywords},
                                                                  {"kTokenBytesById", &kTokenBytesById}};
  auto add = [&](const char* name, py::Variable& variable) {
    module.Add(name, variable);
    variables.emplace_back(name, &variable);
  };
#define ADD(name, text) add(#name, name);
  STATEMENT_TYPES(ADD)
#undef ADD
  add("kErrorTokenPrefix", kErrorTokenPrefix);
  std::ranges::sort(variables, {}, [](auto& row) { return std::string_view(row.first); });
  for (auto& [name, variable] : variables) module.Entry(name, *variable);

  module.Add("kStartScopeTypes", py::MakeTuple(kFunctionDef.value, kClassDef.value));
  module.Add("COMMENT_TOKEN", py::ToPython(int(kTokenId_COMMENT)));
  const std::pair<const char*, const char*> attribute_kinds[] = {{"kClassAttrib", "class def"},
                                                                 {"kFunctionAttrib", "function def"},
                                                                 {"kGenericAttrib", "generic attribute"},
                                                                 {"kImportedAttrib", "imported attribute"}};
  for (auto& [name, text] : attribute_kinds) {
    py::Object kind = py::ToPython(text);
    module.Add((std::string(name) + "Kind").c_str(), kind);
    if (std::string_view(name) != "kImportedAttrib")
      module.Add((std::string(name) + "Info").c_str(), py::MakeTuple(kind, py::Object::None()));
  }
}

void AddFunctions(py::Module& module) {
  module.Exported<&FindMatchOrCaseType>("FindMatchOrCaseType", {{"toks"}, {"start_i"}, {"end_i"}});
  module.Exported<[](py::NotNone<py::Str> txt) { return _GetWordsFromText(txt.value); }>("_GetWordsFromText",
                                                                                         {{"txt"}});
  module.Exported<[](py::Str txt, bool unterminated_ok) {
    if (txt.IsNone()) py::Raise(PyExc_TypeError, "object of type 'NoneType' has no len()");
    return StripPyQuotes(txt, unterminated_ok);
  }>("StripPyQuotes", {{"txt"}, {"unterminated_ok"}});
  module.Exported<[](py::Str search_tok, PyObject* toks, Py_ssize_t start_i, Py_ssize_t end_i) {
    return NonNestedFindTokenIndex(search_tok, toks, start_i, end_i);
  },
                  -2>("NonNestedFindTokenIndex", {{"search_tok"}, {"toks"}, {"start_i", 0}, {"end_i", PY_SSIZE_T_MAX}});

  module.Function<[](PyObject* toks, Py_ssize_t start_i, Py_ssize_t end_i, py::FrozenSet extra_ignored,
                     bool ignore_comments) {
    return NextNonIgnoredIndex(toks, start_i, end_i, extra_ignored, ignore_comments);
  }>("NextNonIgnoredIndex", {{"toks"}, {"start_i"}, {"end_i"}, {"extra_ignored", nullptr}, {"ignore_comments", false}});
  module.Function<[](PyObject* toks, Py_ssize_t tok_i, PyObject* stop_before_i, Py_ssize_t no_prev_i,
                     bool ignore_comments, py::FrozenSet extra_ignored) {
    Py_ssize_t found = PrevNonIgnoredIndex(toks, tok_i, -1, -1, ignore_comments, extra_ignored);
    int is_behind = PyObject_RichCompareBool(py::ToPython(found).get(), stop_before_i, Py_GT);  // any kind of number
    py::Check(is_behind);
    return found != -1 && is_behind ? found : no_prev_i;
  }>("PrevNonIgnoredIndex", {{"toks"},
                             {"tok_i"},
                             {"stop_before_i", -1},
                             {"no_prev_i", -1},
                             {"ignore_comments", true},
                             {"extra_ignored", nullptr}});
  module.Function<&FindMatchingTokenIndices>("FindMatchingTokenIndices", {{"logical"}, {"to_match"}});
  module.Function<&FindTokenEndPosition>("FindTokenEndPosition", {{"tok"}, {"start_pair", nullptr}});
  module.Function<[](PyObject* logical) { return HasType(logical, kComment); }>("IsWhitespaceLogical", {{"logical"}});
  module.Function<[](PyObject* logical) { return HasType(logical, kClassDef) || HasType(logical, kFunctionDef); }>(
      "IsScopeStartLogical", {{"logical"}});
  module.Function<[](PyObject* logical) { return HasType(logical, kImport) || HasType(logical, kFromImport); }>(
      "IsEitherKindOfImport", {{"logical"}});

  module.Function<[] { return py::New<CStmtSpanParser>(); }>("CreateStmtSpanParser");
  module.Function<&LogicalsForText>("LogicalsForText", {{"text"}, {"first_lineno", 0}});
  module.Function<&SingleLogicalForText>("SingleLogicalForText", {{"text"}, {"first_lineno", 0}});
  module.Function<&CreateLogical>("CreateLogical", {LINE_DATA,
                                                    {"ltype", nullptr},
                                                    {"end_position", nullptr},
                                                    {"first_col", 0},
                                                    {"local_scope", kNotSpecified.value}});
  module.Function<&_ObtainStmtSpanBuilder>("_ObtainStmtSpanBuilder");
  module.Function<&_ReleaseStmtSpanBuilder>("_ReleaseStmtSpanBuilder", {{"builder"}});
}

void Start(py::Module& module) {
  MakeStatementTypes();
  MakeReaderConstants();
  kNotSpecified = py::Call(reinterpret_cast<PyObject*>(&PyBaseObject_Type));
  AddLines(module);
  AddReader(module);
  AddBuilder(module);
  AddValues(module);
  AddFunctions(module);
  gNamespace = py::Object::Share(PyModule_GetDict(module.get()));
  gFindTokenEndPosition = py::Lookup(gNamespace.get(), py::Name<"FindTokenEndPosition">());
  ShowInlineTextFunctions(module);
  for (const char* name : {"io", "re", "sys", "typing"}) module.Add(name, py::Import(name));
  module.Add("textkit", py::Import("pysource.textkit"));
  module.Add("codelexer", py::Import("pysource.codelexer"));
}

}  // namespace

py::Object ReplacementOfFindTokenEndPosition() {
  py::Object found = py::Lookup(gNamespace.get(), py::Name<"FindTokenEndPosition">());
  return found.get() == gFindTokenEndPosition.get() ? py::Object() : found;
}

PY_MODULE(pysource, stmtspan, Start)
