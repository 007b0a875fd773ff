/*
 * Does the part of the work on records that deals with Python objects; the first request for the
 * list moves the packed text into it for good.
 */
#include "pysource/text/stmtspan/line_records.hpp"

void LineRecords::Append(py::Object name, py::Object ibytes) {
  py::Append(List().get(), py::MakeTuple(std::move(name), std::move(ibytes)).get());
}

const py::Object& LineRecords::List() {
  if (!list_) {
    // MakeList still reads texts_, so it is cleared only afterwards; if both stayed, ForEach would
    // give the records twice.
    list_ = MakeList();
    texts_ = {};
  }
  return list_;
}

py::Object LineRecords::MakeList() const {
  if (list_) return py::Object::Take(PySequence_List(list_.get()));
  py::Object list = py::MakeList();
  ForEach([&](std::string_view name, std::string_view ibytes) {
    py::Append(list.get(), py::MakeTuple(py::MakeBytes(name), py::MakeBytes(ibytes)).get());
  });
  return list;
}

LineRecords py::Convert<LineRecords>::From(PyObject* o, const char* name) {
  LineRecords records;
  if (!Convert<py::List>::From(o, name).IsNone())
    for (const py::Object& pair : py::Each(o))
      records.Append(py::Object::Take(PySequence_GetItem(pair.get(), 0)),
                     py::Object::Take(PySequence_GetItem(pair.get(), 1)));
  return records;
}
