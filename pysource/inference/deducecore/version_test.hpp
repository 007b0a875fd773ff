// Evaluates a test of the interpreter's version once the version stands in it: "(3, 12, 1)[:2] >= (3, 8)".
#pragma once

#include <optional>
#include <string_view>

// Only constants, tuples, signs, comparisons, "not", "and", "or", indices and slices are read, so nothing that a file
// holds can be run. None for any other text, and where Python would raise.
std::optional<bool> EvaluateVersionTest(std::string_view text);
