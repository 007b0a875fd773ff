#include "pysource/records/placestash/placestash.hpp"

static void Start(py::Module& m) {
  py::Import("vexabase.destroyable");  // has the base class
  py::Class<CPlaceStash>(m, "CPlaceStash")
      .Extends<CDestroyable>()
      .Init<&CPlaceStash::Init>({{"ana_mgr"}})
      .Method<&CPlaceStash::Clear>("Clear")
      .Method<[](CPlaceStash& stash) { stash.Clear(); }>("_CB_ImportResolutionChanged")
      .Method<&CPlaceStash::_destroy_impl>("_destroy_impl")
      .Method<&CPlaceStash::IsBuiltinLoc>("IsBuiltinLoc", {{"loc"}})
      .Method<&CPlaceStash::IsTypingLoc>("IsTypingLoc", {{"loc"}})
      .Method<&CPlaceStash::GetBuiltinLoc>("GetBuiltinLoc")
      .Method<&CPlaceStash::GetTypingLoc>("GetTypingLoc")
      .Method<&CPlaceStash::IsTypeshedPyi>("IsTypeshedPyi", {{"loc"}})
      .Method<&CPlaceStash::IsStdlibModule>("IsStdlibModule", {{"loc"}})
      .Method<&CPlaceStash::GetPrimaryLocation>("GetPrimaryLocation", {{"loc"}})
      .Method<&CPlaceStash::GetPrimaryLocForImportName>("GetPrimaryLocForImportName", {{"name"}})
      .ReadOnly<&CPlaceStash::fAnalysisFactory>("fAnalysisFactory")
      .Done();
  m.Function<&_InvalidateLocCache>("_InvalidateLocCache", {{"obj"}});
  m.Function<[] {
    py::Ref<CPlaceStash> stash = GetLocCache();
    return stash->fAnalysisFactory ? stash : MakeUnattachedStash();
  }>("GetLocCache");
  m.Entry<&GetLocCache>("GetLocCache");
  m.Add("namefacts", py::Import("pysource.namefacts"));
}

PY_MODULE(pysource, placestash, Start)
