// Names that a scope has without defining them: those of its star imports, and the modules of its package.
#include <map>

#include "pysource/facts/blockfacts/block_facts.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/deducecursors.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/records/placestash/placestash.hpp"

namespace {

using Names = py::SetOf<String>;  // an empty handle stands for all

constexpr int kMaxImportStarDepth = 100;

InfoBytes StarImportsOf(CBlockFacts& facts) { return facts.GetInfoBytes(String::Constant<"*">()); }

bool Includes(const Names& wider, const Names& names) {
  if (!wider || wider.get() == names.get()) return true;
  return names && py::Check(PyObject_RichCompareBool(names.get(), wider.get(), Py_LE));
}

Names Intersection(const Names& a, const Names& b) {
  return a && b ? Names(py::Object::Take(PyNumber_And(a.get(), b.get()))) : a ? a : b;
}

}  // namespace

void CBlockFactsIter::_AddExtraToPendingList(CBlockFacts& info) {
  if (!_fSkipImportStar && StarImportsOf(info)) _AddImportStarInfoToExtraList(info);
  if (ScopeOf(info).IsTopLevelModule()) _AddImplicitPackageInfoToExtraList(ScopeOf(info).loc);
}

// The last module that brings a name binds it. Each is followed by its own star imports and its package, depth first.
void CBlockFactsIter::_AddImportStarInfoToExtraList(CBlockFacts& info, int depth) {
  static const CKindFilter& kFromImportOnly = *new CKindFilter{kFromImportPrefix};
  InfoBytes star_imports = StarImportsOf(info);
  py::Assert(bool(star_imports));
  _fPendingNextInfoList.begun |= bool(star_imports);
  py::Ref<CScope> importer = ScopeOf(info).ModuleScope();

  // Records are sorted by text, and so are those of one line. Those of a source have the say before those of its stub.
  std::multimap<std::pair<bool, Py_ssize_t>, String> modules;
  for (const InfoEntry& entry : CInfoBytesIter(star_imports, *importer, Engine(), Context(), &kFromImportOnly))
    if (TextPiece module = PackedOps().UnpackFromImport(entry.record).first; !module.IsNone())
      modules.emplace(std::pair(entry.loc == importer->loc, PackedOps().GetLogicalIndex(entry.record)), module);

  for (const auto& [_, module] : modules | std::views::reverse) {
    Location loc = Engine().GetLocForNameInImportNamespace(module, importer->loc, &Context());
    if (!loc) {
      // The library imports both, and every platform lacks one.
      bool is_expected = (module == "nt" || module == "posix") && Engine().Places().IsStdlibModule(importer->loc);
      if (!is_expected) NoteMissingImportStar();
    } else if (depth == kMaxImportStarDepth) {
      NoteMissingImportStar();
    } else if (Enter({.loc = loc, .only = info.import_all_set})) {
      Facts view = _GetBlockFactsForImportStar(loc, info);
      _fPendingNextInfoList.Push(view);
      if (view && !_fSkipImportStar && StarImportsOf(*view)) _AddImportStarInfoToExtraList(*view, depth + 1);
      _AddImplicitPackageInfoToExtraList(loc);
    }
  }
}

void CBlockFactsIter::NoteMissingImportStar() {
  Context().MarkAsIncomplete(CInferContext::kMissingImportStar);
  _fPendingNextInfoList.Push({});
}

// A module that came in through a narrow __all__ may come again through a wider one. The ways to it can be many, so
// that is done only while there is time.
bool CBlockFactsIter::Enter(Seen module) {
  bool comes_again = false;
  for (const Seen& seen : _fPairsSeen) {
    if (seen.loc != module.loc || seen.is_package_dir != module.is_package_dir) continue;
    if (Includes(seen.only, module.only)) return false;
    comes_again = true;
  }
  if (comes_again && Context().OutOfTime()) return false;
  _fPairsSeen.push_back(std::move(module));
  return true;
}

Facts CBlockFactsIter::_GetBlockFactsForImportStar(const Location& imp_loc, CBlockFacts& info) {
  Facts module = Engine().GetBlockFacts(*GlobalScope(imp_loc), Context());
  if (!module) return {};
  Names exported = Engine()._GetAllValueForLoc(imp_loc, module.native(), Context());
  return module->ImportStarCopy(Intersection(info.import_all_set, exported));
}

void CBlockFactsIter::_AddImplicitPackageInfoToExtraList(const Location& init_loc) {
  CPlaceStash& places = Engine().Places();
  if (places.GetImplicitImportPairs(init_loc).empty() || !Enter({.loc = init_loc, .is_package_dir = true})) return;
  if (Facts package = places.GetImplicitPackageInfo(init_loc)) _fPendingNextInfoList.Push(std::move(package));
  else if (py::gAssertions) py::Raise(PyExc_AssertionError, "%S", init_loc.OrNone());
}
