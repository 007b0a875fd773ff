// Values of literals that stand in records and answers as source text.
#include <charconv>
#include <cmath>

#include "binding/by_name.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/source_pieces.hpp"
#include "pysource/text/textkit/textkit.hpp"

// The exception class with which ObjectForConstantLiteral refuses text. Syntax errors from the
// parser are not turned into it.
py::Variable NotAConstant;

namespace {

// Python warns of an escape like "\d". That is for whoever runs the code, not for whoever reads it.
class WithoutWarnings {
 public:
  // The context is entered before the filter is changed, because entering saves the filters that
  // leaving puts back.
  WithoutWarnings() : context_(py::CallMethod(Warnings(), py::Name<"catch_warnings">())) {
    py::Ask<"__enter__">(context_);
    py::CallMethod(Warnings(), py::Name<"simplefilter">(), "ignore");
  }
  // A copy would leave the same context a second time.
  WithoutWarnings(const WithoutWarnings&) = delete;
  WithoutWarnings& operator=(const WithoutWarnings&) = delete;
  // Three times None is what Python passes when a with block ends without an exception.
  ~WithoutWarnings() {
    PyObject* none = Py_None;
    Py_XDECREF(PyObject_CallMethodObjArgs(context_.get(), py::Name<"__exit__">(), none, none, none, nullptr));
  }

 private:
  // The reference is released into a static, so the module is imported once and kept for the life
  // of the process.
  static PyObject* Warnings() {
    static PyObject* const module = py::Import("warnings").release();
    return module;
  }
  py::Object context_;
};

bool BeginsWithSign(std::string_view text) { return text.starts_with('-') || text.starts_with('+'); }

}  // namespace

// Parses the text as one expression and gives the value of its Constant node. Anything else, such
// as "-1" or "1+2", gives a null object, which differs from the Python None that the text "None"
// gives. Text that doesn't parse raises.
py::Object ConstantValue(std::string_view source) {
  static PyObject* const ast = py::Import("ast").release();
  static PyObject* const constant = py::GetAttr(ast, py::Name<"Constant">()).release();
  auto parse = [&] { return py::CallMethod(ast, py::Name<"parse">(), source, "<string>", "eval"); };
  bool has_escapes = source.find('\\') != std::string_view::npos;
  // The temporary lives to the end of the full expression, so the warnings are off while parse
  // runs. Only text with a backslash pays for that.
  py::Object tree = has_escapes ? (WithoutWarnings(), parse()) : parse();
  py::Object body = py::Attr<"body">(tree);
  int is_constant = PyObject_IsInstance(body.get(), constant);
  py::Check(is_constant);
  return is_constant ? py::Attr<"value">(body) : py::Object();
}

// Gives the text a string literal stands for, and an empty String for other tokens and for bytes
// literals.
String ObjectForStringLiteral(std::string_view text) {
  if (FirstTokenType(text) != kTokenId_STRING) return {};
  char quote = text[0];
  // Short cut past the parser: 'abc' has its second quote at the very end and no escape, so what
  // stands between is the value. A triple-quoted literal has its second quote at index 1 and goes
  // to the parser, as does one with a prefix.
  if (text.size() > 3 && (quote == '"' || quote == '\'') && text.find(quote, 1) == text.size() - 1 &&
      text.find('\\') == text.npos)
    return String(text.substr(1, text.size() - 2));
  try {
    py::Object value = ConstantValue(text);
    return value && PyUnicode_Check(value.get()) ? String(value) : String();
  } catch (const py::Error& error) {
    // KeyboardInterrupt and the like don't derive from Exception and go on to the caller.
    if (!error.Is(PyExc_Exception)) throw;
    if (!py::gAssertions) return {};
    py::Handling handling(error);
    py::Raise(PyExc_AssertionError, "Failed to convert string literal to object: b=%R", InfoBytes(text).get());
  }
}

// Takes off one sign, since the parser doesn't see "-5" as a constant, and negates the value of
// "5" afterwards. "--5" is refused, because "-5" is left after the first sign.
py::Object ObjectForConstantLiteral(std::string_view text) {
  auto refuse = [] { py::Raise(NotAConstant.get(), "not a constant"); };
  if (text.empty()) refuse();
  bool has_sign = text.size() > 1 && BeginsWithSign(text), negative = has_sign && text[0] == '-';
  py::Object value = ConstantValue(text.substr(has_sign));
  if (!value) refuse();
  if (!negative) return value;
  // Only ints and floats are negated, so "-2j" and "-'a'" are refused.
  if (!PyLong_Check(value.get()) && !PyFloat_Check(value.get())) refuse();
  return py::Object::Take(PyNumber_Negative(value.get()));
}

// True for "1.5", "1e5" and "inf", but not for "12", which is an integer, nor for "nan".
bool IsFloat(std::string_view s) {
  bool has_sign = BeginsWithSign(s);
  String text(s.substr(has_sign));
  // Python's float conversion skips leading blanks, so "- 1.5" would pass once the sign is off.
  if (text.empty() || (has_sign && Py_UNICODE_ISSPACE(PyUnicode_READ_CHAR(text.get(), 0)))) return false;
  bool is_integer = true;
  for (Py_ssize_t i = 0; is_integer && i < PyUnicode_GET_LENGTH(text.get()); ++i)
    is_integer = Py_UNICODE_ISDIGIT(PyUnicode_READ_CHAR(text.get(), i));
  if (is_integer) return false;
  py::Object value = py::Object::Adopt(PyFloat_FromString(text.get()));
  // A failed conversion only means no, so its exception must not stay set.
  if (!value) PyErr_Clear();
  return value && !std::isnan(PyFloat_AS_DOUBLE(value.get()));
}

// The quick way counts only if it used up the whole text. A number too large for Py_ssize_t fails
// there and comes back from Python's int in full size. Text that is no decimal integer, such as
// "0x10", gives a null object.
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

// Without an exception type PyNumber_AsSsize_t clips, so a number that is too large gives the
// nearest limit of Py_ssize_t, not an error.
std::optional<Py_ssize_t> AsInt(std::string_view text) {
  if (text.size() == 1 && IsAsciiDigit(text[0])) return text[0] - '0';
  py::Object value = IntIn(text);
  return value ? std::optional(PyNumber_AsSsize_t(value.get(), nullptr)) : std::nullopt;
}
