// The steps of the value finder as a Python subclass overrides them.
#pragma once

#include "pysource/inference/constantdata/value_finder.hpp"
#include "pysource/inference/deducehints/lenient.hpp"
#include "pysource/records/syntaxlens/expressions.hpp"

// Sits between a finder class T and its Python subclasses. When C++ calls a step, the version here
// looks for a Python override and calls it, or else runs T's own body. The faces in module.cpp are
// the way back, from an override to that body.
template <class T>
struct CValueFinderImpl::FromPython : CDestroyable::FromPython<T> {
  using Text = std::string_view;
  using Context = CInferContext&;

  // Each shape of arguments once.
#define ON_TERM(Result, name) \
  PY_OVERRIDES_WITH(Result, name, (const Term& term, Context ctx), (term, ctx), (term, &ctx))
// The three lists are the declared parameters, the arguments for T's own body and those for the
// Python call. Only the last passes the context by address, because that is how native objects are
// handed to Python.
#define ON_RECORD(name)                                                                                       \
  PY_OVERRIDES_WITH(Values, name, (const Term& term, const Answer& single, Context ctx), (term, single, ctx), \
                    (term, single, &ctx))
#define ON_TEXT(Result, name) \
  PY_OVERRIDES_WITH(Result, name, (Text text, CScope * scope, Context ctx), (text, scope, ctx), (text, scope, &ctx))
// The node, too, is a reference for C++ and an address for Python. Result is a parameter because
// one of these steps gives Candidates instead of Values.
#define ON_NODE(Result, name, Node) \
  PY_OVERRIDES_WITH(Result, name, (Node & node, CScope * scope, Context ctx), (node, scope, ctx), (&node, scope, &ctx))
  ON_TERM(Values, FindValues)
  ON_TERM(Values, _FromTerm)
  ON_TERM(std::vector<Answer>, _FindSortedSingles)
  ON_RECORD(_FromAugAssignSingle)
  ON_RECORD(_AfterSetTrailersSingle)
  ON_RECORD(_FromDiscardCallResultStatementSingle)
  ON_TEXT(Values, _FromExprText)
  ON_TEXT(Arguments, _GetValueTupleListFromAllArgsText)
  ON_TEXT(Candidates, _GetArgValueTupleListForSubscriptText)
  ON_NODE(Values, _FromNode, CNode)
  ON_NODE(Values, _FromAtomNode, CAtom)
  ON_NODE(Values, _FromAtomExprNode, CAtomExpr)
  ON_NODE(Values, _FromOperatorExpressionNode, COperatorExpression)
  ON_NODE(Candidates, _GetArgValueTupleListForSubscriptTrailer, CTrailer)
#undef ON_NODE
#undef ON_TEXT
#undef ON_RECORD
#undef ON_TERM

  PY_OVERRIDES(Values, _AddToResultTuple, (PyObject * value, const Values& existing), (value, existing))
  PY_OVERRIDES(Values, _DeepCopyValuesTuple, (const Values& values), (values))
  PY_OVERRIDES_WITH(Values, _FromSingleResolved, (const Answer& single, Context ctx), (single, ctx), (single, &ctx))
  PY_OVERRIDES_WITH(Values, _TryGetBuiltin, (const Term& term, const std::vector<Answer>& singles, Context ctx),
                    (term, singles, ctx), (term, singles, &ctx))
  PY_OVERRIDES_WITH(Values, _EvaluateSingleTrailer,
                    (const Values& values, CTrailer& trailer, CScope* scope, Context ctx),
                    (values, trailer, scope, ctx), (values, &trailer, scope, &ctx))
  PY_OVERRIDES_WITH(Values, _EvaluateCall, (const Values& callees, const Arguments& given, CScope* scope, Context ctx),
                    (callees, given, scope, ctx), (callees, given, scope, &ctx))
  PY_OVERRIDES_WITH(Values, _DoMethodCall,
                    (const Values& values, Text method_name, const Arguments& given, CScope* scope, Context ctx),
                    (values, method_name, given, scope, ctx), (values, method_name, given, scope, &ctx))
  PY_OVERRIDES_WITH(Values, _AfterMutatingMethodCall,
                    (const Values& values, Text method_name, Text given, CScope* scope, Context ctx),
                    (values, method_name, given, scope, ctx), (values, method_name, given, scope, &ctx))

  py::Object _ApplyUnaryOperator(Text op, PyObject* value) override {
    // Written out instead of using the macros because the result has to pass through IfAValue. The
    // lookup is given T's type so that the method T itself registers isn't taken for an override.
    py::Object method = py::FindOverride(this->self(), py::Name<"_ApplyUnaryOperator">(), py::type<T>);
    return method ? IfAValue(py::Call(method.get(), op, value)) : T::_ApplyUnaryOperator(op, value);
  }
  py::Object _ApplyBinaryOperator(PyObject* first, Text op, PyObject* second) override {
    py::Object method = py::FindOverride(this->self(), py::Name<"_ApplyBinaryOperator">(), py::type<T>);
    // The call names T, which keeps it from being virtual; otherwise it would land in this
    // function again.
    return method ? IfAValue(py::Call(method.get(), first, op, second)) : T::_ApplyBinaryOperator(first, op, second);
  }

 private:
  // Compares identity, not equality, so no __eq__ of a Python value gets to run. This undoes what
  // OrNoValue does in module.cpp, and the C++ steps go on testing for null.
  py::Object IfAValue(py::Object result) const { return result.get() == this->_kNoValue.get() ? nullptr : result; }
};
