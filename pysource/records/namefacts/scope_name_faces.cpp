/*
 * Offers the scope name functions to Python and settles which arguments they accept and what they
 * return. RegisterScopeNames binds them directly, through adapter templates such as Reading and
 * VeryArgument, or through a lambda or static function that converts the arguments first. Many of
 * the native functions read UTF-8 views, so positions in those calls count bytes, and a view is
 * good only while its Python object lives. An empty scope name stands for the module itself, which
 * is why several functions treat length 0 as a case of its own.
 */
#include "binding/by_name.hpp"
#include "pysource/records/namefacts/disk_files.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/faces.hpp"
#include "pysource/records/namefacts/records.hpp"
#include "pysource/records/namefacts/scope_names.hpp"
#include "pysource/text/textkit/textkit.hpp"

// Chooses how None is refused: "len" and "?" run the real operation on None for the error it
// gives, another text names the attribute that None lacks, and an empty text lets None pass.
void RefuseNone(std::string_view how) {
  if (how == "len") py::Length(Py_None);
  if (how == "?") GetUtf8PtrAndSize(Py_None);
  // data() goes on as a C string, so how has to view a null-terminated text such as a literal.
  if (!how.empty()) py::NoneHasNo(how.data());
}

// Cuts text down to start and end without copying. The result borrows from the buffer and must not
// outlive it.
std::string_view Within(py::Buffer text, Py_ssize_t start, Py_ssize_t end) {
  start = AdjustPosArg(start, text.size), end = AdjustPosArg(end, text.size);
  // An end before the start gives an empty view: for 5 and 3 the size is max(5, 3) - 5 = 0.
  // Without the max it would be -2, which turns into a huge size_t.
  return {text.data + start, size_t(std::max(start, end) - start)};
}

// Going through str() makes the index 2 and the text "2" give the same digits, and sets no limit
// on the size of a Python int.
static ScopeIndex IndexOf(PyObject* index) { return ScopeIndex(String(py::Object::Take(PyObject_Str(index)))); }

// Refuses bytes too, unlike the functions that accept any text. The view borrows from o.
static std::string_view RequireStr(PyObject* o) {
  if (!PyUnicode_Check(o)) py::RaiseExpected("str", o);
  return py::ViewStr(o);
}

// An empty name adds nothing, so the other one is returned without a separator: "" and "f" give
// "f". With both empty the result is the first.
static py::Object JoinTwo(PyObject* first, PyObject* second) {
  if (py::Length(second) == 0) return AsStr(first);
  if (py::Length(first) == 0) return AsStr(second);
  return JoinTwoScopeNames(GetUtf8PtrAndSize(first), GetUtf8PtrAndSize(second));
}

// Joins any number of names, and takes the lengths first because an empty leading name must not
// leave a separator at the front.
static py::Object JoinScopeNames(py::Rest names) {
  Py_ssize_t count = PyTuple_GET_SIZE(names.get());
  // No names at all is a mistake of the caller when assertions are on; without them it gives the
  // module's name.
  py::Assert(count);
  if (count == 0) return ModuleScopeName();
  PyObject* first = PyTuple_GET_ITEM(names.get(), 0);
  // A single name is returned as the very object, with no check of its type.
  if (count == 1) return py::Object::Share(first);
  if (count == 2) return JoinTwo(first, PyTuple_GET_ITEM(names.get(), 1));
  // Just a leading empty name is dropped: "", "a" and "b" are joined as "a" and "b". An empty name
  // further on stays and leaves two separators in a row.
  py::Object joined = py::Length(first) ? names.tuple : py::Object::Take(PyTuple_GetSlice(names.get(), 1, count));
  return py::Object::Take(PyUnicode_Join(kScopeNameSep.get(), joined.get()));
}

static auto SplitScopeNameFromSuffixes(AnyText scope_name) {
  auto [name, index, subscripts] = SplitSuffixes(scope_name);
  // A value at either limit of Py_ssize_t may stand for a number that didn't fit. Then the digits
  // are cut from the name again and IntIn makes the result from them.
  bool is_cut = index == PY_SSIZE_T_MAX || index == PY_SSIZE_T_MIN;
  return std::tuple(name, is_cut ? IntIn(CutSuffixes(scope_name).index) : py::ToPython(index), subscripts);
}

