/* What the interpreter loads for one module: its code lives in the library that all modules share. */
#include <Python.h>
#define JOIN_(a, b) a##b
#define JOIN(a, b) JOIN_(a, b)

PyObject* JOIN(vexa_start_, MODULE)(void);
PyMODINIT_FUNC JOIN(PyInit_, MODULE)(void) { return JOIN(vexa_start_, MODULE)(); }
