#include "pysource/inference/deducedtraits/faces.hpp"
#include "pysource/inference/group.hpp"

static void Start(py::Module& m) {
  py::Import("vexabase.destroyable");  // has the base class
  RegisterDetails(m);
  RegisterDetailsStore(m);

  m.Add("kIsMethodFlag", py::ToPython(kIsMethodFlag));
  m.Add("kIsClassMethodFlag", py::ToPython(kIsClassMethodFlag));
  m.Add("kIsStaticMethodFlag", py::ToPython(kIsStaticMethodFlag));
  m.Add("kIsPropertyGetMethodFlag", py::ToPython(kIsPropertyGetMethodFlag));
  m.Function<[](PyObject* stats) { _gDbgDetailsStats = py::Object::ShareUnlessNone(stats); }>("_DbgSetDetailsStats",
                                                                                              {{"stats"}});
  ImportInferenceGroup(m);
  m.Import("", {"typing"});
  m.Import("pysource.", {"manager"});
  m.Import("vexabase.", {"location"});
}

PY_MODULE(pysource, deducedtraits, Start)
