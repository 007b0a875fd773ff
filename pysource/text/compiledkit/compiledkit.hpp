// Reads snippets of Python code as text: argument lists, subscripts, string prefixes. Nothing is parsed into a tree; a
// separator counts where it stands outside brackets and string literals. Positions count characters.
#pragma once

#include "pysource/text/handles.hpp"

// One parameter of a definition, argument of a call or item of a subscript, as text. A value: it doesn't change once it
// is made.
class CArgTextInfo final : public py::Instance {
 public:
  String name;                // the parameter, or the keyword of an argument
  Py_ssize_t pos_index = -1;  // -1: no position
  String prefix;              // "*", "**", or "/" for the marker behind positional-only parameters
  String type_hint;           // for a type parameter its bound
  String value;               // the default, or the value of an argument
  bool pos_only = false;
  bool kw_only = false;
  String pre_walrus;   // the target of an assignment expression
  String slice_value;  // in place of value when the item has a ":"

  void InitWith(py::Str name, Py_ssize_t pos_index, py::Str prefix, py::Str type_hint, py::Str value, bool pos_only,
                bool kw_only, py::Str pre_walrus, py::Str slice_value);
  void CheckValue() const;  // fails an assertion when the value begins with "*"
  py::Ref<CArgTextInfo> _replace_pos_only(bool pos_only);
  py::Ref<CArgTextInfo> _replace_pos_index(Py_ssize_t pos_index);
  py::Object ToDeclString() const;  // as in a definition: "x: int=3"; None for a record without name and prefix
  py::Object Repr() const;

  Py_hash_t Hash();
  bool operator==(const CArgTextInfo& other) const;

  py::CachedHash _hash_value;
};

using ArgTextInfos = py::ListOf<py::Ref<CArgTextInfo>>;

// Text that isn't bracketed gives an empty list.
ArgTextInfos ParseDefArgs(py::Str args_text, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX,
                          bool from_pyi_file = false, bool all_pos_only_args = false);  // "(self, a: int = 1, *args)"
ArgTextInfos ParseInvokeArgs(py::Str args_text, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX);  // "(1, b=2)"
ArgTextInfos ParseDefSubscripts(py::Str args_text, Py_ssize_t start = 0,
                                Py_ssize_t end = PY_SSIZE_T_MAX);  // "[T: int]"

// The argument with that keyword or, without one, at that position; empty when there is none.
py::Ref<CArgTextInfo> ParseSingleInvokeArg(py::Str args_text, Py_ssize_t pos_index, py::Str name = Py_None,
                                           Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX,
                                           bool allow_prefix = false, bool allow_slice_value = false,
                                           bool raise_if_parse_error = false);

// The items between commas; an item with ":", ":=", "=", "*" or "**" is a list of its parts and these separators. The
// splits answer an empty list for text that isn't enclosed in "(" and ")", "[" and "]".
py::Object GetItemListFromCommaSep(py::Str s, Py_ssize_t start_i = 0, Py_ssize_t end_i = PY_SSIZE_T_MAX,
                                   bool strip = true);
py::Object SplitArguments2(py::Str s, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX, bool strip = true,
                           bool single_str_only = false);
py::Object SplitSubscripts2(py::Str s, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX, bool strip = true,
                            bool single_str_only = false);

// About a string literal that the text begins with.
bool IsStringStart(py::Str s, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX);
py::Object GetStringPrefix(py::Str s, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX);  // as written
py::Object GetStringNonRawPrefixChar(py::Str s, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX);
