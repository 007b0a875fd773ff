// Parameters, arguments and type parameters from their text, in one pass that cuts each item at the first of each
// separator.
#include "pysource/text/compiledkit/arg_parsing.hpp"

#include "binding/by_name.hpp"
#include "pysource/text/compiledkit/scanner.hpp"
#include "pysource/text/textkit/textkit.hpp"

static constexpr ScanStops kArgStops(",:=*/"), kDefiningStops(",:=*/l");  // with which "lambda" begins

static Py_UCS4 SafeCharAt(PyObject* s, Py_ssize_t i) {
  return i >= 0 && i < PyUnicode_GET_LENGTH(s) ? PyUnicode_READ_CHAR(s, i) : 0;
}

// One item while it is read: where it starts and where its first separators are.
struct Item {
  PyObject* text;
  Py_ssize_t cut;    // what stands before it is taken already
  Py_ssize_t first;  // its first character that is no blank
  Py_ssize_t colon = -1, equal = -1, walrus = -1, star = -1;
  int open_lambdas = 0;  // up to its colon a lambda has separators of its own

  Item(PyObject* text, Py_ssize_t start, Py_ssize_t end) : text(text), cut(start), first(SkipBlanks(start, end)) {}

  Py_ssize_t SkipBlanks(Py_ssize_t pos, Py_ssize_t end) const {
    while (pos < end && Py_UNICODE_ISSPACE(PyUnicode_READ_CHAR(text, pos))) ++pos;
    return pos;
  }
  bool IsBlank(Py_ssize_t end) const { return first >= end; }
  bool IsSlash(Py_ssize_t end) const {
    return first < end && PyUnicode_READ_CHAR(text, first) == '/' && SkipBlanks(first + 1, end) == end;
  }
  bool HasSeparators() const { return colon != -1 || equal != -1 || walrus != -1 || star != -1; }

  bool IsLambda(Py_ssize_t pos) const {
    auto is_of_name = [&](Py_ssize_t i) { return IsIdentifierChar(SafeCharAt(text, i), /*initial=*/false); };
    return PyUnicode_Tailmatch(text, py::Name<"lambda">(), pos, PY_SSIZE_T_MAX, /*direction=*/-1) == 1 &&
           !is_of_name(pos - 1) && !is_of_name(pos + strlen("lambda"));
  }

  void AddSeparator(Py_UCS4 c, Py_ssize_t pos) {
    if (c == 'l') return void(open_lambdas += IsLambda(pos));
    if (open_lambdas) return void(open_lambdas -= c == ':');
    auto set = [pos](Py_ssize_t& first) {
      if (first == -1) first = pos;
    };
    switch (c) {
      case ':':
        set(SafeCharAt(text, pos + 1) == '=' ? walrus : colon);
        break;
      case '=': {
        Py_UCS4 before = SafeCharAt(text, pos - 1);
        if (before != '=' && before != ':' && SafeCharAt(text, pos + 1) != '=') set(equal);
        break;
      }
      case '*':
        if (IsBlank(pos)) set(star);
        break;
    }
  }

  String Take(Py_ssize_t end, Py_ssize_t separator_length = 1) {
    String part(GetStrippedSlice(text, cut, end));
    cut = end + separator_length;
    return part;
  }

  void CutInto(CArgTextInfo& record, Py_ssize_t end, bool defining) {
    if (star != -1) {
      bool is_double = SafeCharAt(text, star + 1) == '*';
      record.prefix = is_double ? String::Constant<"**">() : String::Constant<"*">();
      cut = star + 1 + is_double;
    }
    if (defining && colon != -1) {
      record.name = Take(colon);
      if (equal != -1) record.type_hint = Take(equal);
    } else if (equal != -1) record.name = Take(equal);
    if (walrus != -1) record.pre_walrus = Take(walrus, 2);

    String rest = Take(end);
    if (!defining) (colon != -1 ? record.slice_value : record.value) = std::move(rest);
    else if (PyUnicode_GET_LENGTH(rest.get()) == 0) return;
    else if (!record.name) record.name = std::move(rest);
    else if (colon == -1 || equal != -1) record.value = std::move(rest);
    else record.type_hint = std::move(rest);
  }
};

