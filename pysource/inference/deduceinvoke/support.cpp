// The support object itself, and the unpacked defs that it shares with everybody.
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"
#include "pysource/records/placestash/placestash.hpp"
#include "pysource/text/recencymap/recencymap.hpp"
#include "pysource/text/uncollected.hpp"

void CCallableSupport::Init(CDeduceCore& engine, CTypingGenericSupport& typing_support, CDetailsStore& details_store) {
  InitWith(&engine, &typing_support, &details_store);
}

void CCallableSupport::InitWith(CDeduceCore* engine, CTypingGenericSupport* typing_support,
                                CDetailsStore* details_store) {
  CDestroyable::Init();
  _fEngine = py::Ref<CDeduceCore>(engine);
  _fTypingSupportImpl = py::Ref<CTypingGenericSupport>(typing_support);
  _fDetailsStore = py::Ref<CDetailsStore>(details_store);
  _fLocCache = _fEngine.For("_fLocCache")._fLocCache;
  _fOverloadGroupCache = CContextAwareCache::New("OverloadGroupCache", 20000);
  _fUnpackedDefInfoCache = py::New<CRecencyMap>(10000);
}

// The groups lead back to the engine in a way that the cycle collector doesn't see.
void CCallableSupport::_destroy_impl() {
  if (_fOverloadGroupCache) _fOverloadGroupCache->destroy();
}

void CCallableSupport::Clear() {
  _fOverloadGroupCache.For("Clear").Clear();
  _fUnpackedDefInfoCache.For("Clear").Clear();
}

// Nothing here goes stale: a def that was changed has another record.
py::Ref<CDefInfo> CCallableSupport::GetUnpackedDefInfo(const Answer& single) {
  if (!single->IsDef()) return {};
  CRecencyMap& cache = _fUnpackedDefInfoCache.For("get");
  py::Object key = LeaveToReferenceCount(py::MakeTuple(py::Object(single->ibytes), py::Object(single->scope)));
  auto unpacked = py::As<py::Ref<CDefInfo>>(cache.get(key.get()));
  if (unpacked) return unpacked;
  const Location& loc = single->loc();
  unpacked =
      UnpackDefInfoStr(single->Text(), /*parse_args=*/true, Places().IsPyiLocation(loc), Places().IsBuiltinLoc(loc));
  cache.Set(key.get(), unpacked.OrNone());
  return unpacked;
}
