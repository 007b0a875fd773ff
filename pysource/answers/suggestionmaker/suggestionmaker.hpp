// The completions builder: from answers of the engine to the names that can be typed, each with its domain words.
//
// Names are cheap and words are not: every import, assignment and property must be resolved for its words. So a request
// first walks all scopes and settles the names, and then finds words while its time lasts. What a scope offers is
// remembered until something changes that it rests on, so the builtins and the members of str are worked out once, and
// a request that runs out of time leaves the next one less to do.
#pragma once

#include <absl/functional/function_ref.h>

#include <deque>

#include "pysource/answers/suggestionmaker/domain_words.hpp"
#include "pysource/inference/deducedeclared/deducedeclared.hpp"
#include "pysource/inference/deduceframe/infer_context.hpp"
#include "pysource/inference/deducequirks/deducequirks.hpp"

class CBlockFactsIter;

using Completions = py::DictOf<String, py::TupleOf<String>>;  // name -> domain words

// How the names of one scope come into view. Each flag must be part of OfferKey.
struct FactsView {
  Facts facts;
  py::Ref<CScope> scope;    // in which its entries are read
  bool inst_names = false;  // those set on instances, in place of its own
  bool include_private = true;
  bool imported = false;  // by a star import, or as the modules of a package
  bool from_base_cls = false;
  bool include_names = false;
  bool include_type_params = false;
  bool of_instance = false;
  bool of_class = false;

  const RecordsByName& Names() const { return inst_names ? facts->inst_type_equivs : facts->type_equivs; }
  const py::Ref<CScope>& OwnScope() const { return facts->key.For("for_scope").for_scope; }
};

// A name that is offered, before its words are known.
struct OfferedName {
  String name;
  InfoBytes records;
  Location defined_in;
  tIsDefinedLoopData seen;
};

// What a scope offers, as far as the words have been found.
struct Offer {
  Completions words;   // absent when nothing is known
  RecordsByName rest;  // names that another scope has always hidden so far, or for whose words there was no time
};

// One for each request. Its owner calls destroy().
class CSuggestionMaker : public CompletionsTarget {
 public:
  py::Ref<CDeduceCore> _fEngine;
  Term _fVisibleFrom;  // decides which private names are offered; without it all are
  bool _fForAttrib = true;
  bool _fLeafOnly = false;
  bool _fInvocationKeywordArgsOnly = false;
  bool _fIncludeBuiltins = false;
  bool _fIncludeUsed = false;
  bool _fIncludePosOnlyArgs = false;
  py::SetOf<String> _fOnlyTheseNames;  // absent: any
  bool _fRewriteScopesIfInstanceScope = true;
  py::Ref<CIsDefinedSupport> _fIsDefinedSupport;
  bool wants_words = true;  // false for those who ask only which members a class has

  Completions _fCompletionsDict;
  // The caller's, where it gave them: for each name its first definition, its answers, and why those may lack
  // something.
  py::DictOf<String, py::Object> _fFullyScopedDict;
  py::DictOf<String, py::SetOf<Answer>> _fResolvedDict;
  py::DictOf<String, Reason> _fIncompleteDict;

  PY_COLLECTED(CDestroyable, _fEngine, _fVisibleFrom, _fOnlyTheseNames, _fIsDefinedSupport, _fCompletionsDict,
               _fFullyScopedDict, _fResolvedDict, _fIncompleteDict)

  void Init(py::Ref<CDeduceCore> engine);
  void Prepare();  // once the options are set

  // Each adds to the dictionaries.
  void Build(Answers resolved, CInferContext& ctx);
  void BuildSubscript(Answers resolved, CInferContext& ctx);  // the keys of typed dictionaries

  // ---- steps (builder.cpp)
  virtual void _AddAllNamesFromResolved(const Answers& resolved, int depth, CInferContext& ctx);
  virtual py::SetOf<String> _FindInvocationKeywordArgs(const Answers& reduced, CInferContext& ctx);
  static py::Ref<CScope> ScopeWithNamesOf(const Answer& single_r);  // empty when it has none
  virtual Reason _AddToResolved(const Term& term, Answers& resolved, CInferContext& ctx);
  virtual void _AddToDomainsFromSingleNameResolved(DomainWords& domains, const Answers& resolved);
  virtual void _AddFullyScopedToDicts(const String& name, const py::Object& fully_scoped,
                                      const py::TupleOf<String>& domains, const py::SetOf<Answer>& resolved,
                                      const Reason& incomplete_reason);

