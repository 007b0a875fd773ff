#include "names.h"

#include <string.h>

#include "watchcorehash.h"

const char* intern_name(const char* name) {
  static CU_HashTable names;
  if (!name) return nullptr;
  if (!names.findProc) CU_InitHashTable(&names, 0);
  int is_new;
  CU_HashEntry* entry = names.createProc(&names, name, &is_new);
  return entry ? entry->key() : nullptr;
}

bool is_bracketed_name(const char* name) {
  size_t length = strlen(name);
  return length > 0 && name[0] == '<' && name[length - 1] == '>';
}

bool is_shell_filename(const char* name) {
  constexpr char kShell[] = "x-vexaide-python-shell://";
  return strncmp(name, kShell, sizeof(kShell) - 1) == 0;
}

bool is_pseudo_name(const char* name) {
  if (strncmp(name, "<frozen ", 8) == 0) return false;  // found through its module
  return !*name || is_bracketed_name(name) || is_shell_filename(name);
}
