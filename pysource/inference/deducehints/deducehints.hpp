// What the engine knows of the typing module: special forms, type variables, and the text of hints.
#pragma once

#include <optional>
#include <span>

#include "pysource/inference/deducehints/special_forms.hpp"
#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"
#include "vexabase/destroyable/destroyable.hpp"

class CBlockFacts;
class CContextAwareCache;
class CDeduceCore;
class CDeducedTraits;
class CInferContext;
class CInfoCache;
class CPlaceStash;

using TypeVarNames = OrderedSet<String>;  // as hints write them, in the order of first use

// What the declaration of a type variable says. The texts are read in the scope of `single`.
class CTypeVarInfo : public py::Instance {
 public:
  Term term;      // the variable, where it is used
  Answer single;  // its declaration
  String upper_bound;
  std::optional<std::vector<String>> constraint_list;
  String variance;
  String default_value;
  // A bound that is written as bound=X or is more than one name. It refuses only what is known to be of another class.
  String loose_bound;

  py::Object Repr() const;
};

class CTypingGenericSupport : public CDestroyable {
 public:
  py::Ref<CPlaceStash> _fLocCache;
  py::Ref<CDeduceCore> _fEngine;
  py::Object _fAnalysisFactory;
  py::Ref<CInfoCache> _fInfoCache;
  py::SetOf<String> _fBuiltinNames;  // empty until import resolution first changes
  py::SetOf<String> _fSpecialFormNames;
  py::Ref<CContextAwareCache> _fClassDetailsCache;

  PY_COLLECTED(CDestroyable, _fLocCache, _fEngine, _fAnalysisFactory, _fInfoCache, _fBuiltinNames, _fSpecialFormNames,
               _fClassDetailsCache)

  void Init(CDeduceCore& engine, PyObject* ana_mgr);  // after py::New
  void _destroy_impl();

  // ---- Recognizing special forms: names at the top level of a typing location, whatever stands there.

  SpecialForm SpecialFormOf(const Answer& single);  // its class, its def or an instance of it; else kNone
  SpecialForm SpecialFormOf(const Location& loc, std::string_view name);
  virtual bool IsSpecialForm(const Answer& single) { return SpecialFormOf(single) != SpecialForm::kNone; }
  virtual bool IsSpecialForm(CScope& scope) { return IsSpecialFormName(scope); }
  virtual bool IsSpecialForm(const Location& loc, std::string_view name) { return NamesSpecialForm(loc, name); }
  bool IsSpecialFormName(const CScope& scope) { return NamesSpecialForm(scope.loc, scope.name); }
  bool NamesSpecialForm(const Location& loc, std::string_view name) {
    return SpecialFormOf(loc, name) != SpecialForm::kNone;
  }

  // The name in three spellings, each empty for what is no special form.
  virtual ScopeName IsSpecialFormReturnsName(const Answer& single);  // "Optional|0|[int]"
  ScopeName IsSpecialFormReturnsName(const Answers& resolved);       // of the first that is one
  virtual String GetSpecialFormName(const Answer& single_r);         // "Optional"; of classes and functions
  virtual String GetSpecialFormCanonicalName(const Term& term, CInferContext& ctx);  // "Optional[int]"

  virtual bool IsSpecialFormHintSingle(const Answer& single);  // annotated as _SpecialForm
  virtual bool IsTypingGenericName(const Answer& cls_single);  // Generic, Protocol, Tuple, Callable or Optional
  virtual bool IsTypingPyiDummyVariable(const Term& resolved_name, const InfoBytes& compound_ibytes,
                                        CInferContext& ctx);  // X = object()
  py::Ref<CBlockFacts> GetSpecialFormInfo(CScope& scope);     // blank facts; empty for other scopes

  // ---- Special forms as classes.

  // Tuple is the builtin tuple. Empty while there is no such location.
  virtual Answer GetSingleForSpecialFormName(std::string_view name, bool instance, CInferContext& ctx,
                                             std::span<const Term> pos_sub_list = {},
                                             std::span<const std::pair<String, Term>> kw_sub_list = {});
  virtual py::Ref<CScope> SpecialFormScope(std::string_view sp_form_name, std::span<const Term> subscript_terms,
                                           CInferContext& ctx);
  // The members of a subscripted Optional, Union or Type; no answers for most other subscripted forms. Without a value
  // the single stays what it is.
  virtual std::optional<Answers> ExpandSpecialForm(const Answer& single, CInferContext& ctx);
  Term AwaitedOf(CScope& type);  // the X of Awaitable[X] and Coroutine[Any, Any, X], empty for all others
  virtual std::vector<Answers> _ResolveEachSubscript(std::string_view subscripts, CScope& scope, bool hint,
                                                     CInferContext& ctx);

  // ---- Subscripts and calls. Without a value the engine goes on in its ordinary way.

  // X[...] of a special form, a generic class or an alias. Without a scope, that of the context's whole expression.
  virtual std::optional<Answers> ResolveTypingGetItem(const Answers& base_resolved, std::string_view part,
                                                      CScope* subscript_scope, CInferContext& ctx);
  virtual Answers _ResolveGetItemForSpecialForm(std::string_view special_form_name, std::string_view getitem_trailer,
                                                CScope& scope, CInferContext& ctx);
  Answers BoolClass();  // what TypeGuard[X] and TypeIs[X] are
  virtual bool _AreAllSubscriptsUnboundTypeVars(std::string_view get_item_trailer, const TypeVarNames* non_typevars,
                                                const TypeVarNames* bound_typevars, CInferContext& ctx,
                                                CScope* scope = nullptr);
  virtual bool IsSpecializedTupleInstanceSingle(const Answer& single);
  // _SpecialGenericAlias(list, 1) is the class list.
  virtual std::optional<Answers> GetResolvedForTypingPrimitiveCall(const Answer& call_info, std::string_view trailer,
                                                                   CScope& scope, CInferContext& ctx);
  virtual std::optional<Answers> _TypedAliasClassFromPyi(std::string_view target_expr, CInferContext& ctx);