// Specializes the records of defs and classes; a record of another kind comes back as the very
// object.
static py::Object SpecializeGivenInfoBytes(PyObject* ibytes, PyObject* specialized_scope) {
  // The test for None comes before RequireStr, so that None fails as an assertion and not as a
  // wrong type.
  if (py::gAssertions) py::Assert(specialized_scope != Py_None && IsSpecializedScope(RequireStr(specialized_scope)));
  // The kind is read from the first kPrefixLen bytes. This stands before the type check, so a
  // buffer of another type passes through as long as its kind needs no change.
  if (!IsDefOrClassKind(KindOf(Within(py::As<py::Buffer>(ibytes), 0, kPrefixLen)))) return py::Object::Share(ibytes);
  if (!PyBytes_CheckExact(ibytes)) py::RaiseExpected("bytes", ibytes);
  return SpecializeInfoBytes(py::As<InfoBytes>(ibytes), GetUtf8PtrAndSize(specialized_scope));
}

// Compares two byte ranges without cutting new objects out of them. A range that isn't inside its
// text makes the answer false rather than an error.
static bool Utf8PartsEqual(PyObject* s1, Py_ssize_t offset1, Py_ssize_t sub_len1, PyObject* s2, Py_ssize_t offset2,
                           Py_ssize_t sub_len2) {
  std::string_view a = GetUtf8PtrAndSize(s1), b = GetUtf8PtrAndSize(s2);
  auto is_inside = [](std::string_view text, Py_ssize_t offset, Py_ssize_t length) {
    // Subtracting the length from the size avoids the sum offset + length, which could overflow.
    // For a size of 5 and a length of 3 the last allowed offset is 2; a length of 6 leaves -1,
    // which no offset meets.
    return offset >= 0 && length >= 0 && offset <= Py_ssize_t(text.size()) - length;
  };
  // The bounds must be tested before substr, which throws for an offset beyond the end and
  // silently shortens a range that is too long.
  return sub_len1 == sub_len2 && is_inside(a, offset1, sub_len1) && is_inside(b, offset2, sub_len2) &&
         a.substr(offset1, sub_len1) == b.substr(offset2, sub_len2);
}

