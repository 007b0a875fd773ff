// What the lists of compiledkit.hpp are read with.
#pragma once

#include "pysource/text/compiledkit/compiledkit.hpp"

// The items between an opening bracket in front of start and a closing one at end.
py::Object _ParseArgOrSubscriptItems(bool defining, py::Str args_text, Py_ssize_t start, Py_ssize_t end,
                                     bool from_pyi_file = false, bool all_pos_only_args = false,
                                     bool are_subscripts = false);
extern py::Variable gParseItems;  // its Python face
extern py::Variable gCompiledkit;

// With something between the two.
bool _SurroundedBy(py::Str s, Py_UCS4 begin_c, Py_UCS4 end_c, Py_ssize_t start = 0, Py_ssize_t end = PY_SSIZE_T_MAX);
py::Ref<CArgTextInfo> _ParseOneArg(PyObject* arg_text, Py_ssize_t pos_index, bool defining);
