#include "pysource/inference/constantdata/allowed_values.hpp"

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/namefacts/records.hpp"

namespace {

constexpr size_t kMaxTextLength = 10'000, kMaxElementCount = 10'000, kMaxCharacterCount = 1'000'000;
constexpr int kMaxDepth = 100;

// Not format, which reads any attribute, nor encode, which imports, nor those that take a width.
constexpr std::string_view kTextMethods[] = {"split", "splitlines", "strip",   "lstrip", "rstrip",
                                             "upper", "lower",      "replace", "join"};

bool IsText(PyObject* value) { return PyUnicode_Check(value) || PyBytes_Check(value); }
bool IsNumber(PyObject* value) { return PyLong_Check(value) || PyFloat_Check(value); }
bool IsContainer(PyObject* value) {
  return PyList_Check(value) || PyTuple_Check(value) || PyDict_Check(value) || PySet_Check(value);
}
bool IsDictView(PyObject* value) { return PyDictViewSet_Check(value) || PyDictValues_Check(value); }

size_t BytesBeyondAWord(PyObject* integer) {
  Py_ssize_t needed = PyLong_AsNativeBytes(integer, nullptr, 0, Py_ASNATIVEBYTES_NATIVE_ENDIAN);
  return std::max<Py_ssize_t>(needed - Py_ssize_t(sizeof(size_t)), 0);
}

bool IsAllowedMethodName(PyObject* receiver, std::string_view name) {
  if (IsText(receiver)) return std::ranges::count(kTextMethods, name);
  return IsContainer(receiver) && !name.starts_with('_');
}

std::string_view NameOfMethod(PyObject* method) { return reinterpret_cast<PyCFunctionObject*>(method)->m_ml->ml_name; }

// Of the methods of texts, only these two make much of little. Arguments that don't fit are left to the call.
size_t LengthAfterReplace(PyObject* text, PyObject* arguments) {
  Py_ssize_t given = PyTuple_GET_SIZE(arguments);
  if (given < 2) return 0;
  PyObject *old = PyTuple_GET_ITEM(arguments, 0), *replacement = PyTuple_GET_ITEM(arguments, 1);
  if (!Py_IS_TYPE(old, Py_TYPE(text)) || !Py_IS_TYPE(replacement, Py_TYPE(text))) return 0;
  auto count = py::As<Py_ssize_t>(py::CallMethod(text, py::Name<"count">(), old));
  if (given > 2 && PyLong_Check(PyTuple_GET_ITEM(arguments, 2))) {
    Py_ssize_t most = PyNumber_AsSsize_t(PyTuple_GET_ITEM(arguments, 2), nullptr);
    if (most >= 0) count = std::min(count, most);
  }
  return py::Length(text) + count * (py::Length(replacement) - py::Length(old));
}

size_t LengthAfterJoin(PyObject* separator, PyObject* arguments) {
  if (PyTuple_GET_SIZE(arguments) != 1) return 0;
  py::Object parts = UnlessItFailed(PySequence_Tuple(PyTuple_GET_ITEM(arguments, 0)));
  if (!parts || !PyTuple_GET_SIZE(parts.get())) return 0;
  size_t length = (PyTuple_GET_SIZE(parts.get()) - 1) * py::Length(separator);
  for (const py::Object& part : py::Each(parts.get()))
    if (IsText(part.get())) length += py::Length(part.get());
  return length;
}

bool MayConstruct(PyObject* cls, PyObject* arguments) {
  bool is_str = cls == AllowedClassNamed("str"), is_bytes = cls == AllowedClassNamed("bytes");
  if (!is_str && !is_bytes)
    return std::ranges::any_of(kAllowedClassNames, [&](auto name) { return AllowedClassNamed(name) == cls; });
  if (PyTuple_GET_SIZE(arguments) != 1) return PyTuple_GET_SIZE(arguments) == 0;  // a second one names a codec
  PyObject* argument = PyTuple_GET_ITEM(arguments, 0);
  return is_str ? IsText(argument) || IsNumber(argument) || argument == Py_None : !IsNumber(argument);
}

py::Object Call(PyObject* callee, PyObject* arguments) {
  return IfSmallEnough(UnlessItFailed(PyObject_Call(callee, arguments, nullptr)));
}

}  // namespace

