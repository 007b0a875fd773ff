// Calls, attributes and subscripts; returned and yielded values.
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/syntaxlens/drafts.hpp"
#include "pysource/records/syntaxlens/syntax_errors.hpp"

void CNodeWalker::_VisitAtomExpr(CAtomExpr& node) {
  _VisitAtomPlusTrailers(node.GetAtom().native(), node.GetTrailers());
}

void CNodeWalker::_VisitPower(CPower& node) {
  _VisitAtomPlusTrailers(node.GetAtom().native(), node.GetTrailers());
  if (py::Ref<CNode> exponent = node.GetExponentNode()) _VisitNode(exponent.native());
}

void CNodeWalker::_VisitAtomPlusTrailers(CNode* atom_node, const NodeSpan& all_trailers) {
  if (auto* name = As<CNameLiteral>(atom_node)) VisitName(*name, TokenText(*name), all_trailers.size() > 0);
  else _VisitNode(atom_node);

  ChainText text(*this, atom_node, all_trailers);
  CNode* bare_atom = DropSimpleParens(atom_node);
  bool is_dotted = Is<CNameLiteral>(bare_atom) || Is<CAtomWithTrailers>(bare_atom);  // so far
  for (Py_ssize_t i = 0; i < all_trailers.size(); ++i) {
    auto* trailer = Expect<CTrailer>(all_trailers[i]);
    const py::Own<py::Str> token = trailer->GetInitialToken();
    const py::Ref<CNode>& nested = trailer->At(1);
    if (TextIs(token, ".")) {
      auto* name = Expect<CNameLiteral>(nested.native());
      bool more_follows = i + 1 < all_trailers.size();
      if (more_follows || is_loading_names_ || is_storing_in_sub_expr_)
        VisitName(*name, text.First(i + 1), more_follows);
      continue;
    }
    if (TextIs(token, "(") && trailer->ChildCount() == 3)
      VisitCall(Expect<CExpression>(atom_node), is_dotted ? text.Trailers(i) : BytesArgument(), i > 0, nested.native());
    else if (TextIs(token, "[") || TextIs(token, "{")) _VisitLoadContextNode(nested.native());
    else _VisitNode(nested.native());
    is_dotted = false;
  }
  AppendDiscardedCall(atom_node, all_trailers, text);
}

// ---- calls

void CNodeWalker::_VisitCall(CExpression* atom, const NodeSpan& prev_trailers, CNode* arglist) {
  Draft trailers;
  bool is_dotted = WriteTrailers(*trailers, prev_trailers, {.dotted_name_only = true});
  VisitCall(atom, is_dotted ? BytesArgument(*trailers) : BytesArgument(), prev_trailers.size() > 0, arglist);
}

void CNodeWalker::VisitCall(CExpression* atom, BytesArgument trailers, bool has_trailers, CNode* arglist) {
  Draft initial;
  bool is_dotted = Write(*initial, atom, {.dotted_name_only = true, .discard_simple_parens = has_trailers});
  _ProcessFunctionCall(is_dotted ? BytesArgument(*initial) : BytesArgument(), trailers, GetUsedArgInfoList(arglist));
}

void CNodeWalker::_ProcessFunctionCall(BytesArgument initial_expr, BytesArgument trailer_bytes,
                                       const ArgInfoList& arg_list) {
  for (const ArgInfo& arg : arg_list) {
    auto* argument = As<CSingleUsedArgumentNode>(arg.value);
    if (arg_list.size() != 1 && argument && argument->IsUnparenthesizedGenExpr())
      RaiseSyntaxError("Generator expression must be parenthesized if not sole argument", logical_.native(),
                       argument->fContext);
    _VisitNode(arg.value);
  }
  if (initial_expr == "isinstance") _ProcessIsInstanceCall(arg_list);

  if (initial_expr.IsNone() || trailer_bytes.IsNone()) return;
  Draft args;
  *args += '(';
  for (const ArgInfo& arg : arg_list) {
    if (arg.name || arg.prefix) return;
    if (&arg != &arg_list[0]) *args += ',';
    if (!Write(*args, arg.value)) return;
  }
  *args += ')';
  AddRecord(initial_expr, PackedOps().PackCalled(trailer_bytes, *args));
}

void CNodeWalker::_ProcessIsInstanceCall(const ArgInfoList& arg_list) {
  auto is_plain = [](const ArgInfo& arg) { return !arg.prefix && !arg.name; };
  if (arg_list.size() != 2 || !is_plain(arg_list[0]) || !is_plain(arg_list[1])) return;
  Draft object;
  if (Write(*object, arg_list[0].value, {.dotted_name_only = true})) AddInstanceRecords(*object, arg_list[1].value);
}

void CNodeWalker::_VisitPossibleDiscardCallResultStatement(CNode* atom, const NodeSpan& all_trailers) {
  ChainText text(*this, atom, all_trailers);
  AppendDiscardedCall(atom, all_trailers, text);
}

// A call that is the whole line, from its first token to its last: nobody takes its result.
void CNodeWalker::AppendDiscardedCall(CNode* atom, const NodeSpan& trailers, ChainText& text) {
  auto token_index = [](const py::Object& context) {
    return PyTuple_Check(context.OrNone()) ? -1 : py::Convert<Py_ssize_t>::From(context.OrNone(), nullptr);
  };
  if (!atom || !trailers.size() || !atom->fContext || token_index(atom->fContext) != 0) return;
  auto* last = Expect<CTrailer>(trailers[trailers.size() - 1]);
  if (!TextIs(last->GetInitialToken(), "(")) return;
  if (!logical_) py::NoneHasNo("fTokenCount");
  if (token_index(_FindLastNode(last)->fContext) < logical_->fTokenCount - 1) return;
  Draft name;
  if (!Write(*name, atom, {.dotted_name_only = true})) return;
  BytesArgument statement = text.First(trailers.size());
  if (!statement.IsNone()) AddRecord(*name, PackedOps().PackDiscardCallResultStatement(statement));
}

// ---- values that leave the function

void CNodeWalker::_VisitReturn(const py::Ref<CNode>& value) {
  if (!value) return;
  _VisitNode(value.native());
  AddValue("return", value.native());
  for (const py::Ref<CNode>& choice : ChoicesOf(value.native())) AddValue("return", choice.native());
}

void CNodeWalker::_VisitYield(const py::Ref<CNode>& value, bool is_yield_from) {
  if (!value) return;
  _VisitNode(value.native());
  Draft info;
  if (is_yield_from) *info += "from ";
  WriteInfo(*info, value.native());
  AddRecord("yield", *info);
  if (is_yield_from) return;
  for (const py::Ref<CNode>& choice : ChoicesOf(value.native())) AddValue("yield", choice.native());
}

void CNodeWalker::AddValue(std::string_view name, CNode* value) {
  Draft info;
  if (WriteInfo(*info, value)) AddRecord(name, *info);
}
