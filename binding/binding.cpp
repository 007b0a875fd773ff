#include "binding/binding.hpp"

#include <deque>

namespace py {

void RestoreError() noexcept {
  try {
    throw;
  } catch (const Error& error) {
    error.Restore();
  } catch (const std::bad_alloc&) {
    PyErr_NoMemory();
  } catch (const std::exception& fault) {  // of ours: it must not end the process
    PyErr_SetString(PyExc_SystemError, fault.what());
  }
}

PyObject* Intern(const char* text) { return Object::Take(PyUnicode_InternFromString(text)).release(); }

Object CallTaking(PyObject* callable, PyObject* method, PyObject** args, size_t count) {
  PyObject* result = nullptr;
  if (std::find(args, args + count, nullptr) == args + count) {
    if (method) {
      args[-1] = callable;
      result = PyObject_VectorcallMethod(method, args - 1, (count + 1) | PY_VECTORCALL_ARGUMENTS_OFFSET, nullptr);
    } else result = PyObject_Vectorcall(callable, args, count | PY_VECTORCALL_ARGUMENTS_OFFSET, nullptr);
  }
  PyObject* raised = result ? nullptr : PyErr_GetRaisedException();
  for (size_t i = 0; i < count; ++i) Py_XDECREF(args[i]);
  if (raised) PyErr_SetRaisedException(raised);
  return Object::Take(result);
}

// ---- arguments

PyMethodDef Describe(const char* name, Args args, const char*& its_name, Arg* its_args, size_t count, void* function,
                     int flags) {
  if (its_name && strcmp(its_name, name)) Raise(PyExc_SystemError, "%s and %s: wrap one in a lambda", its_name, name);
  if (args.size() != count) Raise(PyExc_SystemError, "%s is registered with %zu argument names", name, args.size());
  its_name = name;
  std::copy(args.begin(), args.end(), its_args);
  return {name, reinterpret_cast<PyCFunction>(function), METH_FASTCALL | METH_KEYWORDS | flags, nullptr};
}

// Sorts what a call was given into one place for each parameter; the usual call, all by position, never comes here.
void BindArguments(const char* function, const Arg* args, size_t count, PyObject* const* in, Py_ssize_t given,
                   PyObject* names, PyObject** out, PyObject** rest, PyObject** keywords) {
  auto wrong = [&](Py_ssize_t found) {  // as far as the first argument that is missing
    size_t required = std::count_if(args, args + count, [](const Arg& arg) { return !arg.fallback; });
    bool few = size_t(found) < required;
    Py_ssize_t expected = few ? required : count;
    Raise(PyExc_TypeError, "%.200s() takes %.8s %zd positional argument%.1s (%zd given)", function,
          required == count && !rest ? "exactly"
          : few                      ? "at least"
                                     : "at most",
          expected, expected == 1 ? "" : "s", found);
  };
  size_t by_position = std::min(size_t(given), count);
  if (size_t(given) > count && !rest) wrong(given);
  std::copy_n(in, by_position, out);
  std::fill(out + by_position, out + count, nullptr);

  Object further;
  for (Py_ssize_t k = 0, n = names ? PyTuple_GET_SIZE(names) : 0; k < n; ++k) {
    PyObject* keyword = PyTuple_GET_ITEM(names, k);
    if (!PyUnicode_Check(keyword)) Raise(PyExc_TypeError, "%.200s() keywords must be strings", function);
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
    if (!out[j] && !(out[j] = args[j].fallback)) wrong(j);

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

// The native class whose C++ methods run on a Python class's instances: `native`, or one that derives from it, when a
// mix-in stands before that. There may be no other: its methods would run on a foreign instance.
PyTypeObject* FindNativeBase(PyTypeObject* t, PyTypeObject* native) {
  for (Py_ssize_t i = 0, n = PyTuple_GET_SIZE(t->tp_mro); i < n; ++i) {
    auto* base = reinterpret_cast<PyTypeObject*>(PyTuple_GET_ITEM(t->tp_mro, i));
    bool is_native = PyType_HasFeature(base, Py_TPFLAGS_IMMUTABLETYPE) &&
                     PyType_HasFeature(base, Py_TPFLAGS_HEAPTYPE) &&
                     base->tp_basicsize > PyBaseObject_Type.tp_basicsize;
    if (!is_native || PyType_IsSubtype(native, base)) continue;
    if (!PyType_IsSubtype(base, native))
      Raise(PyExc_TypeError, "%.200s: multiple bases have instance lay-out conflict", t->tp_name);
    native = base;
  }
  return native;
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

static int Traverse(PyObject* o, visitproc visit, void* arg) {
  Py_VISIT(Py_TYPE(o));
  return *Native<void*>(o) ? Native<Instance>(o)->VisitReferences(visit, arg) : 0;  // null: not constructed yet
}
static int ClearReferences(PyObject* o) {
  Native<Instance>(o)->DropReferences();
  return 0;
}

TypeParts::TypeParts(Module& module, const char* name, bool collected)
    : module_(module), name_(std::string(module.name()) + "." + name) {
  if (!collected) return;
  flags_ |= Py_TPFLAGS_HAVE_GC;
  Add(Py_tp_traverse, reinterpret_cast<void*>(Traverse));
  Add(Py_tp_clear, reinterpret_cast<void*>(ClearReferences));
}
TypeParts::~TypeParts() = default;

void TypeParts::Add(int slot, void* function) { slots_.push_back({slot, function}); }
void TypeParts::Add(const PyMethodDef& method) { methods_.push_back(method); }
void TypeParts::Add(const PyGetSetDef& field) { fields_.push_back(field); }
void TypeParts::SetBase(PyTypeObject* base) {
  if (!base) Raise(PyExc_ImportError, "the module of the base class of %s is not loaded", name_.c_str());
  base_ = base;
}
void TypeParts::SetWeakReferences(Py_ssize_t offset) {
  members_.push_back({"__weaklistoffset__", Py_T_PYSSIZET, offset, Py_READONLY, nullptr});
}

PyTypeObject* TypeParts::Build(int size, PyTypeObject*& place,
                               std::initializer_list<std::pair<const char*, Object>> attributes) {
  auto keep = [&](int slot, auto& table) {  // the type refers to its tables as long as it lives
    if (table.empty()) return;
    table.push_back({});
    slots_.push_back({slot, (new auto(std::move(table)))->data()});
  };
  keep(Py_tp_methods, methods_);
  keep(Py_tp_getset, fields_);
  keep(Py_tp_members, members_);
  slots_.push_back({0, nullptr});
  PyType_Spec spec = {name_.c_str(), size, 0, flags_, slots_.data()};
  Object made = Object::Take(PyType_FromModuleAndSpec(module_.get(), &spec, reinterpret_cast<PyObject*>(base_)));
  auto* t = reinterpret_cast<PyTypeObject*>(made.get());
  Check(PyModule_AddType(module_.get(), t));
  gTypesOfStartingModule.push_back(&place);
  place = reinterpret_cast<PyTypeObject*>(made.release());
  for (auto& [name, value] : attributes) SetClassAttribute(place, name, value.get());
  return place;
}

bool TakesArguments(PyTypeObject* t, PyObject* args, PyObject* keywords) {
  Py_ssize_t given = PyTuple_GET_SIZE(args) + (keywords ? PyDict_GET_SIZE(keywords) : 0);
  if (t->tp_init != PyBaseObject_Type.tp_init || !given) return true;
  PyErr_Format(PyExc_TypeError, "%.200s() takes no arguments", t->tp_name);
  return false;
}

void SetClassAttribute(PyTypeObject* t, const char* name, PyObject* value) {
  Object dict = Object::Take(PyType_GetDict(t));
  Check(PyDict_SetItemString(dict.get(), name, value));
  PyType_Modified(t);
}

struct LastStep {
  Object module;
  const char* name;
  std::function<void(Module&)> step;
};
static std::deque<LastStep> gLastSteps;
static int gStarting = 0;  // modules, each within the start of the one before

void Module::Last(std::function<void(Module&)> step) {
  gLastSteps.push_back({Object::Share(module_), name_, std::move(step)});
}

static void RunLastSteps() {
  while (gStarting == 0 && !gLastSteps.empty()) {  // what a step imports runs those behind it
    LastStep last = std::move(gLastSteps.front());
    gLastSteps.pop_front();
    Module m(last.module.get(), last.name);
    try {
      last.step(m);
    } catch (...) {  // the module stays loaded if only another's import fails, and the next import completes it
      gLastSteps.push_front(std::move(last));
      throw;
    }
  }
}

void Module::AddFunction(PyMethodDef def) { Check(PyModule_AddFunctions(module_, new PyMethodDef[2]{def, {}})); }

void Module::AddEntry(const char* name, void* address, const char* text) {
  Object table = GetAttrOrEmpty(module_, Name<"__exports__">());
  if (!table) Add("__exports__", table = MakeDict());
  Object entry = Object::Take(PyCapsule_New(address, text, nullptr));
  Check(PyDict_SetItemString(table.get(), name, entry.get()));
}

int RunModule(PyObject* module, const char* name, void (*start)(Module&)) {
  // A second start would make the module's constants anew, which its functions know by identity.
  static std::vector<std::pair<void (*)(Module&), PyObject*>> started;
  for (auto& [its_start, its_module] : started)
    if (its_start == start) {
      if (its_module == module) return 0;
      PyErr_Format(PyExc_RuntimeError, "Module '%s' has already been imported. Re-initialisation is not supported.",
                   strrchr(name, '.') + 1);
      return -1;
    }
  auto types_before = std::exchange(gTypesOfStartingModule, {});  // imports within the start run other modules' starts
  ++gStarting;
  int status = Guard(-1, [&] {
    PyObject* flags = PySys_GetObject("flags");
    gAssertions = !flags || !IsTrue(GetAttr(flags, Name<"optimize">()).get());
    Module m(module, name);
    start(m);
    return 0;
  });
  --gStarting;
  if (status == 0) status = Guard(-1, [] { return RunLastSteps(), 0; });
  if (status == 0) started.emplace_back(start, module);  // its types keep the module alive
  else {                                                 // so that the import can be tried again
    std::erase_if(gLastSteps, [&](const LastStep& last) { return last.module.get() == module; });
    for (PyTypeObject** place : gTypesOfStartingModule) *place = nullptr;
  }
  gTypesOfStartingModule = std::move(types_before);
  return status;
}

}  // namespace py
