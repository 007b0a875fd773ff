#include "classes.h"

#include <stdio.h>
#include <string.h>

#include "dbgcommon.h"
#include "model.h"

namespace {

// --- arguments

const char* TextOfName(PyObject* name) { return py._PyUnicode_AsString(name); }

Failure TypeError(const char* message) { return Raise(py.PyExc_TypeError, message); }

PyObject* DefaultObject(Default which) {
  return which == kNone ? py.Py_None : which == kTrue ? py.Py_True : py.Py_False;
}

bool Convert(int kind, PyObject* o, Value* value) {
  if (kind == kWord || kind == kInt) {
    value->n = py.PyLong_AsLongLong(o);
    if (value->n == -1 && py.PyErr_Occurred()) return false;
    if (kind == kWord || value->n == int32_t(value->n)) return true;
    return Raise(py.PyExc_OverflowError,
                 value->n > 0 ? "signed integer is greater than maximum" : "signed integer is less than minimum");
  }
  if (kind == kTruth) {
    value->n = IsTrue(o);
    return value->n >= 0;
  }
  value->o = o;
  return true;
}

struct Expected {
  const char* name;
  bool matches;
};

Expected Test(State& s, int kind, PyObject* o) {
  static const char* const class_names[] = {
      "CInitialCallback",     "CPerCodeObject",        "CPerFile",
      "CPerThread",           "_CPerThreadTssCache",   "CPerThread__CCleanupSupport",
      "CPerThread__CCapsule", "_CCanonicalPathnameMgr"};
  if (kind >= kInstanceOf) return {class_names[kind - kInstanceOf], IsInstance(o, s.class_types[kind - kInstanceOf])};
  if (!kArgumentTypesAreTested) return {"", true};
  switch (kind) {
    case kIntObject:
      return {"int", IsInstance(o, py.PyLong_Type_ptr)};
    case kStr:
      return {"str", IsInstance(o, py.PyUnicode_Type_ptr)};
    case kBool:
      return {"bool", IsInstance(o, py.PyBool_Type_ptr)};
    case kDict:
      return {"dict", IsInstance(o, py.PyDict_Type_ptr)};
    case kIntOrNone:
      return {"int | None", IsNone(o) || IsInstance(o, py.PyLong_Type_ptr)};
    case kStrOrNone:
      return {"str | None", IsNone(o) || IsInstance(o, py.PyUnicode_Type_ptr)};
    default:
      return {"", true};
  }
}

bool EndsInUnderscores(const char* name) {
  size_t size = strlen(name);
  return size > 4 && !strcmp(name + size - 2, "__");
}

bool IsCountedByInterpreter(const Function& function) {
  if (!kInterpreterCountsArguments) return false;
  return function.kind == kPlain ? !(function.logged & kArgumentErrors) : EndsInUnderscores(function.name);
}

// By the interpreter's parser. It is asked for objects only; they are converted when they are bound.
bool CountArguments(const Function& function, PyObject* const* args, Py_ssize_t count, PyObject* names) {
  const Parameter* p = function.parameters + (function.kind == kMethod);
  const char* known[kMaxParameters + 1] = {};
  char format[80], *end = format;
  for (int i = 0; p[i].kind != kEnd; ++i) {
    if (p[i].otherwise != kRequired && (i == 0 || p[i - 1].otherwise == kRequired)) *end++ = '|';
    *end++ = 'O';
    known[i] = p[i].name;
  }
  snprintf(end, size_t(format + sizeof format - end), ":%s", function.name);
  if (function.kind == kMethod) *strchr(end, '_') = '.';

  Owned given(py.PyTuple_New(count)), named(py.PyDict_New());
  if (!given || !named) return false;
  for (Py_ssize_t i = 0; i < count; ++i) py.PyTuple_SetItem(given, i, NewRef(args[i]));
  for (Py_ssize_t i = 0; names && i < py.PyTuple_Size(names); ++i) {
    if (py.PyDict_SetItem(named, py.PyTuple_GetItem(names, i), args[count + i]) != 0) return false;
  }
  PyObject* o[kMaxParameters];
  if (known[0] && function.kind == kPlain)
    return py.PyArg_ParseTupleAndKeywords(given, named, format, const_cast<char**>(known), o, o + 1, o + 2);
  if (names && py.PyTuple_Size(names)) {
    py.PyErr_Format(py.PyExc_TypeError, "%s() takes no keyword arguments", end + 1);
    return false;
  }
  return py.PyArg_ParseTuple(given, format, o, o + 1, o + 2);
}

// The object that a method is bound to comes first.
bool Bind(State& s, const FunctionObject& function, PyObject* const* args, Py_ssize_t count, PyObject* names,
          Value* values) {
  int bound = function.self ? 1 : 0;
  Py_ssize_t name_count = names ? py.PyTuple_Size(names) : 0, names_used = 0, positions = 0;
  const Parameter* p = function.function->parameters;
  if (IsCountedByInterpreter(*function.function) && (bound || function.function->kind == kPlain) &&
      !CountArguments(*function.function, args, count, names))
    return false;
  bool rest = false;
  for (int i = 0; p[i].kind != kEnd && !(rest = p[i].kind == kRest); ++i) {
    PyObject* value = i < bound ? function.self : nullptr;
    if (!p[i].by_keyword_only) {
      positions = i + 1 - bound;
      if (i >= bound && i - bound < count) value = args[i - bound];
    }
    for (Py_ssize_t n = 0; n < name_count; ++n) {
      const char* name = TextOfName(py.PyTuple_GetItem(names, n));
      if (!name) return false;
      if (!p[i].name || strcmp(name, p[i].name)) continue;
      if (value) return TypeError("argument has both a positional value and a keyword value");
      value = args[count + n];
      ++names_used;
      break;
    }
    if (!value && p[i].otherwise == kRequired) return TypeError("argument is missing");
    if (!Convert(p[i].kind, value ? value : DefaultObject(p[i].otherwise), &values[i])) return false;
  }
  if (!rest && names_used < name_count) return TypeError("Excess keyword arguments passed to function");
  if (!rest && count > positions) return TypeError("Excess positional arguments passed to function");
  for (int i = 0; p[i].kind != kEnd; ++i) {
    if (p[i].kind == kWord || p[i].kind == kInt || p[i].kind == kTruth) continue;
    if (Expected expected = Test(s, p[i].kind, values[i].o); !expected.matches) {
      return RaiseExpected(expected.name, values[i].o);
    }
  }
  return true;
}

// --- function objects

PyObject* EnterFunction(PyObject* self, PyObject* const* args, size_t nargsf, PyObject* names) {
  auto& object = Body<FunctionObject>(self);
  const Function& function = *object.function;
  State& s = *object.state;
  if (!s._gThisProcessPid) return NewNone();  // the module has been cleared; its last objects may still be used
  Value values[kMaxParameters] = {};
  FailureKind failure = kArgumentErrors;
  if (Bind(s, object, args, Py_ssize_t(nargsf & ~kArgumentsOffset), names, values)) {
    if (PyObject* result = function.call(s, values)) return result;
    failure = kItsOwn;
  }
  if (function.logged & failure) LogFailure(s, function.failure);
  return nullptr;
}

// The interpreter's own bound methods would cost every event a call more.
PyObject* BindFunction(PyObject* function, PyObject* instance, PyObject* type) {
  auto& object = Body<FunctionObject>(function);
  FunctionKind kind = object.function->kind;
  PyObject* self = kind == kMethod ? instance : kind == kClassMethod ? (type ? type : TypeOf(instance)) : nullptr;
  return self ? MakeFunction(*object.state, *object.function, self).release() : NewRef(function);
}

int TraverseFunction(PyObject* function, visitproc visit, void* arg) {
  auto& object = Body<FunctionObject>(function);
  for (PyObject* o : {TypeOf(function), object.module, object.self}) {
    if (int stop = o ? visit(o, arg) : 0) return stop;
  }
  return 0;
}

void FreeFunction(PyObject* function) {
  py.PyObject_GC_UnTrack(function);
  FunctionObject object = Body<FunctionObject>(function);
  PyObject* type = TypeOf(function);
  reinterpret_cast<freefunc>(py.PyType_GetSlot(type, Py_tp_free))(function);
  DecRef(type);
  XDecRef(object.self);
  XDecRef(object.module);
}

PyObject* NameOfFunction(PyObject* self, void*) {
  const Function& function = *Body<FunctionObject>(self).function;
  bool bare = function.kind != kPlain && !kMethodsAreNamedWithClass;
  return py.PyUnicode_FromString(bare ? strchr(function.name, '_') + 1 : function.name);
}

PyObject* DocOfFunction(PyObject* self, void*) {
  const char* doc = Body<FunctionObject>(self).function->doc;
  return doc ? py.PyUnicode_FromString(doc) : NewNone();
}

PyGetSetDef gFunctionAttributes[] = {
    {"__name__", NameOfFunction},
    {"__doc__", DocOfFunction},
    {},
};

// --- fields

void* Address(void* base, const Field& field) { return static_cast<char*>(base) + field.offset; }

bool HoldsObject(const Field& field) { return field.kind != kInteger && field.kind != kFlag; }

// Whether an object is one that the field takes, by the interpreter's rules for the fields of C.
bool Takes(const Field& field, PyObject* value) {
  if (!kFieldTypesAreTested || field.kind == kObject) return true;
  if (!value) return TypeError("can't delete numeric/char attribute");
  if (field.kind == kBoolObject && !IsInstance(value, py.PyBool_Type_ptr))
    return TypeError("attribute value type must be bool");
  return IsInstance(value, py.PyLong_Type_ptr) || TypeError("an integer is required");
}

int WriteField(PyObject* self, PyObject* value, void* closure) {
  const Field& field = *static_cast<const Field*>(closure);
  void* address = Address(&Body<char>(self), field);
  if (field.access == kReadOnly) return Raise(py.PyExc_AttributeError, "readonly attribute");
  if (HoldsObject(field)) {
    auto& object = *static_cast<PyObject**>(address);
    if (field.access == kFinal && object) return RefuseFinal(field.name, self);
    if (!Takes(field, value)) return -1;
    bool becomes_number = kFieldTypesAreTested && field.kind == kIntegerObject;  // also True
    Write(self, object, becomes_number ? Int(py.PyLong_AsLongLong(value)) : Owned::Share(value));
    return 0;
  }
  if (!value) return TypeError("can't delete numeric/char attribute");
  Py_ssize_t number = field.kind == kFlag ? IsTrue(value) : py.PyLong_AsSsize_t(value);
  if (number == -1 && py.PyErr_Occurred()) return -1;
  *static_cast<Py_ssize_t*>(address) = number;
  return 0;
}

// --- metaclasses: they keep a class's functions and constants as they are, and let Python replace its registries and
// callbacks, which are named like fields

template <typename F>
F SlotOfType(int slot) {
  return reinterpret_cast<F>(py.PyType_GetSlot(py.PyType_Type_ptr, slot));
}

bool IsModuleClass(PyObject* cls) {  // not one that Python code derived
  bool ours = py.PyType_GetModule(cls);
  if (!ours) py.PyErr_Clear();
  return ours;
}

PyObject* GetClassAttribute(PyObject* cls, PyObject* name) {
  const char* text = TextOfName(name);
  if (!text) return nullptr;
  bool hidden = !strncmp(text, "__", 2) && !EndsInUnderscores(text) && IsModuleClass(cls);
  PyObject* value = hidden ? nullptr : SlotOfType<PyObject* (*)(PyObject*, PyObject*)>(Py_tp_getattro)(cls, name);
  bool may_be_empty = !strncmp(text, "_f", 2) || !strcmp(text, "__slots__");
  if (hidden || (!value && may_be_empty && Pending(py.PyExc_AttributeError))) {
    py.PyErr_Clear();
    return Missing();
  }
  return value;
}

int SetClassAttribute(PyObject* cls, PyObject* name, PyObject* value) {
  const char* text = TextOfName(name);
  if (!text) return -1;
  if (IsModuleClass(cls)) {
    bool writable = !strncmp(text, "_f", 2) || (EndsInUnderscores(text) && strcmp(text, "__init__"));
    if (!writable && py.PyDict_Contains(FieldAt<PyObject*>(cls, py.typeobject_offsets.tp_dict), name) == 1)
      return RefuseFinal(text, cls);
    if (!strcmp(text, "_fCodeObjectExtraIndex")) {
      if (!value) return TypeError("can't delete numeric/char attribute");
      Py_ssize_t index = py.PyLong_AsSsize_t(value);
      if (index == -1 && py.PyErr_Occurred()) return -1;
      StateOf(py.PyType_GetModule(cls))->_gCodeExtraIndex = index;
    }
  }
  return SlotOfType<int (*)(PyObject*, PyObject*, PyObject*)>(Py_tp_setattro)(cls, name, value);
}

// A class that the interpreter makes has no metaclass of its own to visit.
int TraverseClass(PyObject* cls, visitproc visit, void* arg) {
  if (int stop = visit(TypeOf(cls), arg)) return stop;
  return SlotOfType<traverseproc>(Py_tp_traverse)(cls, visit, arg);
}

Owned CreateMetaclass(State& s, const Class& c) {
  PyType_Slot slots[] = {{Py_tp_getattro, reinterpret_cast<void*>(GetClassAttribute)},
                         {Py_tp_setattro, reinterpret_cast<void*>(SetClassAttribute)},
                         {Py_tp_traverse, reinterpret_cast<void*>(TraverseClass)},
                         {Py_tp_clear, SlotOfType<void*>(Py_tp_clear)},
                         {}};
  PyType_Spec spec{
      .name = c.metaclass_name, .basicsize = 0, .itemsize = 0, .flags = Py_TPFLAGS_HAVE_GC, .slots = slots};
  return Owned(py.PyType_FromMetaclass(nullptr, s.module, &spec, py.PyType_Type_ptr));
}

}  // namespace

