#include "watchcorehash.h"

#include <stdio.h>
#include <stdlib.h>
#include <string.h>

namespace {

constexpr uint32_t kStaticBuckets = 4;
constexpr uint32_t kGrowth = 4;
constexpr uint32_t kEntriesPerBucket = 3;

uint32_t StringIndex(const CU_HashTable* table, const void* key) {
  uint32_t hash = 0;
  for (auto* c = static_cast<const signed char*>(key); *c; ++c) hash = hash * 9 + *c;
  return hash & table->mask;
}

uint32_t ArrayIndex(const CU_HashTable* table, const void* key) {
  auto* bytes = static_cast<const signed char*>(key);
  int32_t sum = 0;
  for (int i = 0; i < table->keyType; ++i) sum += bytes[i];
  return uint32_t((int64_t(sum) * 1103515245) >> table->downShift) & table->mask;
}

void Link(CU_HashEntry* entry, CU_HashEntry** bucket) {
  entry->bucket = bucket;
  entry->next = *bucket;
  *bucket = entry;
}

// Without memory for more buckets the table stays as it is, and tries again at the next insertion.
void CU_RebuildTable(CU_HashTable* table) {
  auto** buckets = static_cast<CU_HashEntry**>(calloc(size_t(table->numBuckets) * kGrowth, sizeof(CU_HashEntry*)));
  if (!buckets) return;
  CU_HashEntry** old_buckets = table->buckets;
  uint32_t old_size = table->numBuckets;
  table->buckets = buckets;
  table->numBuckets *= kGrowth;
  table->rebuildSize *= kGrowth;
  table->downShift -= 2;
  table->mask = table->mask * kGrowth + 3;
  for (uint32_t i = 0; i < old_size; ++i) {
    for (CU_HashEntry *entry = old_buckets[i], *next; entry; entry = next) {
      next = entry->next;
      uint32_t index = table->keyType ? ArrayIndex(table, entry->key()) : StringIndex(table, entry->key());
      Link(entry, &table->buckets[index]);
    }
  }
  if (old_buckets != table->staticBuckets) free(old_buckets);
}

CU_HashEntry* Insert(CU_HashTable* table, const void* key, size_t key_size, uint32_t index) {
  auto* entry = static_cast<CU_HashEntry*>(malloc(sizeof(CU_HashEntry) + key_size));
  if (!entry) return nullptr;
  entry->table = table;
  entry->value = nullptr;
  memcpy(entry->key(), key, key_size);
  Link(entry, &table->buckets[index]);
  if (++table->numEntries >= table->rebuildSize) CU_RebuildTable(table);
  return entry;
}

CU_HashEntry* StringFindAt(CU_HashTable* table, const void* key, uint32_t index) {
  auto* text = static_cast<const char*>(key);
  for (CU_HashEntry* entry = table->buckets[index]; entry; entry = entry->next) {
    if (*entry->key() == *text && !strcmp(entry->key(), text)) return entry;
  }
  return nullptr;
}

CU_HashEntry* ArrayFindAt(CU_HashTable* table, const void* key, uint32_t index) {
  for (CU_HashEntry* entry = table->buckets[index]; entry; entry = entry->next) {
    if (!memcmp(entry->key(), key, table->keyType)) return entry;
  }
  return nullptr;
}

CU_HashEntry* CU_StringFind(CU_HashTable* table, const void* key) {
  return StringFindAt(table, key, StringIndex(table, key));
}

CU_HashEntry* CU_StringCreate(CU_HashTable* table, const void* key, int* is_new) {
  uint32_t index = StringIndex(table, key);
  CU_HashEntry* entry = StringFindAt(table, key, index);
  *is_new = !entry;
  return entry ? entry : Insert(table, key, strlen(static_cast<const char*>(key)) + 1, index);
}

CU_HashEntry* CU_ArrayFind(CU_HashTable* table, const void* key) {
  return ArrayFindAt(table, key, ArrayIndex(table, key));
}

CU_HashEntry* CU_ArrayCreate(CU_HashTable* table, const void* key, int* is_new) {
  uint32_t index = ArrayIndex(table, key);
  CU_HashEntry* entry = ArrayFindAt(table, key, index);
  *is_new = !entry;
  return entry ? entry : Insert(table, key, table->keyType, index);
}

void FreeTable(CU_HashTable* table, bool values) {
  CU_HashSearch search;
  for (CU_HashEntry* entry = CU_FirstHashEntry(table, &search); entry; entry = CU_NextHashEntry(&search)) {
    if (values) free(entry->value);
    free(entry);
  }
  if (table->buckets != table->staticBuckets) free(table->buckets);
  CU_InitHashTable(table, table->keyType);
  table->findProc = CU_BogusFind;
  table->createProc = CU_BogusCreate;
}

}  // namespace

