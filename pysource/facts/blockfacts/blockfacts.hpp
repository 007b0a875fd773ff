// What scans have learned, scope by scope: the records, the cache that holds and merges them, and caches of what is
// worked out from them.
#pragma once

#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/facts/blockfacts/dependency_set.hpp"
#include "pysource/facts/blockfacts/info_cache.hpp"
#include "pysource/facts/blockfacts/scope_dependant_cache.hpp"
