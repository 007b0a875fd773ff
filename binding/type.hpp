// Native classes as Python types, and modules: everything that Python sees is said here, once, where it is registered.
#pragma once
#include <functional>
#include <vector>

#include "binding/call.hpp"
#include "binding/face.hpp"

namespace py {

// Discarded instances that a class keeps for reuse: `static constexpr int kKept = 200;` in the class.
template <class T>
struct Spare {
  static constexpr int limit = [] {
#ifdef __SANITIZE_ADDRESS__
    return 0;  // so that a use after the end is seen
#else
    if constexpr (requires { T::kKept; }) return T::kKept;
    else return 0;
#endif
  }();
  static inline PyObject* kept[limit + 1];
  static inline int count = 0;
};

template <class T>
PyObject* Allocate(PyTypeObject* t) {  // zeroed memory with a header
  if constexpr (Spare<T>::limit > 0)
    if (t == type<T> && Spare<T>::count > 0) {
      PyObject* o = Spare<T>::kept[--Spare<T>::count];
      memset(reinterpret_cast<char*>(o) + sizeof(PyObject), 0, sizeof(T));
      PyObject_Init(o, t);
      if (PyType_IS_GC(t)) PyObject_GC_Track(o);
      return o;
    }
  if (t == type<T> && !PyType_IS_GC(t)) {  // the general way would ask for what is known here
    auto* plain = static_cast<PyObject*>(PyObject_Malloc(sizeof(PyObject) + sizeof(T)));
    if (!plain) throw std::bad_alloc();
    memset(plain, 0, sizeof(PyObject) + sizeof(T));
    return PyObject_Init(plain, t);
  }
  PyObject* o = t->tp_alloc(t, 0);
  if (!o) throw Error{};
  return o;
}

template <class T, class As = T>
PyObject* Construct(PyTypeObject* t, auto&&... args) {
  PyObject* o = Allocate<T>(t);
  try {
    new (Native<void>(o)) As(std::forward<decltype(args)>(args)...);
    return o;
  } catch (...) {
    if (PyObject_IS_GC(o)) PyObject_GC_UnTrack(o);
    t->tp_free(o);
    Py_DECREF(t);
    throw;
  }
}

// A new instance, by any constructor of the C++ class; Python's __init__ does not run.
template <class T>
Ref<T> New(auto&&... args) {
  if (!type<T>) [[unlikely]]
    Raise(PyExc_SystemError, "the module of a native class was not imported");
  return Ref<T>(Object::Adopt(Construct<T>(type<T>, std::forward<decltype(args)>(args)...)));
}

template <class T>
void Destroy(PyObject* o) {
  if (Py_TYPE(o)->tp_finalize && PyObject_CallFinalizerFromDealloc(o) < 0) return;  // revived
  PyTypeObject* t = Py_TYPE(o);
  if (PyType_IS_GC(t)) PyObject_GC_UnTrack(o);
  if (t->tp_weaklistoffset) PyObject_ClearWeakRefs(o);
  Native<Instance>(o)->~Instance();
  bool keep = false;
  if constexpr (Spare<T>::limit > 0)
    if (Spare<T>::count < Spare<T>::limit && t == type<T>) Spare<T>::kept[Spare<T>::count++] = o, keep = true;
  if (!keep) t->tp_free(o);
  Py_DECREF(t);
}

// A Python function that keeps an object, as a closure does: F(PyObject* kept, its own parameters...).
template <auto F>
Object MakeFunction(const char* name, Args args, PyObject* kept) {
  static PyMethodDef def = Def<F, Kind::kMethod>(name, args);
  return Object::Take(PyCFunction_New(&def, kept));
}

class Module {
 public:
  Module(PyObject* module, const char* name) : module_(module), name_(name) {}
  PyObject* get() const { return module_; }
  const char* name() const { return name_; }

  void Add(const char* name, Object value) { Check(PyModule_AddObjectRef(module_, name, value.get())); }
  // What is done once all modules that are starting have everything of their own. They import each other in circles,
  // and the IDE's modules import at their top whatever they need of ours.
  void Last(std::function<void(Module&)> step);
  void Import(const std::string& package, std::initializer_list<const char*> names) {  // Python finds them here, too
    for (const char* name : names)
      Last([name, full = package + name](Module& m) { m.Add(name, py::Import(full.c_str())); });
  }
  template <auto F>
  void Function(const char* name, Args args = {}) {
    AddFunction(Def<F, Kind::kFunction>(name, args));
  }

