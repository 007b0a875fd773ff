// The line that defines a scope and the lines of its body, found by indentation and kept until the owner clears them.
#pragma once

#include <absl/container/flat_hash_map.h>

#include "pysource/facts/blockcontentstash/lines.hpp"
#include "vexabase/destroyable/destroyable.hpp"

using HeaderPositions = absl::flat_hash_map<ScopeName, Py_ssize_t>;  // in a body, by the local name: "f|0|"

class CBlockContentStash final : public CDestroyable {
 public:
  Lines _fLogicalList;  // the owner's
  py::DictOf<ScopeName, Lines> _fBlockContentStash, _fScopeBodyWithCommentsCache;
  py::DictOf<ScopeName, Line> _fScopeDefCache;

  PY_COLLECTED(CDestroyable, _fLogicalList, _fBlockContentStash, _fScopeBodyWithCommentsCache, _fScopeDefCache)

  void Init(const Lines& logical_list);
  void _destroy_impl();

  // Names may lack their indices; an unknown one is a KeyError. A body has the headers of the classes and defs in it,
  // but not their bodies. It is shared: not to be changed.
  Lines GetBodyOfScope(const ScopeName& scope_name, bool include_comments = false);
  Line GetScopeDef(const ScopeName& scope_name);          // empty for the module
  void Clear(const std::vector<ScopeName>& scope_names);  // with their indices; "*" is all

  Line _FindScopeDef(const ScopeName& scope_name);
  Lines _FindBodyOfScopeDef(const Line& scope_def, bool include_comments) const;

 private:
  absl::flat_hash_map<ScopeName, HeaderPositions> header_positions_;  // by the scope whose body it is
};
