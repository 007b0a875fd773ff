#include "pysource/text/compiledkit/arg_parsing.hpp"
#include "pysource/text/compiledkit/items_scanner.hpp"
#include "pysource/text/compiledkit/scanner.hpp"
#include "pysource/text/textkit/textkit.hpp"

static py::Variable gNotGiven;  // distinct from None, which a caller of _replace can give

static py::Ref<CArgTextInfo> Replace(CArgTextInfo& record, PyObject* name, PyObject* pos_index, PyObject* prefix,
                                     PyObject* type_hint, PyObject* value, PyObject* pos_only, PyObject* kw_only,
                                     PyObject* pre_walrus, PyObject* slice_value) {
  auto text = [](PyObject* given, const py::Object& present) -> py::Str {
    if (given == gNotGiven.get()) return present.OrNone();
    if (given != Py_None && !PyUnicode_CheckExact(given)) py::RaiseExpected("str", given);
    return given;
  };
  auto other = [](PyObject* given, auto present) {
    return given == gNotGiven.get() ? present : py::Convert<decltype(present)>::From(given, nullptr);
  };
  auto made = py::New<CArgTextInfo>();
  made->InitWith(text(name, record.name), other(pos_index, record.pos_index), text(prefix, record.prefix),
                 text(type_hint, record.type_hint), text(value, record.value), other(pos_only, record.pos_only),
                 other(kw_only, record.kw_only), text(pre_walrus, record.pre_walrus),
                 text(slice_value, record.slice_value));
  return made;
}

static py::Ref<CArgTextInfo> InvokeArgTextInfo(py::Str value, Py_ssize_t pos_index, py::Str name, py::Str pre_walrus,
                                               py::Str slice_value, py::Str prefix) {
  auto made = py::New<CArgTextInfo>();
  made->InitWith(name, pos_index, prefix, Py_None, value, false, false, pre_walrus, slice_value);
  return made;
}

static py::Object Compare(CArgTextInfo& record, PyObject* other, int operation) {
  if (operation != Py_EQ && operation != Py_NE) return py::Object::Share(Py_NotImplemented);
  auto* to = py::Convert<CArgTextInfo*>::From(other, "other");
  return py::ToPython((to && record == *to) == (operation == Py_EQ));
}

template <class Scanner>
static void RefusePickling(Scanner&) {
  py::Raise(PyExc_TypeError, "self._fNonNestedScanStruct cannot be converted to a Python object for pickling");
}

// ---- for measuring the scanners without Python's share

static void TimeNonNested(py::Str to_scan, PyObject* to_find, bool use_scanner_class) {
  if (use_scanner_class) {
    auto scanner = AcquireNonNestedScanner(to_scan, to_find);
    scanner->InitWith(to_scan, to_find);
    scanner->Next();
    scanner->Release();
  } else {
    CNonNestedScanner scanner;
    scanner.InitWith(to_scan, to_find);
    scanner.Next();
  }
}
static void TimeNonNestedRepeated(py::Str to_scan, PyObject* to_find, Py_ssize_t n, bool use_scanner_class) {
  for (; n > 0; --n) TimeNonNested(to_scan, to_find, use_scanner_class);
}
static void TimeCommaSep(py::Str to_split, Py_ssize_t n) {
  for (; n > 0; --n) GetItemListFromCommaSep(to_split);
}

