// From the tokens of a logical line to its records: parsed into a tree of nodes, which walkers read.
#pragma once

#include "pysource/records/syntaxlens/expressions.hpp"
#include "pysource/records/syntaxlens/node_text.hpp"
#include "pysource/records/syntaxlens/nodes.hpp"
#include "pysource/records/syntaxlens/statements.hpp"
#include "pysource/records/syntaxlens/walker.hpp"

inline constexpr Py_ssize_t kMaxNodeDepth = 100;
extern py::Variable kPy2DefaultGrammar, kPy3DefaultGrammar;

// Typed-literal records without a value, for what is known to be a list, a dict...
extern py::Variable kListInstanceName, kDictInstanceName, kSetInstanceName, kTupleInstanceName, kStringInstanceName,
    kUnicodeInstanceName, kBytesInstanceName, kIntLiteralName, kFloatLiteralName;

py::Object ModuleGlobal(PyObject* name);  // as the module holds it now: Python code may have replaced it

// What decides the node class of a grammar symbol or token, for the parser's class attribute of this name.
py::Object MakeClsForState();

// Each part of the module adds its types when the module starts, in the order in which Python finds them there.
void AddBasicNodes(py::Module& m);
void AddAnalyzerBase(py::Module& m);   // CPGenAnalyzer
void AddTextConverter(py::Module& m);  // CNodeToTextConverter
void AddNodeFactory(py::Module& m);    // CNodeFactory
void AddNodes(py::Module& m);
void AddWalkers(py::Module& m);         // CNodeWalker, CDispatchWalker
void AddParser(py::Module& m);          // CMatchCaseStatementParser, CPGenParserImpl
void AddTypeHintWalker(py::Module& m);  // CTypeHintWalker
void AddAnalyzer(py::Module& m);        // CPGenAnalyzerImpl
