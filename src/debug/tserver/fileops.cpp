#include "fileops.h"

#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>
#include <time.h>
#include <unistd.h>

#include <initializer_list>

#include "dbgcommon.h"
#include "owned.h"

int16_t gUseCanonicalPathnames = 1;

namespace {

// The C library's older form of stat(), which takes the version of the structure.
#if defined(OLD_LIBC)
#if defined(__x86_64__)
constexpr int kStatVersion = 1;
extern "C" int old_stat(int version, const char* path, struct stat* result) __asm__("__xstat");
#elif defined(__aarch64__)
constexpr int kStatVersion = 0;
extern "C" int old_stat(int version, const char* path, struct stat* result) __asm__("__xstat");
#else
constexpr int kStatVersion = 3;
extern "C" int old_stat(int version, const char* path, struct stat* result) __asm__("__xstat64");
#endif
#endif

constexpr time_t kFailedStatTrusted = 3;  // seconds

void LogFailure(tFileOpsData* state, const char* message) {
  do_dp(state->dp_data->internal_failures, message);
  do_dp_logexception(state->dp_data->internal_failures);
}

const char* FindText(CU_HashTable* table, const void* key) {
  CU_HashEntry* entry = table->findProc(table, key);
  return entry ? static_cast<const char*>(entry->value) : nullptr;
}

// The entry of a key, with a copy of `text` as its value if it is new; null without memory.
CU_HashEntry* FindOrAddText(CU_HashTable* table, const void* key, const char* text, int* is_new) {
  CU_HashEntry* entry = table->createProc(table, key, is_new);
  if (!entry || !*is_new) return entry;
  entry->value = strdup(text);
  if (entry->value) return entry;
  CU_DeleteHashEntry(entry);
  return nullptr;
}

bool IsPseudoName(const char* path) {
  size_t size = strlen(path);
  return size && path[0] == '<' && path[size - 1] == '>';
}

// Takes "." and ".." and empty parts out of an absolute path; nothing lies above the root.
void Resolve(tFileOpsData* state, char* path) {
  char* end = path;  // of what is kept
  int index = 0;
  char* rest = path;
  while (char* part = strsep(&rest, "/")) {
    do_dp(state->dp_data->filenames, "parts[%i] = %s\n", index, part);
    if (index == 0) ++index;  // the empty part before the first slash
    if (!*part || !strcmp(part, ".")) continue;
    if (!strcmp(part, "..")) {
      while (end > path && *--end != '/') continue;
      if (index > 1) --index;
      continue;
    }
    size_t size = strlen(part);
    *end++ = '/';
    memmove(end, part, size);
    end += size;
    ++index;
  }
  if (end == path) *end++ = '/';
  *end = 0;
}

// The name in the form in which it is a key of the canonical tables; the caller frees it.
char* get_absname_for_canonical(tFileOpsData* state, const char* path) {
  char* name = strdup(path);
  if (!name) {
    LogFailure(state, "Failure: get_absname_for_canonical()\n");
    return nullptr;
  }
  prune_py_c_or_o(name);
  if (*name == '/') return name;
  const char* absname = get_absname(state, name);
  free(name);
  return absname ? strdup(absname) : nullptr;
}

// Numbers are used again as soon as a file is deleted, or saved by putting another one in its place. So what they tell
// is believed only while a name still has its number.
bool StillHasNumber(tFileOpsData* state, const char* name, const tUniqueFileNumber& number) {
  if (CU_HashEntry* old_stat = state->stat_table.findProc(&state->stat_table, name)) CU_DeallocHashEntry(old_stat);
  tUniqueFileNumber now;
  return get_unique_file_number(state, name, &now) && now == number;
}

// The text returned is the one that stays: that of the name's own entry.
const char* FindByUniqueNumber(tFileOpsData* state, const tUniqueFileNumber& number) {
  CU_HashTable* table = &state->canonical_by_unique_number;
  CU_HashEntry* entry = table->findProc(table, &number);
  if (!entry) return nullptr;
  auto* name = static_cast<const char*>(entry->value);
  if (StillHasNumber(state, name, number)) return FindText(&state->canonical_by_name, name);
  CU_DeallocHashEntry(entry);
  return nullptr;
}

// Where the symbolic links in a name lead, which tells a file also when it was saved.
const char* RealName(tFileOpsData* state, const char* name) {
  if (const char* known = FindText(&state->real_names, name)) return known;
  char* real = realpath(name, nullptr);
  if (!real) return name;
  int is_new;
  CU_HashEntry* entry = FindOrAddText(&state->real_names, name, real, &is_new);
  free(real);
  return entry ? static_cast<char*>(entry->value) : name;
}

// The name that stands for the file which a new name leads to; null for none.
const char* FindByFile(tFileOpsData* state, const char* name) {
  tUniqueFileNumber number;
  if (!get_unique_file_number(state, name, &number)) return nullptr;
  if (const char* first = FindText(&state->canonical_by_real_name, RealName(state, name))) return first;
  const char* first = FindByUniqueNumber(state, number);
  return first && StillHasNumber(state, name, number) ? first : nullptr;
}

// Enters a new name for its file, and answers which one stands for that: the first one.
const char* register_canonical_by_file(tFileOpsData* state, const char* name) {
  tUniqueFileNumber number;
  if (!get_unique_file_number(state, name, &number)) return name;
  const char* first = FindByFile(state, name);
  if (!first) first = name;
  int is_new;
  if (!FindOrAddText(&state->canonical_by_unique_number, &number, name, &is_new) ||
      !FindOrAddText(&state->canonical_by_real_name, RealName(state, name), first, &is_new)) {
    LogFailure(state, "Failure: register_canonical_by_file()\n");
  }
  return first;
}

void register_canonical_in_by_checksum(tFileOpsData* state, const char* name, const char* checksum) {
  int is_new;
  CU_HashEntry* entry = FindOrAddText(&state->canonical_by_checksum, checksum, name, &is_new);
  if (!entry) {
    LogFailure(state, "Failure: register_canonical_in_by_checksum()\n");
  } else if (!is_new) {
    do_dp(state->dp_data->filenames, "Duplicate files for checksum: canonical = '%s'; other = '%s'\n",
          static_cast<char*>(entry->value), name);
  }
}

const char* ChecksumText(PyObject* checksum) {
  return checksum && checksum != py.Py_None ? _pystring_to_c_string(checksum) : nullptr;
}

PyObject* NotText() {
  py.PyErr_SetString(py.PyExc_TypeError, "pathname must be text");
  return nullptr;
}

}  // namespace

