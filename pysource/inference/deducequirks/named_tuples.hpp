// Named tuples. The fields of a class that derives from NamedTuple are the annotated names of its body. A call of
// NamedTuple or namedtuple makes a class that no source holds: it stands in the stub of typing, and its name says all,
//
//     NamedTuple|0|[(PLACE 'Point|0|'),[('x',int),('y',)]]
//
// so that whoever meets it or one of its instances can read the definition back.
#pragma once

#include "pysource/inference/deducequirks/handler.hpp"

class CClassDetails;
class CNode;
class CValueFinderImpl;

inline constexpr std::string_view kGenericNamedTuple = "NamedTuple|0|";

class CNamedTupleDefn : public py::Instance {
 public:
  using Names = py::ListOf<String>;
  using Hints = py::ListOf<py::Object>;  // str, bytes or None; there may be fewer than names

  py::Ref<CScope> scope;  // of the class
  Names field_name_list;
  Hints field_hint_list;
  py::Ref<CScope> hint_scope;  // where the hints are read, when the class has no body for that

  PY_COLLECTED(py::Instance, field_name_list, field_hint_list)

  CNamedTupleDefn() = default;
  CNamedTupleDefn(py::Ref<CScope> scope, Names names, Hints hints)
      : scope(std::move(scope)), field_name_list(std::move(names)), field_hint_list(std::move(hints)) {}

  std::optional<Py_ssize_t> FindField(std::string_view trailer) const;  // of ".x" or "[0]"
  py::Object HintAt(Py_ssize_t i) const;                                // empty where there is none
  Answer ValueAt(Py_ssize_t i) const;                                   // a hint; empty when the field has none
};
using NamedTupleDefn = py::Ref<CNamedTupleDefn>;  // empty for a form that isn't understood

class _CNamedTupleSupport : public _CSingleSpecialCasedSupport {
 public:
  // ---- answers (named_tuples.cpp)

  HandlerAnswer ResolveGetAttr(const Answers& left_resolved, std::string_view trailer, CInferContext& ctx,
                               Consumed& consumed) override {
    return ResolveFields(left_resolved, trailer, ctx, consumed);
  }
  HandlerAnswer ResolveGetItem(const Answers& left_resolved, std::string_view trailer, CInferContext& ctx,
                               Consumed& consumed) override {
    return ResolveFields(left_resolved, trailer, ctx, consumed);
  }
  HandlerAnswer ResolveCall(const Answers& left_resolved, std::string_view trailer, CInferContext& ctx,
                            Consumed& consumed) override;
  void AddCompletions(Answers& resolved, CompletionsTarget& builder, CInferContext& ctx) override;

  HandlerAnswer _ResolveCollectionsFunctionCall(const Answer& call_info, std::string_view trailer, CInferContext& ctx);
  bool _IsTypingNamedTuple(const Answer& single, bool generic_ok, bool specialized_ok);
  bool _IsTypingNamedTupleInstance(const Answer& single);

  // ---- definitions (named_tuple_definitions.cpp)

  NamedTupleDefn _GetDefnFromSubclass(const Answer& single, CInferContext& ctx);  // a class or an instance
  NamedTupleDefn _GetDefnFromCollectionsFunctionCall(std::string_view trailer, CInferContext& ctx);
  NamedTupleDefn _GetDefnFromTypingNamedTupleTrailer(std::string_view trailer, CScope& scope);
  NamedTupleDefn _GetDefnFromSpecializedClsSingle(const Answer& nt_single);
  ScopeName _GetSpecializedClassName(CNamedTupleDefn& nt_defn, CInferContext& ctx);
  CNamedTupleDefn::Names _FindNameListFromNode(CNode& node, CScope* scope, CValueFinderImpl& finder,
                                               CInferContext& ctx);
  // Of "('x', int)" or "'x'", to the two lists. A name that is no string literal is None.
  virtual void _AddFieldFromHintArg(std::string_view field_arg, const py::Object& names, const py::Object& hints);

  template <class T>
  struct FromPython;  // faces.hpp

 private:
  HandlerAnswer ResolveFields(const Answers& left_resolved, std::string_view trailer, CInferContext& ctx,
                              Consumed& consumed);
  py::Ref<CClassDetails> DerivedClassOf(const Answer& single, CInferContext& ctx);  // empty for any other class
  NamedTupleDefn InheritedDefn(const Answer& single, bool only_from_call, CInferContext& ctx);
  Answers ClassFor(const NamedTupleDefn& defn, CInferContext& ctx);  // none without a definition
  void AddCommonMembers(CompletionsTarget& builder, CInferContext& ctx);
};
