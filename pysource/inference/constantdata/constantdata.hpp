// Literals of the analysed code: which answers stand for them, and which values a name or an expression can have.
#pragma once

#include "pysource/inference/constantdata/literal_support.hpp"
#include "pysource/inference/constantdata/value_finder.hpp"
