#include "pysource/records/namefacts/scope_names.hpp"

#include "pysource/records/namefacts/constants.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/textkit/textkit.hpp"

static py::Object RequireText(PyObject* text, const char* attribute) {
  py::Object str = AsStr(text);
  if (!str) py::NoneHasNo(attribute);
  return str;
}

// ---- parts

Py_ssize_t FindLastScopeNameSep(std::string_view scope_name) { return FindLastNonNested(scope_name, kScopeNameSep); }

py::Object SplitScopeNames(PyObject* scope_name) {
  std::string_view name = GetUtf8PtrAndSize(scope_name);
  py::Object parts = py::MakeList();
  if (name.empty()) py::Append(parts.get(), kModuleScopeName.get());
  for (std::string_view part : NonNestedParts(name, '.')) py::Append(parts.get(), py::MakeStr(part).get());
  return parts;
}

py::Object ParentScopeName(PyObject* scope_name) {
  std::string_view name = GetUtf8PtrAndSize(scope_name);
  if (name.empty()) return {};
  Py_ssize_t sep = FindLastScopeNameSep(name);
  return sep < 0 ? py::Object::Share(kModuleScopeName.get()) : py::MakeStr(name.substr(0, sep));
}

py::Object LeafScopeName(PyObject* scope_name) {
  std::string_view name = GetUtf8PtrAndSize(scope_name);
  Py_ssize_t sep = FindLastScopeNameSep(name);
  return sep < 0 ? AsStr(scope_name) : py::MakeStr(name.substr(sep + 1));
}

py::Object ParentAndLeafScopeNames(PyObject* scope_name) {
  return py::MakeTuple(ParentScopeName(scope_name), LeafScopeName(scope_name));
}

py::Object JoinTwoScopeNames(PyObject* first, PyObject* second) {
  if (py::Length(second) == 0) return AsStr(first);
  if (py::Length(first) == 0) return AsStr(second);
  return StrConcat({first, kScopeNameSep, second});
}

py::Object JoinScopeNames(py::Rest names) {
  Py_ssize_t count = PyTuple_GET_SIZE(names.get());
  py::Assert(count);
  if (count == 0) return py::Object::Share(kModuleScopeName.get());
  PyObject* first = PyTuple_GET_ITEM(names.get(), 0);
  if (count == 1) return py::Object::Share(first);
  if (count == 2) return JoinTwoScopeNames(first, PyTuple_GET_ITEM(names.get(), 1));
  py::Object joined = py::Length(first) ? names.tuple : py::Object::Take(PyTuple_GetSlice(names.get(), 1, count));
  return py::Object::Take(PyUnicode_Join(kScopeNameSep.get(), joined.get()));
}

// ---- normalized names

// An index stands before the subscripts; a "|" inside them is text.
static bool HasIndex(std::string_view part) { return part.substr(0, part.find('[')).find('|') != part.npos; }

static bool IsNormalized(std::string_view name) {
  for (std::string_view part : NonNestedParts(name, '.'))
    if (!HasIndex(part)) return false;
  return true;
}

static void AppendWithIndex(std::string& name, std::string_view part) {
  if (HasIndex(part)) {
    name += part;
    return;
  }
  bool is_instance = true;
  if (part.starts_with(kInstancePrefix)) part.remove_prefix(kPrefixLen);
  else if (part.ends_with(kClassInstanceSuffix)) part.remove_suffix(1);
  else is_instance = false;
  std::string_view subscripts = part.ends_with(']') ? part.substr(std::min(part.find('['), part.size())) : "";
  part.remove_suffix(subscripts.size());
  if (!part.empty()) ((name += part) += "|0|") += subscripts;
  if (is_instance) name += kClassInstanceSuffix;
}

py::Object EnsureScopeNameIndicies(PyObject* scope_name) {
  std::string_view name = GetUtf8PtrAndSize(scope_name);
  if (IsNormalized(name)) return py::Object::Share(scope_name);
  std::string normalized;
  for (std::string_view part : NonNestedParts(name, '.')) {
    if (part.data() != name.data()) normalized += kScopeNameSep;
    AppendWithIndex(normalized, part);
  }
  return py::MakeStr(normalized);
}

bool LeafScopeNameHasIndex(PyObject* scope_name) {
  return FindNonNestedByte(LeafOfScopeName(GetUtf8PtrAndSize(scope_name)), '|') >= 0;
}

// ---- suffixes of the last part

