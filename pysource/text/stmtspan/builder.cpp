/*
 * Turns the token lists of a statement into a CStmtSpan and attaches the expressions embedded in
 * its f-strings, string hints and type comments. Build shares the received lists between the fOrig
 * fields and the working ones, settles the statement type, then has _FindAllExpLogicals join
 * f-strings and collect the embedded lines. Those are built by further builders, so a pool hands
 * out idle ones while the outer one is at work. Token places become offsets through Rows(), which
 * falls back on the line's own text.
 */
#include "pysource/text/stmtspan/builder.hpp"

#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/textkit/textkit.hpp"

// ---- the pool of unused builders

static std::vector<py::Object>& UnusedBuilders() {
  // Never deleted: a static vector would drop its Python objects at exit, when the interpreter may
  // be gone.
  static auto* unused = new std::vector<py::Object>;
  return *unused;
}

py::Object _ObtainStmtSpanBuilder() {
  auto& unused = UnusedBuilders();
  if (unused.empty()) return py::New<_CStmtSpanBuilder>();
  py::Object builder = std::move(unused.back());
  unused.pop_back();
  // The release function takes any object, so the type is checked on the way out. None passes
  // here, and ObtainIdleBuilder raises for it.
  if (!builder.IsNone() && !py::NativeOrNull<_CStmtSpanBuilder>(builder.get()))
    py::RaiseType(nullptr, py::type<_CStmtSpanBuilder>, builder.get());
  return builder;
}

// A builder that was released twice may be at work already.
py::Object ObtainIdleBuilder() {
  py::Object builder = _ObtainStmtSpanBuilder();
  if (builder.IsNone()) py::NoneHasNo("CreateLogical");
  if (py::Native<_CStmtSpanBuilder>(builder.get())->IsBuilding()) return py::New<_CStmtSpanBuilder>();
  return builder;
}

void _ReleaseStmtSpanBuilder(PyObject* builder) { UnusedBuilders().push_back(py::Object::Share(builder)); }

// ---- building a line

void _CStmtSpanBuilder::_ConvertTokens(PyObject* toks) {
  for (Py_ssize_t i = 0, count = py::Length(toks); i < count; ++i) {
    py::Object tok = AsStr(py::Object::Take(PySequence_GetItem(toks, i)).get());
    if (tok.IsNone()) py::Raise(PyExc_TypeError, "object of type 'NoneType' has no len()");
    if (PyUnicode_GET_LENGTH(tok.get()) <= kLongestInternedToken) tok = Intern(tok.get());
    py::Check(PySequence_SetItem(toks, i, tok.get()));
  }
}

// Marks the builder as busy for one scope, also when that ends with an exception. If the
// constructor raises, no destructor runs, so the flag and rows of the work under way stay as they
// are.
struct _CStmtSpanBuilder::Work {
  _CStmtSpanBuilder& builder;
  explicit Work(_CStmtSpanBuilder& b) : builder(b) {
    if (b.is_building_) py::Raise(PyExc_RuntimeError, "the builder is at work on another line");
    b.is_building_ = true;
  }
  ~Work() {
    builder.rows_ = {};  // their text goes
    builder.is_building_ = false;
  }
};

