// The values of an atom with attributes, calls and subscripts behind it.
#include "pysource/inference/constantdata/allowed_values.hpp"
#include "pysource/inference/constantdata/value_finder.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/records/syntaxlens/expressions.hpp"
#include "pysource/records/syntaxlens/node_text.hpp"
#include "pysource/text/quickreach/quickreach.hpp"

namespace {

bool IsIndex(PyObject* value) { return PyLong_Check(value) || PyFloat_Check(value); }
bool IsBound(PyObject* value) { return value == Py_None || IsIndex(value); }

// Inside an expression, records keep only strings of plain words. Any other stands there as this.
bool MayHaveLostItsText(CNode* atom) {
  if (!Is<CStringLiteral>(atom) || !atom->fText) return false;
  std::string_view text = py::ViewStr(atom->fText.get());
  return text.ends_with("''") && text.find_first_of("'\"") == text.size() - 2;
}

}  // namespace

Values CValueFinderImpl::_FromAtomExprNode(CAtomExpr& atom_expr, CScope* scope, CInferContext& ctx) {
  NodeSpan trailers = atom_expr.GetTrailers();
  if (!trailers.size()) {
    Log().Log1("_FromAtomExprNode() returning (): no trailers");
    return {};
  }
  py::Ref<CNode> atom = atom_expr.GetAtom();
  Values values =
      atom && !MayHaveLostItsText(DropSimpleParens(atom.native())) ? _FromNode(*atom, scope, ctx) : Values();
  if (values.empty()) {
    Log().Log1("_FromAtomExprNode() returning (): no values for atom = {0!r}", atom);
    return {};
  }
  for (const py::Ref<CNode>& trailer : trailers) {
    if (ctx.OutOfTime() || !trailer) return {};
    Values before =
        std::exchange(values, _EvaluateSingleTrailer(values, *Expect<CTrailer>(trailer.native()), scope, ctx));
    if (values.empty()) {
      Log().Log1("_FromAtomExprNode() returning (): trailer eval is (); before_tuple = {0!r}, trailer = {1!r}", before,
                 trailer);
      break;
    }
  }
  return values;
}

Values CValueFinderImpl::_EvaluateSingleTrailer(const Values& values, CTrailer& trailer, CScope* scope,
                                                CInferContext& ctx) {
  if (values.empty()) return {};
  py::Object token = trailer.GetInitialToken();
  if (TextIs(token, "(")) {
    std::string text;
    if (!_fToText.For("TextForNode").WriteNode(text, &trailer, {.discard_simple_parens = false})) return {};
    return _EvaluateCall(values, _GetValueTupleListFromAllArgsText(text, scope, ctx), scope, ctx);
  }
  if (TextIs(token, "[")) return _DoGetItem(values, trailer, scope, ctx);
  if (TextIs(token, ".")) {
    py::Object name = trailer.GetDotName();
    return name ? FromAttribute(values, py::ViewStr(name.get())) : Values();
  }
  Log().Log1("_EvaluateSingleTrailer() returning (): value_tuple = {0!r}, trailer = {1!r}", values, &trailer);
  return {};
}

Values CValueFinderImpl::FromAttribute(const Values& owners, std::string_view name) {
  if (name.starts_with('_')) return {};
  Values methods;
  for (PyObject* owner : owners) {
    py::Object method = AllowedMethod(owner, name);
    if (!method) {
      Log().Log1("Exception from getattr: attrib_name = {0!r}; obj = {1!r}", name, owner);
      return {};
    }
    methods = _AddToResultTuple(method.get(), methods);
  }
  return methods;
}

// ---- subscripts

Values CValueFinderImpl::_DoGetItem(const Values& values, CTrailer& trailer, CScope* scope, CInferContext& ctx) {
  Values items;
  for (const Values& candidate : _GetArgValueTupleListForSubscriptTrailer(trailer, scope, ctx))
    for (PyObject* item : _DoMethodCall(values, "__getitem__", {candidate}, scope, ctx))
      items = _AddToResultTuple(item, items);
  return items;
}

auto CValueFinderImpl::_GetArgValueTupleListForSubscriptTrailer(CTrailer& trailer, CScope* scope, CInferContext& ctx)
    -> Candidates {
  if (!TextIs(trailer.GetInitialToken(), "[") || trailer.GetChildCount() != 3) return {};
  py::Ref<CNode> subscript = trailer.At(1);
  Candidates candidates;
  if (subscript->GetChildCount() < 2) {
    for (PyObject* index : _FromNode(*subscript, scope, ctx))
      if (IsIndex(index)) candidates.push_back(Values().With(index));
    return candidates;
  }

  Py_ssize_t colon = TextIs(subscript->GetChildText(0), ":") ? 0 : 1;
  if (!TextIs(subscript->GetChildText(colon), ":")) return {};
  auto bounds = [&](const py::Ref<CNode>& node) {
    return node ? _FromNode(*node, scope, ctx) : Values().With(Py_None);
  };
  Values starts = bounds(colon ? subscript->GetChild(0) : nullptr);
  Values stops = bounds(subscript->GetChild(colon + 1));
  for (PyObject* start : starts)
    for (PyObject* stop : stops)
      if (IsBound(start) && IsBound(stop))
        candidates.push_back(Values::Of(py::Object::Take(PySlice_New(start, stop, nullptr))));
  return candidates;
}

auto CValueFinderImpl::_GetArgValueTupleListForSubscriptText(std::string_view trailer_text, CScope* scope,
                                                             CInferContext& ctx) -> Candidates {
  ParsedText tree("_" + std::string(trailer_text));
  auto* with_trailers = tree ? As<CAtomExpr>(&*tree) : nullptr;
  NodeSpan trailers = with_trailers ? with_trailers->GetTrailers() : NodeSpan();
  auto* first = trailers.size() ? As<CTrailer>(trailers[0]) : nullptr;
  return first ? _GetArgValueTupleListForSubscriptTrailer(*first, scope, ctx) : Candidates();
}
