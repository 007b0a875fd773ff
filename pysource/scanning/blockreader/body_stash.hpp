// The bodies of the scopes that were scanned on their own, each kept until its scope changes. The analysis manager has
// the one instance.
#pragma once

#include "pysource/records/namefacts/scope.hpp"
#include "pysource/scanning/blockreader/file_analysis.hpp"
#include "vexabase/destroyable/destroyable.hpp"

class CScopeDependantCache;

class CScannerBodyStash : public CDestroyable {
 public:
  static constexpr int kCacheSize = 500;

  PY_COLLECTED(CDestroyable, _fScopeDependantCache)

  void Init();
  void _destroy_impl();

  // An empty handle when the scope can't be found. With comments it is the stash's own list: only read it.
  virtual Logicals GetBody(py::Ref<CScope> scope, bool include_comments = true, bool create = true);
  virtual void SetScopeBodyInCache(py::Ref<CScope> scope, Logicals body);
  virtual Logicals _FindScope(py::Ref<CScope> scope);
  virtual Logicals _StripComments(std::vector<Logical> logical_list);
  void ForgetFile(const Location& loc);  // its lines are let go, though none has changed

  template <class T>
  struct FromPython : CDestroyable::FromPython<T> {
    PY_OVERRIDES(Logicals, GetBody, (py::Ref<CScope> scope, bool comments, bool create), (scope, comments, create))
    PY_OVERRIDES(void, SetScopeBodyInCache, (py::Ref<CScope> scope, Logicals body), (scope, body))
    PY_OVERRIDES(Logicals, _FindScope, (py::Ref<CScope> scope), (scope))
    PY_OVERRIDES(Logicals, _StripComments, (std::vector<Logical> logical_list), (logical_list))
  };

 private:
  py::Ref<CScopeDependantCache> _fScopeDependantCache;
};
