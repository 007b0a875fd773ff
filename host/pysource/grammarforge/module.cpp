/*
 * Offers the grammar compiler and the table parser to Python. ParserGenerator reads a grammar file
 * into a Grammar, and CreateParser joins that with a converter. A parse then runs from beginparse
 * through one addtoken for each token to getresult, while Builder hands every leaf and every rule
 * that gets a node to the converter. Rule numbers in the nodes are those of the grammar's
 * symbol2number.
 */
#include "binding/by_name.hpp"
#include "host/pysource/grammarforge/grammarforge.hpp"

namespace grammarforge {

py::Object NodeConverter::convert(PyObject*, int type, PyObject* value, PyObject* context,
                                  std::span<py::Object> children) {
  // A rule reaches this point with at least one child, so no children means a token, which gets
  // None in place of a list.
  py::Object list = children.empty() ? py::Object::None() : py::MakeList();
  for (py::Object& child : children) py::Append(list.get(), child.OrNone());
  return py::MakeTuple(py::ToPython(type), py::Object::Share(value), py::Object::Share(context), std::move(list));
}

// Carries one token into TableParser and calls the converter for it. The value is borrowed and
// lasts as long as the addtoken call. The defaults serve getresult, which finishes rules but adds
// no leaf.
struct Parser::Builder {
  Parser& parser;
  int type = 0;
  PyObject* value = Py_None;
  Py_ssize_t context = 0;

  py::Object Leaf() { return Convert(type, value, context, {}); }
  py::Object Rule(int rule, Py_ssize_t first_context, std::span<py::Object> children) {
    return Convert(rule, Py_None, first_context, children);
  }
  py::Object Convert(int number, PyObject* text, Py_ssize_t at, std::span<py::Object> children) {
    return parser.converter_->convert(parser.grammar_.get(), number, text, py::ToPython(at).get(), children);
  }
};

py::Ref<Parser> CreateParser(Grammar& grammar, NodeConverter* converter, bool promote_single_child) {
  if (!grammar.tables) py::Raise(PyExc_ValueError, "A grammar comes from ParserGenerator.make_grammar()");
  auto parser = py::New<Parser>();
  // TableParser keeps a plain reference to the tables, so this reference to the grammar must last
  // as long as the parser does.
  parser->grammar_ = py::Ref<Grammar>(&grammar);
  parser->converter_ = converter ? py::Ref<NodeConverter>(converter) : py::New<NodeConverter>();
  parser->parser_.emplace(*grammar.tables, promote_single_child);
  return parser;
}

void Parser::beginparse(int start) {
  // A number below the first rule is caught too: with rules from 256, 255 gives -1, which as
  // size_t lies beyond every rule, so StartOf returns 0. A new start drops a parse that is still
  // open.
  State state = parser_ ? grammar_->tables->StartOf(start) : 0;
  if (!state) py::Raise(PyExc_ValueError, "%d is not the number of a rule", start);
  parser_->Begin(state);
}

bool Parser::addtoken(int type, PyObject* value, Py_ssize_t context) {
  if (!parser_ || !parser_->HasBegun()) py::Raise(PyExc_ValueError, "No parse has begun");
  // Other text leaves the view empty. FindKeyword then answers 0 and the token goes by its number
  // alone.
  std::string_view text;  // keywords are ASCII
  if (PyUnicode_Check(value) && PyUnicode_IS_COMPACT_ASCII(value))
    text = {reinterpret_cast<const char*>(PyUnicode_1BYTE_DATA(value)), size_t(PyUnicode_GET_LENGTH(value))};
  // Add first closes the rules that must end before this token, calling the converter for them,
  // and makes the leaf last. A refused token may therefore already have closed some rules.
  if (!parser_->Add(grammar_->tables->LabelOf(type, text), context, Builder{*this, type, value, context}))
    RaiseParseError("bad input", py::ToPython(type), py::Object::Share(value), py::ToPython(context));
  return parser_->MayEnd();
}

// Finish also clears the open rules, so a second call returns an empty object and addtoken raises
// until beginparse is called again.
py::Object Parser::getresult() { return parser_ && parser_->HasBegun() ? parser_->Finish(Builder{*this}) : nullptr; }

static py::Object ParseErrorClass() { return py::Attr<"ParseError">(py::Import("pysource.grammarforge")); }
py::Object MakeParseError(const char* message, py::Object type, py::Object value, py::Object context) {
  return py::Call(ParseErrorClass().get(), message, std::move(type), std::move(value), std::move(context));
}
void RaiseParseError(const char* message, py::Object type, py::Object value, py::Object context) {
  // The exception takes over the reference, hence the release. The C++ error thrown next only
  // signals that Python's exception is set.
  PyErr_SetRaisedException(MakeParseError(message, std::move(type), std::move(value), std::move(context)).release());
  throw py::Error{};
}
bool IsParseError(const py::Error& error) { return error.Is(ParseErrorClass().get()); }

static constexpr int kMaxToken = 10'000;  // tables have a place for each

py::Ref<Grammar> MakeGrammar(PyObject* path, PyObject* tok_number2name, PyObject* op_text2number) {
  TokenNumbers tokens;
  auto number_of = [](const py::Object& object) {
    int number = py::Convert<int>::From(object.get(), nullptr);
    if (number < 0 || number > kMaxToken) py::Raise(PyExc_ValueError, "%d is no token number", number);
    return number;
  };
  // The mapping goes from number to name and is turned round here, because the grammar file writes
  // names. If two numbers share a name, the first one met is kept.
  for (py::Object number : py::Each(tok_number2name)) {
    py::Object name = py::Object::Take(PyObject_GetItem(tok_number2name, number.get()));
    tokens.by_name.emplace(py::ViewStr(name.get()), number_of(number));
  }
  for (py::Object text : py::Each(op_text2number)) {
    py::Object number = py::Object::Take(PyObject_GetItem(op_text2number, text.get()));
    tokens.by_operator.emplace(py::ViewStr(text.get()), number_of(number));
  }

  // The encoding is given so that the result does not depend on the system's locale.
  py::Object file = py::Ask<"open">(py::Import("io"), path, "r", -1, "utf-8");
  py::Object text = py::Ask<"read">(file);
  py::Ask<"close">(file);
  auto grammar = py::New<Grammar>();
  try {
    grammar->tables = std::make_unique<GrammarTables>(py::ViewStr(text.get()), tokens);
  } catch (const GrammarError& error) {
    py::Raise(PyExc_ValueError, "%S: %s", path, error.what());
  }
  grammar->symbol2number = py::MakeDict();
  grammar->number2symbol = py::MakeDict();
  // Counts in the order of rule_names, just as RuleOf does, so the dictionaries agree with the
  // numbers that convert receives. With a first rule of 256, the second one mentioned in the file
  // is 257.
  int next = grammar->tables->first_rule();
  for (const std::string& rule : grammar->tables->rule_names()) {
    py::Object name = py::MakeStr(rule), number = py::ToPython(next++);
    py::SetItem(grammar->symbol2number.get(), name.get(), number.get());
    py::SetItem(grammar->number2symbol.get(), number.get(), name.get());
  }
  return grammar;
}

namespace {

// Just stores its arguments. The file is opened by make_grammar, so a missing file or a faulty
// grammar raises there, and each call reads the file again into a new Grammar.
class ParserGenerator final : public py::Instance {
 public:
  void Init(py::Object grammar_file, py::Object tok_number2name, py::Object op_text2number) {
    file_ = std::move(grammar_file);
    names_ = std::move(tok_number2name);
    operators_ = std::move(op_text2number);
  }
  py::Ref<Grammar> make_grammar() { return MakeGrammar(file_.OrNone(), names_.OrNone(), operators_.OrNone()); }

