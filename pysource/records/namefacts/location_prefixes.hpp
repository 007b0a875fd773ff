// Prefix records. A packed record means something in the location and scope where it is stored; when it is meant in
// another place, that place is written in front of it:
//
//     :u/home/me/a.py :sC|0| RECORD
#pragma once

#include <string_view>

#include "binding/binding.hpp"

py::Object EncodeUrl(PyObject* u);        // bytes without blanks, ":" and ";"; a leading "file:" goes when it can
py::Object DecodeUrl(PyObject* encoded);  // bytes

// Puts the place in front of a record (bytes) or an expression (str). None for either leaves it out.
py::Object PrefixWithLocationAndScope(py::Bytes info_bytes, PyObject* loc, PyObject* scope_name);
py::Object PrefixExprWithLocationAndScope(PyObject* expr, PyObject* loc, py::Str scope_name,
                                          bool wrap_in_parens = true);

// Takes the next leading prefix record off a text and gives it without the blank behind it; empty when there is none.
// Besides location and scope that can be a condition, or the mark of the builtins or the typing module.
std::string_view TakePrefixRecord(std::string_view& text);
py::Object PopLeadingPrefixes(py::Bytes ibytes);  // tuple (list of prefix records or None, the rest)

// Reads them: tuple (location or None, scope name or None, the rest).
py::Object FindExplicitLocationAndScope(PyObject* expr, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX);

py::Object CreateFromUrl(std::string_view encoded_url);  // the location