extern "C" {

int stat_file(const char* path, struct stat* result) {
#if defined(OLD_LIBC)
  return old_stat(kStatVersion, path, result);
#else
  return stat(path, result);
#endif
}

tFileOpsData* create_file_ops_data(tDPData* dp) {
  auto* state = static_cast<tFileOpsData*>(calloc(1, sizeof(tFileOpsData)));
  if (!state) return nullptr;
  for (CU_HashTable* table :
       {&state->absname_table, &state->real_names, &state->failed_stat_table, &state->stat_table,
        &state->canonical_by_name, &state->canonical_by_real_name, &state->canonical_by_checksum}) {
    CU_InitHashTable(table, 0);
  }
  CU_InitHashTable(&state->canonical_by_unique_number, sizeof(tUniqueFileNumber));
  state->checksum_cb = NewNone();
  state->dp_data = dp;
  return state;
}

void destroy_file_ops_data(tFileOpsData* state) {
  do_dp(state->dp_data->filenames, "In destroy_file_ops_data()\n");
  CU_DeleteHashTable(&state->failed_stat_table);  // its values are times
  for (CU_HashTable* table :
       {&state->absname_table, &state->real_names, &state->stat_table, &state->canonical_by_unique_number,
        &state->canonical_by_name, &state->canonical_by_real_name, &state->canonical_by_checksum}) {
    CU_DeallocHashTable(table);
  }
  ClearRef(state->checksum_cb);
  free(state);
}

// The program may have gone to another folder since a relative name was asked for. Then the name means another file if
// there is one, and else what it meant before.
const char* get_absname(tFileOpsData* state, const char* path) {
  int is_new;
  if (*path == '/') {
    CU_HashEntry* entry = FindOrAddText(&state->absname_table, path, path, &is_new);
    return entry ? static_cast<char*>(entry->value) : nullptr;
  }
  const char* known = FindText(&state->absname_table, path);
  if (known && (IsPseudoName(path) || strstr(path, "://"))) return known;  // such a name leads to no file
  char* directory = getcwd(nullptr, 0);
  if (!directory) {
    do_dp(state->dp_data->filenames, "getcwd() returned NULL; errno = %i\n", errno);
    return known;
  }
  do_dp(state->dp_data->filenames, "In __posix_absname: resolving %s in %s\n", path, directory);
  char* joined = nullptr;
  if (asprintf(&joined, "%s/%s", directory, path) == -1) joined = nullptr;
  free(directory);
  if (!joined) return known;
  Resolve(state, joined);
  struct stat found;
  if (!known || (strcmp(known, joined) != 0 && stat_file(joined, &found) == 0)) {
    if (known) CU_DeallocHashEntry(state->absname_table.findProc(&state->absname_table, path));
    CU_HashEntry* entry = FindOrAddText(&state->absname_table, path, joined, &is_new);
    known = entry ? static_cast<char*>(entry->value) : nullptr;
  }
  free(joined);
  if (known) do_dp(state->dp_data->filenames, "resolved %s to %s\n", path, known);
  return known;
}

bool get_unique_file_number(tFileOpsData* state, const char* path, tUniqueFileNumber* number) {
  CU_HashTable* known = &state->stat_table;
  CU_HashTable* failed = &state->failed_stat_table;
  if (CU_HashEntry* entry = known->findProc(known, path)) {
    auto* result = static_cast<struct stat*>(entry->value);
    *number = {result->st_dev, result->st_ino};
    return true;
  }
  time_t now = time(nullptr);
  if (CU_HashEntry* entry = failed->findProc(failed, path)) {
    if (llabs(now - time_t(intptr_t(entry->value))) < kFailedStatTrusted) return false;
    CU_DeleteHashEntry(entry);
  }

  int is_new;
  struct stat result;
  if (stat_file(path, &result) != 0) {
    if (CU_HashEntry* entry = failed->createProc(failed, path, &is_new)) {
      entry->value = reinterpret_cast<void*>(intptr_t(now));
    }
    return false;
  }
  *number = {result.st_dev, result.st_ino};
  if (auto* kept = static_cast<struct stat*>(malloc(sizeof result))) {
    *kept = result;
    if (CU_HashEntry* entry = known->createProc(known, path, &is_new)) {
      entry->value = kept;
    } else {
      free(kept);
    }
  }
  return true;
}

void prune_py_c_or_o(char* path) {
  size_t size = strlen(path);
  if (size < 4) return;
  char* ending = path + size - 4;
  if (!strcasecmp(ending, ".pyc") || !strcasecmp(ending, ".pyo")) ending[3] = 0;
}

int samefile(tFileOpsData* state, const char* a, const char* b) {
  if (!strncmp(a, b, strlen(a))) return 1;
  tUniqueFileNumber a_number, b_number;
  char *a_compiled = nullptr, *b_compiled = nullptr;
  int compiled_known = asprintf(&a_compiled, "%sc", a) != -1 && asprintf(&b_compiled, "%sc", b) != -1 &&
                       get_unique_file_number(state, a_compiled, &a_number) &&
                       get_unique_file_number(state, b_compiled, &b_number);
  free(a_compiled);
  free(b_compiled);
  if (compiled_known) return a_number == b_number;
  if (!get_unique_file_number(state, a, &a_number) || !get_unique_file_number(state, b, &b_number)) return 0;
  return !strcmp(RealName(state, a), RealName(state, b)) ||
         (a_number == b_number && StillHasNumber(state, a, a_number) && StillHasNumber(state, b, b_number));
}

const char* lookup_canonical_pathname(tFileOpsData* state, const char* path, const char* checksum) {
  char* name = get_absname_for_canonical(state, path);
  if (!name) return nullptr;
  const char* canonical = FindText(&state->canonical_by_name, name);
  if (!canonical) canonical = FindByFile(state, name);
  if (!canonical && checksum && *checksum) canonical = FindText(&state->canonical_by_checksum, checksum);
  free(name);
  return canonical;
}

const char* register_canonical_pathname(tFileOpsData* state, const char* path, const char* checksum, int* is_new) {
  int ignored;
  if (!is_new) is_new = &ignored;
  *is_new = 0;
  char* name = get_absname_for_canonical(state, path);
  const char* canonical = name ? FindText(&state->canonical_by_name, name) : nullptr;
  if (name && !canonical) {
    const char* first = register_canonical_by_file(state, name);
    CU_HashEntry* entry = FindOrAddText(&state->canonical_by_name, name, first, is_new);
    if (entry) canonical = static_cast<char*>(entry->value);
  }
  if (!canonical) {
    *is_new = 0;
    LogFailure(state, "Failure: register_canonical_pathname()\n");
  } else if (checksum && *checksum) {
    register_canonical_in_by_checksum(state, name, checksum);
  }
  free(name);
  return canonical;
}

int set_checksum_callback(tFileOpsData* state, PyObject* cb) {
  ReplaceRef(state->checksum_cb, cb);
  return 0;
}

PyObject* get_checksum_for_pathname(tFileOpsData* state, PyObject* pathname) {
  if (state->checksum_cb == py.Py_None) return NewNone();
  Owned callback(NewRef(state->checksum_cb));
  if (PyObject* checksum = py.PyObject_CallOneArg(callback, pathname)) return checksum;
  LogFailure(state, "Failure in get_checksum_for_pathname()\n");
  py.PyErr_Clear();
  return NewNone();
}

PyObject* lookup_canonical_pathname_pystr(tFileOpsData* state, PyObject* pathname, PyObject* checksum) {
  const char* path = _pystring_to_c_string(pathname);
  if (!path) return NotText();
  if (IsPseudoName(path)) return NewRef(pathname);
  if (const char* canonical = lookup_canonical_pathname(state, path, ChecksumText(checksum))) {
    return c_string_to_pystring(canonical);
  }
  if (!py.PyErr_Occurred()) return NewNone();
  LogFailure(state, "Failure in get_canonical_pathname_pystr()\n");
  return nullptr;
}

PyObject* register_canonical_pathname_pystr(tFileOpsData* state, PyObject* pathname, PyObject* checksum) {
  const char* path = _pystring_to_c_string(pathname);
  if (!path) return NotText();
  if (IsPseudoName(path)) return c_string_to_pystring(path);
  const char* canonical = register_canonical_pathname(state, path, ChecksumText(checksum), nullptr);
  if (!canonical) return py.PyErr_Occurred() ? nullptr : py.PyErr_NoMemory();
  do_dp(state->dp_data->filenames, "Registered canonical in register_canonical_pathname_pystr()\n");
  do_dp(state->dp_data->filenames, "  pathname=%s\n", path);
  do_dp(state->dp_data->filenames, "  canonical=%s\n", canonical);
  return c_string_to_pystring(canonical);
}

}  // extern "C"
