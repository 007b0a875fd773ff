#include "pysource/answers/suggestionmaker/name_finder.hpp"
#include "pysource/answers/suggestionmaker/overrides.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deducecursors/block_facts_iter.hpp"
#include "pysource/inference/given.hpp"
#include "pysource/inference/group.hpp"

namespace {

using Builder = CSuggestionMaker;
using Finder = CSingleScopeNameFinder;

GivenContext ContextOf(const py::Ref<CDeduceCore>& engine, PyObject* given) {
  return {py::As<CInferContext*>(given), [&] { return engine.For("NewContext").NewContext(); }};
}

// ---- the builder. A face runs the builder's own body of a step: an override may be its caller.

void InitBuilder(Builder& builder, PyObject* engine, PyObject* visible_from, std::optional<bool> for_attrib,
                 std::optional<bool> leaf_only, bool keywords_only, std::optional<bool> include_builtins,
                 bool include_used, PyObject* fully_scoped_dict, PyObject* resolved_dict, PyObject* incomplete_dict,
                 bool rewrite_scope_if_instance_scope) {
  builder.Init(py::As<py::Ref<CDeduceCore>>(engine));
  builder._fVisibleFrom = py::As<Term>(visible_from);
  builder._fForAttrib = for_attrib.value_or(!keywords_only);
  builder._fLeafOnly = leaf_only.value_or(keywords_only);
  builder._fInvocationKeywordArgsOnly = keywords_only;
  builder._fIncludeBuiltins = include_builtins.value_or(!builder._fForAttrib);
  builder._fIncludeUsed = include_used;
  builder._fFullyScopedDict = py::As<decltype(builder._fFullyScopedDict)>(fully_scoped_dict);
  builder._fResolvedDict = py::As<decltype(builder._fResolvedDict)>(resolved_dict);
  builder._fIncompleteDict = py::As<decltype(builder._fIncompleteDict)>(incomplete_dict);
  builder._fRewriteScopesIfInstanceScope = rewrite_scope_if_instance_scope;
  builder.Prepare();
}

template <auto Build>
void BuildFrom(Builder& builder, PyObject* resolved, PyObject* ctx) {
  (builder.*Build)(Iterated(resolved), ContextOf(builder._fEngine, ctx));
}

py::Ref<CBlockFactsIter> GetScopeIter(Builder& builder, Answer single_r, CInferContext* ctx) {
  py::Ref<CScope> scope = Builder::ScopeWithNamesOf(single_r);
  if (!scope) return {};
  py::Ref<CInferContext> used =
      ctx ? py::Ref<CInferContext>(ctx) : builder.Engine().NewContext();  // the iterator keeps it
  return builder.Engine().BlockFactsIter(*scope, builder._fForAttrib, builder._fLeafOnly, builder._fIncludeBuiltins,
                                         *used);
}

void AddToCompletionNames(Builder& builder, PyObject* info_iter, CInferContext& ctx) {
  if (auto* scopes = py::NativeOrNull<CBlockFactsIter>(info_iter)) return builder._AddToCompletionNames(*scopes, ctx);
  for (const py::Object& facts : py::Each(info_iter))  // only a walk of scopes knows how facts are seen
    if (!facts.IsNone()) py::RaiseType(nullptr, py::type<CBlockFactsIter>, info_iter);
}

void AddNamesFromInfoBytesDict(Builder& builder, CBlockFactsIter& scopes, Facts info, bool inst_names,
                               bool include_private, bool imported, CInferContext& ctx) {
  FactsView view = builder.ViewOf(scopes, info, inst_names);
  view.include_private = include_private;
  view.imported = imported;
  builder._AddNamesFromInfoBytesDict(scopes, view, ctx);
}

py::Object MaybeAddSingleName(Builder& builder, CBlockFactsIter& scopes, Facts info, py::NotNone<py::Str> name,
                              InfoBytes records, bool is_inst_attrib, CScope& non_instance_scope, bool imported,
                              bool from_base_cls, CInferContext& ctx) {
  FactsView view = builder.ViewOf(scopes, info, is_inst_attrib);
  String text = py::As<String>(name.value.get());
  view.scope = py::Ref<CScope>(&non_instance_scope);
  view.imported = imported;
  view.from_base_cls = from_base_cls && !builder.Dict().Contains(text);
  return builder._MaybeAddSingleName(view, text, records, ctx) ? nullptr : py::ToPython(false);
}

// Anything with a name will do for the definition.
void AddFullyScopedToDicts(Builder& builder, PyObject* fully_scoped, PyObject* domains, py::SetOf<Answer> resolved,
                           Reason incomplete_reason) {
  String name(AsStr(py::GetAttr(fully_scoped, py::Name<"name">()).get()));
  builder.Builder::_AddFullyScopedToDicts(name, py::Object::Share(fully_scoped),
                                          py::TupleOf<String>(py::Object::Take(PySequence_Tuple(domains))), resolved,
                                          incomplete_reason);
}

void AddToDomains(Builder& builder, PyObject* domains, PyObject* resolved) {
  DomainWords words;
  builder.Builder::_AddToDomainsFromSingleNameResolved(words, Iterated(resolved));
  for (py::TupleOf<String> found = words.Tuple(); String word : found) py::CallMethod(domains, py::Name<"add">(), word);
}

// For the details of a class, which lie on an earlier floor: the names that Build would offer, without their words.
Completions MemberNames(CDeduceCore& engine, CSingleResolvedInfo& single, bool leaf_only, CInferContext& ctx) {
  auto builder = py::New<Builder>();
  builder->Init(py::Ref<CDeduceCore>(&engine));
  builder->_fLeafOnly = leaf_only;
  builder->wants_words = false;
  builder->Prepare();
  builder->Build({Answer(&single)}, ctx);  // after an error it is destroyed as it goes
  Completions names = builder->_fCompletionsDict;
  builder->destroy();
  return names;
}

void RegisterBuilder(py::Module& m) {
  const py::Args resolved_in_ctx = {{"resolved"}, {"ctx"}};
  py::Class<Builder>(m, "CSuggestionMaker")
      .Extends<CDestroyable>()
      .Open()
      .Init<&InitBuilder>({{"engine"},
                           {"visible_from", nullptr},
                           {"for_attrib", nullptr},
                           {"leaf_only", nullptr},
                           {"invocation_keyword_args_only", false},
                           {"include_builtins", nullptr},
                           {"include_used", false},
                           {"fully_scoped_dict", nullptr},
                           {"resolved_dict", nullptr},
                           {"incomplete_dict", nullptr},
                           {"rewrite_scope_if_instance_scope", true}})
      .Method<&BuildFrom<&Builder::Build>>("Build", resolved_in_ctx)
      .Method<&BuildFrom<&Builder::BuildSubscript>>("BuildSubscript", resolved_in_ctx)
      .Method<[](Builder& builder, py::Set reduced, PyObject* ctx) {
        return builder.Builder::_FindInvocationKeywordArgs(Iterated(reduced), ContextOf(builder._fEngine, ctx));
      }>("_FindInvocationKeywordArgs", {{"reduced"}, {"ctx"}})
      .Method<[](Builder& builder, PyObject* resolved, int depth, PyObject* ctx) {
        builder.Builder::_AddAllNamesFromResolved(Iterated(resolved), depth, ContextOf(builder._fEngine, ctx));
      }>("_AddAllNamesFromResolved", {{"resolved"}, {"depth"}, {"ctx"}})
      .Method<[](Builder& builder) { return builder._fCompletionsDict; }>("GetCompletionsDict")
      .Method<&GetScopeIter>("_GetScopeIter", {{"single_r"}, {"ctx"}})
      .Method<&AddToCompletionNames>("_AddToCompletionNames", {{"info_iter"}, {"ctx"}})
      .Method<&AddNamesFromInfoBytesDict>(
          "_AddNamesFromInfoBytesDict",
          {{"info_iter"}, {"info"}, {"inst_names"}, {"include_private"}, {"imported"}, {"ctx"}})
      .Method<&MaybeAddSingleName>("_MaybeAddSingleName", {{"info_iter"},
                                                           {"info"},
                                                           {"name"},
                                                           {"compound_ibytes"},
                                                           {"is_inst_attrib"},
                                                           {"non_instance_scope"},
                                                           {"imported"},
                                                           {"from_base_cls"},
                                                           {"ctx"}})
      .Method<[](Builder& builder, CFullyScopedName& term, Answers& resolved, py::Ref<CInferContext> ctx) {
        return builder.Builder::_AddToResolved(Term(&term), resolved, ctx.For("OutOfTime"));
      }>("_AddToResolved", {{"term"}, {"resolved"}, {"ctx"}})
      .Method<&AddFullyScopedToDicts>("_AddFullyScopedToDicts",
                                      {{"fully_scoped"}, {"domains"}, {"resolved"}, {"incomplete_reason"}})
      .Method<&AddToDomains>("_AddToDomainsFromSingleNameResolved", {{"domains"}, {"resolved"}})
      .ReadOnly<&Builder::_fEngine>("_fEngine")
      .ReadOnly<&Builder::_fVisibleFrom>("_fVisibleFrom")
      .ReadOnly<&Builder::_fForAttrib>("_fForAttrib")
      .ReadOnly<&Builder::_fLeafOnly>("_fLeafOnly")
      .ReadOnly<&Builder::_fInvocationKeywordArgsOnly>("_fInvocationKeywordArgsOnly")
      .ReadOnly<&Builder::_fIncludeBuiltins>("_fIncludeBuiltins")
      .ReadOnly<&Builder::_fIncludeUsed>("_fIncludeUsed")
      .ReadOnly<&Builder::_fIncludePosOnlyArgs>("_fIncludePosOnlyArgs")
      .ReadOnly<&Builder::_fOnlyTheseNames>("_fOnlyTheseNames")
      .ReadOnly<&Builder::_fFullyScopedDict>("_fFullyScopedDict")
      .ReadOnly<&Builder::_fResolvedDict>("_fResolvedDict")
      .ReadOnly<&Builder::_fCompletionsDict>("_fCompletionsDict")
      .ReadOnly<&Builder::_fIncompleteDict>("_fIncompleteDict")
      .ReadOnly<&Builder::_fRewriteScopesIfInstanceScope>("_fRewriteScopesIfInstanceScope")
      .ReadOnly<&Builder::_fIsDefinedSupport>("_fIsDefinedSupport")
      .Done();
  m.Function<&MemberNames>("_MemberNames", {{"engine"}, {"single"}, {"leaf_only"}, {"ctx"}});
  m.Add("kBasicTypeNames", DomainWords::BasicTypeNames());
}

// ---- the finder

void RegisterFinder(py::Module& m) {
  py::Class<Finder>(m, "CSingleScopeNameFinder")
      .Extends<CDestroyable>()
      .Open()
      .Init<[](Finder& finder, PyObject* engine) { finder.Init(py::As<py::Ref<CDeduceCore>>(engine)); }>(
          {{"engine", nullptr}})
      .Method<[](Finder& finder, Facts info, bool inst_names, PyObject* ctx) {
        finder.Find(info.For(inst_names ? "inst_type_equivs" : "type_equivs"), inst_names,
                    ContextOf(finder._fEngine, ctx));
      }>("Find", {{"info"}, {"inst_names"}, {"ctx"}})
      .Method<[](Finder& finder, Facts info, PyObject* name, InfoBytes records, CScope& scope, PyObject* ctx) {
        finder.Finder::_MaybeAddSingleName(info.For("key"), String(GetUtf8PtrAndSize(name)), records, scope,
                                           ContextOf(finder._fEngine, ctx));
      }>("_MaybeAddSingleName", {{"info"}, {"name"}, {"compound_ibytes"}, {"scope"}, {"ctx"}})
      .Method<[](Finder& finder, InfoBytes ibytes) {
        if (!ibytes) py::NoneHasNo("startswith");
        return finder.Finder::_IsFromFutureImportName(ibytes);
      }>("_IsFromFutureImportName", {{"ibytes"}})
      .Method<&Finder::GetNamesForKind>("GetNamesForKind", {{"kind"}})
      .Method<[](Finder& finder, Py_ssize_t kind, py::Rest other_kinds) {
        auto kinds = py::As<std::vector<Py_ssize_t>>(other_kinds.tuple);
        kinds.insert(kinds.begin(), kind);
        return finder.GetNamesForKinds(kinds);
      }>("GetNamesForKinds", {{"kind"}})
      .ReadOnly<&Finder::_fEngine>("_fEngine")
      .ReadOnly<&Finder::fNamesUsed>("fNamesUsed")
      .ReadOnly<&Finder::fDefinedNames>("fDefinedNames")
      .ReadOnly<&Finder::fFromFutureNames>("fFromFutureNames")
      .ReadOnly<&Finder::_fNamesForKind>("_fNamesForKind")
      .ReadOnly<&Finder::_fIncludeDotted>("_fIncludeDotted")
      .ReadOnly<&Finder::_fIncludeSubscripted>("_fIncludeSubscripted")
      .ReadOnly<&Finder::_fIncludePrivate>("_fIncludePrivate")
      .ReadOnly<&Finder::_fNamesToSkip>("_fNamesToSkip")
      .ReadOnly<&Finder::_fIsDefinedSupport>("_fIsDefinedSupport")
      .Pickled<DESTROYABLE_STATE, &Finder::_fEngine, &Finder::_fIncludeDotted, &Finder::_fIncludePrivate,
               &Finder::_fIncludeSubscripted, &Finder::_fIsDefinedSupport, &Finder::_fNamesForKind,
               &Finder::_fNamesToSkip, &Finder::fDefinedNames, &Finder::fFromFutureNames, &Finder::fNamesUsed>()
      .Done();
}

void Start(py::Module& m) {
  py::Import("vexabase.destroyable");  // has the base class
  RegisterBuilder(m);
  RegisterFinder(m);
  m.Import("", {"operator", "sys", "typing"});
  m.Import("vexabase.", {"location", "farlink", "langaids"});
  ImportInferenceGroup(m);
}

}  // namespace

PY_MODULE(pysource, suggestionmaker, Start)
