#include "pysource/inference/constantdata/value_finder.hpp"
#include "pysource/records/analysis_manager.hpp"
#include "pysource/records/syntaxlens/nodes.hpp"
#include "pysource/text/quickreach/quickreach.hpp"

namespace {

constexpr bool kLogParseErrors = false;

// Records write "an element of" as "[]", which is no Python unless it is an empty list at the very start.
bool HasIterationSubscript(std::string_view text) {
  std::string_view subscript = kIterationSubscript;
  return FindNonNested(text, subscript, text.starts_with(subscript) ? subscript.size() : 0) >= 0;
}

}  // namespace

ParsedText::ParsedText(std::string_view text) {
  if (text.empty() || HasIterationSubscript(text)) return;
  py::Object tokens = py::Ask<"Tokenize">(py::Loaded<"pysource.codelexer">(), py::MakeBytes(text));
  if (py::Length(tokens.get()) == 0) return;
  py::Object manager = AnalysisMgr();
  try {
    py::Object analyzer = py::Attr<"fPyiLogicalAnalyzer">(manager);
    root_ = py::Ask<"ParseTokenListToNode", py::Ref<CNode>>(analyzer, tokens, false);
  } catch (const py::Error& error) {  // records hold fragments too
    if (!error.Is(PyExc_Exception)) throw;
    if (kLogParseErrors)
      PySys_FormatStdout("Exception raised when trying to parse: %R\n  token list: %R\n", py::MakeStr(text).get(),
                         tokens.get());
  }
}

ParsedText::~ParsedText() {
  if (root_) FinishedWithNode(root_.native());
}
