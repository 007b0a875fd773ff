// Walks the facts of the scopes that may define a name, in the order in which Python resolves it.
#pragma once

#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/inference/deducecursors/cursor.hpp"
#include "pysource/records/namefacts/scope.hpp"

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
//     for (const Facts& facts : scopes)
//       if (facts && scopes.fCurrIncludeNames) ...
class CBlockFactsIter final : public Cursor {
 public:
  // At its end the iterator clears itself, these too.
  py::Ref<CScope> fLeafScope;
  bool fLeafIsInstance = false;
  bool fLeafIsClass = false;
  bool fLeafIsDefLine = false;
  Location fFallbackLeafLoc;

  Facts fCurrBlockFacts;           // empty for a scope without facts, which is not the end
  bool fCurrIncludeNames = false;  // a class around a def shows it only its type parameters
  bool fCurrIncludeTypeParams = false;

  CBlockFactsIter() = default;
  CBlockFactsIter(CScope& scope, CDeduceCore& engine, CInferContext& ctx, ScopeWalk walk) {
    _Init(&scope, &engine, &ctx, std::move(walk));
  }
  void _Init(CScope* scope, CDeduceCore* engine, CInferContext* ctx, ScopeWalk walk);

  const Facts* GetNext();  // fCurrBlockFacts; null at the end
  Position<CBlockFactsIter> begin() { return {*this}; }

  int VisitReferences(visitproc visit, void* arg) override;
  void DropReferences() override;
  static void Register(py::Module& m);

 private:
  template <class T>
  struct Queue {
    absl::InlinedVector<T, 4> items;
    size_t taken = 0;
    bool begun = false;  // Python tells a list that is used up from none

    bool empty() const { return taken == items.size(); }
    void Push(T item) { begun = true, items.push_back(std::move(item)); }
    T Pop() { return std::move(items[taken++]); }
    void Clear() { items.clear(), taken = 0, begun = false; }
  };

  // What follows the pending facts, but is worked out only when the walk gets there: most lookups end before, and a
  // star import can mean a scan.
  struct Later {
    Facts extras_of;  // its star imports and its package; when empty, the type of the leaf
    bool is_def = false;
  };

  // A module whose names are in the order already, as far as a chain of __all__ lists let them through.
  struct Seen {
    Location loc;
    bool is_package_dir = false;  // not the module's names, but those of its package's folder
    py::SetOf<String> only = {};  // an empty handle: all
  };

  void _InitNonBlank();
  void Clear() { _Init(nullptr, nullptr, nullptr, {}); }
  const Facts* HandOut(Facts facts, bool include_names, bool include_type_params);
  const Facts* NextLexicalScope();
  std::pair<py::Ref<CScope>, Facts> _GetNextScope(CScope& scope);
  Facts _FetchScope(CScope& scope, bool add_extra);
  bool _IsDefScope(CBlockFacts& block_facts);
  void _AddToPendingList(const Facts& info, bool add_extra);
  void Defer(Later later);
  void CatchUp(const Later& later);

  // star_imports.cpp
  void _AddExtraToPendingList(CBlockFacts& info);
  void _AddImportStarInfoToExtraList(CBlockFacts& info, int depth = 0);
  Facts _GetBlockFactsForImportStar(const Location& imp_loc, CBlockFacts& info);
  void _AddImplicitPackageInfoToExtraList(const Location& init_loc);
  void NoteMissingImportStar();
  bool Enter(Seen module);  // whether it brings anything new

  // base_scopes.cpp
  void _AddInstanceScopesToExtraList(CScope& leaf_scope, const Location& fallback_leaf_loc);
  void _AddNonInstanceScopeBasesToExtraList(bool is_def);
  void _InitForClassAttribResolution(const Facts& maybe_leaf_info);

  static CScope& ScopeOf(const CBlockFacts& facts) { return facts.key.For("for_scope").for_scope.For("loc"); }
  CScope& Leaf() const { return fLeafScope.For("loc"); }

  bool _fIncludeBuiltins = false;
  bool _fAttribResolution = false;
  bool _fLeafOnly = false;
  bool _fSkipImportStar = false;
  bool _fLexicalDefSeen = false;
  py::Ref<CScope> _fNextScope;  // of the lexical walk
  Facts _fInfoForNextScope;     // fetched ahead; the pending ones wait for it
  Queue<Facts> _fPendingNextInfoList;
  Queue<Later> later_;
  Queue<py::Ref<CScope>> _fRemainingClassScopeList;
  absl::InlinedVector<Seen, 4> _fPairsSeen;
};