Failure RefuseFinal(const char* name, PyObject* owner) {
  py.PyErr_Format(py.PyExc_AttributeError, "The final attribute '%s' is already set: %R", name, owner);
  return {};
}

Failure RaiseExpected(const char* type, PyObject* got) {
  py.PyErr_Format(py.PyExc_TypeError, "expected %s, got %.200R", type, TypeOf(got ? got : py.Py_None));
  return {};
}

PyObject* TypeOfId(State& s, ClassId id) { return s.class_types[id]; }

bool CreateFunctionType(State& s) {
  PyMemberDef members[] = {
      {"__vectorcalloffset__", T_PYSSIZET, HeaderSize() + Py_ssize_t(offsetof(FunctionObject, entry)), READONLY}, {}};
  PyType_Slot slots[] = {{Py_tp_call, reinterpret_cast<void*>(py.PyVectorcall_Call)},
                         {Py_tp_descr_get, reinterpret_cast<void*>(BindFunction)},
                         {Py_tp_traverse, reinterpret_cast<void*>(TraverseFunction)},
                         {Py_tp_dealloc, reinterpret_cast<void*>(FreeFunction)},
                         {Py_tp_members, members},
                         {Py_tp_getset, gFunctionAttributes},
                         {}};
  PyType_Spec spec{.name = MODULE_NAME "._Zolt_Function",
                   .basicsize = int(HeaderSize() + sizeof(FunctionObject)),
                   .itemsize = 0,
                   .flags = Py_TPFLAGS_HAVE_GC | Py_TPFLAGS_HAVE_VECTORCALL,
                   .slots = slots};
  s.function_type = py.PyType_FromMetaclass(nullptr, s.module, &spec, nullptr);
  return s.function_type;
}