py::Ref<CStmtSpan> _CStmtSpanBuilder::Build(const LineData& data, const TokenLists& lists, SourceRows rows) {
  Work work(*this);
  const int32_t start_line = ToInt32(data.start_line), first_col = ToInt32(data.first_col);
  // Both names hold the same object on purpose: a working list that differs from the received one
  // later shows that f-strings were joined, and _PrepForListChanges copies only where they are
  // still the same.
  fOrigToks = fToks = lists.toks;
  fOrigTokTypes = fTokTypes = lists.ttypes;
  fOrigPositions = fPositions = lists.positions;
  fFirstLine = start_line;
  fLineText = data.line_text;
  rows_ = rows;
  rows_were_needed_ = false;
  fListOfBytesForLineText = {};
  _fExpLogicals = {};

  py::Object ltype = data.ltype, local_scope = data.local_scope;
  if (!ltype || data.find_local_scope) {
    StatementType found = _FindStmtSpanType();
    if (!ltype) ltype = found.type;
    if (data.find_local_scope) local_scope = found.local_scope;
  }
  // Has to be set before the search for expressions, which compares it by identity in IsType.
  fStmtType = ltype;
  if (data.may_embed) _FindAllExpLogicals();

  py::Ref<_CEmbeddedExpInfo> embedded;
  if (_fExpLogicals || fToks.get() != fOrigToks.get()) {
    embedded = py::New<_CEmbeddedExpInfo>();
    embedded->Init(_fExpLogicals.OrNone(), fOrigToks.get(), fOrigTokTypes.get(), fOrigPositions.get());
  }
  py::Ref<CStmtSpan> line = py::New<CStmtSpan>();
  line->_Init(data.indent, start_line, data.line_count, fToks, fTokTypes, fPositions, data.spaces_in_indent,
              data.tabs_in_indent, data.incomplete, data.line_text, ltype, embedded, data.end_position, first_col,
              local_scope);
  if (!embedded) LeaveToReferenceCount(line);
  return line;
}

// To be called before a working list is changed in place, or the received one would change with
// it. A second call copies nothing, since the lists then differ.
void _CStmtSpanBuilder::_PrepForListChanges() {
  auto copy = [](py::Object& working, const py::Object& received) {
    if (received && working.get() == received.get()) working = py::Object::Take(PySequence_List(received.get()));
  };
  copy(fToks, fOrigToks);
  copy(fTokTypes, fOrigTokTypes);
  copy(fPositions, fOrigPositions);
}

// Keeps the list flat: a line is followed by the lines embedded in it, whose own list is flat
// already. An empty argument still creates the list.
void _CStmtSpanBuilder::_AddToExpLogicals(const Lines& lines) {
  if (!_fExpLogicals) _fExpLogicals = py::MakeList();
  for (const py::Ref<CStmtSpan>& line : lines) {
    py::Append(_fExpLogicals.get(), line.get());
    if (line->_fEmbeddedExpInfo) py::Check(PyList_Extend(_fExpLogicals.get(), line->GetExpLogicals().get()));
  }
}

// ---- embedded expressions

// Replaces the tokens of each f-string by one that holds its source text.
std::vector<_CStmtSpanBuilder::JoinedFstring> _CStmtSpanBuilder::JoinFstrings() {
  Items ttypes(fTokTypes);
  Py_ssize_t first_i = 0;
  while (first_i < ttypes.size() && AsInt(ttypes[first_i]) != kTokenId_FSTRING_START) ++first_i;
  if (first_i == ttypes.size()) return {};
  Items toks(fToks), positions(fPositions);
  const Py_ssize_t count = toks.size();

  std::vector<JoinedFstring> joined;
  std::vector<TokenEntry> entries;
  entries.reserve(count);
  for (Py_ssize_t i = 0; i < count; ++i) {
    TokenEntry entry = {py::Object::Share(toks[i]), py::Object::Share(ttypes[i]), py::Object::Share(positions[i])};
    if (i >= first_i && AsInt(ttypes[i]) == kTokenId_FSTRING_START) {
      const Py_ssize_t found = _FindFstringEnd(fTokTypes.OrNone(), i);
      const bool is_open = found == -1;
      const Py_ssize_t end_i = is_open ? count : found;
      // The index is that of the joined token in the new lists. The fields are searched now, while
      // the working lists still hold the tokens inside. For f"{x}" at the start, tokens 0 to 4,
      // the end is 4, the fields lie from 1 up to but not including 4, and one STRING token at
      // index 0 remains.
      joined.push_back({Py_ssize_t(entries.size()), _FindFstringFields(i + 1, end_i)});
      std::string text(is_open ? kErrorTokenPrefixText : "");
      text += Rows().Text(TokenStart(i), is_open ? Rows().end() : TokenEnd(end_i));
      entry.tok = MakeTokenStr(text);
      entry.ttype = py::ToPython(int(is_open ? kTokenId_ERRORTOKEN : kTokenId_STRING));
      i = end_i;
    }
    entries.push_back(std::move(entry));
  }
  TokenLists lists = MakeTokenLists(std::move(entries));
  fToks = lists.toks;
  fTokTypes = lists.ttypes;
  fPositions = lists.positions;
  return joined;
}

