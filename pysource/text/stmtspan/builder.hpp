// Makes a logical line of its tokens: finds out which statement it is and what expressions are embedded in it, and
// makes each f-string one token.
#pragma once

#include "pysource/text/stmtspan/source_rows.hpp"
#include "pysource/text/stmtspan/stmtspan.hpp"

// What is known of a line besides its tokens.
struct LineData {
  int32_t indent = 0;
  Py_ssize_t start_line = 0;
  int32_t line_count = 1;
  bool spaces_in_indent = false;
  bool tabs_in_indent = false;
  bool incomplete = false;
  SourceText line_text;
  py::Object ltype;  // empty: to be found out
  py::Object end_position;
  Py_ssize_t first_col = 0;
  py::Object local_scope;
  bool find_local_scope = true;
  bool may_embed = true;  // false: there is no string and no comment in it
};

class _CStmtSpanBuilder final : public py::Instance {
 public:
  using Lines = std::vector<py::Ref<CStmtSpan>>;

  py::Object fOrigToks;  // lists or tuples as received
  py::Object fOrigTokTypes;
  py::Object fOrigPositions;
  py::Object fToks;  // the same lists until an f-string is joined
  py::Object fTokTypes;
  py::Object fPositions;
  Py_ssize_t fFirstLine = 0;
  SourceText fLineText;
  py::Object fListOfBytesForLineText;  // its rows, for Python
  py::Object fStmtType;
  py::Object _fExpLogicals;  // list of the expressions found, or empty

  PY_COLLECTED(py::Instance, fOrigToks, fOrigTokTypes, fOrigPositions, fToks, fTokTypes, fPositions, _fExpLogicals)

  // Builds a line from str texts, ids and places, which it keeps. Without rows they are those of the line's text.
  py::Ref<CStmtSpan> Build(const LineData& data, const TokenLists& lists, SourceRows rows = {});

  static void _ConvertTokens(PyObject* toks);  // bytes to str, in place
  struct StatementType {
    py::Object type;
    py::Object local_scope;  // what a class or def line defines
  };
  StatementType _FindStmtSpanType() const;
  void _FindAllExpLogicals();
  void _AddToExpLogicals(const Lines& lines);
  void _PrepForListChanges();

  bool _IsTypeParamDeclHint(Py_ssize_t token_i, Py_ssize_t nesting_count) const;
  Py_ssize_t _ScanBackForHintPrefixToken(Py_ssize_t token_i, Py_ssize_t nesting_count, Py_ssize_t hint_colon_level,
                                         bool include_arrow) const;
  bool _InTypeHint(Py_ssize_t token_i, Py_ssize_t sqb_count, Py_ssize_t curly_count, Py_ssize_t paren_count) const;
  py::Ref<CStmtSpan> _CreateCommentedTypeExpLogical(Py_ssize_t tok_i);
  py::Ref<CStmtSpan> _CreateStringifiedTypeHintExpLogical(Py_ssize_t tok_i);
  py::Ref<CStmtSpan> _CreateExpLogicalFromText(std::string_view text, const py::Object& ltype, Py_ssize_t first_lineno,
                                               Py_ssize_t first_col);

  Lines _FindFstringFields(Py_ssize_t start_i, Py_ssize_t end_i);
  Lines _FindFromSingleFstringField(Py_ssize_t start_i, Py_ssize_t end_i);
  py::Object _GetOrigStrForTokens(Py_ssize_t start_i, Py_ssize_t end_i);

  bool IsBuilding() const { return is_building_; }

  // What Python sees of a builder, and may change.
  void ShowLists();                            // the token lists become lists, the rows needed so far one more
  const py::Object& ListOfBytesForLineText();  // made when it is needed
  void FindValueIndex();                       // before strings are looked at with _InTypeHint
  py::Object State();                          // for pickles: the fields, in the order of their names
  void SetState(py::Tuple state);

 private:
  struct Work;  // done by one at a time
  SourceRows rows_;
  bool rows_were_needed_ = false;
  std::vector<Py_ssize_t> row_starts_;
  Py_ssize_t value_index_ = -1;  // of the "=" that a type statement's value follows
  bool is_building_ = false;

  bool IsType(const py::Variable& type) const { return fStmtType.get() == type.get(); }
  const SourceRows& Rows();
  Py_ssize_t TokenStart(Py_ssize_t i);
  Py_ssize_t TokenEnd(Py_ssize_t i);

  struct JoinedFstring {
    Py_ssize_t token_i;
    Lines fields;  // the expressions in it
  };
  std::vector<JoinedFstring> JoinFstrings();
};

void MakeStatementTypes();  // once, when the module starts
// The very object that stands for a type, for a str equal to it.
py::Object FindStatementType(PyObject* text);

// The index of the token that ends the f-string, or -1.
Py_ssize_t _FindFstringEnd(PyObject* tok_type_list, Py_ssize_t fstring_start_i);
// Where the hint begins in a comment like "# type: int", or -1.
Py_ssize_t _FindCommentedTypeHintOffset(std::string_view comment);

// Builders are used again: what begins a line while another is built takes a further one.
py::Object _ObtainStmtSpanBuilder();
void _ReleaseStmtSpanBuilder(PyObject* builder);

py::Object ObtainIdleBuilder();

// Lends a builder to a function that makes a line. One whose work failed is dropped.
auto WithBuilder(auto make) {
  py::Object builder = ObtainIdleBuilder();
  auto line = make(*py::Native<_CStmtSpanBuilder>(builder.get()));
  _ReleaseStmtSpanBuilder(builder.get());
  return line;
}
inline py::Ref<CStmtSpan> BuildLogical(const LineData& data, const TokenLists& lists, SourceRows rows = {}) {
  return WithBuilder([&](_CStmtSpanBuilder& builder) { return builder.Build(data, lists, rows); });
}