static void Start(py::Module& m) {
  const py::Args text = {{"s"}, {"start", 0}, {"end", PY_SSIZE_T_MAX}};
  const py::Args args_text = {{"args_text"}, {"start", 0}, {"end", PY_SSIZE_T_MAX}};
  const py::Args to_scan = {{"to_scan"}, {"to_find"}, {"to_scan_start_i", 0}, {"to_scan_end_i", PY_SSIZE_T_MAX}};
  const py::Args enclosed = {{"s"}, {"start", 0}, {"end", PY_SSIZE_T_MAX}, {"strip", true}, {"single_str_only", false}};
  const py::Args record = {{"name", nullptr},      {"pos_index", -1},       {"prefix", nullptr},
                           {"type_hint", nullptr}, {"value", nullptr},      {"pos_only", false},
                           {"kw_only", false},     {"pre_walrus", nullptr}, {"slice_value", nullptr}};
  gNotGiven = py::Call(reinterpret_cast<PyObject*>(&PyBaseObject_Type));
  PyObject* not_given = gNotGiven.get();

  m.Exported<&GetItemListFromCommaSep>("GetItemListFromCommaSep",
                                       {{"s"}, {"start_i", 0}, {"end_i", PY_SSIZE_T_MAX}, {"strip", true}});
  m.Exported<&GetStringPrefix>("GetStringPrefix", text);
  m.Exported<&ParseDefArgs>(
      "ParseDefArgs",
      {{"args_text"}, {"start", 0}, {"end", PY_SSIZE_T_MAX}, {"from_pyi_file", false}, {"all_pos_only_args", false}});
  m.Exported<&ParseDefSubscripts>("ParseDefSubscripts", args_text);
  m.Exported<&ParseInvokeArgs>("ParseInvokeArgs", args_text);
  m.Exported<&IsStringStart, -2>("IsStringStart", text);
  m.Exported<&ParseSingleInvokeArg>("ParseSingleInvokeArg", {{"args_text"},
                                                             {"pos_index"},
                                                             {"name", nullptr},
                                                             {"start", 0},
                                                             {"end", PY_SSIZE_T_MAX},
                                                             {"allow_prefix", false},
                                                             {"allow_slice_value", false},
                                                             {"raise_if_parse_error", false}});
  m.Exported<&AcquireNonNestedScanner>("AcquireNonNestedScanner", to_scan);

  py::Class<CNonNestedScanner>(m, "CNonNestedScanner")
      .Method<[](CNonNestedScanner& scanner, py::Str text, PyObject* to_find, Py_ssize_t start, Py_ssize_t end) {
        scanner.InitWith(text, to_find, start, end);
        return 0;
      }>("InitWith", to_scan)
      .Method<[](CNonNestedScanner& scanner) { return scanner.Clear(), 0; }>("Clear")
      .Method<&CNonNestedScanner::Next>("Next")
      .Method<&CNonNestedScanner::Done>("Done")
      .Method<[](CNonNestedScanner& scanner) { return scanner.Release(), 0; }>("Release")
      .ReadOnly<&CNonNestedScanner::fToScan>("fToScan")
      .ReadOnly<&CNonNestedScanner::fCurrIndex>("fCurrIndex")
      .Computed<[](CNonNestedScanner& scanner) { return Character{scanner.fCurrChar}; }>("fCurrChar")
      .Method<&RefusePickling<CNonNestedScanner>>("__reduce__")
      .Done();

  py::Class<CArgTextInfo>(m, "CArgTextInfo")
      .Init<[](CArgTextInfo& record, py::Str name, Py_ssize_t pos_index, py::Str prefix, py::Str type_hint,
               py::Str value, bool pos_only, bool kw_only, py::Str pre_walrus, py::Str slice_value) {
        record.InitWith(name, pos_index, prefix, type_hint, value, pos_only, kw_only, pre_walrus, slice_value);
      }>(record)
      .Method<[](CArgTextInfo& record, py::Str name, Py_ssize_t pos_index, py::Str prefix, py::Str type_hint,
                 py::Str value, bool pos_only, bool kw_only, py::Str pre_walrus, py::Str slice_value) {
        record.InitWith(name, pos_index, prefix, type_hint, value, pos_only, kw_only, pre_walrus, slice_value);
        return 0;
      }>("InitWith", record)
      .Method<&Replace>("_replace", {{"name", not_given},
                                     {"pos_index", not_given},
                                     {"prefix", not_given},
                                     {"type_hint", not_given},
                                     {"value", not_given},
                                     {"pos_only", not_given},
                                     {"kw_only", not_given},
                                     {"pre_walrus", not_given},
                                     {"slice_value", not_given}})
      .Method<&CArgTextInfo::_replace_pos_only>("_replace_pos_only", {{"pos_only"}})
      .Method<&CArgTextInfo::_replace_pos_index>("_replace_pos_index", {{"pos_index"}})
      .Method<&CArgTextInfo::ToDeclString>("ToDeclString")
      .ReadOnly<&CArgTextInfo::name>("name")
      .ReadOnly<&CArgTextInfo::pos_index>("pos_index")
      .ReadOnly<&CArgTextInfo::prefix>("prefix")
      .ReadOnly<&CArgTextInfo::type_hint>("type_hint")
      .ReadOnly<&CArgTextInfo::value>("value")
      .ReadOnly<&CArgTextInfo::pos_only>("pos_only")
      .ReadOnly<&CArgTextInfo::kw_only>("kw_only")
      .ReadOnly<&CArgTextInfo::pre_walrus>("pre_walrus")
      .ReadOnly<&CArgTextInfo::slice_value>("slice_value")
      .Repr<&CArgTextInfo::Repr>()
      .Hash<&CArgTextInfo::Hash>()
      .Compare<&Compare>()
      .Pickled<&CArgTextInfo::_hash_value, &CArgTextInfo::kw_only, &CArgTextInfo::name, &CArgTextInfo::pos_index,
               &CArgTextInfo::pos_only, &CArgTextInfo::pre_walrus, &CArgTextInfo::prefix, &CArgTextInfo::slice_value,
               &CArgTextInfo::type_hint, &CArgTextInfo::value>()
      .Done();

  py::Class<CCommaSeperatedItemsScanner>(m, "CCommaSeperatedItemsScanner")
      .Method<[](CCommaSeperatedItemsScanner& scanner) { return scanner.Clear(), 0; }>("Clear")
      .Method<[](CCommaSeperatedItemsScanner& scanner, py::Str s, Py_ssize_t start_i, Py_ssize_t end_i) {
        scanner.InitWith(s, start_i, end_i);
        return 0;
      }>("InitWith", {{"s"}, {"start_i"}, {"end_i"}})
      .Method<&CCommaSeperatedItemsScanner::GetInternalSepCount>("GetInternalSepCount")
      .Method<&CCommaSeperatedItemsScanner::_ResetInternalSepAttribs>("_ResetInternalSepAttribs")
      .Method<&CCommaSeperatedItemsScanner::Next>("Next")
      .Method<[](CCommaSeperatedItemsScanner& scanner) { return scanner.Release(), 0; }>("Release")
      .Method<&CCommaSeperatedItemsScanner::Done>("Done")
      .Method<&CCommaSeperatedItemsScanner::GetSlice>("GetSlice", {{"start_i"}, {"end_i"}, {"strip"}})
      .Method<&CCommaSeperatedItemsScanner::GetItemAsStrOrList>("GetItemAsStrOrList", {{"strip"}})
      .ReadOnly<&CCommaSeperatedItemsScanner::fToScan>("fToScan")
      .ReadOnly<&CCommaSeperatedItemsScanner::fItemStart>("fItemStart")
      .ReadOnly<&CCommaSeperatedItemsScanner::fItemEnd>("fItemEnd")
      .Computed<&CCommaSeperatedItemsScanner::SeparatorList>("_fInternalSepInfoList")
      .Method<&RefusePickling<CCommaSeperatedItemsScanner>>("__reduce__")
      .Done();

  m.Function<&GetStringNonRawPrefixChar>("GetStringNonRawPrefixChar", text);
  m.Function<&GetStrippedSlice>("GetStrippedSlice", {{"orig"}, {"start_i"}, {"end_i"}});
  m.Function<&AcquireCommaSeperatedItemsScanner>("AcquireCommaSeperatedItemsScanner", {{"s"}, {"start_i"}, {"end_i"}});
  m.Function<&SplitArguments2>("SplitArguments2", enclosed);
  m.Function<&SplitSubscripts2>("SplitSubscripts2", enclosed);
  m.Function<&InvokeArgTextInfo>("InvokeArgTextInfo", {{"value", nullptr},
                                                       {"pos_index", -1},
                                                       {"name", nullptr},
                                                       {"pre_walrus", nullptr},
                                                       {"slice_value", nullptr},
                                                       {"prefix", nullptr}});
  m.Function<[](py::Str s, Character begin_c, Character end_c, Py_ssize_t start, Py_ssize_t end) {
    return _SurroundedBy(s, begin_c.code, end_c.code, start, end);
  }>("_SurroundedBy", {{"s"}, {"begin_c"}, {"end_c"}, {"start", 0}, {"end", PY_SSIZE_T_MAX}});
  m.Function<&_ParseArgOrSubscriptItems>("_ParseArgOrSubscriptItems", {{"defining"},
                                                                       {"args_text"},
                                                                       {"start"},
                                                                       {"end"},
                                                                       {"from_pyi_file", false},
                                                                       {"all_pos_only_args", false},
                                                                       {"are_subscripts", false}});
  gCompiledkit = py::Object::Share(m.get());
  gParseItems = py::GetAttr(m.get(), py::Name<"_ParseArgOrSubscriptItems">());
  m.Function<&_ParseOneArg>("_ParseOneArg", {{"arg_text"}, {"pos_index"}, {"defining"}});
  m.Function<&TimeNonNested>("_InnerTestNonNestedPerformance", {{"to_scan"}, {"to_find"}, {"use_scanner_class"}});
  m.Function<&TimeNonNestedRepeated>("_TestNonNestedPerformance",
                                     {{"to_scan"}, {"to_find"}, {"n"}, {"use_scanner_class"}});
  m.Function<&TimeCommaSep>("_TestCommaSepPerformance", {{"to_split"}, {"n"}});

  ShowInlineTextFunctions(m);
  m.Add("sys", py::Import("sys"));
  m.Add("codelexer", py::Import("pysource.codelexer"));
  m.Add("textkit", py::Import("pysource.textkit"));
}

PY_MODULE(pysource, compiledkit, Start)
