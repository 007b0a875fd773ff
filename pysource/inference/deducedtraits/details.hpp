// The details records. The store fills one for each scope and hands the same object to everybody, who only read it,
// its lists and its maps.
//
//   CDeducedTraits             type variables, and specialization by subscripts
//     CClassDetails            bases, flags, member names
//       CSpecialFormDetails    a class of typing; the values of a Literal
//     CDetailsWithSelfVar      what Self is, method flags
//       CCallableDetails       a def
//       CDefLineDetails        the scope that holds the type parameters of a def or class
//     CTypeAliasDetails
#pragma once

#include "pysource/records/namefacts/fully_scoped_name.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"

class CBlockFacts;
class CDeducedTraits;
class CInferContext;
class _CDetailsStoreImpl;

using Details = py::Ref<CDeducedTraits>;
using DetailsSet = OrderedSet<Details>;
using TypeVarSubstitutions = py::DictOf<String, Term>;  // a type variable's name -> what stands for it

// The record as one of that class; empty when it is of another, or absent.
template <class T>
py::Ref<T> DetailsAs(const py::Object& details) {
  return py::Ref<T>(py::NativeOrNull<T>(details.get()));
}

// What one file says of the type variables of a declaration. A source and its stub often differ.
class _CSingleFileTypeVarInfo : public py::Instance {
 public:
  Location fLoc;
  String fSubscripts;                   // "[int, str]" once specialized
  py::ListOf<String> fOrderedTypeVars;  // the order in which subscripts bind to them
  String variadic;                      // the *Ts among them, which takes as many as the others leave
  bool fHasDeclTypeParams = false;      // class Box[T]
  Details fParentDetails;
  TypeVarSubstitutions fCachedTypeVarSubstitutionDict;

  PY_COLLECTED(py::Instance, fLoc, fOrderedTypeVars, fParentDetails, fCachedTypeVarSubstitutionDict)

  void Init(Location loc, const std::vector<String>& ordered_type_vars, bool has_decl_type_params,
            Details parent_details, String subscripts = {});

  // Without subscripts its own count. Unless leaf_only, the enclosing scopes are included, and their bindings win.
  virtual TypeVarSubstitutions GetTypeVarSubstitionDict(const String& subscripts, bool leaf_only = false);
  virtual TypeVarSubstitutions _BuildTypeVarSubstitionDict(const String& subscripts, bool leaf_only);
  virtual py::ListOf<String> GetOrderedTypeVars() { return fOrderedTypeVars; }
  virtual bool UsesTypeVar(const String& name, bool leaf_only = false);
  virtual py::Ref<_CSingleFileTypeVarInfo> Specialize(const String& subscripts);

  template <class T>
  struct FromPython;
};
using FileTypeVars = py::Ref<_CSingleFileTypeVarInfo>;

class CDeducedTraits : public py::Instance {
 public:
  py::Ref<CScope> fDefinedScope;
  String fSubscripts;  // of the leaf of fDefinedScope, with the brackets
  Answer fPrimarySingle;
  Details fParentDetails;  // of the enclosing class or def
  bool fFinalized = false;
  py::DictOf<Location, FileTypeVars> _fSingleFileDetailsDict;
  py::Ref<_CDetailsStoreImpl> _fDetailsStore;

  PY_COLLECTED(py::Instance, fDefinedScope, fPrimarySingle, fParentDetails, _fSingleFileDetailsDict, _fDetailsStore)

  void Init(py::Ref<CScope> defined_scope, Answer primary_single, Details parent_details,
            py::Ref<_CDetailsStoreImpl> details_store);
  virtual void _AddSingleFileDetails(const FileTypeVars& single_file_details);
  virtual void _Finalize();
  virtual bool _NameMatches(const Location& loc, const ScopeName& cls_name, bool no_subscript_match);

  // Type variables as the file loc declares them or, when it doesn't, the file of fDefinedScope.
  virtual FileTypeVars _GetSingleFileDetails(const Location& loc);
  virtual TypeVarSubstitutions GetTypeVarSubstitionDict(const Location& loc, const String& subscripts = {},
                                                        bool leaf_only = false);  // shared: copy it to change it
  virtual py::ListOf<String> GetOrderedTypeVars(const Location& loc);
  virtual bool UsesTypeVar(const String& name, const Location& loc, bool leaf_only = false);

