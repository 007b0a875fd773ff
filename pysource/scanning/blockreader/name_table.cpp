#include "pysource/scanning/blockreader/name_table.hpp"

#include <algorithm>

#include "pysource/records/namefacts/record_kinds.hpp"

void NameTable::AddRecord(std::string_view name, std::string_view record) {
  const size_t i = EntryOf(name);
  if (entries_[i].records.empty()) with_records_.push_back(i);
  entries_[i].records.push_back(Keep(record));
}

void NameTable::NoteUse(std::string_view name, Use use, Py_ssize_t logical_index) {
  const size_t i = EntryOf(name);
  if (entries_[i].first[use]) return;
  entries_[i].first[use] = logical_index;
  with_use_[use].push_back(i);
}

bool NameTable::HasUse(std::string_view name, Use use) const {
  auto found = index_.find(name);
  return found != index_.end() && entries_[found->second].first[use];
}

py::DictOf<String, InfoBytes> NameTable::Finalize() {
  auto names = py::DictOf<String, InfoBytes>::New();
  std::string text;
  for (std::vector<size_t>* order : {&with_records_, &with_use_[kSet], &with_use_[kGet], &with_use_[kTypeHint]})
    for (size_t i : std::exchange(*order, {})) {
      Entry& entry = entries_[i];
      if (std::exchange(entry.written, true)) continue;
      text.clear();
      Write(entry, text);
      names.Set(String(entry.name), InfoBytes(text));
    }
  index_.clear();
  entries_.clear();
  texts_.release();
  return names;
}

void NameTable::Write(Entry& entry, std::string& out) {
  std::ranges::sort(entry.records);
  entry.records.erase(std::unique(entry.records.begin(), entry.records.end()), entry.records.end());
  for (std::string_view record : entry.records) out.append(record) += ';';
  const std::string_view prefixes[kUses] = {kSetPrefix, kGetPrefix, kSetTypeHintPrefix};
  for (int use = 0; use < kUses; ++use)
    if (entry.first[use]) out.append(prefixes[use]).append(std::to_string(*entry.first[use])) += ';';
  out.pop_back();
}

std::string_view NameTable::Keep(std::string_view text) {
  auto* copy = static_cast<char*>(texts_.allocate(text.size(), 1));
  return {copy, text.copy(copy, text.size())};
}

size_t NameTable::EntryOf(std::string_view name) {
  if (auto found = index_.find(name); found != index_.end()) return found->second;
  if (entries_.empty()) {
    entries_.reserve(kUsualNames);
    index_.reserve(kUsualNames);
  }
  Entry& entry = entries_.emplace_back();
  entry.name = Keep(name);
  return index_[entry.name] = entries_.size() - 1;
}
