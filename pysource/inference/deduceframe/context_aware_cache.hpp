// A cache of results of inference. A result that is found leaves its asker's context as if that had worked it out: it
// rests on the same scopes and imports, and is incomplete for the same reason.
#pragma once

#include <absl/container/flat_hash_set.h>

#include "pysource/inference/deduceframe/infer_context.hpp"
#include "vexabase/destroyable/destroyable.hpp"

class CScopeDependantCache;

// Its owner calls destroy(). Keys are whatever Python can hash: a Term, a scope, a tuple.
class CContextAwareCache : public CDestroyable {
 public:
  py::Ref<CScopeDependantCache> _fScopeDependentCache;

  PY_COLLECTED(CDestroyable, _fScopeDependentCache)

  static py::Ref<CContextAwareCache> New(const char* name, int cache_size);
  void Init(String name, int cache_size);
  void _destroy_impl();
  void Clear();

  // Empty when there is none: cache.FindCachedResult<py::Ref<CResolveResult>>(term, &ctx).
  py::Object FindCachedResult(const py::Object& key, CInferContext* parent_ctx);
  template <class Result>
  Result FindCachedResult(const py::Object& key, CInferContext* parent_ctx) {
    return py::As<Result>(FindCachedResult(key, parent_ctx));
  }
  // sub_ctx worked it out, and is not Done() yet. A result that the next asker might get whole is not stored, and takes
  // an earlier one away.
  void StoreCachedResult(const py::Object& key, const py::Object& result, CInferContext& sub_ctx,
                         bool ignore_scopes_seen = false);
  // sub_ctx has added something to a result that is stored. False when that must not be kept with it.
  bool UpdateCachedResult(const py::Object& key, const py::Object& result, CInferContext& sub_ctx);

 private:
  friend struct ContextAwareCacheFaces;

  absl::flat_hash_set<ImportSet> _fInternedImports;

  CScopeDependantCache& Entries() const;
  ImportSet InternImports(const ImportSet& imports);
  static bool IsTooIncompleteToStore(const CInferContext& ctx);
};
