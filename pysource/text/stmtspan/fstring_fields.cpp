// The expressions in the replacement fields of f-strings, as lines of their own.
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/stmtspan/builder.hpp"

Py_ssize_t _FindFstringEnd(PyObject* tok_type_list, Py_ssize_t fstring_start_i) {
  Items ttypes(tok_type_list);
  if (fstring_start_i >= ttypes.size()) return -1;
  Py_ssize_t depth = 1;
  for (Py_ssize_t i = fstring_start_i + 1; i < ttypes.size(); ++i) {
    int id = AsInt(ttypes[i]);
    if (id == kTokenId_FSTRING_START) ++depth;
    if (id == kTokenId_FSTRING_END && --depth == 0) return i;
  }
  return -1;
}

// Those of the fields between two tokens, which lie in the text of an f-string or in a format spec. What belongs to
// f-strings within a field is the field's business.
_CStmtSpanBuilder::Lines _CStmtSpanBuilder::_FindFstringFields(Py_ssize_t start_i, Py_ssize_t end_i) {
  Items ttypes(fTokTypes);
  Lines found;
  Py_ssize_t fstring_depth = 0, brace_depth = 0, field_open = -1;
  auto add_field = [&](Py_ssize_t field_end) {
    Lines lines = _FindFromSingleFstringField(field_open + 1, field_end);
    found.insert(found.end(), lines.begin(), lines.end());
  };
  for (Py_ssize_t i = start_i; i < end_i; ++i) {
    int id = AsInt(ttypes[i]);
    if (id == kTokenId_FSTRING_START) {
      ++fstring_depth;
    } else if (id == kTokenId_FSTRING_END) {
      --fstring_depth;
    } else if (id == kTokenId_ERRORTOKEN) {
      if (brace_depth > 0) add_field(i + 1);
      return found;
    } else if (fstring_depth == 0 && id == kTokenId_LBRACE) {
      if (brace_depth++ == 0) field_open = i;
    } else if (fstring_depth == 0 && id == kTokenId_RBRACE) {
      if (--brace_depth == 0) add_field(i);
    }
  }
  if (brace_depth > 0) add_field(end_i);
  return found;
}

struct FieldParts {
  Py_ssize_t expression_end;
  Py_ssize_t spec_colon;  // -1 without a format spec
};

// A field's expression ends at the first "=", "!" or ":" outside brackets.
static FieldParts SplitField(const Items& ttypes, Py_ssize_t start_i, Py_ssize_t end_i) {
  FieldParts parts = {end_i, -1};
  Py_ssize_t depth = 0;
  for (Py_ssize_t i = start_i; i < end_i; ++i) {
    switch (int id = AsInt(ttypes[i])) {
      case kTokenId_LPAR:
      case kTokenId_LSQB:
      case kTokenId_LBRACE:
        ++depth;
        break;
      case kTokenId_RPAR:
      case kTokenId_RSQB:
      case kTokenId_RBRACE:
        --depth;
        break;
      case kTokenId_COLON:
      case kTokenId_EQUAL:
      case kTokenId_EXCLAMATION:
        if (depth != 0) break;
        if (parts.expression_end == end_i) parts.expression_end = i;
        if (id == kTokenId_COLON) return {parts.expression_end, i};
        break;
    }
  }
  return parts;
}

// The expression of one field, followed by those of the fields in its format spec. The expression's rows begin with the
// one where the field does, and its text stands at the same place in them as in the source.
_CStmtSpanBuilder::Lines _CStmtSpanBuilder::_FindFromSingleFstringField(Py_ssize_t start_i, Py_ssize_t end_i) {
  Items toks(fToks), ttypes(fTokTypes), positions(fPositions);
  const auto [expression_end, spec_colon] = SplitField(ttypes, start_i, end_i);
  const SourceRows& rows = Rows();
  const bool runs_to_end = expression_end >= positions.size();
  Place open(0, 0);
  if (py::Object replacement = ReplacementOfFindTokenEndPosition(); replacement && start_i > 0)
    open = Place(py::Call(replacement.get(), toks[start_i - 1], positions[start_i - 1]).get());
  else if (start_i > 0) open = rows.PlaceOf(TokenEnd(start_i - 1));
  const Place close = runs_to_end ? rows.EndPlace() : Place(positions[expression_end]);

  LineData data;
  data.ltype = kFstringFieldExp;
  data.start_line = fFirstLine + open.row;
  data.first_col = open.col;
  data.end_position = MakePlace(close.row - open.row, close.col);
  data.line_text = {py::MakeStr("")};
  std::vector<TokenEntry> entries;
  SourceRows field_rows;
  if (start_i < expression_end) {
    entries.reserve(expression_end - start_i);
    for (Py_ssize_t i = start_i; i < expression_end; ++i) {
      Place place(positions[i]);
      entries.push_back({py::Object::Share(toks[i]), py::Object::Share(ttypes[i]),
                         open.row ? MakePlace(place.row - open.row, place.col) : py::Object::Share(positions[i])});
    }
    const Place first(positions[start_i]);
    const Py_ssize_t begin = TokenStart(start_i), end = runs_to_end ? rows.end() : TokenEnd(expression_end - 1);
    data.line_text = {py::MakeStr(rows.Text(begin, end)), std::max<Py_ssize_t>(first.row - open.row, 0),
                      rows.CharactersBefore(first)};
    data.line_count = close.row - open.row + 1;
    field_rows = rows.Window(open.row, begin, end);
  }
  Lines lines = {BuildLogical(data, MakeTokenLists(std::move(entries)), field_rows)};
  if (spec_colon != -1) {
    Lines in_spec = _FindFstringFields(spec_colon + 1, end_i);
    lines.insert(lines.end(), in_spec.begin(), in_spec.end());
  }
  return lines;
}