  // The module's table for compiled code outside the library, in the order of these calls. Exported gives a function
  // its Python face and its entry; Entry only an entry.
  template <auto F, auto failed = -1>
  void Exported(const char* name, Args args = {}) {
    Function<F>(name, args);
    Entry<F, failed>(name);
  }
  template <auto F, auto failed = -1>
  void Entry(const char* name) {
    using C = CForm<F, failed>;
    AddEntry(name, reinterpret_cast<void*>(&C::Call), C::Signature());
  }
  void Entry(const char* name, Variable& variable) { AddEntry(name, &variable, "PyObject *"); }
  void Entry(const char* name, int& variable) { AddEntry(name, &variable, "int"); }
  void Entry(const char* name, double& variable) { AddEntry(name, &variable, "double"); }
  void Entry(const char* name, const Py_ssize_t& variable) {
    AddEntry(name, const_cast<Py_ssize_t*>(&variable), "Py_ssize_t");
  }
  void Entry(const char* name, const char& variable) { AddEntry(name, const_cast<char*>(&variable), "char"); }

 private:
  void AddFunction(PyMethodDef def);
  void AddEntry(const char* name, void* address, const char* text);
  PyObject* module_;
  const char* name_;
};

// What a type is made of, as its registration goes on. All that does not depend on the native class lies here, out of
// line, since there are hundreds of registrations to compile.
class TypeParts {
 protected:
  TypeParts(Module& module, const char* name, bool collected);
  ~TypeParts();
  void Add(int slot, void* function);
  void Add(const PyMethodDef& method);
  void Add(const PyGetSetDef& field);
  void SetBase(PyTypeObject* base);
  void SetWeakReferences(Py_ssize_t offset);
  PyTypeObject* Build(int size, PyTypeObject*& place, std::initializer_list<std::pair<const char*, Object>> attributes);

  unsigned flags_ = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_IMMUTABLETYPE;

 private:
  Module& module_;
  std::string name_;
  PyTypeObject* base_ = &PyBaseObject_Type;
  std::vector<PyType_Slot> slots_;
  std::vector<PyMethodDef> methods_;
  std::vector<PyGetSetDef> fields_;
  std::vector<PyMemberDef> members_;
};
void SetClassAttribute(PyTypeObject* type, const char* name, PyObject* value);  // also on a type closed to Python
bool TakesArguments(PyTypeObject* type, PyObject* args, PyObject* keywords);    // raises when it takes none

// Registers the native class T as a Python type of the module:
//
//   py::Class<CScope>(module, "CScope").Extends<CBase>().Open()
//       .Init<&CScope::Init>({{"loc"}, {"name", ""}})
//       .Method<&CScope::Parent>("Parent")
//       .ReadOnly<&CScope::fName>("fName")
//       .Done();
template <class T>
class Class : private TypeParts {
 public:
  Class(Module& module, const char* name) : TypeParts(module, name, collected) {
    Slot(Py_tp_new, static_cast<newfunc>([](PyTypeObject* t, PyObject* args, PyObject* keywords) {
           return TakesArguments(t, args, keywords) ? Guard<PyObject*>(nullptr, [&] { return Create(t); }) : nullptr;
         }));
    Slot(Py_tp_dealloc, static_cast<destructor>(Destroy<T>));
    if constexpr (requires(T & t) { t.Finalize(); })
      Slot(Py_tp_finalize, static_cast<destructor>([](PyObject* o) {
             PyObject* pending = PyErr_GetRaisedException();
             if (Guard(-1, [&] { return Native<T>(o)->Finalize(), 0; }) < 0) PyErr_WriteUnraisable(o);
             PyErr_SetRaisedException(pending);
           }));
  }

  template <class Base>
  Class& Extends() {
    static_assert(std::derived_from<T, Base>);
    SetBase(type<Base>);
    return *this;
  }
  Class& Open() {  // Python may subclass it
    flags_ |= Py_TPFLAGS_BASETYPE;
    return *this;
  }
  Class& WeaklyReferenced(PyObject* T::*list) {  // `PyObject* weak_references = nullptr;`, a member for the interpreter
    alignas(T) char any[sizeof(T)];
    auto offset = reinterpret_cast<char*>(&(reinterpret_cast<T*>(any)->*list)) - any;
    SetWeakReferences(Py_ssize_t(sizeof(PyObject)) + offset);
    return *this;
  }

