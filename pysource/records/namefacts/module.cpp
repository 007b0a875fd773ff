/*
 * Builds the extension module namefacts: Start registers the classes and functions of each part,
 * then makes the singletons, and last imports the Python modules listed by name. PY_MODULE ties it
 * to the package pysource.
 */
#include "pysource/records/namefacts/faces.hpp"

static void Start(py::Module& m) {
  py::Import("pysource._quickreach");  // has the search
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

  m.Import("", {"sys", "typing", "weakref", "ast", "pysource", "vexabase"});
  m.Import("pysource.", {"octetstream", "textkit", "_quickreach", "codelexer", "compiledkit", "placestash", "manager"});
  m.Import("vexabase.", {"location", "langaids"});
}

PY_MODULE(pysource, namefacts, Start)
