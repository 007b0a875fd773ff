/*
 * Registers CPlaceStash as a Python class and adds GetLocCache and the pysource.namefacts module
 * beside it. IsTypingLoc and GetPrimaryLocForImportName are not registered, so this class offers
 * them to C++ callers alone.
 */
#include "pysource/placestash/placestash.hpp"

static void Start(py::Module& m) {
  py::Class<CPlaceStash>(m, "CPlaceStash")
      .Init<&CPlaceStash::Init>({{"ana_mgr"}})
      .Method<&CPlaceStash::IsBuiltinLoc>("IsBuiltinLoc", {{"loc"}})
      .Method<&CPlaceStash::GetBuiltinLoc>("GetBuiltinLoc")
      .Method<&CPlaceStash::GetTypingLoc>("GetTypingLoc")
      .Method<&CPlaceStash::IsTypeshedPyi>("IsTypeshedPyi", {{"loc"}})
      .Method<&CPlaceStash::IsStdlibModule>("IsStdlibModule", {{"loc"}})
      .Method<&CPlaceStash::GetPrimaryLocation>("GetPrimaryLocation", {{"loc"}})
      .Done();
  m.Exported<&GetLocCache>("GetLocCache");
  // The import runs while this module starts, so its failure surfaces here.
  m.Add("namefacts", py::Import("pysource.namefacts"));
}

PY_MODULE(pysource, placestash, Start)
