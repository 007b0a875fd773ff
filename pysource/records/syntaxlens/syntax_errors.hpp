// Errors in the analysed source, as the interpreter's own SyntaxError.
#pragma once

#include "pysource/text/stmtspan/stmtspan.hpp"

// Not raised. The context is the index of the token at fault, one past the last for the end of the line, or a
// (row, column) pair; pos_info_in_tok, a _CTextPosInfo, is a place within that token.
py::Object CreateSyntaxError(PyObject* msg, PyObject* logical, PyObject* context, PyObject* pos_info_in_tok = Py_None);

// Raises what the module's CreateSyntaxError makes, which Python code may have replaced. No context is the first token.
[[noreturn]] void RaiseSyntaxError(const char* msg, CStmtSpan* logical, const py::Object& context,
                                   PyObject* pos_info_in_tok = nullptr);
