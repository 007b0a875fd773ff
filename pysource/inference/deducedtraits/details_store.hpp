// The engine's store of details records. It makes a record when it is first asked for, and keeps it until a scope
// changes that was read for it. Absence is an empty handle.
#pragma once

#include "pysource/inference/deducedtraits/details.hpp"
#include "vexabase/destroyable/destroyable.hpp"

class CContextAwareCache;
class CDeduceCore;
class CPlaceStash;
class CTypingGenericSupport;

class CDetailsStore : public CDestroyable {
 public:
  // Of what a scope or an answer defines: a class, def, def line or type alias. Instances have none, except None.
  virtual Details GetDetails(const py::Ref<CScope>& scope, CInferContext& ctx);
  virtual Details GetDetails(const Answer& single, CInferContext& ctx);
  virtual Details GetDetails(const Answers& resolved, CInferContext& ctx);  // the first: stubs first, None last

  // The same, when they are of that kind.
  py::Ref<CClassDetails> GetClassDetails(const auto& arg, CInferContext& ctx) {
    return DetailsAs<CClassDetails>(GetDetails(arg, ctx));
  }
  py::Ref<CCallableDetails> GetCallableDetails(const auto& arg, CInferContext& ctx) {
    return DetailsAs<CCallableDetails>(GetDetails(arg, ctx));
  }
  py::Ref<CTypeAliasDetails> GetTypeAliasDetails(const auto& arg, CInferContext& ctx) {
    return DetailsAs<CTypeAliasDetails>(GetDetails(arg, ctx));
  }
  py::Ref<CDefLineDetails> GetDefLineDetails(const auto& arg, CInferContext& ctx) {
    return DetailsAs<CDefLineDetails>(GetDetails(arg, ctx));
  }

  virtual DetailsSet GetDetailsSet(const Answers& resolved, CInferContext& ctx);
  virtual DetailsSet GetHintDetailsSet(const Answers& resolved, CInferContext& ctx);  // unions and aliases opened

  // Of the type of a value: the class of an instance or literal, Type[C] for the class C.
  virtual Details GetDetailsForInstance(const py::Ref<CScope>& scope, CInferContext& ctx);
  virtual Details GetDetailsForInstance(const Answer& single, CInferContext& ctx);
  virtual Details GetDetailsForInstance(const Answers& resolved, CInferContext& ctx);  // the first that has one
  virtual DetailsSet GetDetailsSetForInstances(const Answers& resolved, CInferContext& ctx);

  template <class T>
  struct FromPython;
};

class _CDetailsStoreImpl : public CDetailsStore {
 public:
  py::Ref<CDeduceCore> _fEngine;
  py::Ref<CTypingGenericSupport> _fTypingSupportImpl;
  py::Ref<CPlaceStash> _fLocCache;
  py::Ref<CContextAwareCache> _fClassDetailsCache;      // scope -> details of any kind
  py::Ref<CContextAwareCache> _fTypeAliasDetailsCache;  // term -> details, or None
  py::Ref<CContextAwareCache> _fMemberNamesCache;       // filled by the class details

  PY_COLLECTED(CDetailsStore, _fEngine, _fTypingSupportImpl, _fLocCache, _fClassDetailsCache, _fTypeAliasDetailsCache,
               _fMemberNamesCache)

  void Init(py::Ref<CDeduceCore> engine, py::Ref<CTypingGenericSupport> typing_support);  // reads engine._fLocCache
  void _destroy_impl();

  Details GetDetails(const py::Ref<CScope>& scope, CInferContext& ctx) override;
  Details GetDetails(const Answer& single, CInferContext& ctx) override;
  Details GetDetails(const Answers& resolved, CInferContext& ctx) override;
  DetailsSet GetDetailsSet(const Answers& resolved, CInferContext& ctx) override;
  DetailsSet GetHintDetailsSet(const Answers& resolved, CInferContext& ctx) override;
  Details GetDetailsForInstance(const py::Ref<CScope>& scope, CInferContext& ctx) override;
  Details GetDetailsForInstance(const Answer& single, CInferContext& ctx) override;
  Details GetDetailsForInstance(const Answers& resolved, CInferContext& ctx) override;
  DetailsSet GetDetailsSetForInstances(const Answers& resolved, CInferContext& ctx) override;