void _CStmtSpanBuilder::FindValueIndex() {
  if (IsType(kTypeStatement)) value_index_ = NonNestedFindTokenIndex(py::Name<"=">(), fToks.OrNone());
}

// One walk over the tokens. Strings can be type hints, except as the values of Literal and as the metadata of
// Annotated, which is all after its first element.
void _CStmtSpanBuilder::_FindAllExpLogicals() {
  std::vector<JoinedFstring> joined = JoinFstrings();
  auto next_joined = joined.begin();
  FindValueIndex();
  Tokens toks(fToks);
  Items ttypes(fTokTypes);
  Py_ssize_t parens = 0, brackets = 0, braces = 0;
  // Most strings follow no ":" or "->" that a hint could begin at. Such a colon stands outside brackets, or in those of
  // parameters.
  const Py_ssize_t colon_level = IsType(kUnknown) || IsType(kAssignment) ? 0 : 1;
  bool may_be_hint = IsType(kTypeStatement);
  // Closing brackets without an opening one can take the count below zero, so -1 could be a real
  // level.
  constexpr Py_ssize_t none = PY_SSIZE_T_MIN;
  Py_ssize_t literal_level = none, annotated_level = none;  // of square brackets
  bool in_metadata = false;
  for (Py_ssize_t i = 0; i < toks.size(); ++i) {
    if (next_joined != joined.end() && next_joined->token_i == i) {
      _AddToExpLogicals((next_joined++)->fields);
      continue;
    }
    switch (AsInt(ttypes[i])) {
      case kTokenId_COMMENT:
        if (_FindCommentedTypeHintOffset(py::ViewStr(toks[i])) != -1)
          _AddToExpLogicals({_CreateCommentedTypeExpLogical(i)});
        break;
      case kTokenId_STRING:
        if (!may_be_hint || brackets == literal_level || (brackets == annotated_level && in_metadata)) break;
        if (_InTypeHint(i, brackets, braces, parens)) _AddToExpLogicals({_CreateStringifiedTypeHintExpLogical(i)});
        break;
      case kTokenId_LPAR:
        ++parens;
        break;
      case kTokenId_RPAR:
        --parens;
        break;
      case kTokenId_LBRACE:
        ++braces;
        break;
      case kTokenId_RBRACE:
        --braces;
        break;
      case kTokenId_LSQB:
        ++brackets;
        if (i == 0) break;
        // In x: Dict[Literal["a"], "B"] the second bracket sets the level to 2, so "a" is passed
        // over; its closing bracket clears the level, and "B" at level 1 is looked at.
        if (literal_level == none && IsText(toks[i - 1], "Literal")) {
          literal_level = brackets;
        } else if (annotated_level == none && IsText(toks[i - 1], "Annotated")) {
          annotated_level = brackets;
          in_metadata = false;
        }
        break;
      case kTokenId_RSQB:
        if (brackets == literal_level) literal_level = none;
        if (brackets == annotated_level) annotated_level = none;
        --brackets;
        break;
      case kTokenId_COMMA:
        in_metadata |= brackets == annotated_level;
        break;
      case kTokenId_COLON:
      case kTokenId_RARROW:
        // Once set, it stays set. In the assignment d = {"k": "v"} the colon has one brace around
        // it, which is above the limit of 0, so "v" isn't examined; in def f(a: "A") the limit is
        // 1 and the colon counts.
        may_be_hint |= parens + brackets + braces <= colon_level;
        break;
    }
  }
}

// ---- the source of the line

const SourceRows& _CStmtSpanBuilder::Rows() {
  rows_were_needed_ = true;
  if (!rows_) {
    // Writes out the rows and blanks that stand for the place of the text, so that token positions
    // fit it. fLineText then owns the str that the rows view.
    if (fLineText.text) fLineText = {py::ToPython(fLineText)};
    std::string_view text = fLineText.text ? py::ViewStr(fLineText.text.get()) : std::string_view();
    row_starts_ = FindRowStarts(text);
    rows_ = SourceRows(text, row_starts_);
  }
  return rows_;
}

