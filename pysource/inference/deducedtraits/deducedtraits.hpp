// Details: what is known of a class, def or type alias as a whole, merged from its source and its stub, and the store
// that makes and keeps them.
#pragma once

#include "pysource/inference/deducedtraits/details.hpp"
#include "pysource/inference/deducedtraits/details_store.hpp"
