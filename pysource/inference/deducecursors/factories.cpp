/*
 * Makes the iterators that Python holds. A factory takes one from the pool of its type, calls Keep
 * so that the engine, context and filter outlive the walk, and then starts it with an _Init
 * method, which stores only borrowed pointers to them.
 */
#include "pysource/inference/deducecursors/deducecursors.hpp"
#include "pysource/inference/deducecursors/pools.hpp"

py::Variable kExhaustedIterValue;

py::Ref<CInfoBytesIter> InfoBytesIter(InfoBytes compound_ibytes, CScope* default_scope, CDeduceCore* engine,
                                      CInferContext* ctx, CKindFilter* prefix_filter) {
  auto iter = TakeFromPool<CInfoBytesIter>();
  iter->Keep(engine, ctx, prefix_filter);
  iter->_Init(std::move(compound_ibytes), default_scope, engine, ctx, prefix_filter);
  return iter;
}

// Only takes one from the pool: the caller has to call Keep and start it, as the two factories
// below do.
py::Ref<CSingleResolvedIter> ClearedSingleResolvedIter() { return TakeFromPool<CSingleResolvedIter>(); }

py::Ref<CSingleResolvedIter> SingleResolvedIter(InfoBytes compound_ibytes, CScope* default_scope, CDeduceCore* engine,
                                                CInferContext* ctx, CKindFilter* prefix_filter) {
  auto iter = ClearedSingleResolvedIter();
  iter->Keep(engine, ctx, prefix_filter);
  iter->_Init(std::move(compound_ibytes), default_scope, engine, ctx, prefix_filter);
  return iter;
}

py::Ref<CSingleResolvedIter> SingleResolvedIterForLookupResults(const LookupResults& lookup_results,
                                                                CDeduceCore* engine, CInferContext* ctx,
                                                                CKindFilter* prefix_filter) {
  auto iter = ClearedSingleResolvedIter();
  iter->Keep(engine, ctx, prefix_filter);
  iter->_InitWithNameLookupResults(lookup_results, engine, ctx, prefix_filter);
  return iter;
}

py::Ref<CBlockFactsIter> BlockFactsIter(CScope* scope, CDeduceCore* engine, CInferContext* ctx, ScopeWalk walk) {
  auto iter = TakeFromPool<CBlockFactsIter>();
  // Has to come before _Init, which asks IsHeldByPython while it sets up the walk: for Python the
  // pending facts are worked out at once and not put off.
  iter->Keep(engine, ctx);
  iter->_Init(scope, engine, ctx, std::move(walk));
  return iter;
}