static std::string_view TakeInstanceSuffix(std::string_view& name) {
  std::string_view suffix = name.substr(name.size() - name.ends_with(kClassInstanceSuffix));
  name.remove_suffix(suffix.size());
  return suffix;
}

static py::Object IndexForText(std::string_view text, PyObject* scope_name) {
  if (text.size() == 1 && IsAsciiDigit(text[0])) return py::ToPython(text[0] - '0');
  py::Object index = AsInt(py::MakeStr(text).get());
  if (!index.IsNone()) return index;
  PySys_FormatStdout("Invalid name passed to SplitScopeNameFromSuffixes: %S\n", scope_name);
  return py::ToPython(0);
}

ScopeNameSuffixes SplitSuffixes(PyObject* scope_name) {
  std::string_view name = GetUtf8PtrAndSize(scope_name);
  std::string_view instance_suffix = TakeInstanceSuffix(name);
  ScopeNameSuffixes split;
  if (name.ends_with(']')) {
    std::string_view leaf = LeafOfScopeName(name);
    if (size_t start = leaf.find('['); start != leaf.npos) {
      split.subscripts = py::MakeStr(leaf.substr(start));
      name.remove_suffix(leaf.size() - start);
    }
  }
  if (name.ends_with(kScopeIndexSep)) {
    size_t closing = name.size() - 1, opening = name.substr(0, closing).rfind('|');
    if (opening != name.npos && name.find('.', opening) == name.npos) {
      split.index = IndexForText(name.substr(opening + 1, closing - opening - 1), scope_name);
      name = name.substr(0, opening);
    }
  }
  if (!split.index) split.index = py::ToPython(0);
  split.name = Intern(StrConcat({name, instance_suffix}).get());
  return split;
}

py::Object SplitScopeNameFromSuffixes(PyObject* scope_name) {
  ScopeNameSuffixes split = SplitSuffixes(scope_name);
  return py::MakeTuple(split.name, split.index, split.subscripts);
}

py::Object AppendScopeSuffixes(PyObject* scope_name, PyObject* index, PyObject* subscripts) {
  py::Object name = AsStr(scope_name), subscripts_str = AsStr(subscripts);
  std::string_view plain = py::ViewStr(name.OrNone());
  if (py::gAssertions && LeafScopeNameHasIndex(name.get())) py::Raise(PyExc_AssertionError, "%U", name.get());
  if (plain.empty()) return py::Object::Share(kModuleScopeName.get());
  std::string_view instance_suffix = TakeInstanceSuffix(plain);
  py::Object index_text = PyUnicode_Check(index) ? py::Object::Share(index) : py::Object::Take(PyObject_Str(index));
  py::Object base = EnsureScopeNameIndicies(StrConcat({plain, "|", index_text, "|"}).get());
  if (!subscripts_str) return instance_suffix.empty() ? base : StrConcat({base, instance_suffix});
  return Intern(StrConcat({base, subscripts_str, instance_suffix}).get());
}

// Puts text into the last part: in front of its subscripts, or of the ":" of an instance.
static py::Object InsertInLeaf(PyObject* scope_name, std::initializer_list<Utf8Part> text, bool before_subscripts) {
  std::string_view name = GetUtf8PtrAndSize(scope_name), after = TakeInstanceSuffix(name);
  if (before_subscripts) {
    Py_ssize_t leaf = name.size() - LeafOfScopeName(name).size(), subscripts = FindNonNestedByte(name, '[', leaf);
    if (subscripts >= 0) {
      after = {name.data() + subscripts, name.size() - subscripts + after.size()};
      name = name.substr(0, subscripts);
    }
  }
  py::Object inserted = StrConcat(text);
  return StrConcat({name, inserted, after});
}

py::Object AppendScopeIndex(PyObject* scope_name, PyObject* index) {
  if (py::gAssertions) py::Assert(!LeafScopeNameHasIndex(scope_name));
  if (py::Length(scope_name) == 0) return py::Object::Share(kModuleScopeName.get());
  py::Object index_text = PyUnicode_Check(index) ? py::Object::Share(index) : py::Object::Take(PyObject_Str(index));
  return EnsureScopeNameIndicies(InsertInLeaf(scope_name, {"|", index_text, "|"}, true).get());
}

py::Object AppendScopeSubscripts(PyObject* scope_name, PyObject* subscripts) {
  if (py::gAssertions) py::Assert(!LeafScopeNameHasSubscripts(scope_name));
  if (!PyUnicode_Check(subscripts)) py::RaiseExpected("str", subscripts);
  return InsertInLeaf(scope_name, {subscripts}, false);
}

