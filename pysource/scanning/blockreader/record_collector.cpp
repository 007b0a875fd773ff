#include "pysource/scanning/blockreader/record_collector.hpp"

#include <algorithm>

#include "pysource/records/namefacts/expression_text.hpp"

void RecordCollector::Add(const RecordsByName& names, const String& name, InfoBytes records) {
  const InfoBytes known = names.Get(name);
  if (!known) names.Set(name, records);
  if ((!known || known == records) && records.view().find(';') == std::string_view::npos) return;
  Gathered& gathered = gathered_[{names.get(), name}];
  gathered.names = names;
  gathered.lists.push_back(std::move(records));
}

void RecordCollector::Replace(const RecordsByName& names, const String& name, const InfoBytes& record) {
  gathered_.erase({names.get(), name});
  names.Set(name, record);
}

void RecordCollector::Flush() {
  for (auto& [key, gathered] : std::exchange(gathered_, {})) {
    const String& name = key.second;
    gathered.lists.push_back(gathered.names.Get(name));
    std::vector<std::string_view> records;
    for (const InfoBytes& list : gathered.lists)
      for (std::string_view record : NonNestedParts(list, ';')) records.push_back(record);
    std::ranges::sort(records);
    records.erase(std::unique(records.begin(), records.end()), records.end());
    gathered.names.Set(name, JoinRecordList(records));
  }
}

InfoBytes JoinRecordList(std::span<const std::string_view> records) {
  std::string text;
  for (std::string_view record : records) text.append(record) += ';';
  return InfoBytes(std::string_view(text).substr(0, text.size() - 1));
}
