// Several callables as one, without interpreted code in between.
#include "binding/binding.hpp"

// The callables that a combined function keeps: a tuple of a type that shows where the function comes from.
static py::Variable gOfChain, gOfAnyTest;

static py::Object TupleTypeOf(const char* function) {
  return py::Call(reinterpret_cast<PyObject*>(&PyType_Type), py::Format("%s.<locals>", function),
                  py::MakeTuple(py::Object::Share(reinterpret_cast<PyObject*>(&PyTuple_Type))), py::MakeDict());
}

static py::Object ChainSingleArgCallables(py::Rest callables) {
  return py::MakeFunction<[](PyObject* callables, PyObject* arg) {
    py::Object value = py::Object::Share(arg);
    for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(callables); ++i)
      value = py::Object::Take(PyObject_CallOneArg(PyTuple_GET_ITEM(callables, i), value.get()));
    return value;
  }>("chained", {{"arg"}}, py::Call(gOfChain.get(), callables.tuple).get());
}

static py::Object AnyTestCallableFromCallables(py::Rest callables) {
  return py::MakeFunction<[](PyObject* callables, py::Rest args) {
    for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(callables); ++i)
      if (py::IsTrue(py::Object::Take(PyObject_Call(PyTuple_GET_ITEM(callables, i), args.get(), nullptr)).get()))
        return true;
    return false;
  }>("or_callable", {}, py::Call(gOfAnyTest.get(), callables.tuple).get());
}

static py::Object AsUnicodeReplace(PyObject* s) {
  return PyBytes_Check(s) ? py::MakeStr(py::ViewBytes(s)) : py::Object::Share(s);
}

static void Start(py::Module& m) {
  gOfChain = TupleTypeOf("ChainSingleArgCallables");
  gOfAnyTest = TupleTypeOf("AnyTestCallableFromCallables");
  m.Import("", {"codecs"});
  m.Function<&ChainSingleArgCallables>("ChainSingleArgCallables");
  m.Function<&AnyTestCallableFromCallables>("AnyTestCallableFromCallables");
  m.Function<&AsUnicodeReplace>("AsUnicodeReplace", {{"s"}});
}

PY_MODULE(vexautils, speedhelpers, Start)
