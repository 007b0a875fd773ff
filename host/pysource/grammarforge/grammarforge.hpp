// Parsers made from grammar files.
#pragma once

#include <memory>
#include <optional>

#include "binding/binding.hpp"
#include "host/pysource/grammarforge/table_parser.hpp"

namespace grammarforge {

class Grammar final : public py::Instance {
 public:
  std::unique_ptr<const GrammarTables> tables;
  py::Object symbol2number, number2symbol;  // rule names and their numbers, which lie above all token numbers
};

// Makes the nodes of a parse.
class NodeConverter : public py::Instance {
 public:
  // `value` is the text of a token, None for the end marker and for rules. `children` are the converted nodes of a
  // rule's children, to be moved away; a token has none. A class that does not override it gets the tuple (type, value,
  // context, list of children or None).
  virtual py::Object convert(PyObject* grammar, int type, PyObject* value, PyObject* context,
                             std::span<py::Object> children);
};

class Parser final : public py::Instance {
 public:
  PY_COLLECTED(py::Instance, grammar_, converter_)

  void beginparse(int start);  // by the number of a rule
  // Raises ParseError with this context when the token cannot stand here. True when the start rule may end after it.
  bool addtoken(int type, PyObject* value, Py_ssize_t context);
  py::Object getresult();  // the start rule's node, empty when tokens are missing

 private:
  friend py::Ref<Parser> CreateParser(Grammar& grammar, NodeConverter* converter, bool promote_single_child);
  struct Builder;
  py::Ref<Grammar> grammar_;
  py::Ref<NodeConverter> converter_;
  std::optional<TableParser<py::Object>> parser_;
};

// Reads a grammar file; the tokens' names and the operators' texts are those that the file writes.
py::Ref<Grammar> MakeGrammar(PyObject* file, PyObject* tok_number2name, PyObject* op_text2number);

// With `promote_single_child`, the only child of a rule stands for the rule.
py::Ref<Parser> CreateParser(Grammar& grammar, NodeConverter* converter, bool promote_single_child);

// The exception class is the one that the module holds at the time.
py::Object MakeParseError(const char* message, py::Object type, py::Object value, py::Object context);
[[noreturn]] void RaiseParseError(const char* message, py::Object type, py::Object value, py::Object context);
bool IsParseError(const py::Error& error);

}  // namespace grammarforge
