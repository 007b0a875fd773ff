// The chained hash table behind all tables of the debugger modules. It needs no interpreter. Keys are NUL-terminated
// strings (key type 0) or arrays of exactly `keyType` bytes; values are pointers that the caller owns.
//
// Look up and insert through the table's own procedures, so that a deleted table answers every call with null:
//   CU_HashEntry* entry = table.findProc(&table, key);
//   int is_new; entry = table.createProc(&table, key, &is_new); entry->value = ...;
#pragma once

#include <stdint.h>

struct CU_HashEntry;

struct CU_HashTable {
  CU_HashEntry** buckets;
  CU_HashEntry* staticBuckets[4];
  uint32_t numBuckets;
  uint32_t numEntries;
  uint32_t rebuildSize;  // the table grows when it has this many entries
  uint32_t downShift;
  uint32_t mask;
  int32_t keyType;
  CU_HashEntry* (*findProc)(CU_HashTable* table, const void* key);
  CU_HashEntry* (*createProc)(CU_HashTable* table, const void* key, int* is_new);
};

struct CU_HashEntry {
  CU_HashEntry* next;
  CU_HashTable* table;
  CU_HashEntry** bucket;
  void* value;

  // The key's bytes lie behind the entry, in the same allocation.
  char* key() { return reinterpret_cast<char*>(this + 1); }
};

struct CU_HashSearch {
  CU_HashTable* table;
  uint32_t nextIndex;
  CU_HashEntry* nextEntry;
};

extern "C" {

void CU_InitHashTable(CU_HashTable* table, int key_type);
void CU_DeleteHashEntry(CU_HashEntry* entry);
void CU_DeleteHashTable(CU_HashTable* table);

// The same, and the values, which malloc() gave, are freed as well.
void CU_DeallocHashEntry(CU_HashEntry* entry);
void CU_DeallocHashTable(CU_HashTable* table);

// The entry just returned may be deleted; nothing may be inserted during a search.
CU_HashEntry* CU_FirstHashEntry(CU_HashTable* table, CU_HashSearch* search);
CU_HashEntry* CU_NextHashEntry(CU_HashSearch* search);

// A text about the table's shape that the caller frees.
char* CU_HashStats(CU_HashTable* table);

CU_HashEntry* CU_BogusFind(CU_HashTable* table, const void* key);
CU_HashEntry* CU_BogusCreate(CU_HashTable* table, const void* key, int* is_new);

}  // extern "C"
