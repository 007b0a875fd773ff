// The lines of a scope's body: what the analyzer has found in each goes to the names that it is about.
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/syntaxlens/parser.hpp"
#include "pysource/scanning/blockreader/definition_record.hpp"
#include "pysource/scanning/blockreader/scope_primary_scanner.hpp"

bool CSingleScopePrimaryScanner::ScanBodyLogicals(double end_time) {
  const Logicals body = body_;
  if (!body) py::RaiseExpected("list", Py_None);
  while (logical_index_ < body.size()) {
    const Logical logical = body[logical_index_];
    ScanBodyLogical(logical.For("fParsed"));
    ++logical_index_;
    if (OutOfTime(end_time)) return true;
  }
  _fInSimpleConditional.Leave();
  body_scanned_ = true;
  return false;
}

void CSingleScopePrimaryScanner::ScanBodyLogical(CStmtSpan& logical) {
  _TryAnalyzeSingleLogical(logical);
  _UpdateSimpleConditional(logical);
  if (IsScopeStartLogical(logical)) _ScanSingleScopeDefInBody(logical, logical_index_);
  if (!logical.fTypeEquivs) return;

  const bool imports = logical.IsOfType(kImport) || logical.IsOfType(kFromImport);
  const bool is_comment = IsCommentLogical(&logical);
  const std::string index = std::to_string(logical_index_);
  logical.fTypeEquivs.ForEach([&](std::string_view name, std::string_view record) {
    if (imports && record == kSetPrefix && name != "*") domains_.AddRecord(name, "imported");
    if (KindOf(record) == kGetKind) {
      type_equivs_.NoteUse(name, NameTable::kGet, logical_index_);
    } else if (KindOf(record) == kSetKind) {
      NoteSet(name);
    } else if (is_comment) {
      const CommentRecord rewritten = _RewriteCommentInfo(logical, name, record);
      ProcessSingleInfoStr(rewritten.name, rewritten.record, index);
    } else {
      ProcessSingleInfoStr(name, record, index);
    }
  });
}

// ---- having a line analysed

void CSingleScopePrimaryScanner::_TryAnalyzeSingleLogical(CStmtSpan& logical) {
  if (logical.fParsed) return;
  if (!IsBeingEdited(logical)) Analyze(logical, logical_index_ == 0 && IsDefLogical(ScopeDef()));
  if (!logical.fParsed) ++not_parsed_count_;
}

// The def's own scan may not have run yet. While the comment is being typed, the def's record is not the final one.
void CSingleScopePrimaryScanner::AnalyzeSignatureComment(CStmtSpan& body0) {
  if (body0.fParsed) return;
  if (!IsBeingEdited(body0)) Analyze(body0, true);
  else if (IsSignatureComment(body0)) ++not_parsed_count_;
}

bool CSingleScopePrimaryScanner::IsBeingEdited(const CStmtSpan& logical) {
  if (analysis_known_ && !analysis_) return false;
  const int32_t lineno = PerFile().GetActiveEditLineno();
  return lineno >= 0 && LogicalContainsLineno(logical, lineno);
}

void CSingleScopePrimaryScanner::Analyze(CStmtSpan& logical, bool first_in_def) {
  const py::Ref<CPGenAnalyzer> analyzer = PerFile().native_analyzer;
  LineError error = analyzer.For("AnalyzeSingleLogical").AnalyzeSingleLogical(&logical, is_async_def_, first_in_def);
  if (error && analysis_) analysis_.SaveParseError(logical, std::move(error));
}

void CSingleScopePrimaryScanner::_UpdateSimpleConditional(const CStmtSpan& logical) {
  if (PerFile().fPyiFile) _fInSimpleConditional.Update(logical, PerFile());
}

// ---- records