  template <auto F>
  Class& Method(const char* name, Args args = {}) {
    Add(Def<F, Kind::kMethod>(name, args));
    return *this;
  }
  template <auto F>
  Class& ClassMethod(const char* name, Args args = {}) {
    Add(Def<F, Kind::kClassMethod>(name, args));
    return *this;
  }
  template <auto F>
  Class& Init(Args args = {}) {  // __init__; the constructor of the C++ class has run before
    using Its = Face<F, Kind::kMethod>;
    Def<F, Kind::kMethod>("__init__", args);
    return Slot(Py_tp_init, static_cast<initproc>([](PyObject* self, PyObject* tuple, PyObject* dict) {
                  PyObject* done = CallWithTuple(&Its::Call, self, tuple, dict);
                  Py_XDECREF(done);
                  return done ? 0 : -1;
                }));
  }
  template <auto F>
  Class& Callable(Args args = {}) {
    using Its = Face<F, Kind::kMethod>;
    Def<F, Kind::kMethod>("__call__", args);
    return Slot(Py_tp_call, static_cast<ternaryfunc>([](PyObject* self, PyObject* tuple, PyObject* dict) {
                  return CallWithTuple(&Its::Call, self, tuple, dict);
                }));
  }

  template <auto Member>
  Class& ReadOnly(const char* name) {
    Add(PyGetSetDef{name, Get<Member>, nullptr, nullptr, nullptr});
    return *this;
  }
  template <auto Member>
  Class& Writable(const char* name) {
    Add(PyGetSetDef{name, Get<Member>, Set<Member>, nullptr, nullptr});
    return *this;
  }
  template <auto F>
  Class& Computed(const char* name) {  // a read-only attribute, from a member function or a function of T&
    Add(PyGetSetDef{name, [](PyObject* o, void*) { return Unary<F>(o); }, nullptr, nullptr, nullptr});
    return *this;
  }
  template <auto F, auto Setter>
  Class& Computed(const char* name) {  // a writable one: void Setter(T&, Value). Deleting it sets None
    auto set = [](PyObject* o, PyObject* value, void*) {
      using Value = std::tuple_element_t<1, typename Signature<std::remove_const_t<decltype(Setter)>>::All>;
      return Guard(-1,
                   [&] { return Setter(*Native<T>(o), Convert<Value>::From(value ? value : Py_None, nullptr)), 0; });
    };
    Add(PyGetSetDef{name, [](PyObject* o, void*) { return Unary<F>(o); }, set, nullptr, nullptr});
    return *this;
  }
  // Copies and pickles hold these members, and the instance dictionary of a Python subclass.
  template <auto... Members>
  Class& Pickled() {
    return Method<[](PyObject* self) { return Reduce(self, MakeTuple(Object::Take(Get<Members>(self, nullptr))...)); }>(
               "__reduce__")
        .template Method<[](PyObject* self, Tuple state) {
          Py_ssize_t i = 0;
          CheckState(self, state.get(), sizeof...(Members));
          (Check(Set<Members>(self, PyTuple_GET_ITEM(state.get(), i++), nullptr)), ...);
        }>("__setstate__", {{"state"}});
  }

  // The operations behind Python's syntax.
  template <auto F>
  Class& Repr() {
    return Slot(Py_tp_repr, static_cast<reprfunc>(Unary<F>));
  }
  template <auto F>
  Class& Str() {
    return Slot(Py_tp_str, static_cast<reprfunc>(Unary<F>));
  }
  template <auto F>
  Class& Iter() {
    return Slot(Py_tp_iter, static_cast<getiterfunc>(Unary<F>));
  }
  template <auto F>  // an empty Object ends the iteration
  Class& Next() {
    return Slot(Py_tp_iternext, static_cast<iternextfunc>([](PyObject* o) {
                  return Guard<PyObject*>(nullptr, [&] { return Call<F>(o).release(); });
                }));
  }
  template <auto F>
  Class& Hash() {
    return Slot(Py_tp_hash, static_cast<hashfunc>([](PyObject* o) {
                  return Guard<Py_hash_t>(-1, [&] { return Py_hash_t(Call<F>(o)); });
                }));
  }
  template <auto F>  // Object F(T&, PyObject* other, int operation)
  Class& Compare() {
    return Slot(Py_tp_richcompare, static_cast<richcmpfunc>([](PyObject* o, PyObject* other, int operation) {
                  return Guard<PyObject*>(nullptr, [&] { return Convert<Object>::To(Call<F>(o, other, operation)); });
                }));
  }
  template <auto F>
  Class& Length() {
    return Slot(Py_sq_length, static_cast<lenfunc>([](PyObject* o) {
                  return Guard<Py_ssize_t>(-1, [&] { return Py_ssize_t(Call<F>(o)); });
                }));
  }
  template <auto F>
  Class& Contains() {
    return Slot(Py_sq_contains, static_cast<objobjproc>([](PyObject* o, PyObject* key) {
                  return Guard(-1, [&] { return int(Call<F>(o, key)); });
                }));
  }
  template <auto F>  // void F(T&, PyObject* key, PyObject* value), with a null value for a deletion
  Class& SetItem() {
    return Slot(Py_mp_ass_subscript, static_cast<objobjargproc>([](PyObject* o, PyObject* key, PyObject* value) {
                  return Guard(-1, [&] { return Call<F>(o, key, value), 0; });
                }));
  }
  Class& Slot(int slot, auto* function) {
    Add(slot, reinterpret_cast<void*>(function));
    return *this;
  }

