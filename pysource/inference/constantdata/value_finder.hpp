// Which values a name or an expression of the analysed code can have, as real objects of this interpreter:
//
//     ValueFinder finder(engine);
//     for (PyObject* value : finder->FindValues(term, ctx)) ...
//
// The code comes from a file that was merely opened, so little of it is carried out (see allowed_values.hpp). What
// can't be computed has no value.
#pragma once

#include <optional>
#include <vector>

#include "pysource/records/namefacts/resolved_info.hpp"
#include "vexabase/destroyable/destroyable.hpp"

class CAtom;
class CAtomExpr;
class CDeduceCore;
class CInferContext;
class CLogger;
class CNode;
class CNodeToTextConverter;
class COperatorExpression;
class CTrailer;

// The possible values of something, in the order found: a tuple, and () to Python when there are none. The values are
// shared, and nobody changes them.
class Values {
 public:
  Values() = default;
  explicit Values(py::Object tuple) : tuple_(std::move(tuple)) {}
  static Values Of(py::Object value) { return value ? Values(py::MakeTuple(std::move(value))) : Values(); }

  size_t size() const { return tuple_ ? PyTuple_GET_SIZE(tuple_.get()) : 0; }
  bool empty() const { return size() == 0; }
  PyObject* const* begin() const { return tuple_ ? &PyTuple_GET_ITEM(tuple_.get(), 0) : nullptr; }
  PyObject* const* end() const { return begin() + size(); }
  PyObject* front() const { return *begin(); }
  py::Object Only() const { return size() == 1 ? py::Object::Share(front()) : nullptr; }  // empty unless there is one
  Values With(PyObject* value) const;
  py::Object AsTuple() const { return tuple_ ? tuple_ : py::MakeTuple(); }

 private:
  py::Object tuple_;
};

template <>
struct py::Convert<Values> {
  static Values From(PyObject* o, const char* name) { return Values(Convert<Own<Tuple>>::From(o, name)); }
  static PyObject* To(const Values& values) { return values.AsTuple().release(); }
};

// The tree of an expression text; it goes back to the nodes' free lists with this. False when the text doesn't parse.
class ParsedText {
 public:
  explicit ParsedText(std::string_view text);
  ParsedText(const ParsedText&) = delete;
  ~ParsedText();
  explicit operator bool() const { return bool(root_); }
  CNode& operator*() const { return *root_; }
  py::Ref<CNode> Release() { return std::move(root_); }  // to somebody else who gives it back

 private:
  py::Ref<CNode> root_;
};

class CValueFinder : public CDestroyable {
 public:
  py::Ref<CNodeToTextConverter> _fToText;
  py::Object _fLogF;

  PY_COLLECTED(CDestroyable, _fToText, _fLogF)
};

// Serves one question: it evaluates each term once, and never forgets. A scope may be null where no name is read.
class CValueFinderImpl : public CValueFinder {
 public:
  using Arguments = std::vector<Values>;  // one for each argument of a call

  py::Ref<CDeduceCore> _fEngine;
  Py_ssize_t kMaxValueCount = 0;  // one more than a result can have
  py::Object _kNoValue;           // what Python gets in place of a missing single value
  bool _fLiteralsOnly = false;
  bool _fSingleValueOnly = false;
  py::DictOf<Term, Values> _fAlreadyFound;  // also the values so far of the terms in progress
  bool _fIgnoreSecondaryFiles = false;
  py::Ref<CLogger> _LogF;

  PY_COLLECTED(CValueFinder, _fEngine, _kNoValue, _fAlreadyFound, _LogF)

  void Init(CDeduceCore& engine, bool literals_only, bool single_value_only, bool ignore_secondary_files);

  virtual Values FindValues(const Term& fully_scoped, CInferContext& ctx) { return _FromTerm(fully_scoped, ctx); }
  Values FindValuesFromNode(CNode& node, CScope* scope, CInferContext& ctx) { return _FromNode(node, scope, ctx); }

  // ---- terms, by their records (term_values.cpp)

  virtual Values _FromTerm(const Term& term, CInferContext& ctx);
  virtual std::vector<Answer> _FindSortedSingles(const Term& term, CInferContext& ctx);
  virtual Values _FromSingleResolved(const Answer& single, CInferContext& ctx);
  std::optional<Values> _ProcessTypedLiteralSingle(const Answer& single, CInferContext& ctx);
  virtual Values _FromExprText(std::string_view expr_text, CScope* scope, CInferContext& ctx);
  virtual Values _AddToResultTuple(PyObject* value, const Values& existing_results);

  // ---- nodes and operators (node_values.cpp). A single value is empty when there is none.