py::Object _ParseArgOrSubscriptItems(bool defining, py::Str args_text, Py_ssize_t start, Py_ssize_t end,
                                     bool from_pyi_file, bool all_pos_only_args, bool are_subscripts) {
  Py_ssize_t length = py::Length(args_text);
  if (start < 0 || start >= length)
    py::Raise(PyExc_ValueError, "The start argument is not a valid index start=%zd args_text=%R", start,
              args_text.get());
  if (end < 0 || end >= length)
    py::Raise(PyExc_ValueError, "The end argument is not a valid index end=%zd args_text=%R", end, args_text.get());

  py::Object records = py::MakeList();
  if (start >= end) return records;
  bool are_parameters = defining && !are_subscripts;
  bool pos_only = all_pos_only_args, kw_only = false;
  Py_ssize_t pos_index = 0, marked = 0;
  Item item(args_text, start, end);
  for (tNonNestedScan scan(args_text, defining ? kDefiningStops : kArgStops, start, end); scan.Next();) {
    if (scan.current && (scan.current != ',' || item.open_lambdas)) {
      item.AddSeparator(scan.current, scan.pos);
      continue;
    }
    Py_ssize_t item_end = scan.pos;
    if (scan.Done() && !item.HasSeparators() && item.IsBlank(item_end)) break;  // behind a last comma

    auto record = py::New<CArgTextInfo>();
    if (are_parameters && item.star != -1) {
      item.CutInto(*record, item_end, defining);
      pos_index = -1, pos_only = false, kw_only = true;
    } else if (are_parameters && item.IsSlash(item_end)) {
      record->prefix = String::Constant<"/">();
      for (; marked < PyList_GET_SIZE(records.get()); ++marked)
        py::Native<CArgTextInfo>(PyList_GET_ITEM(records.get(), marked))->pos_only = true;
    } else {
      item.CutInto(*record, item_end, defining);
      record->pos_index = pos_index;
      record->pos_only = pos_only;
      record->kw_only = kw_only;
      if (pos_index != -1) ++pos_index;
    }
    // Stubs name a parameter __x to say that it has no keyword.
    if (from_pyi_file && record->name && SafeCharAt(record->name.get(), 0) == '_' &&
        SafeCharAt(record->name.get(), 1) == '_') {
      record->name = String(py::Object::Take(PyUnicode_Substring(record->name.get(), 2, PY_SSIZE_T_MAX)));
      record->pos_only = true;
    }
    if (!defining) record->CheckValue();  // a type parameter's default may have a star
    py::Append(records.get(), record.get());
    item = Item(args_text, item_end + 1, end);
  }
  return records;
}

bool _SurroundedBy(py::Str s, Py_UCS4 begin_c, Py_UCS4 end_c, Py_ssize_t start, Py_ssize_t end) {
  Py_ssize_t length = py::Length(s);
  start = AdjustPosArg(start, length), end = AdjustPosArg(end, length);
  return start + 2 < end && PyUnicode_READ_CHAR(s, start) == begin_c && PyUnicode_READ_CHAR(s, end - 1) == end_c;
}

static ArgTextInfos ParseEnclosed(py::Str text, Py_UCS4 opening, Py_UCS4 closing, Py_ssize_t start, Py_ssize_t end,
                                  auto parse) {
  if (!_SurroundedBy(text, opening, closing, start, end)) return ArgTextInfos::New();
  Py_ssize_t length = PyUnicode_GET_LENGTH(text);
  return ArgTextInfos(parse(AdjustPosArg(start, length) + 1, AdjustPosArg(end, length) - 1));
}

ArgTextInfos ParseDefArgs(py::Str args_text, Py_ssize_t start, Py_ssize_t end, bool from_pyi_file,
                          bool all_pos_only_args) {
  return ParseEnclosed(args_text, '(', ')', start, end, [&](Py_ssize_t first, Py_ssize_t last) {
    return _ParseArgOrSubscriptItems(true, args_text, first, last, from_pyi_file, all_pos_only_args);
  });
}