  // ---- the walk one name at a time, each with its words at once and nothing remembered (single_steps.cpp). The steps
  // call each other by name, so this is the way that a Python subclass goes.
  void _AddToCompletionNames(CBlockFactsIter& scopes, CInferContext& ctx);
  void _AddNamesFromInfoBytesDict(CBlockFactsIter& scopes, const FactsView& view, CInferContext& ctx);
  bool _MaybeAddSingleName(const FactsView& view, const String& name, const InfoBytes& records, CInferContext& ctx);
  FactsView ViewOf(const CBlockFactsIter& scopes, const Facts& facts, bool inst_names) const;

  template <class T>
  struct FromPython;  // overrides.hpp

  // ---- for the special cases
  bool IsForAttribute() override { return _fForAttrib; }
  std::vector<String> NamesSoFar() override;
  void AddNamesOfScopes(const Answer& cls, CInferContext& ctx) override;
  void AddAllNamesOf(const Answer& single, CInferContext& ctx) override { _AddAllNamesFromResolved({single}, 1, ctx); }
  void AddField(const Term& field) override {
    _AddFullyScopedToDicts(field->name, field, DomainWords().Tuple(), {}, {});
  }
  void AddKey(const String& key) override;
  void SetAsInstance(const String& name, const Answer& instance) override;

  CDeduceCore& Engine() const { return _fEngine.For("NewContext"); }
  const Completions& Dict() const;

 private:
  // The context in which one scope's facts are read. It gathers what their names and words rest on.
  struct FactsContext : SubContext {
    FactsContext(const FactsView& view, CInferContext& asker);
  };
  // The names of one scope that wait for their words.
  struct Waiting {
    Waiting(const FactsView& view, CInferContext& asker) : view(view), ctx(view, asker) {}
    FactsView view;
    FactsContext ctx;
    std::vector<OfferedName> names;
    py::Object cache_key;  // empty when the offer isn't to be remembered
    Offer known;           // what earlier requests have found
    RecordsByName rest = RecordsByName::New();
  };
  // What is put off until all names of a request are settled, those of its special cases too.
  struct Postponed {
    CInferContext& ctx;
    std::deque<Waiting> waiting = {};
    std::vector<std::pair<String, Answer>> instances = {};
  };
  struct Meaning {
    DomainWords words;
    std::optional<Answers> resolved;
    Reason incomplete;
  };

  virtual bool GoesByName() const { return false; }

  // builder.cpp
  void NamesFirst(CInferContext& ctx, absl::FunctionRef<void()> settle_names);
  void AddNamesOf(const Answer& single, CInferContext& ctx);
  void AddNamesByName(const Answer& single, CInferContext& ctx);

  // names.cpp
  void ForEachView(CBlockFactsIter& scopes, CInferContext& ctx, absl::FunctionRef<void(const FactsView&)> visit) const;
  void SettleNames(const FactsView& view, Postponed& postponed);
  bool HidesAll(const RecordsByName& names) const;  // the names offered so far do
  py::Ref<CScope> ScopeThatSeesPrivateNames(CInferContext& ctx) const;
  bool MayOffer(const FactsView& view, const String& name) const;
  py::Object CacheKey(const FactsView& view) const;
  const CKindFilter& KindsOf(const FactsView& view) const;
  std::optional<OfferedName> Examine(const FactsView& view, const String& name, const InfoBytes& records,
                                     CInferContext& ctx) const;

  // words.cpp
  void FindWords(Waiting& waiting);
  Meaning MeaningOf(const FactsView& view, const OfferedName& offered, CInferContext& ctx);
  Term DefinitionOf(const FactsView& view, const OfferedName& offered) const;
  void Enter(const FactsView& view, const OfferedName& offered, const Meaning& meaning);

  Postponed* postponed_ = nullptr;  // while names are being settled
};