Py_ssize_t _CStmtSpanBuilder::TokenStart(Py_ssize_t i) { return Rows().OffsetOf(Place(Items(fPositions)[i])); }

Py_ssize_t _CStmtSpanBuilder::TokenEnd(Py_ssize_t i) {
  Py_ssize_t end = TokenStart(i) + WithoutErrorPrefix(py::ViewStr(Tokens(fToks)[i])).size();
  return std::min(end, Rows().end());
}

py::Object _CStmtSpanBuilder::_GetOrigStrForTokens(Py_ssize_t start_i, Py_ssize_t end_i) {
  const Py_ssize_t start = TokenStart(start_i);
  if (end_i <= start_i) return py::MakeStr("");
  // A range that reaches the last token runs to the end of the source, with whatever follows that
  // token.
  return py::MakeStr(Rows().Text(start, end_i < Items(fToks).size() ? TokenEnd(end_i - 1) : Rows().end()));
}

// ---- what Python sees

void _CStmtSpanBuilder::ShowLists() {
  auto show = [](py::Object& received, py::Object& working) {
    // Noted before the conversion, which makes two lists of one shared tuple; afterwards both
    // names have to share one again, as _PrepForListChanges goes by identity.
    const bool are_same = received.get() == working.get();
    for (py::Object* list : {&received, &working})
      if (*list && !PyList_CheckExact(list->get())) *list = py::Object::Take(PySequence_List(list->get()));
    if (are_same) working = received;
  };
  show(fOrigToks, fToks);
  show(fOrigTokTypes, fTokTypes);
  show(fOrigPositions, fPositions);
  if (rows_were_needed_) ListOfBytesForLineText();
}

const py::Object& _CStmtSpanBuilder::ListOfBytesForLineText() {
  if (!fListOfBytesForLineText) {
    py::Object list = py::MakeList();
    // Rows() has to come first, as it fills rows_. Empty text gives an empty list, not a list with
    // an empty row.
    const Py_ssize_t count = Rows().end() > 0 ? rows_.size() : 0;
    for (Py_ssize_t row = 0; row < count; ++row) py::Append(list.get(), py::MakeBytes(rows_.Row(row)).get());
    fListOfBytesForLineText = list;
  }
  return fListOfBytesForLineText;
}

py::Object _CStmtSpanBuilder::State() {
  ShowLists();
  return py::MakeTuple(_fExpLogicals, py::ToPython(fFirstLine), py::ToPython(fLineText), fListOfBytesForLineText,
                       fOrigPositions, fOrigTokTypes, fOrigToks, fPositions, fStmtType, fTokTypes, fToks);
}

void _CStmtSpanBuilder::SetState(py::Tuple state) {
  py::CheckState(self(), state, 11);
  Work work(*this);
  Py_ssize_t i = 0;
  // Each call reads the next item, so the order of the assignments below is that of State() and
  // mustn't change on one side alone. None becomes an empty object.
  auto take = [&]<class T>(std::type_identity<T>) {
    return py::Object::ShareUnlessNone(py::Convert<T>::From(PyTuple_GET_ITEM(state.get(), i++), nullptr));
  };
  constexpr std::type_identity<py::List> list;
  constexpr std::type_identity<py::Str> text;
  _fExpLogicals = take(list);
  fFirstLine = py::Convert<Py_ssize_t>::From(PyTuple_GET_ITEM(state.get(), i++), nullptr);
  fLineText = {take(text)};
  fListOfBytesForLineText = take(list);
  rows_were_needed_ = false;
  fOrigPositions = take(list);
  fOrigTokTypes = take(list);
  fOrigToks = take(list);
  fPositions = take(list);
  fStmtType = take(text);
  // An unpickled str may be equal without being the same object, which IsType needs.
  if (fStmtType) fStmtType = FindStatementType(fStmtType.get());
  fTokTypes = take(list);
  fToks = take(list);
}
