// Prefix records. A packed record means something in the location and scope where it is stored; when it is meant in
// another place, that place is written in front of it:
//
//     :u/home/me/a.py :sC|0| RECORD
#pragma once

#include <string_view>
#include <vector>

#include "binding/binding.hpp"

py::Object EncodeUrl(PyObject* u);        // bytes without blanks, ":" and ";"; a leading "file:" goes when it can
py::Object DecodeUrl(PyObject* encoded);  // bytes

// Puts the place in front of a record (bytes) or an expression (str). None for either leaves it out.
py::Object PrefixWithLocationAndScope(PyObject* info_bytes, PyObject* loc, PyObject* scope_name);
py::Object PrefixExprWithLocationAndScope(PyObject* expr, PyObject* loc, PyObject* scope_name,
                                          bool wrap_in_parens = true);

// Takes the leading prefix records off: where the next one ends, blank included; 0 when text begins with none.
Py_ssize_t FindEndOfPrefix(std::string_view text);
py::Object PopLeadingPrefixes(PyObject* ibytes);  // tuple (list of prefix records or None, the rest)

// Reads them: tuple (location or None, scope name or None, the rest).
py::Object FindExplicitLocationAndScope(PyObject* expr, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX);