  // What was found in the generic declaration, as it is in this specialization: List|0|.pop|0| -> List|0|[int].pop|0|
  virtual Answer SpecializeSingle(const Answer& single);
  // The declaration itself with these subscripts; empty for a class that takes none.
  virtual Answer Specialize(const String& subscripts, CInferContext& ctx);
  virtual Answer _SpecializeWithGivenSubscripts(const Answer& single, const String& subscripts);
  virtual ScopeName _SpecializeScopeName(const Location& loc, const ScopeName& scope_name,
                                         const String& subscripts = {}, const ScopeName& fallback = {});

  template <class T>
  struct FromPython;

  // Python can make a record without these; then they raise.
  CScope& DefinedScope() const { return fDefinedScope.For("loc"); }
  CSingleResolvedInfo& PrimarySingle() const { return fPrimarySingle.For("ibytes"); }
  _CDetailsStoreImpl& Store() const { return _fDetailsStore.For("_fEngine"); }

 protected:
  virtual ScopeName SpecializeWithoutBases(const Location& loc, const ScopeName& scope_name, const String& subscripts);

 private:
  bool IsInSameModule(const Location& loc) const;
  ScopeName SpecializeOwnPart(const ScopeName& scope_name, const String& subscripts) const;
};

using BasePair = std::pair<String, Details>;  // a base as it is written, and what it resolves to if anything
using MemberNames = py::SetOf<String>;        // a frozenset; an empty handle when no names are known

class CClassDetails : public CDeducedTraits {
 public:
  bool fIsTypingGenericName = false;  // Generic, Protocol and their like
  bool fIsSubscriptable = false;
  bool fIsProtocol = false;  // not inherited
  bool fIsTypedDict = false;
  bool fAllBasesResolved = true;
  bool derives_from_enum = false;  // these two are asked for at every attribute and subscript
  bool derives_from_named_tuple = false;
  py::ListOf<BasePair> fImmediateBaseList;
  py::ListOf<Details> fAllBaseDetailsList;  // each after all that derive from it; a base may be a def

  PY_COLLECTED(CDeducedTraits, fImmediateBaseList, fAllBaseDetailsList)

  void Init(py::Ref<CScope> defined_scope, Answer primary_single, Details parent_details,
            py::Ref<_CDetailsStoreImpl> details_store);
  virtual void _SetGenericFlags(bool is_typing_generic_name, bool is_subscriptable);
  virtual void _SetImmediateBaseClassList(const py::ListOf<BasePair>& immediate_base_list);
  virtual void _SetAllBaseDetailsList(const py::ListOf<Details>& all_base_details_list);

  // This class or the first of its bases that has one of the scopes, or its twin in the primary location.
  virtual py::Ref<CClassDetails> FindMatchingClassDetails(const py::Ref<CScope>& spec, bool no_subscript_match);
  virtual py::Ref<CClassDetails> FindMatchingClassDetails(const Scopes& spec, bool no_subscript_match,
                                                          bool primary_expand_spec = true);

  virtual MemberNames GetProtocolDeclaredNames(CInferContext& ctx);  // what a class needs to meet this protocol
  virtual std::optional<bool> ProvidesMemberNames(const MemberNames& names, CInferContext& ctx);
  virtual MemberNames GetAllMemberNames(CInferContext& ctx);  // of an instance, inherited ones too

  template <class T>
  struct FromPython;

 private:
  py::Ref<CClassDetails> FindInHierarchy(const Scopes& wanted, bool no_subscript_match);
  MemberNames CachedNames(const String& which, MemberNames (CClassDetails::*compute)(CInferContext&),
                          CInferContext& ctx);
  MemberNames ComputeProtocolDeclaredNames(CInferContext& ctx);
  MemberNames ComputeAllMemberNames(CInferContext& ctx);
  MemberNames GetMemberNamesFromCompletions(const Answer& single, bool leaf_only, CInferContext& ctx);
};

// A value of a Literal: a constant itself, or the term of an enum's member.
using LiteralValues = std::vector<py::Object>;

class CSpecialFormDetails : public CClassDetails {
 public:
  String fSpecialFormName;  // "Literal": without index and subscripts
  // Frozensets, absent when there is no such value. They are apart because True equals 1 for the interpreter.
  py::SetOf<py::Object> fBoolConstantData, fNonBoolConstantData;
  py::ListOf<Details> fTypeOfDetailsList;  // the classes of the values

