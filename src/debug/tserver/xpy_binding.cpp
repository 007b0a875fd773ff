// Finds the interpreter's functions and objects by name and enters them in the table, each by its rule.
#include "xpy_binding.h"

#include <dlfcn.h>
#include <stdio.h>
#include <string.h>

#include <initializer_list>

#include "xpy_fallbacks.h"

namespace {

struct Rule {
  int python = 0;               // 2 or 3: looked up in that family only
  int since = 0;                // looked up from this minor version of Python 3 on
  bool early = false;           // needed to read the version
  bool optional = false;        // null when missing
  bool unicode = false;         // Python 2 puts the width of its characters into the name
  const char* other = nullptr;  // name to try when its own is missing
  void* fallback = nullptr;     // entered when the interpreter has none
  bool by_hand = false;         // bound elsewhere, or never
};

constexpr Rule kRequired{};
constexpr Rule kOptional{.optional = true};
constexpr Rule kPython2{.python = 2};
constexpr Rule kPython3{.python = 3};
constexpr Rule kEarly{.early = true};
constexpr Rule kEarlyOptional{.early = true, .optional = true};
constexpr Rule kEarlyPython2{.python = 2, .early = true};
constexpr Rule kUnicode{.unicode = true};
constexpr Rule kUnicodePython3{.python = 3, .unicode = true};
constexpr Rule kByHand{.by_hand = true};

template <typename F>
Rule Else(F* fallback) {
  return {.fallback = reinterpret_cast<void*>(fallback)};
}
template <typename F>
Rule Else(const char* other, F* fallback) {
  return {.other = other, .fallback = reinterpret_cast<void*>(fallback)};
}
template <typename F>
Rule EarlyElse(F* fallback) {
  return {.early = true, .fallback = reinterpret_cast<void*>(fallback)};
}
template <typename F>
Rule UnicodeElse(F* fallback) {
  return {.unicode = true, .fallback = reinterpret_cast<void*>(fallback)};
}
template <typename F>
Rule Python2Else(const char* other, F* fallback) {
  if (py.major_version > 2) return kRequired;
  return Else(other, fallback);
}
Rule Since(int minor, const char* other = nullptr) { return {.since = minor, .other = other}; }
template <typename F>
Rule SinceElse(int minor, F* fallback) {
  return PythonAtLeast(3, minor) ? kRequired : Rule{.since = minor, .fallback = reinterpret_cast<void*>(fallback)};
}
Rule UnicodeRequiredInPython3() { return {.optional = py.major_version < 3, .unicode = true}; }

void* Find(const char* name, const Rule& rule) {
  if (rule.unicode) return GetUnicodeFunction(py.dll_ptr, name, "", rule.optional || rule.fallback);
  bool quiet = rule.optional || rule.fallback || rule.other;
  void* found = quiet ? GetPtrNullOk(py.dll_ptr, name) : GetPtr(py.dll_ptr, name);
  if (!found && rule.other) {
    found = rule.fallback ? GetPtrNullOk(py.dll_ptr, rule.other) : GetPtr(py.dll_ptr, rule.other);
  }
  return found;
}

// False when a required entry is missing.
bool Bind(void** entry, const char* name, const Rule& rule) {
  bool looked_up = !(rule.python && rule.python != py.major_version) && (!rule.since || PythonAtLeast(3, rule.since));
  *entry = looked_up ? Find(name, rule) : nullptr;
  if (!*entry) *entry = rule.fallback;
  return *entry || rule.optional || !looked_up;
}

// The text of a str as UTF-8 has had three names.
void BindUnicodeAsString() {
  void* found = GetUnicodeFunction(py.dll_ptr, "PyUnicode_AsString", "_", true);
  if (!found && py.major_version == 3) found = GetUnicodeFunction(py.dll_ptr, "PyUnicode_AsUTF8", "", false);
  py._PyUnicode_AsString =
      found ? reinterpret_cast<decltype(py._PyUnicode_AsString)>(found) : Backup_PyUnicode_AsString;
}

bool BindStage(bool early) {
#define XPY_FUNCTION(result, name, parameters, the_rule)                                                              \
  {                                                                                                                   \
    const Rule rule = the_rule;                                                                                       \
    if (!rule.by_hand && rule.early == early && !Bind(reinterpret_cast<void**>(&py.name), #name, rule)) return false; \
  }
#include "xpy_functions.inc"
#undef XPY_FUNCTION
  return true;
}

}  // namespace

void Report(const char* format, ...) {
  va_list args;
  va_start(args, format);
  vfprintf(stderr, format, args);
  va_end(args);
}

void* GetPtrNullOk(const char* dll_ptr, const char* name) {
  void* handle = dlopen(dll_ptr, RTLD_LAZY | RTLD_GLOBAL);
  if (!handle) return nullptr;
  void* found = dlsym(handle, name);
  dlclose(handle);
  return found;
}

void* GetPtr(const char* dll_ptr, const char* name) {
  void* found = GetPtrNullOk(dll_ptr, name);
  if (!found) Report("GetPtr() failed for %s\n", name);
  return found;
}

bool GetPtrVariableValue(const char* dll_ptr, const char* name, void** value) {
  void* found = GetPtr(dll_ptr, name);
  if (found) *value = *static_cast<void**>(found);
  return found;
}

// `name` is PyUnicode_AsString and the like: Python 2 exports PyUnicodeUCS2_AsString or PyUnicodeUCS4_AsString.
void* GetUnicodeFunction(const char* dll_ptr, const char* name, const char* prefix, bool null_ok) {
  const char* suffix = name + strlen("PyUnicode");
  for (const char* width : {"", "UCS2", "UCS4"}) {
    char full_name[200];
    snprintf(full_name, sizeof full_name, "%sPyUnicode%s%s", prefix, width, suffix);
    if (void* found = GetPtrNullOk(dll_ptr, full_name)) return found;
  }
  if (!null_ok) Report("GetUnicodeFunction() failed for: %s\n", suffix);
  return nullptr;
}

bool BindEarlyFunctions() { return BindStage(true); }

bool BindFunctions() {
  if (!BindStage(false)) return false;
  BindUnicodeAsString();
  return true;
}

bool BindObjects() {
  auto address = [](const char* name) { return static_cast<PyObject*>(GetPtr(py.dll_ptr, name)); };
  py.Py_None = address("_Py_NoneStruct");
  py.Py_True = address("_Py_TrueStruct");
  py.Py_False = address(py.major_version > 2 ? "_Py_FalseStruct" : "_Py_ZeroStruct");

  auto variable = []<typename T>(const char* name, T** entry) {
    void* value;
    if (!GetPtrVariableValue(py.dll_ptr, name, &value)) return false;
    *entry = static_cast<T*>(value);
    return true;
  };
  if (!variable("Py_FileSystemDefaultEncoding", &py.Py_FileSystemDefaultEncoding)) return false;
#define XPY_EXCEPTION(name) \
  if (!variable(#name, &py.name)) return false;
#define XPY_OPTIONAL_EXCEPTION(name) \
  if (void* found = GetPtrNullOk(py.dll_ptr, #name)) py.name = *static_cast<PyObject**>(found);
#define XPY_TYPE(name, rule) \
  if (!rule.by_hand && !Bind(reinterpret_cast<void**>(&py.name##_ptr), #name, rule)) return false;
#include "xpy_objects.inc"
#undef XPY_EXCEPTION
#undef XPY_OPTIONAL_EXCEPTION
#undef XPY_TYPE

  if (py.major_version == 2) {
    py.PyBytes_AsString = py.PyString_AsString;
    py.PyBytes_FromString = py.PyString_FromString;
    py.PyBytes_Size = py.PyString_Size;
    py.PyBytes_Type_ptr = py.PyString_Type_ptr;
  }
  return true;
}
