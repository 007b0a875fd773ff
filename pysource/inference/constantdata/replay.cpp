// Statements that change a name's value: x += y, x[i] = y, x.method(y). One that can't be replayed leaves it none.
#include "pysource/inference/constantdata/allowed_values.hpp"
#include "pysource/inference/constantdata/value_finder.hpp"
#include "pysource/records/namefacts/expression_text.hpp"

// Takes the value that the name had before the statement and applies the operator to it: 3 with
// "+" and 4 gives 7. The right side is read in the scope of the record, not of the term.
Values CValueFinderImpl::_FromAugAssignSingle(const Term& term, const Answer& single, CInferContext& ctx) {
  Values values = single->kind() == kAugAssignKind ? RunningValues(term) : Values();
  if (values.empty()) return {};
  auto [op, right_text] = PackedOps().UnpackAugAssignment(single->Text());
  ParsedText tree(right_text);
  Values right = tree ? _FromNode(*tree, single->scope.native(), ctx) : Values();
  // The first value of each side is used, so the result is at most one value.
  return right.empty() ? Values() : Values::Of(_ApplyBinaryOperator(values.front(), op, right.front()));
}

Values CValueFinderImpl::_AfterSetTrailersSingle(const Term& term, const Answer& single, CInferContext& ctx) {
  Values values = single->kind() == kSetTrailersKind ? RunningValues(term) : Values();
  if (values.empty()) return {};
  auto [target, assigned] = PackedOps().UnpackSetTrailers(single->Text());
  std::optional<Trailers> parts = SplitTrailers(target);
  // Exactly one subscript can be replayed: x[0] = y passes, while x[0][1] = y and x.a = y leave
  // the name without a value.
  if (!parts || parts->size() != 1 || !parts->front().starts_with('[')) return {};
  CScope* scope = single->scope.native();
  Candidates keys = _GetArgValueTupleListForSubscriptText(parts->front(), scope, ctx);
  if (keys.empty()) return {};
  // Goes straight to the copies, because _AfterMutatingMethodCall refuses names that start with an
  // underscore. With x as [1, 2], x[0] = 5 gives [5, 2]; an assigned value that isn't known gives
  // none.
  return AfterCallOnCopies(values, "__setitem__", {keys.front(), _FromExprText(assigned, scope, ctx)}, scope, ctx);
}

Values CValueFinderImpl::_FromDiscardCallResultStatementSingle(const Term& term, const Answer& single,
                                                               CInferContext& ctx) {
  Values values = single->kind() == kDiscardCallResultStatementKind ? RunningValues(term) : Values();
  if (values.empty()) return {};
  std::optional<Trailers> parts = SplitTrailers(PackedOps().UnpackDiscardCallResultStatement(single->Text()));
  // x.append(1) splits into "x", ".append" and "(1)". A longer chain such as x.y.append(1) has
  // four parts and changes something other than x itself.
  if (!parts || parts->size() != 3) return {};
  std::string_view own_name = term->name, receiver = (*parts)[0], method = (*parts)[1], arguments = (*parts)[2];
  if (own_name.starts_with('.')) own_name.remove_prefix(1);  // asked for as its module's attribute: ".__all__"
  if (receiver != own_name || !method.starts_with('.') || !arguments.starts_with('(')) return {};
  return _AfterMutatingMethodCall(values, method.substr(1), arguments, single->scope.native(), ctx);
}

Values CValueFinderImpl::_AfterMutatingMethodCall(const Values& values, std::string_view method_name,
                                                  std::string_view all_args_text, CScope* scope, CInferContext& ctx) {
  if (method_name.empty() || method_name.starts_with('_')) return {};
  return AfterCallOnCopies(values, method_name, _GetValueTupleListFromAllArgsText(all_args_text, scope, ctx), scope,
                           ctx);
}

// A call that fails leaves the copies as they are. One with an unknown argument may have done anything.
Values CValueFinderImpl::AfterCallOnCopies(const Values& values, std::string_view method_name,
                                           const Arguments& arguments, CScope* scope, CInferContext& ctx) {
  if (!TupleOfArguments(arguments)) return {};
  // The call changes its receiver in place, and the values from before the statement may still be
  // in use, so it works on copies.
  Values copies = _DeepCopyValuesTuple(values);
  _DoMethodCall(copies, method_name, arguments, scope, ctx);
  // The call's own result is ignored; the changed copies are the answer. They are measured again
  // because a call such as extend can make them grow, and one that is too large drops them all.
  return std::ranges::all_of(copies, [](PyObject* copy) { return ValueSize().Add(copy); }) ? copies : Values();
}

// Copies the outer container only, so the elements stay shared with the original. A value that
// can't be copied is left out, and there may be fewer copies than values.
Values CValueFinderImpl::_DeepCopyValuesTuple(const Values& values) {
  Values copies;
  for (PyObject* value : values)
    if (py::Object copy = ShallowCopy(value)) copies = copies.With(copy.get());
  return copies;
}

// Expects the method name with its dot, which is cut off before the call. It works on a new list,
// so existing_list stays as it was: ".append" with 2 on [1] returns [1, 2].
py::Object CValueFinderImpl::_AfterListMethodCallSingleValues(PyObject* existing_list, std::string_view method_name,
                                                              const std::vector<py::Object>& arguments) const {
  bool adds = (method_name == ".append" || method_name == ".extend") && arguments.size() == 1;
  bool inserts = method_name == ".insert" && arguments.size() == 2 && PyLong_Check(arguments[0].get());
  // The test of the counts comes first, since back() needs at least one argument.
  if (!(adds || inserts) || arguments.back().get() == _kNoValue.get()) return {};
  py::Object list = py::Object::Take(PySequence_List(existing_list));
  Arguments given;
  for (const py::Object& argument : arguments) given.push_back(Values::Of(argument));
  // The result of the call serves only to tell whether it failed; what is returned is the list
  // that it changed.
  return CallMethodOfFirst(Values::Of(list), method_name.substr(1), given).empty() ? nullptr : list;
}
