// Owned references, the interpreter's errors as C++ exceptions, and native instances.
#pragma once
#define PY_SSIZE_T_CLEAN
#include <Python.h>

#include <algorithm>
#include <concepts>
#include <cstring>
#include <new>
#include <string_view>
#include <type_traits>
#include <utility>

namespace py {

// An error of the interpreter on its way up. It carries the exception along, so that what unwinds may run Python code;
// whoever hands control back to the interpreter restores it.
struct Error {
  PyObject* raised = PyErr_GetRaisedException();
  Error() = default;
  Error(const Error& other) : raised(Py_XNewRef(other.raised)) {}
  Error& operator=(const Error&) = delete;
  ~Error() { Py_XDECREF(raised); }
  void Restore() const { PyErr_SetRaisedException(Py_XNewRef(raised)); }
  bool Is(PyObject* kind) const { return PyErr_GivenExceptionMatches(raised, kind); }
};

[[noreturn]] inline void Raise(PyObject* kind, const char* format, auto... values) {
  PyErr_Format(kind, format, values...);
  throw Error{};
}
[[noreturn]] inline void Raise(PyObject* kind) {
  PyErr_SetNone(kind);
  throw Error{};
}

[[noreturn]] inline void NoneHasNo(const char* attribute) {  // what using None as an object ends in
  Raise(PyExc_AttributeError, "'NoneType' object has no attribute '%.30s'", attribute);
}
[[noreturn]] inline void NoneIsNotIterable() { Raise(PyExc_TypeError, "'NoneType' object is not iterable"); }
inline void CheckUnpacking(Py_ssize_t count, Py_ssize_t expected) {
  if (count > expected) Raise(PyExc_ValueError, "too many values to unpack (expected %zd)", expected);
  if (count < expected) Raise(PyExc_ValueError, "need more than %zd value%s to unpack", count, count == 1 ? "" : "s");
}

inline int Check(int status) {  // for interpreter calls that answer -1 when they fail
  if (status < 0) throw Error{};
  return status;
}

// One level of a recursion whose depth the user's data decides: RecursionError before the stack ends.
struct Recursion {
  Recursion() {
    if (Py_EnterRecursiveCall("")) throw Error{};  // not always a negative number
  }
  Recursion(const Recursion&) = delete;
  ~Recursion() { Py_LeaveRecursiveCall(); }
};

// An owned reference, or empty. Python sees an empty one as None.
class Object {
 public:
  Object() = default;
  Object(std::nullptr_t) {}
  Object(const Object& other) : pointer_(Py_XNewRef(other.pointer_)) {}
  Object(Object&& other) noexcept : pointer_(std::exchange(other.pointer_, nullptr)) {}
  Object& operator=(Object other) noexcept {  // the old value goes last, when this already holds the new one
    std::swap(pointer_, other.pointer_);
    return *this;
  }
  ~Object() { Py_XDECREF(pointer_); }
  friend void swap(Object& a, Object& b) noexcept { std::swap(a.pointer_, b.pointer_); }

  static Object Take(PyObject* fresh) {  // a new reference from the interpreter; null is its error
    if (!fresh) throw Error{};
    return Adopt(fresh);
  }
  static Object Adopt(PyObject* fresh) {  // a new reference, or null where that means absence
    Object o;
    o.pointer_ = fresh;
    return o;
  }
  static Object Share(PyObject* borrowed) { return Adopt(Py_XNewRef(borrowed)); }
  static Object ShareUnlessNone(PyObject* borrowed) { return borrowed == Py_None ? Object() : Share(borrowed); }
  static Object None() { return Adopt(Py_None); }  // None is immortal

  PyObject* get() const { return pointer_; }
  PyObject* OrNone() const { return pointer_ ? pointer_ : Py_None; }
  PyObject* release() { return std::exchange(pointer_, nullptr); }
  explicit operator bool() const { return pointer_; }
  bool IsNone() const { return !pointer_ || pointer_ == Py_None; }

 private:
  PyObject* pointer_ = nullptr;
};

// A module's own variable. It is never destroyed: the interpreter is gone before static destructors run.
union Variable {
  Object value;
  constexpr Variable() : value() {}
  ~Variable() {}
  Variable& operator=(Object o) noexcept {
    value = std::move(o);
    return *this;
  }
  PyObject* get() const { return value.get(); }
  operator const Object&() const { return value; }
  explicit operator bool() const { return bool(value); }
};

// The Python type of a native class; set when its module builds it.
template <class T>
inline PyTypeObject* type = nullptr;
template <class T>
inline PyTypeObject*& type<const T> = type<T>;

// A native instance lies right behind the interpreter's object header, so its classes are plain C++ classes: virtual
// functions, constructors, destructors, members that own references.
class Instance {
 public:
  virtual ~Instance() = default;
  // What the cycle collector follows. Overriding these makes the type a collected one (see PY_COLLECTED).
  virtual int VisitReferences(visitproc, void*) { return 0; }
  virtual void DropReferences() {}

