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

  py::Ref<CClassDetails> GetClassDetailsIfEnumSubClass(const auto& arg, CInferContext& ctx) {
    if (!HasEnums()) return {};
    py::Ref<CClassDetails> details = GetClassDetails(arg, ctx);
    return details && details->fDerivesFromEnum ? details : nullptr;
  }
  bool HasEnums();  // the analysed version of Python has
  bool _IsEnumSubClass(const CClassDetails& cls_details);
  bool _IsBuiltinObjectClass(const Details& cls_details);
  py::Ref<CClassDetails> _GetBuiltinObjectDetails(CInferContext& ctx);
  py::Ref<CClassDetails> _GetCommonBaseDetails(const std::vector<Details>& details_list, CInferContext& ctx);
};
