// Walks the facts of the scopes that may define a name, in the order in which Python resolves it.
#pragma once

#include "pysource/inference/deducecursors/cursor.hpp"
#include "pysource/records/namefacts/scope.hpp"

class CBlockFacts;

struct ScopeWalk {
  bool include_builtins = false;   // not with attrib_resolution
  bool attrib_resolution = false;  // the attributes of the leaf, in place of the names that are visible in it
  bool leaf_only = false;          // the leaf, and what its star imports and its package bring in
  bool skip_import_star = false;
  Location fallback_leaf_loc;  // tried for a scope that the leaf's own file lacks
};

// Names: the leaf, the scopes around it, the module, the builtins. Attributes: the object, its bases, its type.
//
//     CBlockFactsIter scopes(leaf, engine, ctx, {.include_builtins = true});
//     for (const py::Ref<CBlockFacts>& facts : scopes)
//       if (facts && scopes.fCurrIncludeNames) ...
class CBlockFactsIter final : public Cursor {
 public:
  // At its end the iterator clears itself, these too.
  py::Ref<CScope> fLeafScope;
  bool fLeafIsInstance = false;
  bool fLeafIsClass = false;
  bool fLeafIsDefLine = false;
  Location fFallbackLeafLoc;

  py::Ref<CBlockFacts> fCurrBlockFacts;  // empty for a scope without facts, which is not the end
  bool fCurrIncludeNames = false;        // a class around a def shows it only its type parameters
  bool fCurrIncludeTypeParams = false;

  CBlockFactsIter() = default;
  CBlockFactsIter(CScope& scope, CDeduceCore& engine, CInferContext& ctx, ScopeWalk walk) {
    _Init(&scope, &engine, &ctx, std::move(walk));
  }
  void _Init(CScope* scope, CDeduceCore* engine, CInferContext* ctx, ScopeWalk walk);

  const py::Ref<CBlockFacts>* GetNext();  // fCurrBlockFacts; null at the end
  Position<CBlockFactsIter> begin() { return {*this}; }

  int VisitReferences(visitproc visit, void* arg) override;
  void DropReferences() override;
};
