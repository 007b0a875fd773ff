// The three walks of the inference engine: over the scopes that may define a name, over the records of a name, and over
// the answers that those records stand for.
//
// Native code puts an iterator on the stack, where it ends itself and only borrows the engine, the context and the
// filter:
//
//     for (const Answer& hint : CSingleResolvedIter(results, engine, ctx, hints_only)) ...
//
// The factories at the end are for Python, which gets its iterators from pools and gives them back with Done.
#pragma once

#include "pysource/inference/deducecursors/block_facts_iter.hpp"
#include "pysource/inference/deducecursors/info_bytes_iter.hpp"
#include "pysource/inference/deducecursors/single_resolved_iter.hpp"

py::Ref<CInfoBytesIter> InfoBytesIter(InfoBytes compound_ibytes, CScope* default_scope, CDeduceCore* engine,
                                      CInferContext* ctx, CKindFilter* prefix_filter = nullptr);
py::Ref<CSingleResolvedIter> SingleResolvedIter(InfoBytes compound_ibytes, CScope* default_scope, CDeduceCore* engine,
                                                CInferContext* ctx, CKindFilter* prefix_filter = nullptr);
py::Ref<CSingleResolvedIter> SingleResolvedIterForLookupResults(const LookupResults& lookup_results,
                                                                CDeduceCore* engine, CInferContext* ctx,
                                                                CKindFilter* prefix_filter = nullptr);
py::Ref<CSingleResolvedIter> ClearedSingleResolvedIter();
py::Ref<CBlockFactsIter> BlockFactsIter(CScope* scope, CDeduceCore* engine, CInferContext* ctx, ScopeWalk walk);

extern py::Variable kExhaustedIterValue;  // what GetNext gives Python at the end