  PY_COLLECTED(CClassDetails, fBoolConstantData, fNonBoolConstantData, fTypeOfDetailsList, values_in_order_)

  void Init(py::Ref<CScope> defined_scope, Answer primary_single, Details parent_details,
            py::Ref<_CDetailsStoreImpl> details_store);
  bool IsLiteral() const { return fSpecialFormName == "Literal"; }
  virtual void _SetConstantDataAndTypes(const LiteralValues& value_list,
                                        const py::ListOf<Details>& typeof_details_list);
  virtual bool ContainsLiteralValue(const py::Object& value);
  virtual bool ContainsLiteralValueFromTypeOfValue(const Details& typeof_value);  // another Literal shares a value
  virtual LiteralValues GetAllConstantData();                                     // the bools first

  template <class T>
  struct FromPython;

 private:
  py::ListOf<py::Object> values_in_order_;
};

inline constexpr Py_ssize_t kIsMethodFlag = 1, kIsClassMethodFlag = 2, kIsStaticMethodFlag = 4,
                            kIsPropertyGetMethodFlag = 8;

class CDetailsWithSelfVar : public CDeducedTraits {
 public:
  bool fUsesSelfTypeVar = false;  // a method that isn't static
  Py_ssize_t fMethodFlags = 0;

  void Init(py::Ref<CScope> defined_scope, Answer primary_single, Details parent_details,
            py::Ref<_CDetailsStoreImpl> details_store);
  void _AddSingleFileDetails(const FileTypeVars& single_file_details) override;
  virtual bool UsesSelfTypeVar() { return fUsesSelfTypeVar; }
  virtual Term GetSelfTypeVarValue(bool nondefault_only = false);  // what the subscripts bind, else the default
  virtual Term GetDefaultSelfTypeVarValue();  // the hint for an instance of the class; in a class method, for the class
  virtual void _SetMethodFlags(Py_ssize_t flags) { fMethodFlags = flags; }

  template <class T>
  struct FromPython;
};

class CCallableDetails : public CDetailsWithSelfVar {
 public:
  py::SetOf<Py_ssize_t> fHintedArgIndexes;  // positions of the parameters that some file hints; absent for none

  void Init(py::Ref<CScope> defined_scope, Answer primary_single, Details parent_details,
            py::Ref<_CDetailsStoreImpl> details_store);
  virtual py::SetOf<Py_ssize_t> GetHintedArgIndexes() { return fHintedArgIndexes; }
  virtual void _ComputeHintedArgIndexes(const std::vector<Answer>& all_singles);
  virtual void _SetHintedArgIndexes(const py::SetOf<Py_ssize_t>& hinted) { fHintedArgIndexes = hinted; }

  template <class T>
  struct FromPython;
};

// The two pseudo scopes. No scanner writes their facts, in which the declared type parameters are the names: they are
// built here, once the facts of the enclosing scope exist.

class CDefLineDetails : public CDetailsWithSelfVar {
 public:
  py::Ref<CBlockFacts> _fDefLineBlockFacts;

  PY_COLLECTED(CDetailsWithSelfVar, _fDefLineBlockFacts)

  void Init(py::Ref<CScope> defined_scope, Answer primary_single, Details parent_details,
            py::Ref<_CDetailsStoreImpl> details_store);
  virtual py::Ref<CBlockFacts> GetDefLineBlockFacts(CInferContext& ctx);

  template <class T>
  struct FromPython;
};

class CTypeAliasDetails : public CDeducedTraits {
 public:
  Term fScopedNameDefined;
  String fDefinition;  // the right-hand side
  py::Ref<CBlockFacts> _fTypeAliasBlockFacts;

  PY_COLLECTED(CDeducedTraits, fScopedNameDefined, _fTypeAliasBlockFacts)

  void Init(Term scoped_name_defined, py::Ref<CScope> defined_scope, Answer single, Details parent_details,
            String definition, py::Ref<_CDetailsStoreImpl> details_store);
  virtual py::Ref<CBlockFacts> GetTypeAliasBlockFacts(CInferContext& ctx);
  Term BoundDefinition(CInferContext& ctx);  // with what the subscripts bind in the place of its own variables

  template <class T>
  struct FromPython;
};
