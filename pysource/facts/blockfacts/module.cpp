#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/blockfacts.hpp"
#include "pysource/facts/blockfacts/diagnostics.hpp"
#include "pysource/facts/blockfacts/faces.hpp"
#include "pysource/facts/blockfacts/info_cache_impl.hpp"
#include "pysource/facts/blockfacts/persistence_faces.hpp"

static void AddConstants(py::Module& m) {
  auto add = [&](const char* name, auto value) { m.Add(name, py::ToPython(value)); };
  add("kClassInstSuffix", ":");
  add("kFileDoesNotExistMtime", kFileDoesNotExistMtime);
  add("kFileModifiedInMemoryMtime", kFileModifiedInMemoryMtime);
  add("kMaxInternedScopesSeen", kMaxInternedScopesSeen);
  add("kMinStaleEdgesToCompact", kMinStaleEdgesToCompact);
  add("kAddDiscarded", kAddDiscarded);
  add("kAddUnchanged", kAddUnchanged);
  add("kAddChanged", kAddChanged);
  add("kNoChange", kNoChange);
  add("kInfoChanged", kInfoChanged);
  add("kIncompleteChanged", kIncompleteChanged);
  // These two are read from the module whenever they are needed.
  add("kMaxNamedDependsScopes", 64);
  add("kWriteToDatabaseTimeSlice", 0.05);
}

// Nobody is there to catch what an idle callback raises.
static void LogExceptionsOfIdleCallback() {
  PyTypeObject* cls = py::type<CInfoCacheImpl>;
  py::Object method = py::GetAttr(reinterpret_cast<PyObject*>(cls), py::Name<"_CB_OnIdle">());
  py::Object wrap = py::Ask<"log_exceptions">(BlockFactsGlobal(py::Name<"callutils">()), false);
  py::SetClassAttribute(cls, "_CB_OnIdle", py::Call(wrap.get(), method).get());
}

static void Start(py::Module& m) {
  m.Entry("kEmptyFrozenset", kEmptyFrozenSet);
  py::Import("vexabase.destroyable");  // has the base class
  RegisterDiagnostics(m);
  AddConstants(m);
  RegisterBlockFacts(m);
  RegisterScopeDependantCache(m);
  RegisterInfoCacheInterface(m);
  RegisterPersistence(m);
  RegisterCrossFileData(m);
  RegisterInfoCacheImpl(m);

  m.Import("", {"sys", "typing", "collections", "itertools", "vexabase", "vexautils"});
  m.Import("vexabase.", {"timeout", "location", "langaids"});
  m.Import("vexautils.", {"callutils", "reflect"});
  m.Import("pysource.", {"recencymap", "octetstream", "namefacts", "placestash", "_quickreach", "textkit"});
  m.Import("pysource.", {"factspacking", "factvault", "manager", "managerimpl"});
  m.Last(ShowInlineHelpers);
  m.Last([](py::Module&) { LogExceptionsOfIdleCallback(); });
}

PY_MODULE(pysource, blockfacts, Start)
