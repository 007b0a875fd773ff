// What the value finder may do with the objects of this interpreter. The code that it carries out comes from a file
// that was merely opened, so each step is one of a few that run nothing else and whose cost is bounded by their
// operands, and each result is bounded in turn. Nothing here fails for the analysed code's sake: there is no value
// then.
#pragma once

#include <string_view>

#include "binding/binding.hpp"

inline constexpr size_t kMaxArgumentCount = 16;
extern py::Variable _kLongType;  // a class of the IDE that counts as an integer too

// Adds up the size of one value, or of the elements that are to make one. Shared parts count each time.
class ValueSize {
 public:
  bool Add(PyObject* value, int depth = 0);  // false as soon as it is too much
  bool AddElement(PyObject* element, int depth = 0);
  size_t Weight() const { return elements_ + characters_ / 16; }  // roughly in objects

 private:
  size_t elements_ = 0, characters_ = 0;
};
py::Object IfSmallEnough(py::Object value);

py::Object ValueOfStringLiteral(std::string_view token);  // as it stands in a record; a str or bytes
py::Object ValueOfKeyword(std::string_view token);        // None, True or False

py::Object ShallowCopy(PyObject* value);  // empty unless it is a list, dict or set
PyObject* AllowedClassNamed(std::string_view name);
inline constexpr std::string_view kAllowedClassNames[] = {"list", "tuple", "dict", "set",
                                                          "str",  "bytes", "int",  "float"};

py::Object AllowedMethod(PyObject* value, std::string_view name);     // bound; empty for any other attribute
py::Object CallAllowedMethod(PyObject* method, PyObject* arguments);  // may change its receiver
py::Object CallIfAllowed(PyObject* callee, PyObject* arguments);      // any value; changes nothing

// The result of an operation of the analysed code, or none where that failed.
inline py::Object UnlessItFailed(PyObject* fresh) {
  if (!fresh) {
    if (!PyErr_ExceptionMatches(PyExc_Exception)) throw py::Error{};  // an interrupt is ours
    PyErr_Clear();
  }
  return py::Object::Adopt(fresh);
}
