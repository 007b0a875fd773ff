#include "pysource/records/syntaxlens/syntax_errors.hpp"

#include "binding/by_name.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"
#include "pysource/text/stmtspan/token_lists.hpp"
#include "pysource/text/textkit/textkit.hpp"

static Place FindPlace(PyObject* logical, PyObject* context, PyObject* pos_info_in_tok) {
  auto item = [&](PyObject* name, Py_ssize_t i) {
    return py::Object::Take(PySequence_GetItem(py::GetAttr(logical, name).get(), i));
  };
  auto count = py::Convert<Py_ssize_t>::From(py::GetAttr(logical, py::Name<"fTokenCount">()).get(), nullptr);
  if (count == 0) return {0, 0};
  if (PyTuple_Check(context)) return Place(context);

  auto tok_i = py::Convert<Py_ssize_t>::From(context, nullptr);
  if (tok_i >= count) {
    Place place(item(py::Name<"fPositions">(), count - 1).get());
    place.col += Utf8Len(item(py::Name<"fToks">(), count - 1).get());
    return place;
  }
  Place place(item(py::Name<"fPositions">(), tok_i).get());
  if (auto* within = py::Convert<_CTextPosInfo*>::From(pos_info_in_tok, "pos_info_in_tok")) {
    place.row += within->lineno;
    place.col = within->utf8_col + (within->lineno ? 0 : place.col);
  }
  return place;
}

py::Object CreateSyntaxError(PyObject* msg, PyObject* logical, PyObject* context, PyObject* pos_info_in_tok) {
  Place place = FindPlace(logical, context, pos_info_in_tok);
  py::Object probe = py::Import("pysource.stmtprobe");
  py::Object text = py::Ask<"TextFromTokens">(probe, logical);
  py::Object details =
      py::MakeTuple(py::ToPython("<string>"), py::ToPython(place.row + 1), py::ToPython(place.col + 1), text);
  return py::Call(PyExc_SyntaxError, msg, details);
}

void RaiseSyntaxError(const char* msg, CStmtSpan* logical, const py::Object& context, PyObject* pos_info_in_tok) {
  py::Object create = ModuleGlobal(py::Name<"CreateSyntaxError">());
  py::Object place = context.IsNone() ? py::ToPython(0) : context;
  py::Object error = pos_info_in_tok ? py::Call(create.get(), msg, logical, place, pos_info_in_tok)
                                     : py::Call(create.get(), msg, logical, place);
  PyErr_SetObject(reinterpret_cast<PyObject*>(Py_TYPE(error.get())), error.get());
  throw py::Error{};
}
