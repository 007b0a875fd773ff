#include "binding/binding.hpp"

namespace py {

// ---- arguments

// Sorts what a call was given into one place for each parameter; the usual call, all by position, never comes here.
void BindArguments(const char* function, const Arg* args, size_t count, PyObject* const* in, Py_ssize_t given,
                   PyObject* names, PyObject** out, PyObject** rest, PyObject** keywords) {
  auto wrong = [&] {
    size_t required = std::count_if(args, args + count, [](const Arg& arg) { return !arg.fallback; });
    bool few = size_t(given) < required;
    Py_ssize_t expected = few ? required : count;
    Raise(PyExc_TypeError, "%.200s() takes %.8s %zd positional argument%.1s (%zd given)", function,
          required == count && !rest ? "exactly"
          : few                      ? "at least"
                                     : "at most",
          expected, expected == 1 ? "" : "s", given);
  };
  size_t by_position = std::min(size_t(given), count);
  if (size_t(given) > count && !rest) wrong();
  std::copy_n(in, by_position, out);
  std::fill(out + by_position, out + count, nullptr);

  Object further;
  for (Py_ssize_t k = 0, n = names ? PyTuple_GET_SIZE(names) : 0; k < n; ++k) {
    PyObject* keyword = PyTuple_GET_ITEM(names, k);
    size_t j = 0;
    while (j < count && !PyUnicode_EqualToUTF8(keyword, args[j].name)) ++j;
    if (j < count) {
      if (out[j]) Raise(PyExc_TypeError, "%.200s() got multiple values for keyword argument '%U'", function, keyword);
      out[j] = in[given + k];
    } else if (keywords) {
      if (!further) further = MakeDict();
      SetItem(further.get(), keyword, in[given + k]);
    } else Raise(PyExc_TypeError, "%.200s() got an unexpected keyword argument '%U'", function, keyword);
  }
  for (size_t j = 0; j < count; ++j)
    if (!out[j] && !(out[j] = args[j].fallback)) wrong();

  if (keywords) *keywords = further ? further.release() : MakeDict().release();
  if (rest) {
    *rest = PyTuple_New(given - by_position);
    if (!*rest) throw Error{};
    for (Py_ssize_t i = by_position; i < given; ++i) PyTuple_SET_ITEM(*rest, i - by_position, Py_NewRef(in[i]));
  }
}

// __init__ and __call__ are called with a tuple and a dict.
PyObject* CallWithTuple(PyObject* (*face)(PyObject*, PyObject* const*, Py_ssize_t, PyObject*) noexcept, PyObject* self,
                        PyObject* tuple, PyObject* dict) {
  PyObject** given = reinterpret_cast<PyTupleObject*>(tuple)->ob_item;
  if (!dict || PyDict_GET_SIZE(dict) == 0) return face(self, given, PyTuple_GET_SIZE(tuple), nullptr);
  return Guard<PyObject*>(nullptr, [&] {
    std::vector<PyObject*> values(given, given + PyTuple_GET_SIZE(tuple));
    Object names = Object::Take(PyTuple_New(PyDict_GET_SIZE(dict)));
    PyObject *name, *value;
    for (Py_ssize_t position = 0, i = 0; PyDict_Next(dict, &position, &name, &value); ++i) {
      PyTuple_SET_ITEM(names.get(), i, Py_NewRef(name));
      values.push_back(value);
    }
    return face(self, values.data(), PyTuple_GET_SIZE(tuple), names.get());
  });
}

// ---- Python subclasses

Object FindOverride(PyObject* self, PyObject* name, PyTypeObject* native) {
  Object found = GetAttrOrEmpty(self, name);
  if (!found) return {};
  PyObject* own = _PyType_Lookup(native, name);
  if (own && Py_IS_TYPE(own, &PyMethodDescr_Type) && PyCFunction_Check(found.get()) &&
      reinterpret_cast<PyCFunctionObject*>(found.get())->m_ml == reinterpret_cast<PyMethodDescrObject*>(own)->d_method)
    return {};
  return found;
}

// A Python class may inherit from one native class only: another one's C++ methods would run on a foreign instance.
void RefuseForeignBases(PyTypeObject* t, PyTypeObject* native) {
  for (Py_ssize_t i = 0, n = PyTuple_GET_SIZE(t->tp_mro); i < n; ++i) {
    auto* base = reinterpret_cast<PyTypeObject*>(PyTuple_GET_ITEM(t->tp_mro, i));
    bool is_native = PyType_HasFeature(base, Py_TPFLAGS_IMMUTABLETYPE) &&
                     PyType_HasFeature(base, Py_TPFLAGS_HEAPTYPE) &&
                     base->tp_basicsize > PyBaseObject_Type.tp_basicsize;
    if (is_native && !PyType_IsSubtype(native, base))
      Raise(PyExc_TypeError, "%.200s: multiple bases have instance lay-out conflict", t->tp_name);
  }
}

// ---- pickling: the type makes a blank instance, the state restores its members

Object Reduce(PyObject* self, Object members) {
  Object make = GetAttr(Import("copyreg").get(), Name<"__newobj__">());
  Object dict = GetAttrOrEmpty(self, Name<"__dict__">());
  if (dict && PyDict_Size(dict.get()) > 0)
    members = Object::Take(PySequence_Concat(members.get(), MakeTuple(std::move(dict)).get()));
  return MakeTuple(make, MakeTuple(Object::Share(reinterpret_cast<PyObject*>(Py_TYPE(self)))), members);
}

void CheckState(PyObject* self, PyObject* state, size_t members) {
  size_t size = state == Py_None ? 0 : PyTuple_GET_SIZE(state);
  if (state == Py_None || (size != members && size != members + 1))
    Raise(PyExc_ValueError, "not a state of %.200s", Py_TYPE(self)->tp_name);
  if (size > members)
    CallMethod(GetAttr(self, Name<"__dict__">()).get(), Name<"update">(), PyTuple_GET_ITEM(state, members));
}

// ---- types and modules

static std::vector<PyTypeObject**> gTypesOfStartingModule;

PyTypeObject* BuildType(Module& module, const std::string& name, PyTypeObject* base, unsigned flags, int size,
                        std::vector<PyType_Slot> slots, std::vector<PyMethodDef> methods,
                        std::vector<PyGetSetDef> fields, std::vector<PyMemberDef> members, PyTypeObject*& place) {
  if (place) Raise(PyExc_ImportError, "%s exists already: its module was started a second time", name.c_str());
  auto keep = [&](int slot, auto table) {  // the type refers to its tables as long as it lives
    if (table.empty()) return;
    table.push_back({});
    slots.push_back({slot, (new auto(std::move(table)))->data()});
  };
  keep(Py_tp_methods, std::move(methods));
  keep(Py_tp_getset, std::move(fields));
  keep(Py_tp_members, std::move(members));
  slots.push_back({0, nullptr});
  PyType_Spec spec = {name.c_str(), size, 0, flags, slots.data()};
  Object made = Object::Take(PyType_FromModuleAndSpec(module.get(), &spec, reinterpret_cast<PyObject*>(base)));
  auto* t = reinterpret_cast<PyTypeObject*>(made.get());
  Check(PyModule_AddType(module.get(), t));
  gTypesOfStartingModule.push_back(&place);
  return place = reinterpret_cast<PyTypeObject*>(made.release());
}

void SetClassAttribute(PyTypeObject* t, const char* name, PyObject* value) {
  Object dict = Object::Take(PyType_GetDict(t));
  Check(PyDict_SetItemString(dict.get(), name, value));
  PyType_Modified(t);
}

void Module::AddFunction(PyMethodDef def) { Check(PyModule_AddFunctions(module_, new PyMethodDef[2]{def, {}})); }

void Module::AddEntry(const char* name, void* address, const char* text) {
  Object table = GetAttrOrEmpty(module_, Name<"__exports__">());
  if (!table) Add("__exports__", table = MakeDict());
  Object entry = Object::Take(PyCapsule_New(address, text, nullptr));
  Check(PyDict_SetItemString(table.get(), name, entry.get()));
}

int RunModule(PyObject* module, const char* name, void (*start)(Module&)) {
  auto types_before = std::exchange(gTypesOfStartingModule, {});  // imports within the start run other modules' starts
  int status = Guard(-1, [&] {
    PyObject* flags = PySys_GetObject("flags");
    gAssertions = !flags || !IsTrue(GetAttr(flags, Name<"optimize">()).get());
    Module m(module, name);
    start(m);
    return 0;
  });
  if (status < 0)
    for (PyTypeObject** place : gTypesOfStartingModule) *place = nullptr;  // so that the import can be tried again
  gTypesOfStartingModule = std::move(types_before);
  return status;
}

}  // namespace py
