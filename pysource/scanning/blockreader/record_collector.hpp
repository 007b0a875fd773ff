// Adds records to the names of derived facts. A scope may call one function hundreds of times, so what a name gets
// after its first record is only gathered, and joined once.
#pragma once

#include <absl/container/flat_hash_map.h>

#include <vector>

#include "pysource/facts/blockfacts/block_facts.hpp"

class RecordCollector {
 public:
  void Add(const RecordsByName& names, const String& name, InfoBytes records);
  void Replace(const RecordsByName& names, const String& name, const InfoBytes& record);
  // Afterwards each name has all its records, sorted and without repeats: the same facts are the same bytes, however
  // often and in whatever order they were found.
  void Flush();

 private:
  struct Gathered {
    RecordsByName names;
    std::vector<InfoBytes> lists;
  };
  absl::flat_hash_map<std::pair<const void*, String>, Gathered> gathered_;
};

InfoBytes JoinRecordList(std::span<const std::string_view> records);  // by ";", in their order
