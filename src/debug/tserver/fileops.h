// Canonical pathnames. One source file reaches the debugged process under many names: relative, through links, as its
// compiled file, as a copy elsewhere. Every name is mapped to the first one that was registered for the same file,
// found by name, by where links lead, by device and inode, or by a checksum of the contents.
//
// C texts that are returned belong to the state and live as long as it does, absolute names until the program asks for
// the same relative one in another folder.
#pragma once

#include <sys/stat.h>

#include "dprintf.h"
#include "watchcorehash.h"

struct tFileOpsData {
  CU_HashTable absname_table;
  CU_HashTable real_names;
  CU_HashTable failed_stat_table;
  CU_HashTable stat_table;
  CU_HashTable canonical_by_unique_number;
  CU_HashTable canonical_by_name;
  CU_HashTable canonical_by_real_name;
  CU_HashTable canonical_by_checksum;
  PyObject* checksum_cb;
  tDPData* dp_data;
};

struct tUniqueFileNumber {
  uint64_t device;
  uint64_t inode;

  bool operator==(const tUniqueFileNumber&) const = default;
};

extern "C" {

extern int16_t gUseCanonicalPathnames;

// stat(), also where the C library has it under its old name only.
int stat_file(const char* path, struct stat* result);

tFileOpsData* create_file_ops_data(tDPData* dp);
void destroy_file_ops_data(tFileOpsData* state);

const char* get_absname(tFileOpsData* state, const char* path);
bool get_unique_file_number(tFileOpsData* state, const char* path, tUniqueFileNumber* number);
void prune_py_c_or_o(char* path);
int samefile(tFileOpsData* state, const char* a, const char* b);

const char* lookup_canonical_pathname(tFileOpsData* state, const char* path, const char* checksum);
const char* register_canonical_pathname(tFileOpsData* state, const char* path, const char* checksum, int* is_new);

int set_checksum_callback(tFileOpsData* state, PyObject* cb);
PyObject* get_checksum_for_pathname(tFileOpsData* state, PyObject* pathname);

// For callers that hold Python texts. A name like "<string>" stands for itself.
PyObject* lookup_canonical_pathname_pystr(tFileOpsData* state, PyObject* pathname, PyObject* checksum);
PyObject* register_canonical_pathname_pystr(tFileOpsData* state, PyObject* pathname, PyObject* checksum);

}  // extern "C"
