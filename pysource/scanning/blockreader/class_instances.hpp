// The facts of a class's instances: the class's own names, and what its methods set through their first parameter.
#pragma once

#include "pysource/text/handles.hpp"

class CBlockFacts;

// Takes primary facts, and sorts the list.
py::Ref<CBlockFacts> CreateClassInstInfo(CBlockFacts& cls_info, py::ListOf<py::Ref<CBlockFacts>> method_info_list,
                                         String scan_name);
ScopeName _MethodInfoSortKey(CBlockFacts& method_info);
