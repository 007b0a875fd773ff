// The frame of every inference: the context of a question, the cache that respects it, and the result.
#pragma once

#include "pysource/inference/deduceframe/context_aware_cache.hpp"
#include "pysource/inference/deduceframe/infer_context.hpp"
#include "pysource/inference/deduceframe/resolve_result.hpp"
