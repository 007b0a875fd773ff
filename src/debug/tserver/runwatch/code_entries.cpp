#include "code_entries.h"

#include <stdlib.h>

#include "core.h"
#include "frame_names.h"
#include "names.h"

constexpr int kMaxDepth = 10;  // of classes within classes that are searched for functions
constexpr int kNotAsked = -2, kNoSlot = -1;

static Py_ssize_t sExtraIndex = kNotAsked;  // the slot in code objects that holds our entry

static tCodeObjectEntry* CreateNewEntry() {
  auto* entry = static_cast<tCodeObjectEntry*>(calloc(1, sizeof(tCodeObjectEntry)));
  if (entry) entry->any_bps = -1;
  return entry;
}

void InitCOPathnameTable(tCOPathnameTable* table, tFileOpsData* file_ops) { table->file_ops = file_ops; }

// --- the table for interpreters whose code objects can't hold an entry

// Objects of one size lie at even distances: the factor scatters them over all chains.
static tCodeObjectEntry*& chain_of(tCOPathnameTable* table, PyCodeObject* code) {
  return table->chains[uint64_t(uintptr_t(code)) * 0x9E3779B97F4A7C15 >> (64 - kCodeChainBits)];
}

// Called when a code object dies, with its address.
static PyObject* on_code_death(PyObject* address, PyObject*) {
  auto* code = static_cast<PyCodeObject*>(py.PyLong_AsVoidPtr(address));
  tCodeObjectEntry** link = &chain_of(&gSelf.code_objects, code);
  while (*link && (*link)->code != code) link = &(*link)->next;
  if (tCodeObjectEntry* entry = *link) {
    *link = entry->next;
    XDecRef(entry->weakref);
    free(entry);
  }
  return NewNone();
}

static PyObject* watch(PyCodeObject* code) {
  static PyMethodDef method = {"on_code_death", on_code_death, METH_O, nullptr};
  Owned address(py.PyLong_FromVoidPtr(code));
  Owned callback(address ? py.PyCFunction_NewEx(&method, address, nullptr) : nullptr);
  return callback ? py.PyWeakref_NewRef(code, callback) : nullptr;
}

static tCodeObjectEntry* LookupFallbackEntry(tCOPathnameTable* table, PyCodeObject* code, bool create) {
  tCodeObjectEntry*& chain = chain_of(table, code);
  for (tCodeObjectEntry** link = &chain; tCodeObjectEntry* entry = *link; link = &entry->next) {
    if (entry->code != code) continue;
    *link = entry->next;  // to the front: what runs often is found at once
    entry->next = chain;
    return chain = entry;
  }
  tCodeObjectEntry* entry = create ? CreateNewEntry() : nullptr;
  if (!entry) return nullptr;
  SavedError saved;
  entry->code = code;
  entry->next = chain;
  chain = entry;
  entry->weakref = watch(code);
  if (!entry->weakref) IncRef(code);  // an interpreter without such references: the code object stays
  return entry;
}

tCodeObjectEntry* LookupCodeObjectEntry(tCOPathnameTable* table, PyCodeObject* code, bool create) {
  if (!code) return nullptr;
  if (sExtraIndex < 0) {
    if (sExtraIndex == kNotAsked) {
      // From 3.14 on code can be handed to other interpreters, but not with an entry in it.
      bool can_hold = PythonAtLeast(3, 7) && !PythonAtLeast(3, 14);
      sExtraIndex = can_hold ? py._PyEval_RequestCodeExtraIndex(free) : kNoSlot;
      if (sExtraIndex < 0) sExtraIndex = kNoSlot;
    }
    if (sExtraIndex == kNoSlot) return LookupFallbackEntry(table, code, create);
  }
  void* extra = nullptr;
  if (py._PyCode_GetExtra(code, sExtraIndex, &extra) != 0) {
    py.PyErr_Clear();
    return nullptr;
  }
  if (!extra && create) {
    extra = CreateNewEntry();
    if (extra && py._PyCode_SetExtra(code, sExtraIndex, extra) != 0) {
      py.PyErr_Clear();
      free(extra);
      extra = nullptr;
    }
  }
  return static_cast<tCodeObjectEntry*>(extra);
}

void keep_entries_in_table() { sExtraIndex = kNoSlot; }

