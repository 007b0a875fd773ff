/*
 * Turns a text and its tuple of arguments into one line and passes that to the output's write
 * method. Init also drops the output, so a logger that is initialized again stays silent until
 * SetOutputFile is called.
 */
#include "binding/by_name.hpp"
#include "pysource/text/quickreach/quickreach.hpp"

void CLogger::Init(PyObject* name, bool use_format, Py_ssize_t max_level) {
  if (name != Py_None && !PyUnicode_CheckExact(name)) py::RaiseExpected("str", name);
  fName = py::Own<py::Str>(py::Object::ShareUnlessNone(name));
  fUseFormat = use_format;
  fMaxLevel = max_level;
  fOutputFile = {};
}

void CLogger::Write(PyObject* format, PyObject* args) {
  if (!fOutputFile) return;
  // Formatting can run Python code that replaces fOutputFile, so this reference keeps the output
  // alive until the write.
  py::Object output = fOutputFile, text = py::Object::Share(format), line;
  auto with_name = [&](const py::Object& text) {
    return py::Length(fName.get()) ? py::Format("%U: %S", fName.get(), text.get()) : text;
  };
  try {
    // Without arguments the text isn't formatted, so "100%" is written as it stands.
    if (PyTuple_GET_SIZE(args) > 0)
      text = py::Object::Take(fUseFormat ? PyObject_Call(py::GetAttr(format, py::Name<"format">()).get(), args, nullptr)
                                         : PyNumber_Remainder(format, args));
    if (!py::Ask<"endswith", bool>(text, "\n"))
      text = py::Object::Take(PyNumber_Add(text.get(), py::ToPython("\n").get()));
    line = with_name(text);
  } catch (const py::Error&) {  // a wrong log text must not break what it tells about
    line = with_name(py::Format("Exception occurred while logging: text = %R\n", text.get()));
  }
  py::Ask<"write">(output, line);
}