  PyTypeObject* Done(std::initializer_list<std::pair<const char*, Object>> attributes = {}) {
    return Build(sizeof(PyObject) + sizeof(T), type<T>, attributes);
  }

 private:
  static constexpr bool collected =
      !std::is_same_v<decltype(&T::VisitReferences), decltype(&Instance::VisitReferences)> ||
      !std::is_same_v<decltype(&T::DropReferences), decltype(&Instance::DropReferences)>;

  static PyObject* Create(PyTypeObject* t) {
    if (t == type<T>) return Construct<T>(t);
    if constexpr (!std::is_final_v<T>) {
      using Open = typename T::template FromPython<T>;
      static_assert(sizeof(Open) == sizeof(T), "FromPython adds no members");
      if (PyTypeObject* native = FindNativeBase(t, type<T>); native != type<T>)
        return Object::Take(native->tp_new(t, MakeTuple().get(), nullptr)).release();
      return Construct<T, Open>(t);
    }
    Raise(PyExc_TypeError, "type '%.200s' is not an acceptable base type", type<T>->tp_name);
  }

  template <auto F>
  static auto Call(PyObject* o, auto... args) {
    if constexpr (std::is_member_function_pointer_v<decltype(F)>)
      return std::invoke(F, Native<typename Signature<std::remove_const_t<decltype(F)>>::Self>(o), args...);
    else return F(*Native<T>(o), args...);
  }
  template <auto F>
  static PyObject* Unary(PyObject* o) {
    return Guard<PyObject*>(nullptr, [&] { return Convert<decltype(Call<F>(o))>::To(Call<F>(o)); });
  }
  template <auto Member>
  static PyObject* Get(PyObject* o, void*) {
    auto& value = Native<T>(o)->*Member;
    return Guard<PyObject*>(nullptr, [&] { return Convert<std::remove_cvref_t<decltype(value)>>::To(value); });
  }
  template <auto Member>
  static int Set(PyObject* o, PyObject* value, void*) {
    auto& member = Native<T>(o)->*Member;
    using Value = std::remove_cvref_t<decltype(member)>;
    return Guard(-1, [&] {
      if constexpr (std::derived_from<Value, Object>)
        member = value && value != Py_None ? Value(Convert<Value>::From(value, nullptr)) : Value();
      else if (!value) Raise(PyExc_NotImplementedError, "__del__");
      else member = Convert<Value>::From(value, nullptr);
      return 0;
    });
  }
};

int RunModule(PyObject* module, const char* name, void (*start)(Module&));

// In a module's module.cpp: what the interpreter runs when it first imports package.name. The build makes the
// loadable file from this line.
#define PY_MODULE(package, name, start)                                                              \
  extern "C" __attribute__((visibility("default"))) PyObject* vexa_start_##name() {                  \
    static PyModuleDef_Slot slots[] = {{Py_mod_exec, reinterpret_cast<void*>(+[](PyObject* module) { \
                                          return ::py::RunModule(module, #package "." #name, start); \
                                        })},                                                         \
                                       {0, nullptr}};                                                \
    static PyModuleDef definition = {                                                                \
        PyModuleDef_HEAD_INIT, #name, nullptr, 0, nullptr, slots, nullptr, nullptr, nullptr};        \
    return PyModuleDef_Init(&definition);                                                            \
  }

}  // namespace py
