// Values of literals that stand in records and answers as source text.
#include <charconv>
#include <cmath>

#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/textkit/textkit.hpp"

py::Variable NotAConstant;

namespace {

// Python warns of an escape like "\d". That is for whoever runs the code, not for whoever reads it.
class WithoutWarnings {
 public:
  WithoutWarnings() : context_(py::CallMethod(Warnings(), py::Name<"catch_warnings">())) {
    py::CallMethod(context_.get(), py::Name<"__enter__">());
    py::CallMethod(Warnings(), py::Name<"simplefilter">(), "ignore");
  }
  WithoutWarnings(const WithoutWarnings&) = delete;
  WithoutWarnings& operator=(const WithoutWarnings&) = delete;
  ~WithoutWarnings() {
    PyObject* none = Py_None;
    Py_XDECREF(PyObject_CallMethodObjArgs(context_.get(), py::Name<"__exit__">(), none, none, none, nullptr));
  }

 private:
  static PyObject* Warnings() {
    static PyObject* const module = py::Import("warnings").release();
    return module;
  }
  py::Object context_;
};

py::Object Text(PyObject* s) {  // as a str
  py::Object text = AsStr(s);
  py::Length(text.OrNone());  // a TypeError for None
  return text;
}

py::Object From(const py::Object& text, Py_ssize_t start) {
  return py::Object::Take(PyUnicode_Substring(text.get(), start, PY_SSIZE_T_MAX));
}

bool BeginsWithSign(const py::Object& text) {
  Py_UCS4 first = PyUnicode_READ_CHAR(text.get(), 0);
  return first == '-' || first == '+';
}

}  // namespace

py::Object ConstantValue(PyObject* source) {
  static PyObject* const ast = py::Import("ast").release();
  static PyObject* const constant = py::GetAttr(ast, py::Name<"Constant">()).release();
  auto parse = [&] { return py::CallMethod(ast, py::Name<"parse">(), source, "<string>", "eval"); };
  bool has_escapes = GetUtf8PtrAndSize(source).find('\\') != std::string_view::npos;
  py::Object tree = has_escapes ? (WithoutWarnings(), parse()) : parse();
  py::Object body = py::GetAttr(tree.get(), py::Name<"body">());
  int is_constant = PyObject_IsInstance(body.get(), constant);
  py::Check(is_constant);
  return is_constant ? py::GetAttr(body.get(), py::Name<"value">()) : py::Object();
}

py::Object ObjectForStringLiteral(PyObject* s) {
  py::Object utf8 = AsUtf8(s);
  if (utf8.IsNone()) return {};
  std::string_view text = py::ViewBytes(utf8.get());
  if (GetTokenTypeBuf(text.data(), 0, text.size()) != kTokenId_STRING) return {};
  char quote = text[0];
  if (text.size() > 3 && (quote == '"' || quote == '\'') && text.find(quote, 1) == text.size() - 1 &&
      text.find('\\') == text.npos)
    return py::MakeStr(text.substr(1, text.size() - 2));
  try {
    py::Object value = ConstantValue(utf8.get());
    return value && PyUnicode_Check(value.get()) ? value : py::Object();
  } catch (const py::Error& error) {
    if (!error.Is(PyExc_Exception)) throw;
    if (!py::gAssertions) return {};
    py::Handling handling(error);
    py::Raise(PyExc_AssertionError, "Failed to convert string literal to object: b=%R", utf8.get());
  }
}

py::Object ObjectForConstantLiteral(PyObject* s) {
  auto refuse = [] { py::Raise(NotAConstant.get(), "not a constant"); };
  py::Object text = Text(s);
  Py_ssize_t length = PyUnicode_GET_LENGTH(text.get());
  if (length == 0) refuse();
  bool has_sign = length > 1 && BeginsWithSign(text), negative = has_sign && PyUnicode_READ_CHAR(text.get(), 0) == '-';
  py::Object value = ConstantValue((has_sign ? From(text, 1) : text).get());
  if (!value) refuse();
  if (!negative) return value;
  if (!PyLong_Check(value.get()) && !PyFloat_Check(value.get())) refuse();
  return py::Object::Take(PyNumber_Negative(value.get()));
}

bool IsFloat(PyObject* o) {
  py::Object text = Text(o);
  if (PyUnicode_GET_LENGTH(text.get()) == 0) return false;
  if (BeginsWithSign(text)) {
    text = From(text, 1);
    if (PyUnicode_GET_LENGTH(text.get()) == 0 || Py_UNICODE_ISSPACE(PyUnicode_READ_CHAR(text.get(), 0))) return false;
  }
  bool is_integer = true;
  for (Py_ssize_t i = 0; is_integer && i < PyUnicode_GET_LENGTH(text.get()); ++i)
    is_integer = Py_UNICODE_ISDIGIT(PyUnicode_READ_CHAR(text.get(), i));
  if (is_integer) return false;
  py::Object value = py::Object::Adopt(PyFloat_FromString(text.get()));
  if (!value) PyErr_Clear();
  return value && !std::isnan(PyFloat_AS_DOUBLE(value.get()));
}

py::Object IntIn(std::string_view text) {
  Py_ssize_t value;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error == std::errc() && end == text.data() + text.size()) return py::ToPython(value);
  try {  // blanks, a plus, underscores, more digits
    return py::Call(reinterpret_cast<PyObject*>(&PyLong_Type), py::MakeBytes(text));
  } catch (const py::Error& error) {
    if (!error.Is(PyExc_Exception)) throw;
    return {};
  }
}

py::Object AsInt(PyObject* digits, PyObject* fail_value) {
  py::Object utf8 = AsUtf8(digits);
  py::Length(utf8.OrNone());
  py::Object value = IntIn(py::ViewBytes(utf8.get()));
  return value ? value : py::Object::Share(fail_value);
}
