// How the model becomes Python: a class is a table of fields and a table of functions, and each module shows them by
// its own rules.
#pragma once

#include <algorithm>
#include <span>

#include "differences.h"
#include "pycalls.h"

struct State;

enum ClassId : uint8_t {
  kInitialCallback,
  kPerCodeObject,
  kPerFile,
  kPerThread,
#if EVENTSENTRYGEN
  kPerThreadTssCache,
  kCleanupSupport,
  kCapsule,
  kCanonicalPathnameMgr,
#endif
  kClassCount,
};

// --- functions

// What a parameter takes. The first kinds are converted while arguments are bound; the others are tested when all are.
enum ParameterKind : uint8_t {
  kEnd,    // no parameter
  kRest,   // whatever else is given, which is ignored
  kAny,    // an object
  kWord,   // an integer, given to the function as such
  kInt,    // the same, of 32 bits
  kTruth,  // any object, given to the function as 0 or 1
  kIntObject,
  kStr,
  kBool,
  kDict,
  kIntOrNone,
  kStrOrNone,
};
constexpr int kInstanceOf = 100;  // + ClassId; tested in both modules, as native code goes on with what is inside

enum Default : uint8_t { kRequired, kNone, kFalse, kTrue };

struct Parameter {
  const char* name;  // null: by position only
  int kind;
  Default otherwise = kRequired;
  bool by_keyword_only = false;
};

union Value {
  PyObject* o;
  int64_t n;
};

enum FunctionKind : uint8_t { kPlain, kMethod, kClassMethod };
enum FailureKind : uint8_t { kNotLogged = 0, kArgumentErrors = 1, kItsOwn = 2, kAllFailures = 3 };

constexpr int kMaxParameters = 5;
constexpr size_t kArgumentsOffset = size_t(1) << (8 * sizeof(size_t) - 1);  // a flag in the count of a fast call

struct Function {
  const char* name;  // of a method: Class_Method
  PyObject* (*call)(State& s, const Value* arguments);
  FunctionKind kind;
  Parameter parameters[kMaxParameters + 1];
  const char* failure = nullptr;  // the line that names it in the log
  FailureKind logged = kNotLogged;
  const char* doc = kNoDoc;
  vectorcallfunc entry = nullptr;  // instead of all this, for calls that can't wait
};

struct FunctionObject {
  vectorcallfunc entry;
  const Function* function;
  State* state;
  PyObject* self;    // what a method is bound to, or null
  PyObject* module;  // keeps the state
};

bool CreateFunctionType(State& s);
Owned MakeFunction(State& s, const Function& function, PyObject* self = nullptr);

// --- fields

// The last two are objects of which only some are taken.
enum FieldKind : uint8_t { kObject, kInteger, kFlag, kBoolObject, kIntegerObject };
// Final fields are written once.
enum FieldAccess : uint8_t { kWritable, kReadOnly, kFinal, kHidden };

struct Field {
  const char* name;
  FieldKind kind;
  FieldAccess access;
  int offset;
  int (*write)(PyObject* self, PyObject* value, void* closure) = nullptr;  // when not by the rules of the kind
};
Failure RefuseFinal(const char* name, PyObject* owner);
Failure RaiseExpected(const char* type, PyObject* got);

// --- classes

using Names = std::span<const char* const>;

struct Class {
  const char* type_name;
  const char* metaclass_name;
  const char* name;  // the beginning of its functions' names
  const char* failure_of_setup;
  int size;
  std::span<const Field> fields;
  std::span<const Function> functions;
  // Attributes of the class that the debug server may replace at any time: dicts, and callables or None.
  Names registries = {}, callbacks = {};
  bool subclassable = kClassesAreSubclassable;
};
#define CLASS_NAMES(name) MODULE_NAME "." name, MODULE_NAME "." name "_class", name, "Exception in " name "_ClsInit\n"