// --- pathnames

int RegisterCOPathname(tCOPathnameTable* table, PyCodeObject* code, const char* pathname, bool overwrite) {
  DPRINTF(kLogFilenames, "Registering %s as pathname for code object %p (%s)\n", dprint_check_str(pathname), code,
          dprint_check_pystr(Owned(get_code_name(code))));
  tCodeObjectEntry* entry = LookupCodeObjectEntry(table, code, true);
  if (!entry) return -1;
  if (entry->pathname && !overwrite) return 0;
  entry->pathname = intern_name(pathname);
  if (overwrite) entry->resolved = gUseCanonicalPathnames ? 2 : 1;  // those within it have the same file name

  // Functions and classes within it come from the same file.
  Owned constants(py.PyObject_GetAttrString(code, "co_consts"));
  if (!constants) {
    DPRINTF(kLogInternalFailures, "Exception in GetCodeConstants\n");
    DLOGEXCEPTION();
    py.PyErr_Clear();
    return 0;
  }
  if (!IsInstance(constants, py.PyTuple_Type_ptr)) return 0;
  for (Py_ssize_t i = 0, n = py.PyTuple_Size(constants); i < n; ++i) {
    PyObject* constant = py.PyTuple_GetItem(constants, i);
    if (IsInstance(constant, py.PyCode_Type_ptr) && RegisterCOPathname(table, constant, pathname, overwrite) != 0)
      return -1;
  }
  return 0;
}

const char* LookupCOPathname(tCOPathnameTable* table, PyCodeObject* code) {
  tCodeObjectEntry* entry = LookupCodeObjectEntry(table, code, false);
  if (!entry) {
    DPRINTF(kLogFilenames, "None entry in CO pathname table\n");
    return nullptr;
  }
  if (!entry->pathname) DPRINTF(kLogFilenames, "None pathname in CO pathname table entry\n");
  return entry->pathname;
}

// --- functions and classes of a module

static bool is_function(PyObject* o) { return IsInstance(o, py.PyFunction_Type_ptr); }
static bool is_class(PyObject* o) {
  return IsInstance(o, py.PyType_Type_ptr) || IsInstance(o, py.PyClass_Type_ptr);  // null but for Python 2
}

static PyObject* GetAttributeOrNone(PyObject* o, const char* name, const char* failure) {
  if (PyObject* value = py.PyObject_GetAttrString(o, name)) return value;
  DPRINTF(kLogInternalFailures, failure);
  DLOGEXCEPTION();
  py.PyErr_Clear();
  return NewNone();
}

static PyObject* GetFunctionCode(PyObject* function) {
  return GetAttributeOrNone(function, "__code__", "Exception in GetFunctionCode\n");
}

// A class's namespace, null when it has none.
static Owned GetTypeDict(PyObject* cls) {
  PyObject** dict = py._PyObject_GetDictPtr(cls);
  if (py.PyErr_Occurred()) {
    DPRINTF(kLogInternalFailures, "Exception raised by _PyObject_GetDictPtr\n");
    DLOGEXCEPTION();
    py.PyErr_Clear();
  }
  if (dict && *dict) return Owned::Share(*dict);
  if (!IsInstance(cls, py.PyClass_Type_ptr)) return Owned();
  Owned namespace_(py.PyObject_GetAttrString(cls, "__dict__"));  // of a classic class
  if (!namespace_) py.PyErr_Clear();
  return namespace_;
}

namespace {

// Registers a pathname for every function that a module defines, those of its classes included.
class ModuleWalk {
 public:
  ModuleWalk(tCOPathnameTable* table, const char* pathname, PyObject* globals, bool overwrite)
      : table_(table), pathname_(pathname), globals_(globals), overwrite_(overwrite) {
    CU_InitHashTable(&seen_, sizeof(PyObject*));
  }
  ~ModuleWalk() { CU_DeleteHashTable(&seen_); }

