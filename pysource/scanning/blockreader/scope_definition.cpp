// What a scope's own def or class line, its decorators and its signature comment say about the names in it.
#include "pysource/facts/blockcontentstash/blockcontentstash.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/scanning/blockreader/definition_record.hpp"
#include "pysource/scanning/blockreader/scope_primary_scanner.hpp"

// These need no @classmethod.
static bool AlwaysGetsItsClass(const CStmtSpan& def) {
  return std::ranges::any_of(std::array{"__new__|", "__init_subclass__|", "__class_getitem__|"},
                             [&](std::string_view name) { return def.fLocalScopeName.starts_with(name); });
}

void CSingleScopePrimaryScanner::ScanDefiningScopeDef() {
  if (std::exchange(scope_def_scanned_, true) || !ScopeDef()) return;
  const Logical scope_def = fScopeDef;
  _TryAnalyzeSingleLogical(*scope_def);
  for (Py_ssize_t i = 0; i < decorator_logicals_.size(); ++i)
    if (std::string name = FindDecoratorDottedName(*decorator_logicals_[i]); !name.empty())
      AddPerName(type_equivs_, "", BuildDecoratorInfo(i, name));

  if (IsDefLogical(scope_def.native())) return ScanParameters(*scope_def);
  if (!IsClassLogical(scope_def.native())) return;
  AddPerName(type_equivs_, "return", kInstancePrefix);
  scope_def->fArgTypeEquivs.ForEach(
      [&](std::string_view name, std::string_view record) { AddPerName(type_equivs_, name, record); });
}

// Hints are read in a scope of the def line, where its type parameters are known, and defaults in the parent.
void CSingleScopePrimaryScanner::ScanParameters(const CStmtSpan& def) {
  const bool has_receiver = HasReceiver(def);
  const DefParameters parameters(def, has_receiver);
  const ScopeName& scope_name = ScannedScope().name;
  ScopeName def_line;
  Py_ssize_t position = 0;
  for (const auto& [name, record] : parameters.Records()) {
    switch (KindOf(record)) {
      case kSetKind:
        domains_.AddRecord(name, "argument");
        AddPerName(type_equivs_, name, BuildArgInfo(position++, {}));
        type_equivs_.NoteUse(name, NameTable::kSet, NameTable::kBeforeBody);
        break;
      case kTypeHintKind:
        if (!def_line) def_line = ScopeNameOps().DefLineName(scope_name);
        AddPerName(type_equivs_, name, PrefixWithLocationAndScope(parameters.HintOfWhole(name, record), {}, def_line));
        break;
      case kPlainEquivKind:
        AddPerName(type_equivs_, name, PrefixWithLocationAndScope(record, {}, ParentScopeName(scope_name)));
        break;
      default:
        AddPerName(type_equivs_, name, record);
    }
  }

  const std::string_view first = parameters.NameAt(0);
  if (!has_receiver || first.empty()) return;
  // What __init_subclass__ sets, the class itself doesn't have.
  if (!def.fLocalScopeName.starts_with("__init_subclass__|")) self_dot_.assign(first) += '.';
  self_is_class_ = AlwaysGetsItsClass(def) || HasDecoratorLogical(decorator_logicals_, "classmethod");
  if (self_is_class_) AddPerName(type_equivs_, first, GetFullNameForScopeDef(*fContainingClassDef));
  else AddPerName(type_equivs_, first, kSelfPrefix);
}

bool CSingleScopePrimaryScanner::HasReceiver(const CStmtSpan& def) {
  if (&def == ScopeDef()) return IsMethod() && !HasDecoratorLogical(decorator_logicals_, "staticmethod");
  if (!IsClassLogical(ScopeDef())) return false;
  for (Py_ssize_t i = 0; i < body_.size(); ++i)
    if (body_[i].native() == &def) return !HasDecoratorLogical(FindDecoratorLogicals(i, body_), "staticmethod");
  return false;
}

InfoBytes CSingleScopePrimaryScanner::_GetScopeDefInfoBytes() {
  if (ScannedScope().IsTopLevelModule() || !ScopeDef() || ScopeDef()->fLocalScopeName.empty()) return InfoBytes("");
  const Logical body0 = body_.empty() ? Logical() : body_[0];
  return GetInfoBytesForScopeDef(*ScopeDef(), ScannedScope().name, IsMethod(), decorator_logicals_, body0.native());
}

// A signature comment in the body has the hints of the parameters under ":a0", ":a1" and so on.
auto CSingleScopePrimaryScanner::_RewriteCommentInfo(const CStmtSpan& logical, std::string_view name,
                                                     std::string_view record) -> CommentRecord {
  CommentRecord rewritten = {std::string(name), std::string(record)};
  if (!IsCommentLogical(&logical)) return rewritten;
  if (IsDefLogical(ScopeDef()) && IsIndexedArgName(name)) {
    const DefParameters parameters(*ScopeDef(), HasReceiver(*ScopeDef()));
    if (parameters.SkipsReceiver(logical)) rewritten.name = _RewriteCommentInfoForMethod(name, record);
    const std::optional<Py_ssize_t> position = UnpackArgInfo(rewritten.name).index;
    if (position && KindOf(record) == kTypeHintKind)
      rewritten.record = parameters.HintOfWhole(parameters.NameAt(*position), record);
  }
  if (!ScannedScope().IsTopLevelModule() && IsSignatureComment(logical)) {
    const ScopeName def_line = ScopeNameOps().DefLineName(ScannedScope().name);
    rewritten.record = PrefixWithLocationAndScope(rewritten.record, {}, def_line).view();
  }
  return rewritten;
}

std::string CSingleScopePrimaryScanner::_RewriteCommentInfoForMethod(std::string_view name, std::string_view record) {
  const bool is_hint = IsIndexedArgName(name) && PopLeadingPrefixes(record).rest.starts_with(kTypeHintPrefix);
  const std::optional<Py_ssize_t> position = is_hint ? UnpackArgInfo(name).index : std::nullopt;
  return position ? std::string(BuildArgInfo(*position + 1, {}).view()) : std::string(name);
}
