// What the scans of other files see of a scope.
#pragma once

#include "pysource/facts/blockfacts/block_facts.hpp"

// Whether two versions of a scope's facts differ at most in where its lines stand and in what it reads.
bool SayTheSame(const CBlockFacts& before, const CBlockFacts& after);

// Whether those who have read the first needn't read the second. It may also differ in what is called, and in names
// that a def keeps to itself.
bool LookTheSameFromOutside(const CBlockFacts& before, const CBlockFacts& after);