inline Py_ssize_t HeaderSize() { return py.pyobject_offsets.type + Py_ssize_t(sizeof(void*)); }

// What follows an object's header, which is not the same size in every interpreter.
template <typename T>
inline T& Body(PyObject* o) {
  return FieldAt<T>(o, HeaderSize());
}

// A single access to a field that another thread may replace at the same time: an interpreter without a global lock has
// one in each object.
class ObjectLock {
 public:
  explicit ObjectLock(PyObject* o) : mutex_(nullptr) {
    if (py.pyobject_offsets.mutex < 0) [[likely]]
      return;
    mutex_ = reinterpret_cast<PyMutex*>(reinterpret_cast<char*>(o) + py.pyobject_offsets.mutex);
    py.PyMutex_Lock(mutex_);
  }
  ~ObjectLock() {
    if (mutex_) [[unlikely]]
      py.PyMutex_Unlock(mutex_);
  }
  ObjectLock(const ObjectLock&) = delete;
  ObjectLock& operator=(const ObjectLock&) = delete;

 private:
  PyMutex* mutex_;
};

inline Owned Read(PyObject* owner, PyObject* const& field) {  // null without an exception: empty
  ObjectLock lock(owner);
  return Owned::Share(field);
}
inline void Write(PyObject* owner, PyObject*& field, PyObject* value) {
  XIncRef(value);
  PyObject* old;
  {
    ObjectLock lock(owner);
    old = field;
    field = value;
  }
  XDecRef(old);
}

PyObject* ReadField(PyObject* owner, void* base, const Field& field);
void ClearFields(PyObject* owner, void* base, std::span<const Field> fields, bool all);

namespace classes {
int Init(PyObject* self, PyObject* args, PyObject* kwargs);
int Traverse(PyObject* self, visitproc visit, void* arg, const Class& c);
bool Create(State& s, ClassId id, const Class& c, PyGetSetDef* getset, traverseproc traverse, inquiry clear,
            void (*finalize)(PyObject*));
}  // namespace classes

// Makes the class and its functions. `before_release` runs when an instance goes. The id tells the instances of this
// template apart: GCC 14 takes those for two files' constants of the same name for one.
inline void NothingToRelease(PyObject*) {}
template <ClassId kId, const Class& c, void (*before_release)(PyObject* self) = NothingToRelease>
bool CreateClass(State& s) {
  static PyGetSetDef getset[c.fields.size() + 1];
  auto traverse = [](PyObject* self, visitproc visit, void* arg) { return classes::Traverse(self, visit, arg, c); };
  auto clear = [](PyObject* self) {
    ClearFields(self, &Body<char>(self), c.fields, true);
    return 0;
  };
  auto finalize = [](PyObject* self) {
    before_release(self);
    ClearFields(self, &Body<char>(self), c.fields, true);
  };
  return classes::Create(s, kId, c, getset, traverse, clear, finalize);
}

PyObject* TypeOfId(State& s, ClassId id);  // borrowed; null when the module has been cleared
Owned ClassAttribute(State& s, ClassId id, const char* name);
bool ResetClass(State& s, ClassId id);  // empties the registries and drops the callbacks

// For functions that only store their last argument on the class.
template <size_t kSize>
struct AttributeName {
  char text[kSize];
  constexpr AttributeName(const char (&name)[kSize]) { std::copy(name, name + kSize, text); }
};
template <AttributeName kName>
PyObject* StoreOnClass(State&, const Value* a) {
  return Set(a[0].o, kName.text, a[1].o) ? NewNone() : nullptr;
}

template <ClassId kId, AttributeName kName>
PyObject* StoreOnModuleClass(State& s, const Value* a) {
  return Set(TypeOfId(s, kId), kName.text, a[1].o) ? NewNone() : nullptr;
}

inline PyObject* ResultOfInit() { return kInitGivesZero ? Int(0).release() : NewNone(); }

State* StateOf(PyObject* module);