InfoBytes CSingleScopePrimaryScanner::_ScanSingleScopeDefInBody(CStmtSpan& logical, Py_ssize_t logical_i) {
  const ScopeName local_name = logical.fLocalScopeName;
  if (!local_name) return {};
  const std::string_view name = CutSuffixes(local_name).plain;
  const ScopeName full_name =
      ScannedScope().IsTopLevelModule() ? local_name : JoinTwoScopeNames(ScannedScope().name, local_name);
  type_equivs_.NoteUse(name, NameTable::kSet, logical_index_);
  ++times_seen_[local_name];

  const Logical body0 = IsDefLogical(&logical) ? _GetFirstLogicalFromBodyOfLogical(logical) : Logical();
  if (IsCommentLogical(body0.native())) AnalyzeSignatureComment(*body0);
  InfoBytes record = GetInfoBytesForScopeDef(logical, full_name, IsClassLogical(ScopeDef()),
                                             FindDecoratorLogicals(logical_i, body_), body0.native());
  AddPerName(type_equivs_, name, record);
  return record;
}

void CSingleScopePrimaryScanner::NoteSet(std::string_view name) {
  if (self_dot_.empty() || self_is_class_ || !name.starts_with(self_dot_))
    type_equivs_.NoteUse(name, NameTable::kSet, logical_index_);
  if (auto attribute = _GetInstAttribName(name)) inst_type_equivs_.NoteUse(*attribute, NameTable::kSet, logical_index_);
}

void CSingleScopePrimaryScanner::ProcessSingleInfoStr(std::string_view name, std::string_view record,
                                                      std::string_view logical_index) {
  const bool is_hint = KindOf(record) == kTypeHintKind;
  suffixed_.assign(record).append(" ").append(kLogicalIndexPrefix).append(logical_index);
  if (is_hint) type_equivs_.NoteUse(name, NameTable::kTypeHint, logical_index_);
  AddPerName(type_equivs_, name, suffixed_);
  if (const std::optional<std::string_view> attribute = _GetInstAttribName(name)) {
    if (is_hint) inst_type_equivs_.NoteUse(*attribute, NameTable::kTypeHint, logical_index_);
    AddPerName(inst_type_equivs_, *attribute, PrefixWithLocationAndScope(suffixed_, {}, ScannedScope().name));
  }
}

std::optional<std::string_view> CSingleScopePrimaryScanner::_GetInstAttribName(std::string_view name) const {
  if (self_dot_.empty() || !name.starts_with(self_dot_)) return {};
  name.remove_prefix(self_dot_.size());
  return name.find('.') == name.npos ? std::optional(name) : std::nullopt;
}

void CSingleScopePrimaryScanner::_AddStandardModuleNames() {
  static constexpr std::pair<std::string_view, std::string_view> kNamesAndTypes[] = {
      {"__name__", "str"}, {"__builtins__", "dict"}, {"__doc__", "str"}, {"__file__", "str"}, {"__package__", "str"}};
  for (const auto& [name, type] : kNamesAndTypes) {
    if (type_equivs_.HasUse(name, NameTable::kSet)) continue;
    type_equivs_.NoteUse(name, NameTable::kSet, NameTable::kBeforeBody);
    AddPerName(type_equivs_, name, BuildLiteralInfo(type, {}));
  }
}

void CSingleScopePrimaryScanner::AddPerName(NameTable& table, std::string_view name, std::string_view record) {
  ForEachPerName(name, record, [&](std::string_view key, std::string_view kept) { table.AddRecord(key, kept); });
}

// What d[0] is, d[] is too. Nothing is kept of d[0].x or d[0][1].
void CSingleScopePrimaryScanner::ForEachPerName(std::string_view name, std::string_view record,
                                                absl::FunctionRef<void(std::string_view, std::string_view)> add) const {
  const size_t bracket = name.find('[');
  if (bracket != name.npos && FindNonNested(name, "]", bracket + 1) != Py_ssize_t(name.size()) - 1) return;
  InfoBytes conditional;
  if (_fInSimpleConditional.Inside())
    record = conditional = BuildConditionalInfo(_fInSimpleConditional.Condition(), record);
  if (bracket != name.npos && bracket + 2 < name.size()) add(std::string(name.substr(0, bracket)) + "[]", record);
  add(name, record);
}
