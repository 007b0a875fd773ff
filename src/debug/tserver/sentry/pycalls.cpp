#include "pycalls.h"

Failure Raise(PyObject* type, const char* message) {
  py.PyErr_SetString(type, message);
  return {};
}

Failure Missing() {
  if (!py.PyErr_Occurred()) Raise(py.PyExc_AttributeError, "Attribute error");
  return {};
}

Owned Get(PyObject* o, const char* name) {
  if (!o) return Missing();
  return Owned(py.PyObject_GetAttrString(o, name));
}

bool Set(PyObject* o, const char* name, PyObject* value) {
  if (!o || !value) return Missing();
  return py.PyObject_SetAttrString(o, name, value) == 0;
}

Owned Values(PyObject* dict) {
  Owned values = CallMethod(dict, "values");
  return Owned(values ? py.PySequence_List(values) : nullptr);
}

int IsTrue(PyObject* o) {
  if (o == py.Py_True) return 1;
  if (o == py.Py_False || o == py.Py_None) return 0;
  return o ? py.PyObject_IsTrue(o) : Missing();
}

int AreEqual(PyObject* a, PyObject* b) { return a && b ? py.PyObject_RichCompareBool(a, b, Py_EQ) : Missing(); }

int Contains(PyObject* container, PyObject* o) {
  return container && o ? py.PySequence_Contains(container, o) : Missing();
}

Utf8::Utf8(PyObject* str) {
  if (!str || !py.PyType_IsSubtype(TypeOf(str), py.PyUnicode_Type_ptr)) return;
  text_ = py.PyUnicode_AsUTF8AndSize(str, &size_);
  if (text_) return;
  py.PyErr_Clear();
  encoded_ = Owned(py.PyUnicode_AsEncodedString(str, "utf-8", "surrogatepass"));
  text_ = encoded_ ? py.PyBytes_AsString(encoded_) : nullptr;
  size_ = text_ ? py.PyBytes_Size(encoded_) : 0;
  py.PyErr_Clear();
}
