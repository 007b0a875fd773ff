/*
 * Makes the definedness lookup available to Python as a class, together with the constants that go
 * with it. Loading the module also creates the type hint filter that HasClassVarHint reads, so
 * that method can't be used before Start has run. The import of the module with the prefixes comes
 * first, as the completion list and the filter are built from them.
 */
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedeclared/deducedeclared.hpp"
#include "pysource/inference/group.hpp"
#include "pysource/records/placestash/placestash.hpp"

namespace {

using Support = CIsDefinedSupport;
using Filters = py::ListOf<py::Ref<CKindFilter>>;

Filters InfoFilterList(Support& support) {
  // Init fills the whole list in one loop, so the first filter tells whether the list is ready.
  return support._fInfoFilterList.front() ? Filters::Of(support._fInfoFilterList) : nullptr;
}

void Start(py::Module& m) {
  py::Import("pysource.namefacts");  // has the prefixes and the filters
  py::Object completion_prefixes = py::MakeList();
  for (const SharedText* prefix : kCompletionPrefixes) py::Append(completion_prefixes.get(), prefix->get());
  py::Class<Support>(m, "CIsDefinedSupport")
      .Open()
      .Init<&Support::Init>({{"engine"}, {"loc_cache"}})
      .ReadOnly<&Support::_fEngine>("_fEngine")
      .ReadOnly<&Support::_fLocCache>("_fLocCache")
      .Computed<&InfoFilterList>("_fInfoFilterList")
      .ReadOnly<&Support::_fAllNamesForTypeshedLoc>("_fAllNamesForTypeshedLoc")
      .Done({{"_kCompletionPrefixes", completion_prefixes}});

  _kTypeHintOnly = py::New<CKindFilter>(std::initializer_list<std::string_view>{kTypeHintPrefix});
  m.Add("_kTypeHintOnly", _kTypeHintOnly);
  // A bare object() is equal only to itself, so no real value can be mistaken for this marker.
  m.Add("_kAllNamesNotCached", py::Call(reinterpret_cast<PyObject*>(&PyBaseObject_Type)));

  ImportInferenceGroup(m);
  m.Import("", {"typing"});
}

}  // namespace

PY_MODULE(pysource, deducedeclared, Start)
