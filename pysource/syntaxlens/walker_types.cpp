// The walkers as Python types.
#include "pysource/syntaxlens/syntaxlens.hpp"

// Python builds a CDispatchWalker from a dispatch_dict and then calls Walk on it.
void AddWalkers(py::Module& m) {
  py::Class<CDispatchWalker>(m, "CDispatchWalker")
      .Open()
      .Init<&CDispatchWalker::Init>({{"dispatch_dict"}})
      .Method<&CDispatchWalker::Walk>("Walk", {{"node"}, {"logical"}, {"first_in_def"}})
      .Done();
}