Owned MakeFunction(State& s, const Function& function, PyObject* self) {
  Owned object(s.function_type ? py.PyType_GenericAlloc(s.function_type, 0) : Missing());
  if (!object) return object;
  XIncRef(self);
  vectorcallfunc entry = function.entry ? function.entry : EnterFunction;
  Body<FunctionObject>(object) = {entry, &function, &s, self, NewRef(s.module)};
  return object;
}

PyObject* ReadField(PyObject* owner, void* base, const Field& field) {
  void* address = Address(base, field);
  if (HoldsObject(field)) {
    Owned value = Read(owner, *static_cast<PyObject**>(address));
    return value ? value.release() : Missing();
  }
  Py_ssize_t number = *static_cast<Py_ssize_t*>(address);
  return field.kind == kFlag ? py.PyBool_FromLong(number != 0) : py.PyLong_FromSsize_t(number);
}

void ClearFields(PyObject* owner, void* base, std::span<const Field> fields, bool all) {
  for (const Field& field : fields) {
    if (all ? HoldsObject(field) : field.kind == kObject)
      Write(owner, *static_cast<PyObject**>(Address(base, field)), nullptr);
  }
}

int classes::Init(PyObject* self, PyObject* args, PyObject* kwargs) {
  Owned init = Get(self, "__init__");
  if (!kKeywordsReachConstructors) kwargs = nullptr;
  return Owned(init ? py.PyObject_Call(init, args, kwargs) : nullptr) ? 0 : -1;
}