bool ValueSize::Add(PyObject* value, int depth) {
  if (IsText(value)) {
    size_t length = py::Length(value);
    return length <= kMaxTextLength && (characters_ += length) <= kMaxCharacterCount;
  }
  if (PyLong_Check(value)) return (characters_ += BytesBeyondAWord(value)) <= kMaxCharacterCount;
  if (PyCFunction_Check(value)) return !PyCFunction_GET_SELF(value) || Add(PyCFunction_GET_SELF(value), depth);
  if (!IsContainer(value) && !IsDictView(value)) return true;
  if (depth >= kMaxDepth) return false;
  if (PyDict_Check(value)) {
    PyObject *key, *item;
    for (Py_ssize_t position = 0; PyDict_Next(value, &position, &key, &item);)
      if (!AddElement(key, depth) || !AddElement(item, depth)) return false;
    return true;
  }
  for (const py::Object& element : py::Each(value))
    if (!AddElement(element.get(), depth)) return false;
  return true;
}

bool ValueSize::AddElement(PyObject* element, int depth) {
  return ++elements_ <= kMaxElementCount && Add(element, depth + 1);
}

py::Object IfSmallEnough(py::Object value) { return value && ValueSize().Add(value.get()) ? value : nullptr; }

py::Object ValueOfStringLiteral(std::string_view token) {
  std::string_view prefix = token.substr(0, token.find_first_of("'\""));
  auto has = [&](const char* letters) { return prefix.find_first_of(letters) != prefix.npos; };
  if (has("fFtT")) return {};
  if (!has("rRbB") && token.find("\\N{") != token.npos) return {};  // the interpreter would import the table of names
  std::string text = DecodeStringLiteral(token);
  try {
    if (has("bB")) return IfSmallEnough(ObjectForConstantLiteral(text));
    String value = ObjectForStringLiteral(text);
    value.view();  // raises for half a surrogate pair, which could never serve as a name
    return IfSmallEnough(value);
  } catch (const py::Error& error) {
    if (!error.Is(PyExc_Exception)) throw;
    return {};
  }
}

py::Object ValueOfKeyword(std::string_view token) {
  return py::Object::Share(token == "None"    ? Py_None
                           : token == "True"  ? Py_True
                           : token == "False" ? Py_False
                                              : nullptr);
}

py::Object ShallowCopy(PyObject* value) {
  if (PyList_Check(value)) return py::Object::Take(PySequence_List(value));
  if (PyDict_Check(value)) return py::Object::Take(PyDict_Copy(value));
  return PySet_Check(value) ? py::Object::Take(PySet_New(value)) : nullptr;
}

PyObject* AllowedClassNamed(std::string_view name) {
  for (PyTypeObject* cls : {&PyList_Type, &PyTuple_Type, &PyDict_Type, &PySet_Type, &PyUnicode_Type, &PyBytes_Type,
                            &PyLong_Type, &PyFloat_Type})
    if (name == cls->tp_name) return reinterpret_cast<PyObject*>(cls);
  return nullptr;
}

py::Object AllowedMethod(PyObject* value, std::string_view name) {
  bool is_subscript = (name == "__getitem__" || name == "__setitem__") && (IsText(value) || IsContainer(value));
  if (!is_subscript && !IsAllowedMethodName(value, name)) return {};
  return py::GetAttrOrEmpty(value, py::MakeStr(name).get());
}

py::Object CallAllowedMethod(PyObject* method, PyObject* arguments) {
  PyObject* receiver = PyCFunction_Check(method) ? PyCFunction_GET_SELF(method) : nullptr;
  if (receiver && IsText(receiver)) {
    std::string_view name = NameOfMethod(method);
    if (name == "replace" && LengthAfterReplace(receiver, arguments) > kMaxTextLength) return {};
    if (name == "join" && LengthAfterJoin(receiver, arguments) > kMaxTextLength) return {};
  }
  return Call(method, arguments);
}

py::Object CallIfAllowed(PyObject* callee, PyObject* arguments) {
  if (PyType_Check(callee)) return MayConstruct(callee, arguments) ? Call(callee, arguments) : nullptr;
  PyObject* receiver = PyCFunction_Check(callee) ? PyCFunction_GET_SELF(callee) : nullptr;
  if (!receiver) return {};
  std::string_view name = NameOfMethod(callee);
  if (receiver == AllowedClassNamed("dict") && name == "fromkeys") return Call(callee, arguments);
  if (!IsAllowedMethodName(receiver, name)) return {};
  // The receiver is some name's value, which `y = x.extend(x)` must neither change nor let grow unseen.
  py::Object copy = ShallowCopy(receiver);
  return CallAllowedMethod(copy ? py::GetAttr(copy.get(), py::MakeStr(name).get()).get() : callee, arguments);
}
