// Reads the joined records of a name, with the prefixes that say where each is meant and when it holds.
#pragma once

#include "pysource/inference/deducecursors/cursor.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"

struct InfoEntry {
  Location loc;
  ScopeName scope_name;
  std::string_view record;  // without prefixes, with the suffix of its logical line; lives as long as the iterator
  CScope* default_scope = nullptr;

  char kind() const { return KindOf(record); }
  py::Ref<CScope> Scope() const;
};

// Passes over the entries of a kind that the filter rejects, and those whose condition is false.
//
//     for (const InfoEntry& entry : CInfoBytesIter(records, scope, engine, ctx, filter)) ...
class CInfoBytesIter : public Cursor {
 public:
  InfoBytes _fCompoundInfoBytes;
  py::Ref<CScope> _fDefaultScope;  // of entries that don't name their place
  const CKindFilter* _fPrefixFilter = nullptr;
  size_t _fNextPosition = 0;

  CInfoBytesIter() = default;
  CInfoBytesIter(InfoBytes compound_ibytes, CScope& default_scope, CDeduceCore& engine, CInferContext& ctx,
                 const CKindFilter* prefix_filter = nullptr) {
    _Init(std::move(compound_ibytes), &default_scope, &engine, &ctx, prefix_filter);
  }
  void _Init(InfoBytes compound_ibytes, CScope* default_scope, CDeduceCore* engine, CInferContext* ctx,
             const CKindFilter* prefix_filter);

  const InfoEntry* GetNext();  // null at the end; the next call overwrites it
  Position<CInfoBytesIter> begin() { return {*this}; }

  enum class State { kNotStarted, kAtEntry, kExhausted };
  State state() const { return state_; }
  const InfoEntry& current() const { return current_; }

  int VisitReferences(visitproc visit, void* arg) override;
  void DropReferences() override;

 private:
  struct Prefixes;
  bool ReadEntry();  // whether it counts
  bool ReadPrefixes(std::string_view compound, Prefixes& prefixes);
  void FindPlace(const Prefixes& prefixes);

  State state_ = State::kNotStarted;
  InfoEntry current_;
};
