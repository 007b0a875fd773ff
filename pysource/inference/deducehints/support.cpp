// The beginning and the end of the typing support.
#include "pysource/facts/blockfacts/info_cache.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/records/analysis_manager.hpp"
#include "pysource/records/placestash/placestash.hpp"

static void ReloadBuiltinNames(PyObject* support, py::Rest) {
  py::Object names = py::Attr<"builtins_set">(FromAnalysisMgr<"fPyConfig">());
  if (!names.IsNone() && !PyFrozenSet_CheckExact(names.get())) py::RaiseExpected("frozenset", names.get());
  py::Native<CTypingGenericSupport>(support)->_fBuiltinNames = py::SetOf<String>(std::move(names));
}

void CTypingGenericSupport::Init(CDeduceCore& engine, PyObject* ana_mgr) {
  CDestroyable::Init();
  _fLocCache = engine._fLocCache;
  _fEngine = py::Ref<CDeduceCore>(&engine);
  _fAnalysisFactory = py::GetAttr(ana_mgr, py::Name<"fAnalysisFactory">());
  _fInfoCache = py::As<py::Ref<CInfoCache>>(py::GetAttr(ana_mgr, py::Name<"fInfoCache">()));
  _fBuiltinNames = py::SetOf<String>(kEmptyFrozenSet.value);
  _fSpecialFormNames = py::SetOf<String>::New();
#define FORM(name) _fSpecialFormNames.Add(String(#name));
  SPECIAL_FORMS(FORM)
#undef FORM
  _fClassDetailsCache = CContextAwareCache::New("ClassDetailsCache", 20000);

  py::Object handler = py::MakeFunction<ReloadBuiltinNames>("on_import_resolution_changed", {}, self());
  py::Ask<"connect_while_alive">(_fAnalysisFactory, "import-resolution-changed", handler, self());
}

void CTypingGenericSupport::_destroy_impl() {
  if (_fClassDetailsCache) _fClassDetailsCache->destroy();
}