int classes::Traverse(PyObject* self, visitproc visit, void* arg, const Class& c) {
  if (int stop = visit(TypeOf(self), arg)) return stop;
  for (const Field& field : c.fields) {
    PyObject* value = HoldsObject(field) ? FieldAt<PyObject*>(&Body<char>(self), field.offset) : nullptr;
    if (int stop = value ? visit(value, arg) : 0) return stop;
  }
  return 0;
}

bool classes::Create(State& s, ClassId id, const Class& c, PyGetSetDef* getset, traverseproc traverse, inquiry clear,
                     void (*finalize)(PyObject*)) {
  PyGetSetDef* next = getset;
  for (const Field& field : c.fields) {
    if (field.access == kHidden) continue;
    auto read = [](PyObject* self, void* closure) {
      return ReadField(self, &Body<char>(self), *static_cast<const Field*>(closure));
    };
    *next++ = {field.name, read, field.write ? field.write : WriteField, nullptr, const_cast<Field*>(&field)};
  }
  PyType_Slot slots[7] = {{Py_tp_getset, getset}, {Py_tp_finalize, reinterpret_cast<void*>(finalize)}};
  PyType_Slot* next_slot = slots + 2;
  if (!c.fields.empty()) *next_slot++ = {Py_tp_init, reinterpret_cast<void*>(Init)};
  // The interpreter has no reference to a callback while it calls it, and the debug server may drop it meanwhile. As
  // its memory stays, a few words for each session, no event needs to take a reference.
  if (id == kInitialCallback) *next_slot++ = {Py_tp_free, reinterpret_cast<void*>(+[](void*) {})};
  if (kClassesAreCollected) {
    *next_slot++ = {Py_tp_traverse, reinterpret_cast<void*>(traverse)};
    *next_slot++ = {Py_tp_clear, reinterpret_cast<void*>(clear)};
  }
  unsigned flags = (kClassesAreCollected ? Py_TPFLAGS_HAVE_GC | Py_TPFLAGS_MANAGED_WEAKREF : 0) |
                   (c.subclassable ? Py_TPFLAGS_BASETYPE : 0);
  PyType_Spec spec{
      .name = c.type_name, .basicsize = int(HeaderSize() + c.size), .itemsize = 0, .flags = flags, .slots = slots};
  Owned metaclass = kClassesHaveFinalAttributes ? CreateMetaclass(s, c) : Owned();
  if (kClassesHaveFinalAttributes && !metaclass) return false;
  s.class_types[id] = py.PyType_FromMetaclass(metaclass, s.module, &spec, nullptr);
  if (!s.class_types[id]) return false;

  // Past the type's own way of setting attributes, which would take __init__ for one written in Python.
  PyObject* dict = FieldAt<PyObject*>(s.class_types[id], py.typeobject_offsets.tp_dict);
  for (const Function& function : c.functions) {
    Owned object = MakeFunction(s, function);
    if (!object || py.PyDict_SetItemString(dict, function.name + strlen(c.name) + 1, object) != 0) return false;
  }
  py.PyType_Modified(s.class_types[id]);

  s.classes[id] = &c;
  Operation operation(s, c.failure_of_setup);
  for (const char* name : c.registries) {
    if (!Set(s.class_types[id], name, Owned(py.PyDict_New()))) return false;
  }
  return ResetClass(s, id);
}

Owned ClassAttribute(State& s, ClassId id, const char* name) {
  Owned value = Get(s.class_types[id], name);
  if (value || !kDeletedRegistriesAreMadeAnew || !s.class_types[id] || !Pending(py.PyExc_AttributeError)) return value;
  py.PyErr_Clear();
  for (const char* registry : s.classes[id]->registries) {
    if (!strcmp(name, registry)) value = Owned(py.PyDict_New());
  }
  if (!value) value = Owned(NewNone());
  return Set(s.class_types[id], name, value) ? std::move(value) : Owned();
}

bool ResetClass(State& s, ClassId id) {
  for (const char* name : s.classes[id]->registries) {
    if (!CallMethod(ClassAttribute(s, id, name), "clear")) return false;
  }
  for (const char* name : s.classes[id]->callbacks) {
    if (!Set(s.class_types[id], name, py.Py_None)) return false;
  }
  return true;
}
