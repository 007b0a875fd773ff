// Stubs define names for some versions of Python only. The records of such a block carry its condition, which the
// engine evaluates when it reads them:
//
//     if sys.version_info >= (3, 9):        if hasattr(os, "fork"):
//
// One block is followed at a time, with its else: neither an elif nor a condition nested in it.
#pragma once

#include <span>
#include <string>

#include "pysource/scanning/blockreader/per_file_info.hpp"

class SimpleConditional {
 public:
  bool Inside() const { return !condition_.empty(); }
  const std::string& Condition() const { return condition_; }
  int32_t Level() const { return level_; }  // the indentation of the block's if or else

  void Update(const CStmtSpan& logical, _CPerFileInfo& file);  // with each line of a body, before its records are taken
  void Leave() { condition_.clear(); }

 private:
  std::string condition_;
  int32_t level_ = 0;

  void EnterIf(const CStmtSpan& logical, _CPerFileInfo& file);
  void Negate();
};

// Of the tokens between "if" and ":".
bool IsSimpleCondition(std::span<const std::string_view> tokens, _CPerFileInfo& file);
bool IsSimpleConditionParsable(std::span<const std::string_view> tokens, _CPerFileInfo& file);
