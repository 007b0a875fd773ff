#include "pysource/text/stmtspan/quotes.hpp"

#include "pysource/text/stmtspan/stmtspan.hpp"

StringLiteral::StringLiteral(std::string_view text, bool unterminated_ok) : body(text) {
  size_t quote = text.find_first_not_of("rRbBuUfF");
  if (quote == text.npos || (text[quote] != '\'' && text[quote] != '"')) return;
  std::string_view quoted = text.substr(quote);
  if (quoted.size() < 2) return;
  bool is_triple = quoted.size() >= 3 && quoted[1] == quoted[0] && quoted[2] == quoted[0];
  size_t quotes = is_triple ? 3 : 1;
  bool is_terminated = quoted.size() >= 2 * quotes && quoted.ends_with(quoted.substr(0, quotes));
  if (!is_terminated && !unterminated_ok) return;
  prefix = text.substr(0, quote + quotes);
  suffix = is_terminated ? text.substr(text.size() - quotes) : std::string_view();
  body = text.substr(prefix.size(), text.size() - prefix.size() - suffix.size());
}

py::Object StripPyQuotes(PyObject* txt, bool unterminated_ok) {
  StringLiteral literal(py::ViewStr(txt), unterminated_ok);
  if (literal.prefix.empty()) return py::MakeTuple(py::Object::Share(txt), py::MakeStr(""), py::MakeStr(""));
  return py::MakeTuple(py::MakeStr(literal.body), py::MakeStr(literal.prefix), py::MakeStr(literal.suffix));
}