extern "C" {

void CU_InitHashTable(CU_HashTable* table, int key_type) {
  *table = {};
  table->buckets = table->staticBuckets;
  table->numBuckets = kStaticBuckets;
  table->rebuildSize = kStaticBuckets * kEntriesPerBucket;
  table->downShift = 28;
  table->mask = kStaticBuckets - 1;
  table->keyType = key_type;
  table->findProc = key_type ? CU_ArrayFind : CU_StringFind;
  table->createProc = key_type ? CU_ArrayCreate : CU_StringCreate;
}

void CU_DeleteHashEntry(CU_HashEntry* entry) {
  CU_HashEntry** link = entry->bucket;
  while (*link != entry) link = &(*link)->next;
  *link = entry->next;
  --entry->table->numEntries;
  free(entry);
}

void CU_DeallocHashEntry(CU_HashEntry* entry) {
  free(entry->value);
  CU_DeleteHashEntry(entry);
}

void CU_DeleteHashTable(CU_HashTable* table) { FreeTable(table, false); }
void CU_DeallocHashTable(CU_HashTable* table) { FreeTable(table, true); }

CU_HashEntry* CU_FirstHashEntry(CU_HashTable* table, CU_HashSearch* search) {
  *search = {table, 0, nullptr};
  return CU_NextHashEntry(search);
}

CU_HashEntry* CU_NextHashEntry(CU_HashSearch* search) {
  while (!search->nextEntry) {
    if (search->nextIndex >= search->table->numBuckets) return nullptr;
    search->nextEntry = search->table->buckets[search->nextIndex++];
  }
  CU_HashEntry* entry = search->nextEntry;
  search->nextEntry = entry->next;
  return entry;
}

char* CU_HashStats(CU_HashTable* table) {
  constexpr uint32_t kCounted = 10;
  constexpr size_t kTextSize = 900;
  auto* text = static_cast<char*>(malloc(kTextSize));
  if (!text) return nullptr;

  uint32_t buckets_of_length[kCounted] = {}, longer = 0;
  double average_distance = 0;
  for (uint32_t i = 0; i < table->numBuckets; ++i) {
    uint32_t length = 0;
    for (CU_HashEntry* entry = table->buckets[i]; entry; entry = entry->next) ++length;
    ++(length < kCounted ? buckets_of_length[length] : longer);
    if (length) average_distance += double(length) / table->numEntries * (length + 1) / 2;
  }

  char* p = text;
  p += sprintf(p, "%d entries in table, %d buckets\n", table->numEntries, table->numBuckets);
  for (uint32_t i = 0; i < kCounted; ++i) {
    p += sprintf(p, "number of buckets with %d entries: %d\n", i, buckets_of_length[i]);
  }
  p += sprintf(p, "number of buckets with %d or more entries: %d\n", kCounted, longer);
  sprintf(p, "average search distance for entry: %.1f", average_distance);
  return text;
}

CU_HashEntry* CU_BogusFind(CU_HashTable*, const void*) { return nullptr; }
CU_HashEntry* CU_BogusCreate(CU_HashTable*, const void*, int*) { return nullptr; }

}  // extern "C"
