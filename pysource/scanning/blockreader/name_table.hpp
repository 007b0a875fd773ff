// What a scan has found about the names of a scope, until it is made into the dictionary of the scope's facts.
#pragma once

#include <absl/container/flat_hash_map.h>
#include <absl/container/inlined_vector.h>

#include <array>
#include <memory_resource>
#include <optional>
#include <vector>

#include "pysource/text/handles.hpp"

class NameTable {
 public:
  enum Use { kSet, kGet, kTypeHint, kUses };
  static constexpr Py_ssize_t kBeforeBody = -1;  // where parameters and a module's standard names are set

  // Both copy the texts.
  void AddRecord(std::string_view name, std::string_view record);
  void NoteUse(std::string_view name, Use use, Py_ssize_t logical_index);  // the first of each use counts
  bool HasUse(std::string_view name, Use use) const;

  // For each name its records, sorted and without repeats, then where it is first set, read and hinted:
  // "R1;R2;:n3;:g5". Names with records come first, the others by their first use. The table is empty afterwards.
  py::DictOf<String, InfoBytes> Finalize();

 private:
  static constexpr size_t kUsualNames = 12;
  struct Entry {
    std::string_view name;
    absl::InlinedVector<std::string_view, 2> records;
    std::array<std::optional<Py_ssize_t>, kUses> first;
    bool written = false;
  };
  std::pmr::monotonic_buffer_resource texts_;
  std::vector<Entry> entries_;
  absl::flat_hash_map<std::string_view, size_t> index_;
  std::vector<size_t> with_records_, with_use_[kUses];  // entries, in the order in which they got the first

  std::string_view Keep(std::string_view text);
  size_t EntryOf(std::string_view name);
  static void Write(Entry& entry, std::string& out);
};
