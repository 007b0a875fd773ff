// What is undone on every way out of a block: a count of nesting here, anything else by absl::Cleanup.
#pragma once

#include <absl/cleanup/cleanup.h>

// Counts one level of a recursion while it lives.
template <class Count>
class OneDeeper {
 public:
  explicit OneDeeper(Count& depth) : depth_(++depth) {}
  OneDeeper(const OneDeeper&) = delete;
  ~OneDeeper() { --depth_; }

 private:
  Count& depth_;
};
