#include "pysource/facts/blockfacts/outside_view.hpp"

#include <absl/strings/ascii.h>

#include <algorithm>
#include <charconv>
#include <map>
#include <set>
#include <string>

#include "pysource/records/namefacts/namefacts.hpp"

namespace {

using Names = std::set<std::string, std::less<>>;

std::string_view RootOf(std::string_view name) { return name.substr(0, name.find_first_of(".[")); }
bool IsOnlyRead(char kind) { return kind == kGetKind || kind == kWithinExprKind; }

// The file and the scope that a record of another scope begins with, each with its space.
std::string_view PlaceOf(std::string_view record) {
  size_t end = 0;
  for (char kind; kind = KindOf(record.substr(end)), kind == kSpecificScopeKind || kind == kSpecificUrlKind;)
    end = std::min(record.find(' ', end), record.size() - 1) + 1;
  return record.substr(0, end);
}

void AddWords(std::string_view text, Names& words) {
  auto is_part = [](char c) { return c == '_' || (c & 0x80) || absl::ascii_isalnum(c); };
  for (auto at = text.begin(); at != text.end();) {
    const auto begin = std::find_if(at, text.end(), is_part);
    at = std::find_if_not(begin, text.end(), is_part);
    if (begin != at) words.emplace(begin, at);
  }
}

// A def is seen through what it gives and passes on, and through what it sets elsewhere. Without a set, all names are.
std::optional<Names> NamesSeen(const CBlockFacts& info) {
  if (!IsDefKind(info.scope_kind)) return {};
  Names seen, found{"", "return", "yield"};
  if (info.inst_type_equivs)
    for (auto [name, records] : info.inst_type_equivs) AddWords(records, found);
  std::multimap<std::string_view, std::string_view> records_by_root;
  for (auto [name, records] : info.type_equivs) {
    if (InfoDefinesScope(records)) return {};  // which may read any of them
    const std::string_view root = RootOf(name.view());
    for (std::string_view record : NonNestedParts(records, ';')) {
      const char kind = KindOf(record);
      if (IsOnlyRead(kind)) continue;
      records_by_root.emplace(root, record);
      const bool reaches_out = root != name.view() || root.starts_with(':') || kind == kCalledKind ||
                               kind == kGlobalKind || kind == kNonlocalKind;
      if (reaches_out) found.emplace(root);
    }
  }
  while (!found.empty()) {
    const auto added = seen.insert(found.extract(found.begin()));
    if (!added.inserted) continue;
    const auto [begin, end] = records_by_root.equal_range(*added.position);
    for (auto at = begin; at != end; ++at) AddWords(at->second, found);
  }
  return seen;
}

// Each record with its name. In place of its line stands how many of the others' lines are above.
std::vector<std::string> RecordsSeen(const CBlockFacts& info, const Names* seen, bool with_calls) {
  struct Record {
    std::string text;
    std::string_view counted_in;  // the scope by which its line is counted, if that is another
    int line;
  };
  std::vector<Record> records;
  std::map<std::string_view, std::vector<int>> lines;
  auto collect = [&](const RecordsByName& names, std::string_view mark) {
    if (names.empty()) return;
    for (auto [name, joined] : names) {
      if (seen && !seen->contains(RootOf(name.view()))) continue;
      for (std::string_view record : NonNestedParts(joined, ';')) {
        const std::string_view counted_in = PlaceOf(record);
        const char kind = KindOf(record.substr(counted_in.size()));
        if (IsOnlyRead(kind) || (kind == kCalledKind && !with_calls)) continue;
        size_t end = record.find_last_not_of("-0123456789") + 1;
        const std::string_view said = record.substr(0, end);
        if (!said.ends_with(":L") && !said.ends_with(":n") && !said.ends_with(":H")) end = record.size();
        int line = kUnknownLogicalIndex;
        std::from_chars(record.data() + end, record.data() + record.size(), line);
        std::string text(mark);
        ((text += name.view()) += ' ') += record.substr(0, end);
        records.push_back({std::move(text), counted_in, line});
        lines[counted_in].push_back(line);
      }
    }
  };
  collect(info.type_equivs, "");
  collect(info.inst_type_equivs, ".");

  for (auto& [scope, of_scope] : lines) {
    std::ranges::sort(of_scope);
    of_scope.erase(std::unique(of_scope.begin(), of_scope.end()), of_scope.end());
  }
  std::vector<std::string> view;
  for (Record& record : records) {
    const std::vector<int>& of_scope = lines[record.counted_in];
    view.push_back(record.text + std::to_string(std::ranges::lower_bound(of_scope, record.line) - of_scope.begin()));
  }
  std::ranges::sort(view);
  return view;
}

bool AreAlike(const CBlockFacts& before, const CBlockFacts& after, const Names* seen, bool with_calls) {
  return before.does_not_exist == after.does_not_exist &&
         std::string_view(before.scope_ibytes) == std::string_view(after.scope_ibytes) &&
         RecordsSeen(before, seen, with_calls) == RecordsSeen(after, seen, with_calls);
}

}  // namespace

bool SayTheSame(const CBlockFacts& before, const CBlockFacts& after) { return AreAlike(before, after, nullptr, true); }

bool LookTheSameFromOutside(const CBlockFacts& before, const CBlockFacts& after) {
  const std::optional<Names> seen = NamesSeen(before);
  return AreAlike(before, after, seen ? &*seen : nullptr, false);
}
