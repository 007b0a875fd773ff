// Reduces answers to what a person is shown: hints become what they denote, special forms are expanded, literals become
// instances, and a generic class that is there with subscripts isn't there without them too.
#pragma once

#include "pysource/records/namefacts/resolved_info.hpp"

class CDeduceCore;
class CInferContext;

struct ReduceOptions {
  bool keep_hints = false;  // a hint stays, in place of what it denotes
  bool keep_any = false;    // what stands for Any isn't dropped
};
Answers ReduceAnswers(CDeduceCore& engine, const Answers& resolved, ReduceOptions options, CInferContext& ctx);