 private:
  py::Object file_, names_, operators_;
};

// An exception class with its arguments as attributes.
int InitParseError(PyObject* self, PyObject* args, PyObject* keywords) {
  // The order must match the positional arguments that MakeParseError passes. All four are
  // required, by position or by keyword.
  static const char* const names[] = {"msg", "type", "value", "context", nullptr};
  PyObject* values[4];
  if (!PyArg_ParseTupleAndKeywords(args, keywords, "OOOO:ParseError", const_cast<char**>(names), &values[0], &values[1],
                                   &values[2], &values[3]))
    return -1;
  for (int i = 0; i < 4; ++i)
    if (PyObject_SetAttrString(self, names[i], values[i]) < 0) return -1;
  return 0;
}

void Start(py::Module& m) {
  // Gives the class its own initializer, while creation stays with Exception, which keeps the
  // arguments in args as usual. The zero entry ends the list.
  PyType_Slot slots[] = {{Py_tp_init, reinterpret_cast<void*>(InitParseError)}, {0, nullptr}};
  PyType_Spec error = {"pysource.grammarforge.ParseError", 0, 0, Py_TPFLAGS_DEFAULT | Py_TPFLAGS_BASETYPE, slots};
  m.Add("ParseError", py::Object::Take(PyType_FromModuleAndSpec(m.get(), &error, PyExc_Exception)));
  py::Class<NodeConverter>(m, "NodeConverter").Open().Done();
  py::Class<Grammar>(m, "Grammar")
      .ReadOnly<&Grammar::symbol2number>("symbol2number")
      .ReadOnly<&Grammar::number2symbol>("number2symbol")
      .Done();
  py::Class<ParserGenerator>(m, "ParserGenerator")
      .Init<&ParserGenerator::Init>({{"grammar_file"}, {"tok_number2name"}, {"op_text2number"}})
      .Method<&ParserGenerator::make_grammar>("make_grammar")
      .Done();
  py::Class<Parser>(m, "Parser")
      .Method<&Parser::beginparse>("beginparse", {{"start"}})
      .Method<&Parser::addtoken>("addtoken", {{"type"}, {"value"}, {"context"}})
      .Method<&Parser::getresult>("getresult")
      .Done();
  // Without a converter the nodes are plain tuples. By default a rule with one child still gets
  // its own node; with promotesinglechild, a chain such as expr, term, NAME shrinks to the leaf.
  m.Function<&CreateParser>("CreateParser", {{"grammar"}, {"converter", nullptr}, {"promotesinglechild", false}});
}

}  // namespace
}  // namespace grammarforge

using grammarforge::Start;
PY_MODULE(pysource, grammarforge, Start)