void RegisterScopeNames(py::Module& m) {
  const py::Args scope_name = {{"scope_name"}};
  const py::Args validated = {{"scope_name"}, {"validate", false}};

  m.Exported<[](AnyText name) { return py::ToPython(SplitScopeNames(name)); }>("SplitScopeNames", scope_name);
  m.Exported<&Reading<&ParentScopeName, AnyText>>("ParentScopeName", scope_name);
  m.Exported<&Reading<&LeafScopeName, AnyText>>("LeafScopeName", scope_name);
  m.Exported<&Reading<&ParentAndLeafScopeNames, AnyText>>("ParentAndLeafScopeNames", scope_name);
  m.Exported<&JoinTwo>("JoinTwoScopeNames", {{"first"}, {"second"}});
  m.Function<&JoinScopeNames>("JoinScopeNames");
  m.Exported<&VeryArgument<&EnsureScopeNameIndicies, AnyText>>("EnsureScopeNameIndicies", scope_name);
  m.Function<&Reading<&LeafScopeNameHasIndex, AnyText>>("LeafScopeNameHasIndex", scope_name);

  m.Exported<&SplitScopeNameFromSuffixes>("SplitScopeNameFromSuffixes", scope_name);
  m.Exported<[](AnyText name, PyObject* index, PyObject* subscripts) {
    return AppendScopeSuffixes(name, IndexOf(index), String(AsStr(subscripts)));
  }>("AppendScopeSuffixes", {{"scope_name"}, {"index"}, {"subscripts"}});
  m.Function<[](AnyText name, PyObject* index) { return AppendScopeIndex(name, IndexOf(index)); }>(
      "AppendScopeIndex", {{"scope_name"}, {"index"}});
  m.Function<[](AnyText name, PyObject* subscripts) {
    // Runs before RequireStr, so a name that already has subscripts is reported ahead of
    // subscripts of the wrong type.
    py::Assert(!LeafScopeNameHasSubscripts(name));
    return AppendScopeSubscripts(name, RequireStr(subscripts));
  }>("AppendScopeSubscripts", {{"scope_name"}, {"subscripts"}});
  m.Function<&Reading<&LeafScopeNameHasSubscripts, AnyText>>("LeafScopeNameHasSubscripts", scope_name);
  m.Exported<&Reading<&StripSubscriptsFromLeafScopeName, StrOnly<>>>("StripSubscriptsFromLeafScopeName", scope_name);
  m.Exported<&FindEndOfPossibleIndexSuffix, -2>("FindEndOfPossibleIndexSuffix",
                                                {{"maybe_scope"}, {"pos"}, {"end_pos"}});
  m.Exported<&Reading<&RemoveAllScopeSuffixes, AnyText, bool>>("RemoveAllScopeSuffixes", validated);
  m.Exported<&Reading<&RemoveAllScopeIndicies, AnyText, bool>>("RemoveAllScopeIndicies", validated);
  m.Exported<[](PyObject* name) {
    // The comma keeps RequireStr for its error alone; its view is dropped and the name itself is
    // passed on.
    return RequireStr(name), RemoveAllScopeNameSubscripts(ScopeName(py::Object::Share(name)));
  }>("RemoveAllScopeNameSubscripts", scope_name);
  m.Function<[](PyObject* name) { return IsSpecializedScope(RequireStr(name)); }>("IsSpecializedScope", scope_name);

  m.Exported<&Reading<&IsInstanceScope, Given<"endswith">>, -2>("IsInstanceScope", scope_name);
  m.Exported<&Reading<&GetInstanceNameForClass, AnyText>>("GetInstanceNameForClass", {{"cls_name"}});
  m.Exported<&Reading<&GetClassForInstanceName, Given<"startswith">>>("GetClassForInstanceName", {{"inst_name"}});

  m.Exported<[](AnyText name, PyObject* specialized) {
    if (py::gAssertions) py::Assert(specialized != Py_None && IsSpecializedScope(RequireStr(specialized)));
    return VeryArgument<&SpecializeScopeName>(name, py::As<AnyText>(specialized));
  }>("SpecializeScopeName", {{"scope_name"}, {"specialized_scope"}});
  m.Function<&SpecializeGivenInfoBytes>("SpecializeInfoBytes", {{"ibytes"}, {"specialized_scope"}});
  m.Function<&Utf8PartsEqual>("_Utf8PartsEqual",
                              {{"s1"}, {"offset1"}, {"sub_len1"}, {"s2"}, {"offset2"}, {"sub_len2"}});
  m.Function<[](py::Buffer unspecialized, Py_ssize_t, py::Buffer specialized, Py_ssize_t length) {
    // The first text is used whole, while the second counts just up to the given length.
    return FindSpecializedLength(Within(unspecialized, 0, PY_SSIZE_T_MAX), Within(specialized, 0, length));
  }>("_GeUtf8SpecializationReplaceLen",
     {{"utf8_unspecialized_ptr"}, {"utf8_unspecialized_len"}, {"utf8_specialized_ptr"}, {"utf8_specialized_len"}});

  m.Function<[](PyObject* scope) { return py::Length(scope) == 0; }>("IsTopLevelModuleScope", {{"scope"}});
  m.Function<[](PyObject* scope) { return py::Length(scope) == 0; }>("_ByteCode_IsTopLevelModuleScope", {{"scope"}});
  m.Exported<&Reading<&IsPrivateName, Given<"startswith">>, -2>("IsPrivateName", {{"name"}});
  m.Exported<[](PyObject* name, Py_ssize_t start) {
    // Two characters must be left from start on. For the name "_" and start 0 this is -1 < 0, so
    // the answer is false before a character is read.
    if (py::Length(name) - 2 < start) return false;
    // Reduces each of the two characters to "_" or "x", so the native test gets a two-byte text
    // whatever the characters are and however long the name is.
    auto is_underscore = [&](Py_ssize_t i) { return OrdAt(name, i) == '_' ? '_' : 'x'; };
    return IsSemiPrivateName(std::string{is_underscore(start), is_underscore(start + 1)});
  },
             -2>("IsSemiPrivateName", {{"name"}, {"start_pos", 0}});
  // None counts as a single name, and is answered before AsUtf8 sees it.
  m.Exported<[](PyObject* s) { return s == Py_None || IsSingleScopeName(InfoBytes(AsUtf8(s))); }, -2>(
      "IsSingleScopeName", {{"s"}});
  m.Exported<[](PyObject* b, Py_ssize_t start_pos) {
    std::string_view text = GetUtf8PtrAndSize(b);
    // substr throws for a start beyond the end, so such a start is answered with false first. A
    // start equal to the size is allowed and tests an empty text.
    return start_pos >= 0 && start_pos <= Py_ssize_t(text.size()) && IsSingleNameWithSuffixes(text.substr(start_pos));
  },
             -2>("IsSingleNameWithSuffixes", {{"b"}, {"start_pos"}});
  m.Exported<&Reading<&ScopeNameMatches, StrOnly<"startswith">, StrOnly<>>, -2>("ScopeNameMatches",
                                                                                {{"maybe"}, {"scope_name"}});
  m.Function<[](py::Buffer utf8_ptr, Py_ssize_t start_pos, Py_ssize_t end_pos) {
    // _IsSingleName gets a bare pointer and can't know where the buffer ends, so the end is
    // checked against its size here.
    return end_pos <= utf8_ptr.size && _IsSingleName(utf8_ptr.data, start_pos, end_pos);
  }>("_IsSingleName", {{"utf8_ptr"}, {"start_pos"}, {"end_pos"}});

  m.Function<&ValidOnDiskMtime>("ValidOnDiskMtime", {{"disk_mtime"}, {"not_exist_ok"}});
  m.Function<[](PyObject* disk_mtime, PyObject* not_exist_ok) {  // compares the very objects
    auto compare = [&](int operation, long number) {
      return py::IsTrue(
          py::Object::Take(PyObject_RichCompare(disk_mtime, py::ToPython(number).get(), operation)).get());
    };
    // An mtime must be greater than 1 to count, so 1 itself fails. 0 passes only if not_exist_ok
    // is true, and that is asked just when the first comparison failed.
    return compare(Py_GT, 1) || (py::IsTrue(not_exist_ok) && compare(Py_EQ, 0));
  }>("_ByteCode_ValidOnDiskMtime", {{"disk_mtime"}, {"not_exist_ok"}});
  m.Function<[](PyObject* loc) { return py::Ask<"endswith">(py::GetAttr(loc, py::Name<"fUrl">()), ".pyi"); }>(
      "IsPyiFileloc", {{"loc"}});

  using Ops = _CScopeNameOps;
  const py::Args names = {{"name1"}, {"name2"}, {"ignore_index", false}, {"ignore_subscripts", false}};
  py::Class<Ops>(m, "_CScopeNameOps")
      .Method<[](Ops&, PyObject* name) { return py::Length(name) == 0; }>("IsTopLevelModule", scope_name)
      .Method<[](Ops& ops, SizedText name) {
        return !name.empty() && (PyBytes_Check(name.object) || ops.HasIndicies(name));
      }>("HasIndicies", scope_name)
      .Method<[](Ops&, py::Str name, Py_ssize_t start, Py_ssize_t end) {
        // The last part starts one past the last separator, at 2 in "a.b". When there is none, the
        // -1 becomes 0, the start of the name.
        return NonNestedFind(name, kScopeNameSep.get(), start, end, true) + 1;
      }>("_FindLastPartStart", {{"maybe_scope"}, {"start", 0}, {"end", PY_SSIZE_T_MAX}})
      .Method<&Ops::IsPseudoName>("IsPseudoName", {{"maybe_scope"}, {"start"}, {"end"}})
      .Method<&Reading<&Ops::LeafTypeAliasPseudoName, Ops&, AnyText>>("LeafTypeAliasPseudoName", {{"leaf_alias_name"}})
      .Method<&Reading<&Ops::IsTypeAliasPseudoName, Ops&, StrOnly<>>>("IsTypeAliasPseudoName", scope_name)
      .Method<&Reading<&Ops::ExtractLeafTypeAliasName, Ops&, StrOnly<>>>("ExtractLeafTypeAliasName", scope_name)
      .Method<&Reading<&Ops::DefLineName, Ops&, StrOnly<"len">>>("DefLineName", {{"plain_name"}})
      .Method<&Reading<&Ops::ExtractPlainNameFromDefLineName, Ops&, StrOnly<>>>("ExtractPlainNameFromDefLineName",
                                                                                {{"def_line_name"}})
      .Method<&Reading<&Ops::IsDefLinePseudoName, Ops&, StrOnly<>>>("IsDefLinePseudoName", scope_name)
      .Method<&Reading<&Ops::NamesMatch, Ops&, SizedText, SizedText, bool, bool>>("NamesMatch", names)
      .Method<&Reading<&Ops::LeafDefLinePseudoName, Ops&, AnyText>>("LeafDefLinePseudoName", {{"leaf_alias_name"}})
      .Method<&Reading<&Ops::ExtractLeafDefLineName, Ops&, AnyText>>("ExtractLeafDefLineName", scope_name)
      .Method<&Reading<&Ops::RemoveLeafSubscripts, Ops&, AnyText>>("RemoveLeafSubscripts", scope_name)
      .Method<&ReduceToType>("__reduce__")
      .Done();
  // Gives the same result as the DefLineName method, without the need for an ops object.
  m.Function<[](SizedText scope_name) { return ScopeNameOps().DefLineName(scope_name); }>("DefLineScope", scope_name);
}