  // The kind of the answer that the scope came from, if known, saves a def the search for a class.
  Details _GetDetailsForScope(const py::Ref<CScope>& scope, CInferContext& ctx, char kind_hint = 0);
  py::Ref<CTypeAliasDetails> GetTypeAliasDetailsForName(const Term& scoped_name, CInferContext& ctx);  // "Pair[int]"
  Details FindUnfinished(const py::Ref<CScope>& scope) const;  // of a class whose bases are still sought

  py::Ref<CClassDetails> GetClassDetailsIfEnumSubClass(const auto& arg, CInferContext& ctx) {
    if (!HasEnums()) return {};
    py::Ref<CClassDetails> details = GetClassDetails(arg, ctx);
    return details && details->derives_from_enum ? details : nullptr;
  }
  bool HasEnums();  // the analysed version of Python has
  bool _IsEnumSubClass(const CClassDetails& cls_details);
  bool _IsBuiltinObjectClass(const Details& cls_details);
  py::Ref<CClassDetails> _GetBuiltinObjectDetails(CInferContext& ctx);
  py::Ref<CClassDetails> _GetCommonBaseDetails(const std::vector<Details>& details_list, CInferContext& ctx);

  // Python can make a store without these; then they raise.
  CDeduceCore& Engine() const { return _fEngine.For("GetBlockFacts"); }
  CTypingGenericSupport& Typing() const { return _fTypingSupportImpl.For("IsSpecialForm"); }
  CPlaceStash& Places() const { return _fLocCache.For("GetBuiltinLoc"); }

 private:
  friend struct DetailsStoreFaces;

  using Definitions = std::vector<Answer>;  // of one class or def, in all files that have it; the primary one first
  using BaseList = std::vector<BasePair>;
  struct OrderedTypeVars {
    std::vector<String> all, declared;
    String variadic;  // the *Ts among them
  };

  // A class can lead back to itself while its bases are resolved. Whoever asks then gets it as far as it is filled.
  struct UnfinishedClass {
    py::Ref<CScope> asked_for;
    py::Ref<CClassDetails> details;
  };
  std::vector<UnfinishedClass> unfinished_;

  // ---- finding a record, or what kind to make (lookup.cpp)
  Details FindKnown(const py::Ref<CScope>& scope, CInferContext& ctx, bool* known_to_have_none = nullptr);
  Details _CreateDetailsForScope(const py::Ref<CScope>& scope, CInferContext& ctx, char kind_hint);
  Details CreateByFacts(const py::Ref<CScope>& scope, CInferContext& ctx);
  Details CreateUnlessKnown(const py::Ref<CScope>& scope, const Definitions& all_singles, CInferContext& ctx);
  void FlattenUnionDetails(const DetailsSet& members, CInferContext& ctx, Scopes& opened, const Scopes& around,
                           DetailsSet& flat);

  // ---- classes (class_creation.cpp)
  py::Ref<CClassDetails> _CreateClassDetails(const py::Ref<CScope>& scope, const Definitions& all_singles,
                                             CInferContext& ctx);
  void _InitializeClassDetails(CClassDetails& details, const py::Ref<CScope>& scope, const Definitions& all_singles,
                               CInferContext& ctx);
  void InitializeTypeVars(CClassDetails& details, const py::Ref<CScope>& scope, const Definitions& all_singles,
                          CInferContext& ctx);

  // ---- defs and def lines (callable_creation.cpp)
  py::Ref<CCallableDetails> _CreateCallableDetails(const py::Ref<CScope>& scope, const Definitions& all_singles,
                                                   CInferContext& ctx);
  Py_ssize_t _FindMethodFlags(const Definitions& all_singles, CInferContext& ctx);
  py::Ref<CDefLineDetails> _CreateDefLineDetails(const py::Ref<CScope>& scope, CInferContext& ctx);