  PyObject* self() const {
    return reinterpret_cast<PyObject*>(const_cast<char*>(reinterpret_cast<const char*>(this)) - sizeof(PyObject));
  }
  template <class T>
  struct FromPython : T {  // instances of Python subclasses; see PY_OVERRIDES
    using T::T;
  };
};
template <class T>
T* Native(PyObject* o) {
  return reinterpret_cast<T*>(reinterpret_cast<char*>(o) + sizeof(PyObject));
}
template <class T>
T* NativeOrNull(PyObject* o) {  // null for an object of another type
  return o && PyObject_TypeCheck(o, type<T>) ? Native<T>(o) : nullptr;
}

template <class T>
class Ref : public Object {  // an owned reference to a native instance, or empty
 public:
  Ref() = default;
  Ref(std::nullptr_t) {}
  explicit Ref(Object o) : Object(std::move(o)) {}
  explicit Ref(T* t) : Object(t ? Share(t->self()) : Object()) {}
  template <class Derived, class = decltype(std::declval<T*&>() = std::declval<Derived*>())>  // both may be incomplete
  Ref(Ref<Derived> other) : Object(std::move(other)) {}
  T* native() const { return IsNone() ? nullptr : Native<T>(get()); }
  T* operator->() const { return Native<T>(get()); }
  T& operator*() const { return *Native<T>(get()); }
  T& For(const char* attribute) const {  // when it's empty, fails as None does when asked for the attribute
    if (IsNone()) NoneHasNo(attribute);
    return **this;
  }
};
// By identity; classes whose instances are values have overloads of their own.
template <class T>
bool operator==(const Ref<T>& a, const Ref<T>& b) {
  return a.native() == b.native();
}
template <class State, class T>
State AbslHashValue(State state, const Ref<T>& ref) {
  return State::combine(std::move(state), ref.native());
}

int VisitEach(visitproc visit, void* arg, const auto&... fields) {
  int stop = 0;
  ((stop = stop ? stop : fields.get() ? visit(fields.get(), arg) : 0), ...);
  return stop;
}

// In the body of a native class: the members through which it can take part in a cycle of references.
#define PY_COLLECTED(Base, ...)                                           \
  int VisitReferences(visitproc visit, void* arg) override {              \
    if (int stop = ::py::VisitEach(visit, arg, __VA_ARGS__)) return stop; \
    return Base::VisitReferences(visit, arg);                             \
  }                                                                       \
  void DropReferences() override {                                        \
    [](auto&... fields) { ((fields = {}), ...); }(__VA_ARGS__);           \
    Base::DropReferences();                                               \
  }

// An interned str for a name in the source, made once: Name<"emit">().
template <size_t N>
struct Text {
  char characters[N];
  constexpr Text(const char (&text)[N]) { std::copy_n(text, N, characters); }
};
PyObject* Intern(const char* text);  // kept for good
template <Text text>
PyObject* Name() {
  static PyObject* name = nullptr;
  if (!name) [[unlikely]]
    name = Intern(text.characters);
  return name;
}

// Wherever the interpreter calls us, errors go back to being its own.
void RestoreError() noexcept;  // of the C++ exception being handled
template <class R>
R Guard(R failed, auto body) noexcept {
  try {
    return body();
  } catch (...) {
    RestoreError();
  }
  return failed;
}

// Makes an error the "exception being handled" while it lives, for Python code that logs the current exception.
class Handling {
 public:
  explicit Handling(const Error& error) : before_(PyErr_GetHandledException()) {
    PyErr_SetHandledException(error.raised);
  }
  Handling(const Handling&) = delete;
  Handling& operator=(const Handling&) = delete;
  ~Handling() {
    PyErr_SetHandledException(before_);
    Py_XDECREF(before_);
  }

 private:
  PyObject* before_;
};

// Whether the interpreter runs with assertions (__debug__); checks that only then run are written with Assert.
inline bool gAssertions = true;
inline void Assert(bool holds) {
  if (gAssertions && !holds) [[unlikely]]
    Raise(PyExc_AssertionError);
}

}  // namespace py