  void Dictionary(PyObject* dict, int depth) {
    DPRINTF(kLogFilenames, "RegisterMatchingDictValues: obj = %p; pathname = %s; globals = %p; depth = %d\n", dict,
            dprint_check_str(pathname_), globals_, depth);
    if (depth >= kMaxDepth) return;
    int is_new;
    if (!seen_.createProc(&seen_, &dict, &is_new) || !is_new) {
      DPRINTF(kLogFilenames, "  Already seen obj\n");
      return;
    }
    DPRINTF(kLogFilenames, "  Starting iteration; dict len = %d\n", int(py.PyDict_Size(dict)));
    Py_ssize_t pos = 0;
    PyObject *key, *value;
    while (py.PyDict_Next(dict, &pos, &key, &value)) {
      Owned held = Owned::Share(value);
      if (is_function(value)) {
        Function(value);
      } else if (py.major_version < 3 && IsInstance(value, py.PyMethod_Type_ptr)) {
        Function(Owned(GetAttributeOrNone(value, "im_func", "Exception in GetMethodFunction\n")));
      } else if (is_class(value)) {
        Owned members = GetTypeDict(value);
        if (!IsInstance(members, py.PyDict_Type_ptr)) continue;
        DPRINTF(kLogFilenames, "  Recursing into type/class bound to %s\n", dprint_check_pystr(key));
        Dictionary(members, depth + 1);
      }
    }
  }

 private:
  void Function(PyObject* function) {
    if (!is_function(function)) return;
    Owned code(GetFunctionCode(function));
    if (!IsInstance(code, py.PyCode_Type_ptr)) return;
    // A function imported from another module keeps that module's pathname, and one made by exec() has its own.
    Owned globals(GetAttributeOrNone(function, "__globals__", "Exception in GetFunctionGlobals\n"));
    Owned filename(get_code_filename(code));
    const char* name = filename ? _pystring_to_c_string(filename) : nullptr;
    if (globals == globals_ && name && may_be_same_source(name, pathname_))
      RegisterCOPathname(table_, code, pathname_, overwrite_);
  }

  tCOPathnameTable* table_;
  const char* pathname_;
  PyObject* globals_;
  bool overwrite_;
  CU_HashTable seen_;
};

}  // namespace

int RegisterMatchingCodeValues(tCOPathnameTable* table, const char* pathname, PyObject* globals, bool overwrite) {
  DPRINTF(kLogFilenames, "RegisterMatchingCodeValues: globals = %p\n", globals);
  if (IsInstance(globals, py.PyDict_Type_ptr)) ModuleWalk(table, pathname, globals, overwrite).Dictionary(globals, 0);
  return 0;
}

static bool defines(PyObject* cls, PyCodeObject* code) {
  Owned members = GetTypeDict(cls);
  if (!IsInstance(members, py.PyDict_Type_ptr)) return false;
  Py_ssize_t pos = 0;
  PyObject *key, *value;
  while (py.PyDict_Next(members, &pos, &key, &value)) {
    if (is_function(value) && Owned(GetFunctionCode(value)) == code) return true;
  }
  return false;
}

PyObject* GetContainingClass(PyCodeObject* code, PyObject* globals) {
  if (!IsInstance(globals, py.PyDict_Type_ptr)) return NewNone();
  Py_ssize_t pos = 0;
  PyObject *key, *value;
  while (py.PyDict_Next(globals, &pos, &key, &value)) {
    if (!is_class(value)) continue;
    Owned cls = Owned::Share(value);
    if (defines(cls, code)) return cls.release();
  }
  return NewNone();
}

PyObject* GetPyClassName(PyObject* o) {
  return is_class(o) ? GetAttributeOrNone(o, "__name__", "Exception in GetPyClassName\n") : NewNone();
}

// --- breakpoint lines

int GetAnyBpsInCodeObject(tCOPathnameTable* table, PyCodeObject* code) {
  tCodeObjectEntry* entry = LookupCodeObjectEntry(table, code, false);
  return entry && entry->generation == table->generation ? entry->any_bps : -1;
}

int SetAnyBpsInCodeObject(tCOPathnameTable* table, PyCodeObject* code, int value) {
  tCodeObjectEntry* entry = LookupCodeObjectEntry(table, code, true);
  if (!entry) {
    DPRINTF(kLogInternalFailures, "SetAnyBpsInCodeObject failed\n");
    return -1;
  }
  entry->any_bps = int8_t(value);
  entry->generation = table->generation;
  return 0;
}

void ClearAnyBpsInAllCodeObjects(tCOPathnameTable* table) { ++table->generation; }