  // ---- type aliases (alias_creation.cpp)
  py::Ref<CTypeAliasDetails> _FindTypeAliasDetails(const Term& scoped_name, CInferContext& ctx);
  String _GetTypeAliasDefinition(const Answer& single);
  std::vector<String> _GetTypeAliasOrderedTypeVars(const Answer& single, const Details& parent_details,
                                                   CInferContext& ctx);

  // ---- type variables (type_var_order.cpp)
  void FindTypeVars(CDeducedTraits& details, const Definitions& all_singles, const String& subscripts,
                    CInferContext& ctx);
  String WithDefaults(const CDeducedTraits& generic, const String& subscripts, CInferContext& ctx);
  static void SpecializeTypeVars(CDeducedTraits& details, const CDeducedTraits& generic, const String& subscripts);
  FileTypeVars _FindSingleFileTypeVarInfo(const Answer& single, const Details& parent_details, CInferContext& ctx);
  OrderedTypeVars _FindClassOrderedTypeVars(const Answer& single, CInferContext& ctx);
  OrderedTypeVars _FindDefOrderedTypeVars(const Answer& single, const Details& parent_details, CInferContext& ctx);
  static std::vector<String> _FindTypeParamsNames(const DeclTypeParams& unpacked_list);
  static OrderedSet<String> TypeVarsBoundBy(Details enclosing, const Location& loc);

  // ---- the bases that a class statement names (immediate_bases.cpp)
  std::vector<String> _GetBaseNameList(const Answer& leaf_cls, CInferContext& ctx,
                                       CUnpackedClassInfo* unpacked = nullptr);
  BaseList _FindImmediateBaseList(CClassDetails& partial_details, const Definitions& all_singles, CInferContext& ctx);
  std::vector<String> BaseTexts(CClassDetails& cls, const Answer& definition, CInferContext& ctx);
  BasePair ResolveBase(CClassDetails& cls, const Location& loc, const String& text, CInferContext& ctx);
  String SpecializeBase(CClassDetails& cls, CScope& scope, const Location& resolved_in, const String& text,
                        CInferContext& ctx);
  Answers NamedByBase(Term base, CScope* derived, CInferContext& sub, CInferContext& ctx);
  Details FindSingleImmediateBase(const Term& base, CInferContext& ctx, CScope* derived = nullptr);
  Details ResolveObjectClass(CInferContext& ctx);

  // ---- all bases (hierarchy.cpp)
  std::vector<Details> _FindAllBasesFromDetails(CClassDetails& leaf_details, CInferContext& ctx);
  static size_t _GetLongestSubscripts(const Definitions& all_singles);
  static Details _FindGenericWithAllSubscripts(const std::vector<Details>& typing_generic_list);
  bool IsNamedTupleSubClass(const CClassDetails& cls_details);

  // ---- the forms of typing whose values and bases no stub states (special_forms.cpp)
  void _InitializeLiteralDetails(CSpecialFormDetails& details, CInferContext& ctx);
  LiteralValues _GetLiteralValueListFromSpecialForm(const py::Ref<CScope>& scope, CInferContext& ctx);
  void AddValuesOfName(const Term& term, LiteralValues& values, CInferContext& ctx);
  std::optional<BaseList> FindEffectiveBaseList(CSpecialFormDetails& details, CInferContext& ctx);
  BaseList _FindEffectiveLiteralBaseList(CSpecialFormDetails& details, CInferContext& ctx);
  BaseList _FindEffectiveLiteralStringBaseList(CSpecialFormDetails& details, CInferContext& ctx);
  BaseList _FindEffectiveNewTypeBaseList(CSpecialFormDetails& details, CInferContext& ctx);
  BaseList _FindEffectiveTypedDictBaseList(CSpecialFormDetails& details, CInferContext& ctx);
};

extern py::Variable _gDbgDetailsStats;  // counts how the details of defs were found, while it is set