  virtual Values _FromNode(CNode& node, CScope* scope, CInferContext& ctx);
  virtual Values _FromAtomNode(CAtom& node, CScope* scope, CInferContext& ctx);
  virtual Values _FromOperatorExpressionNode(COperatorExpression& node, CScope* scope, CInferContext& ctx);
  virtual py::Object _ApplyUnaryOperator(std::string_view op, PyObject* value);
  virtual py::Object _ApplyBinaryOperator(PyObject* first_value, std::string_view op, PyObject* second_value);

  // ---- trailers (trailer_values.cpp). A subscript has candidates: numbers and slices, each a result of its own.

  using Candidates = std::vector<Values>;
  virtual Values _FromAtomExprNode(CAtomExpr& atom_expr, CScope* scope, CInferContext& ctx);
  virtual Values _EvaluateSingleTrailer(const Values& values, CTrailer& trailer, CScope* scope, CInferContext& ctx);
  Values _DoGetItem(const Values& values, CTrailer& trailer, CScope* scope, CInferContext& ctx);
  virtual Candidates _GetArgValueTupleListForSubscriptTrailer(CTrailer& trailer, CScope* scope, CInferContext& ctx);
  virtual Candidates _GetArgValueTupleListForSubscriptText(std::string_view trailer_text, CScope* scope,
                                                           CInferContext& ctx);

  // ---- calls (call_values.cpp). The arguments without a name are there for those who override.

  virtual Arguments _GetValueTupleListFromAllArgsText(std::string_view all_args_text, CScope* scope,
                                                      CInferContext& ctx);
  virtual Values _EvaluateCall(const Values& callees, const Arguments& arguments, CScope*, CInferContext&);
  virtual Values _DoMethodCall(const Values& receivers, std::string_view method_name, const Arguments& arguments,
                               CScope*, CInferContext&);
  virtual Values _TryGetBuiltin(const Term&, const std::vector<Answer>& singles, CInferContext&);

  // ---- statements that change a value (replay.cpp). They work on copies.

  virtual Values _FromAugAssignSingle(const Term& term, const Answer& single, CInferContext& ctx);
  virtual Values _AfterSetTrailersSingle(const Term& term, const Answer& single, CInferContext& ctx);
  virtual Values _FromDiscardCallResultStatementSingle(const Term& term, const Answer& single, CInferContext& ctx);
  virtual Values _AfterMutatingMethodCall(const Values& values, std::string_view method_name,
                                          std::string_view all_args_text, CScope* scope, CInferContext& ctx);
  virtual Values _DeepCopyValuesTuple(const Values& values);
  py::Object _AfterListMethodCallSingleValues(PyObject* existing_list, std::string_view method_name,
                                              const std::vector<py::Object>& arguments) const;

  template <class T>
  struct FromPython;  // overrides.hpp

  CDeduceCore& Engine() const;

 private:
  static Term TermIn(CScope* scope, std::string_view text);
  static py::Object TupleOfArguments(const Arguments& arguments);  // empty when no call can be made
  CLogger& Log() const;
  Values RunningValues(const Term& term) const { return _fAlreadyFound.Get(term).value_or(Values()); }
  void Remember(const Term& term, const Values& values);
  Values FromRecords(const Term& term, CInferContext& ctx);
  Values AfterRecord(const Term& term, const Answer& single, CInferContext& ctx);
  Values FromDottedName(CNode& node, CScope* scope, CInferContext& ctx);
  py::Object ListOfElements(const std::vector<py::Ref<CNode>>& elements, CScope* scope, CInferContext& ctx);
  py::Object FromBraces(CAtom& node, CScope* scope, CInferContext& ctx);
  py::Object RefuseOperator(const char* why, PyObject* first_value, std::string_view op, PyObject* second_value) const;
  Values FromAttribute(const Values& owners, std::string_view name);
  static Values CallMethodOfFirst(const Values& receivers, std::string_view method_name, const Arguments& arguments);
  Values AfterCallOnCopies(const Values& values, std::string_view method_name, const Arguments& arguments,
                           CScope* scope, CInferContext& ctx);

  // Of all finders: a lookup can need another module's __all__, whose finder then runs on the same stack.
  static inline int terms_in_progress_ = 0, nodes_in_progress_ = 0;
  size_t remembered_weight_ = 0;
};

py::Ref<CValueFinderImpl> CreateValueFinder(CDeduceCore& engine, bool ignore_secondary_files = false);

// A finder that is destroyed on every way out.
class ValueFinder {
 public:
  explicit ValueFinder(CDeduceCore& engine) : finder_(CreateValueFinder(engine)) {}
  ValueFinder(const ValueFinder&) = delete;
  ~ValueFinder();
  CValueFinderImpl* operator->() const { return &*finder_; }
  CValueFinderImpl& operator*() const { return *finder_; }

 private:
  py::Ref<CValueFinderImpl> finder_;
};
