/*
 * Starts the namefacts module: imports what it needs, registers its constants, types and
 * functions, and then makes the single instances.
 */
#include "pysource/namefacts/faces.hpp"

// Each module is added under its short name, without the package.
static void Import(py::Module& m, const std::string& package, std::initializer_list<const char*> names) {
  for (const char* name : names) m.Add(name, py::Import((package + name).c_str()));
}

static void Start(py::Module& m) {
  Import(m, "", {"sys", "typing", "weakref", "ast", "pysource", "vexabase"});
  Import(m, "pysource.", {"octetstream", "textkit", "_quickreach", "codelexer", "compiledkit", "manager"});
  Import(m, "vexabase.", {"location", "langaids"});

  RegisterConstants(m);
  RegisterExports(m);
  RegisterResolvedInfos(m);
  RegisterScopes(m);
  RegisterFullyScopedNames(m);
  RegisterRecords(m);
  RegisterScopeNames(m);
  RegisterLocationPrefixes(m);
  RegisterExpressionText(m);
  // Kept after the registrations, as the single instances are built from what those set up.
  MakeScopeSingletons(m);
  MakeRecordSingletons(m);

  Import(m, "pysource.", {"placestash"});  // it imports this module in turn and finds all of it
}

PY_MODULE(pysource, namefacts, Start)