  // ---- Type variables.

  virtual bool _IsSingleTypeVar(const Answer& single);
  virtual bool IsTypeVar(const Answers& resolved);  // whether any is
  virtual bool IsTypeVar(const Term& term, CInferContext& ctx);
  bool IsBoundBySubscripts(const Term& term, CInferContext& ctx);  // a type variable, or a P or Ts of its kind
  // Empty for what is no type variable, and for *Ts and **P.
  virtual py::Ref<CTypeVarInfo> GetTypeVarInfo(const Term& type_var_term, const Answers& resolved);
  // Its default, or else its bound, or else its constraints. The term may be empty.
  virtual Answers ResolveUnboundTypeVar(const Term& type_var_term, const Answer& single, CInferContext& ctx);
  virtual std::optional<std::vector<String>> _GetTypeVarCanstructorGeneratedHintArgs(const Answer& single_r);
  virtual String _GetNameFromTypeVarConstructorHint(const Answer& single_r);

  // seen_names collects every name that was examined, so that several hints can share the work.
  virtual void _AddTypeVarNamesFromTypeExpr(std::string_view hint, CScope& parent_scope, TypeVarNames& ordered_names,
                                            TypeVarNames& seen_names, CInferContext& ctx);
  // The very term when it names nothing that is bound.
  virtual Term SubstituteBoundTypeVars(const Term& scoped_hint_expr,
                                       const py::DictOf<String, Term>& typevar_binding_dict, CInferContext& ctx);

  // ---- The text of hints. Pieces are views into it; positions count bytes.

  // The members of "A | B"; none for text without such a bar. The bars of "List|0|" are no union.
  virtual TextPieces SplitPossibleVbarUnion(std::string_view text, bool strip = true);
  virtual size_t _FindNextUnionVbar(std::string_view text, size_t start = 0);  // or npos
  struct SplitHint {
    std::string_view name;
    std::optional<TextPieces> terms;  // of the first subscript
  };
  virtual SplitHint SplitHintNameFromPossibleSubscripts(std::string_view hint);
  static Term WithoutQuotes(const Term& hint);  // Node of "Node"; the very term when it is no single string literal
  Answers ResolveAsType(const Term& term, CInferContext& ctx);  // what it is, without such quotes

  // These rewrite text so that it means in to_scope what it meant where it was written. Without from_scope that is the
  // scope of the context's whole expression.
  virtual String _PrefixSingleExpr(const Term& scoped_expr, CScope& to_scope, CInferContext& ctx,
                                   bool in_literal = false);
  virtual std::string _PrefixSubscripts(std::string_view trailer, CScope& to_scope, CInferContext& ctx,
                                        CScope* from_scope = nullptr, bool in_literal = false);
  std::string _PrefixSubExprList(std::span<const Term> sub_term_list, CScope& to_scope, CInferContext& ctx,
                                 bool in_literal = false);  // "[A,B]"
  Term AppendSubTermsToExpr(const Term& scoped_expr, std::span<const Term> sub_term_list, CInferContext& ctx);

  // ---- A class or def that a source file and its stubs all define.

  // The definition in the primary location first, then the one in the scope's own file.
  virtual std::vector<Answer> _FindAllClsOrDefSingles(CScope& scope, char kind, CInferContext& ctx,
                                                      bool abort_on_class = false);
  virtual void RemoveRedundantSingles(Answers& resolved);  // those of a stub whose source's are there too

  // ---- Values and their types.

  // Literal[1] of 1, the class of an instance, Type[C] of a class.
  virtual Answers GetTypeOfResolved(const Answers& val_resolved, CInferContext& ctx, bool typing_type_semantics = true);
  virtual String _GetLiteralHintForSingle(const Answer& single);                         // "Literal|0|[1]", or empty
  py::SetOf<py::Object> GetMatchingLiterals(const Term& hint_term, CInferContext& ctx);  // empty: it is no Literal

  virtual bool IsSingleResolvedAny(const Answer& single_r, bool can_resolve, CInferContext& ctx);
  virtual bool IsAny(const Term& term, CInferContext& ctx);
  virtual bool IsAnything(const Term& term, CInferContext& ctx);  // Any, or a type variable
  virtual bool DoesSingleAllowAnything(const Answer& single);     // an instance of object, Any or TypeVar

  template <class T>
  struct FromPython;

  CDeduceCore& Engine() const { return _fEngine.For("ResolveToResult"); }

 private:
  CPlaceStash& Places() const { return _fLocCache.For("IsTypingLoc"); }
  Answer TypeOf(const Answer& value, CInferContext& ctx, bool typing_type_semantics);
  Answers SubscriptDetails(CDeducedTraits& details, std::string_view part, CScope& scope, CInferContext& ctx);
  Answer SpecializeGeneric(CDeducedTraits& generic, std::string_view part, CScope& scope, CInferContext& ctx);
  std::optional<Answers> SubscriptDecoratedDefs(const Answers& defs, std::string_view part, CScope& scope,
                                                CInferContext& ctx);
  Term WithoutSpecializedScope(const Term& hint, CInferContext& ctx);  // empty when it can't do without
  String PrefixLiteralMember(const Term& scoped_expr, CScope& to_scope, CInferContext& ctx);
  String PrefixBuiltin(const Term& scoped_expr, CScope& to_scope, CInferContext& ctx);

  OrderedSet<String> pieces_from_python_;  // which an override has split a hint into: callers hold views of them
};
