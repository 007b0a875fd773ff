/*
 * Builds the Python module in one pass through Start. Module entries and grammar names come first,
 * then the types, then imports of other Python modules, and last the constants and functions. The
 * variables at the top are shared by C++ code and the module: Start and AddConstants fill them and
 * publish the same objects as attributes. Until that has run they hold nothing useful.
 */
#include "binding/by_name.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/syntaxlens/syntax_errors.hpp"
#include "pysource/records/syntaxlens/syntaxlens.hpp"

py::Variable kPy2DefaultGrammar, kPy3DefaultGrammar;

py::Variable kListInstanceName, kDictInstanceName, kSetInstanceName, kTupleInstanceName, kStringInstanceName,
    kUnicodeInstanceName, kBytesInstanceName, kIntLiteralName, kFloatLiteralName;

// The attribute is looked up at each call, so a name that Python code has rebound in the module
// gives the new value, not the variable kept here.
py::Object ModuleGlobal(PyObject* name) { return py::GetAttr(py::Loaded<"pysource.syntaxlens">().get(), name); }

static void AddConstants(py::Module& m) {
  m.Add("kPy2DefaultGrammar", kPy2DefaultGrammar);
  m.Add("kPy3DefaultGrammar", kPy3DefaultGrammar);
  py::Object literals = py::MakeTuple(py::MakeStr("None"), py::MakeStr("True"), py::MakeStr("False"));
  m.Add("kNamedLiterals", py::Object::Take(PyFrozenSet_New(literals.get())));
  const _CBuiltinTypeNames& types = BuiltinTypeNames();
  // The variable is assigned before the module gets it, so C++ and Python hold the same object.
  auto add = [&](const char* name, py::Variable& variable, const ScopeName& type) {
    variable = BuildLiteralInfo(type, {});
    m.Add(name, variable);
  };
  add("kListInstanceName", kListInstanceName, types.kListInstance);
  add("kDictInstanceName", kDictInstanceName, types.kDictClass);
  add("kSetInstanceName", kSetInstanceName, types.kSetInstance);
  add("kTupleInstanceName", kTupleInstanceName, types.kTupleInstance);
  add("kStringInstanceName", kStringInstanceName, types.kStrInstance);
  add("kUnicodeInstanceName", kUnicodeInstanceName, types.kUnicodeInstance);
  add("kBytesInstanceName", kBytesInstanceName, types.kBytesInstance);
  add("kIntLiteralName", kIntLiteralName, types.kIntInstance);
  add("kFloatLiteralName", kFloatLiteralName, types.kFloatInstance);
}

// Takes any Python object, so the conversion to a node, with the argument's name for the error
// message, happens here.
static void Finished(PyObject* node) { GiveBack(py::Convert<CNode*>::From(node, "node")); }

static void AddFunctions(py::Module& m) {
  m.Function<&Finished>("FinishedWithNode", {{"node"}});
  m.Function<[](PyObject* node) { Finished(node); }>("NotCompiledFinishedWithNode", {{"node"}});
  m.Function<&_FindLastNode>("_FindLastNode", {{"node"}});
  m.Function<&_ProcessAsNamesList>("_ProcessAsNamesList", {{"node"}});
  m.Function<&_ProcessSingleModuleNameAs>("_ProcessSingleModuleNameAs", {{"node"}});
  m.Function<[](PyObject* node_list) {
    NodeList nodes;
    for (py::Object item : py::Each(node_list)) {
      // A null node would be useless to _TextForImportName, so such an item ends the call with an
      // error before any text is made.
      CNode* node = py::Convert<CNode*>::From(item.get(), nullptr);
      if (!node) py::NoneHasNo("fText");
      nodes.emplace_back(node);
    }
    // The vector holds the nodes while the text is made. The end pointer is one past the last
    // node, and an empty list gives two equal pointers.
    return _TextForImportName(nodes.data(), nodes.data() + nodes.size());
  }>("_TextForImportName", {{"node_list"}});
  m.Function<&_GetMatchingChildToken>("_GetMatchingChildToken", {{"node"}, {"text"}});
  m.Function<&GetTokenEndIndex>("GetTokenEndIndex", {{"node"}});
  m.Function<&GetDefiningArgInfoList>("GetDefiningArgInfoList", {{"node"}});
  m.Function<&GetUsedArgInfoList>("GetUsedArgInfoList", {{"node"}});
  m.Function<&IsSetLiteral>("IsSetLiteral", {{"atom_node"}});
  m.Function<&IsGenExpression>("IsGenExpression", {{"atom_node"}});
  m.Function<&IsTupleLiteralNode>("IsTupleLiteralNode", {{"node"}});
  m.Function<&DropSimpleParens>("DropSimpleParens", {{"node"}});
  m.Function<&CreateSyntaxError>("CreateSyntaxError",
                                 {{"msg"}, {"logical"}, {"context"}, {"pos_info_in_tok", nullptr}});
}

static void Start(py::Module& m) {
  m.Entry<&GiveBack>("__FinishedWithNode");
  // The second parameter is accepted for the entry's signature and ignored.
  m.Entry<[](CNode* node, int) { return IsTupleLiteralNode(node); }, -2>("IsTupleLiteralNode");

  kPy2DefaultGrammar = py::MakeStr("Python-Grammar-2.7");
  kPy3DefaultGrammar = py::MakeStr("Python-Grammar-3.8");

  // Basic nodes must come before AddNodes, whose classes extend CNode, CExpression and
  // CAtomWithTrailers.
  AddBasicNodes(m);
  AddAnalyzerBase(m);
  AddTextConverter(m);
  AddNodeFactory(m);
  AddNodes(m);
  AddWalkers(m);
  AddParser(m);
  AddTypeHintWalker(m);
  AddAnalyzer(m);

  for (const char* module : {"pysource._quickreach", "vexabase.destroyable", "pysource.placestash"}) py::Import(module);
  m.Import("", {"keyword", "re", "sys", "token", "os", "time", "typing"});
  m.Import("external.lib2to3.pgen2.", {"pgen"});
  m.Import("pysource.", {"codelexer", "compiledkit", "textkit"});
  m.Import("", {"config"});
  m.Import("pysource.", {"stmtspan", "namefacts", "stmtprobe"});
  m.Import("vexautils.", {"reflect"});
  FindJoinTokens();
  m.Import("pysource.", {"grammarforge", "utils"});
  // Both grammar names have to be set by now, since their current values are what gets published.
  AddConstants(m);
  AddFunctions(m);
}

PY_MODULE(pysource, syntaxlens, Start)