ArgTextInfos ParseInvokeArgs(py::Str args_text, Py_ssize_t start, Py_ssize_t end) {
  return ParseEnclosed(args_text, '(', ')', start, end, [&](Py_ssize_t first, Py_ssize_t last) {
    return _ParseArgOrSubscriptItems(false, args_text, first, last);
  });
}

py::Variable gParseItems;
py::Variable gCompiledkit;

// Type parameters can be read by a function that Python code has put in place of the module's own.
ArgTextInfos ParseDefSubscripts(py::Str args_text, Py_ssize_t start, Py_ssize_t end) {
  return ParseEnclosed(args_text, '[', ']', start, end, [&](Py_ssize_t first, Py_ssize_t last) {
    py::Object parse_items = py::Attr<"_ParseArgOrSubscriptItems">(gCompiledkit);
    if (parse_items.get() == gParseItems.get())
      return _ParseArgOrSubscriptItems(true, args_text, first, last, false, false, true);
    py::Object items = py::Call(parse_items.get(), true, args_text, first, last, false, false, true);
    if (!items.IsNone() && !PyList_CheckExact(items.get())) py::RaiseExpected("list", items.get());
    return items;
  });
}

py::Ref<CArgTextInfo> ParseSingleInvokeArg(py::Str args_text, Py_ssize_t pos_index, py::Str name, Py_ssize_t start,
                                           Py_ssize_t end, bool allow_prefix, bool allow_slice_value,
                                           bool raise_if_parse_error) {
  py::Object records;
  try {
    records = ParseInvokeArgs(args_text, start, end);
  } catch (const py::Error& error) {
    if (raise_if_parse_error || !error.Is(PyExc_Exception)) throw;
    return {};
  }
  for (py::Object item : py::Each(records.get())) {
    py::Ref<CArgTextInfo> record(std::move(item));
    bool matches = record->name ? !name.IsNone() && PyUnicode_Equal(record->name.get(), name)
                                : pos_index != -1 && record->pos_index == pos_index;
    if (!matches) continue;
    bool is_allowed = (allow_prefix || !record->prefix) && (allow_slice_value || !record->slice_value);
    return is_allowed ? record : nullptr;
  }
  return {};
}

py::Ref<CArgTextInfo> _ParseOneArg(PyObject* arg_text, Py_ssize_t pos_index, bool defining) {
  py::Object namefacts = py::Import("pysource.namefacts");
  py::Object text = AsStr(arg_text);
  if (!text) py::Raise(PyExc_AttributeError, "'NoneType' object has no attribute 'startswith'");
  auto find = [&](const char* separator) {
    py::Object found = py::Ask<"NonNestedFind">(namefacts, text, separator);
    return py::Convert<Py_ssize_t>::From(found.get(), nullptr);
  };
  Py_ssize_t stars = SafeCharAt(text.get(), 0) != '*' ? 0 : SafeCharAt(text.get(), 1) != '*' ? 1 : 2;
  Py_ssize_t equal = find("="), colon = defining ? find(":") : -1;

  auto record = py::New<CArgTextInfo>();
  auto part = [&](Py_ssize_t start, Py_ssize_t end) {
    return String(GetStrippedSlice(text.get(), start, std::max(start, end)));
  };
  Py_ssize_t length = PyUnicode_GET_LENGTH(text.get());
  if (stars) record->prefix = String(stars == 1 ? "*" : "**");
  record->pos_index = pos_index;
  if (colon != -1) {
    record->name = part(stars, colon);
    record->type_hint = part(colon + 1, equal != -1 ? equal : length);
  } else if (equal != -1) record->name = part(stars, equal);
  else (defining ? record->name : record->value) = part(stars, length);
  if (equal != -1) record->value = part(equal + 1, length);
  record->CheckValue();
  return record;
}
