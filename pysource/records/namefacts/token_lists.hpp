// Tokens as Python's lists of their texts or ids. Only Python asks these.
#pragma once

#include "binding/binding.hpp"

py::Object JoinTokens(PyObject* toks);  // compact source text
Py_ssize_t FindNestingEnd(py::List tok_list, Py_ssize_t pos);
Py_ssize_t FindNonNestedTokenInList(PyObject* tok_list, PyObject* tok, int start);  // the list's length: not found
Py_ssize_t NextMatchingTokTypeIndex(py::List tok_type_list, Py_ssize_t to_find, Py_ssize_t start_i, Py_ssize_t end_i,
                                    bool non_nested);