bool LeafScopeNameHasSubscripts(PyObject* scope_name) {
  std::string_view name = GetUtf8PtrAndSize(scope_name);
  TakeInstanceSuffix(name);
  return name.ends_with(']');
}

py::Object StripSubscriptsFromLeafScopeName(PyObject* scope_name) {
  ScopeNameSuffixes split = SplitSuffixes(scope_name);
  return AppendScopeSuffixes(split.name.get(), split.index.get(), Py_None);
}

Py_ssize_t FindEndOfPossibleIndexSuffix(py::Str maybe_scope, Py_ssize_t pos, Py_ssize_t end_pos) {
  if (pos >= end_pos || pos < 0) return -1;
  auto char_at = [&](Py_ssize_t i) { return OrdAt(maybe_scope, i); };
  if (char_at(pos) != '|') return -1;
  if (!IsAfterNameTok(maybe_scope, pos, end_pos) && !ScopeNameOps().IsPseudoName(maybe_scope, 0, pos)) return -1;
  Py_ssize_t end = pos + 1;
  while (end < end_pos && Py_UNICODE_ISDIGIT(char_at(end))) ++end;
  return end > pos + 1 && end < end_pos && char_at(end) == '|' ? end + 1 : -1;
}

// ---- suffixes of all parts

static bool IsScopeName(std::string_view name) {
  for (std::string_view part : NonNestedParts(name, '.'))
    if (!IsSingleScopeName(part)) return false;
  return true;
}

// Joins what make_part makes of each part.
static py::Object MapParts(std::string_view name, auto make_part) {
  py::Object parts = py::MakeList();
  for (std::string_view part : NonNestedParts(name, '.')) py::Append(parts.get(), make_part(part).get());
  return py::Object::Take(PyUnicode_Join(kScopeNameSep.get(), parts.get()));
}

py::Object RemoveAllScopeSuffixes(PyObject* scope_name, bool validate) {
  py::Object name = AsStr(scope_name);
  std::string_view text = py::ViewStr(name.OrNone());
  if (text.empty() || (validate && !IsScopeName(text))) return name;
  return MapParts(text, [](std::string_view part) { return SplitSuffixes(py::MakeStr(part).get()).name; });
}

py::Object RemoveAllScopeIndicies(PyObject* scope_name, bool validate) {
  py::Object name = AsStr(scope_name);
  std::string_view text = py::ViewStr(name.OrNone());
  if (text.find('|') == text.npos || (validate && !IsScopeName(text))) return name;
  return MapParts(text, [](std::string_view part) {
    ScopeNameSuffixes split = SplitSuffixes(py::MakeStr(part).get());
    std::string_view plain = py::ViewStr(split.name.get()), instance_suffix = TakeInstanceSuffix(plain);
    return StrConcat({plain, split.subscripts, instance_suffix});
  });
}

py::Object RemoveAllScopeNameSubscripts(PyObject* scope_name) {
  if (!PyUnicode_Check(scope_name)) py::RaiseExpected("str", scope_name);
  std::string_view name = py::ViewStr(scope_name);
  if (name.find('[') == name.npos) return py::Object::Share(scope_name);
  return MapParts(name, [](std::string_view part) {
    size_t start = part.find('['), end = part.rfind(']');
    if (start == part.npos) return py::MakeStr(part);
    bool is_closed = end != part.npos && end > start;
    py::Assert(is_closed);
    return StrConcat({part.substr(0, start), is_closed ? part.substr(end + 1) : ""});
  });
}

bool IsSpecializedScope(PyObject* scope_name) {
  if (!PyUnicode_Check(scope_name)) py::RaiseExpected("str", scope_name);
  return py::ViewStr(scope_name).find('[') != std::string_view::npos;
}

// ---- classes and their instances

bool IsInstanceScope(PyObject* scope_name) {
  if (scope_name == Py_None) py::NoneHasNo("endswith");
  std::string_view name = GetUtf8PtrAndSize(scope_name);
  return name.ends_with(kClassInstanceSuffix) || name.starts_with(kInstancePrefix);
}

py::Object GetInstanceNameForClass(PyObject* cls_name) {
  if (cls_name == Py_None) py::RaiseExpected("str", cls_name);
  return StrConcat({cls_name, kClassInstanceSuffix});
}

