#include "pysource/records/namefacts/faces.hpp"

static void Start(py::Module& m) {
  m.Import("", {"sys", "typing", "weakref", "ast", "pysource", "vexabase"});
  m.Import("pysource.", {"octetstream", "textkit", "_quickreach", "codelexer", "compiledkit", "manager"});
  m.Import("vexabase.", {"location", "langaids"});

  RegisterConstants(m);
  RegisterResolvedInfos(m);
  RegisterScopes(m);
  RegisterFullyScopedNames(m);
  RegisterRecords(m);
  RegisterScopeNames(m);
  RegisterLocationPrefixes(m);
  RegisterSearch(m);
  RegisterExpressionText(m);
  RegisterExports(m);
  MakeScopeSingletons(m);
  MakeRecordSingletons(m);

  m.Import("pysource.", {"placestash"});  // it imports this module in turn and finds all of it
}

PY_MODULE(pysource, namefacts, Start)
