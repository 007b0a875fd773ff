// The arguments of a call or the parameters of a def, which records keep as text, as syntax nodes again.
#pragma once

#include "pysource/records/syntaxlens/arguments.hpp"

struct ArgumentNodes {
  py::Ref<CNode> tree;  // keeps them alive
  ArgInfoList args;
};

// Of the text between the parentheses. None when it doesn't parse as such.
std::optional<ArgumentNodes> _ParseArgsToNodes(std::string_view args_text, bool defining = false);