py::Object GetClassForInstanceName(PyObject* inst_name) {
  py::Object name = RequireText(inst_name, "startswith");
  std::string_view text = py::ViewStr(name.get());
  if (text.starts_with(kInstancePrefix)) return py::MakeStr(text.substr(kPrefixLen));
  return py::Object::Take(
      PyUnicode_Substring(name.get(), 0, std::max<Py_ssize_t>(0, PyUnicode_GET_LENGTH(name.get()) - 1)));
}

// ---- tests of names

bool IsPrivateName(PyObject* name) {
  py::Object text = RequireText(name, "startswith");
  std::string_view utf8 = py::ViewStr(text.get());
  return utf8.starts_with("__") && (!utf8.ends_with("__") || PyUnicode_GET_LENGTH(text.get()) < 5);
}

bool IsSemiPrivateName(PyObject* name, Py_ssize_t start_pos) {
  return start_pos <= py::Length(name) - 2 && OrdAt(name, start_pos) == '_' && OrdAt(name, start_pos + 1) != '_';
}

bool IsSingleScopeName(std::string_view text) {
  CStringTokenizer tokens(text);
  if (tokens.fDone) return true;
  Py_ssize_t end = tokens.fStartPos;
  auto take = [&](int id) {  // the next token, which must follow without a blank
    if (tokens.fDone || tokens.fTokenID != id || tokens.fStartPos != end) return false;
    end = tokens.fEndPos;
    tokens.Next();
    return true;
  };
  if (!take(kTokenId_NAME)) return false;
  if (take(kTokenId_VBAR)) {
    std::string_view index = tokens.fDone ? "" : tokens.CurrTok();
    if (!std::all_of(index.begin(), index.end(), IsAsciiDigit)) return false;
    if (!take(kTokenId_NUMBER) || !take(kTokenId_VBAR)) return false;
  }
  if (tokens.fDone) return true;
  if (!take(kTokenId_LSQB)) return false;
  bool is_closed = false;
  for (; !tokens.fDone && tokens.fPriorNestingCount != 0; tokens.Next())
    is_closed = tokens.fTokenID == kTokenId_RSQB && tokens.fPriorNestingCount == 1;
  return is_closed && tokens.fDone;
}
bool IsSingleScopeName(PyObject* s) {
  py::Object utf8 = AsUtf8(s);
  return !utf8 || IsSingleScopeName(py::ViewBytes(utf8.get()));
}

// The end of "|", digits and "|" at pos; pos itself when something else stands there.
static size_t SkipIndex(std::string_view text, size_t pos) {
  if (pos >= text.size() || text[pos] != '|') return pos;
  size_t end = pos + 1;
  while (end < text.size() && IsAsciiDigit(text[end])) ++end;
  return end > pos + 1 && end < text.size() && text[end] == '|' ? end + 1 : pos;
}

bool IsSingleNameWithSuffixes(std::string_view text) {
  if (GetTokenTypeBuf(text.data(), 0, text.size()) != kTokenId_NAME) return false;
  size_t pos = SkipIndex(text, GetTokenEndBuf(text.data(), text.size(), 0, false));
  if (pos < text.size() && text[pos] == '[') {
    Py_ssize_t closing = FindNonNested(text, "]", pos + 1);
    if (closing < 0) return false;
    pos = closing + 1;
  }
  if (pos < text.size() && text[pos] == ':') ++pos;
  return pos == text.size();
}
bool IsSingleNameWithSuffixes(PyObject* b, Py_ssize_t start_pos) {
  std::string_view text = GetUtf8PtrAndSize(b);
  return start_pos >= 0 && start_pos <= Py_ssize_t(text.size()) && IsSingleNameWithSuffixes(text.substr(start_pos));
}

bool ScopeNameMatches(py::Str maybe, py::Str scope_name) {
  if (maybe.IsNone()) py::NoneHasNo("startswith");
  std::string_view candidate = py::ViewStr(maybe), name = py::ViewStr(scope_name);
  py::Assert(name.find('|') == name.npos);
  return candidate.starts_with(name) && SkipIndex(candidate, name.size()) == candidate.size();
}

bool _IsSingleName(const char* utf8_ptr, Py_ssize_t start_pos, Py_ssize_t end_pos) {
  return start_pos >= 0 && start_pos < end_pos &&
         IsIdentifierCharAtUtf8Pos(utf8_ptr, start_pos, PY_SSIZE_T_MAX, true) &&
         GetTokenEndBuf(utf8_ptr, end_pos, start_pos, false) == end_pos;
}
