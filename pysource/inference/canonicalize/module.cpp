/*
 * Makes the reducer usable from Python, both as a whole and step by step. Bind ties it to an
 * engine, whether through the constructor, _Init or the ResolvedReducer function. The steps share
 * the state that the read-only fields show: the two adding methods fill _fReducedSet and
 * _fGenericDict, and _ReduceGenerics, which has to come after them, takes from the first what the
 * second shows to be superfluous. Clear separates one reduction from the next.
 */
#include "binding/by_name.hpp"
#include "pysource/inference/canonicalize/reducer.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"
#include "pysource/inference/deducehints/deducehints.hpp"
#include "pysource/inference/deducehints/lenient.hpp"
#include "pysource/inference/group.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/placestash/placestash.hpp"

namespace {

using Reducer = CResolvedReducerImpl;

// By name: an engine that is written in Python has these as attributes of its own.
void Bind(Reducer& reducer, PyObject* given, bool keep_hints, bool keep_any) {
  auto engine = py::As<py::Ref<CDeduceCore>>(given);
  auto typing = py::Attr<"_fTypingSupportImpl", py::Ref<CTypingGenericSupport>>(engine);
  auto places = py::Attr<"_fLocCache", py::Ref<CPlaceStash>>(engine);
  // The parts are fetched before the reducer is touched, so an exception among them leaves it as
  // it was.
  reducer._Init(engine, typing, places, {.keep_hints = keep_hints, .keep_any = keep_any});
}

py::Ref<Reducer> ResolvedReducer(PyObject* engine, bool keep_hints, bool keep_any) {
  auto reducer = py::New<Reducer>();
  Bind(*reducer, engine, keep_hints, keep_any);
  return reducer;
}

void AddToReducedSet(Reducer& reducer, PyObject* resolved, CInferContext& ctx) {
  reducer._AddToReducedSet(Iterated(resolved), ctx);
}

// Whether the two are as long, and in no position the first one's choices are all among the other's.
bool AllSubscriptsSubset(Reducer&, PyObject* choices_list, PyObject* other_choices_list) {
  // For [{int}, {str}] against [{str}, {int}] the answer is true. Against [{int, str}, {int}] it
  // is false, because the first position alone is a subset. Two empty lists give true.
  if (py::Length(choices_list) != py::Length(other_choices_list)) return false;
  auto choices = py::As<std::vector<py::Object>>(choices_list),
       others = py::As<std::vector<py::Object>>(other_choices_list);
  // The lengths were asked of the Python objects before they were copied, so the shorter copy sets
  // the bound.
  for (size_t i = 0; i < std::min(choices.size(), others.size()); ++i)
    if (py::Ask<"issubset", bool>(choices[i], others[i])) return false;
  return true;
}

// Text that is no list of subscripts comes back itself.
py::Object ReduceGenericSubscripts(Reducer& reducer, String text, bool is_hint, CScope& scope, CInferContext& ctx) {
  // The reducer's own method would make bytes of such text, so it is caught before the call.
  if (SplitSubscripts(text).empty()) return text;
  return reducer._ReduceGenericSubscripts(text, is_hint, scope, ctx);
}

void Start(py::Module& m) {
  // Without ctx, ReduceResolved makes a context for the one call.
  const py::Args resolved = {{"resolved"}, {"ctx", nullptr}};
  // Shared by the constructor and _Init, so that both take the same arguments with the same
  // defaults.
  const py::Args bound = {{"engine"}, {"keep_hints", false}, {"keep_any", false}};
  py::Class<CResolvedReducer>(m, "CResolvedReducer")
      .Open()
      .Method<&CResolvedReducer::ReduceResolved>("ReduceResolved", resolved)
      .Done();
  // The class it extends has to be registered first. _AddSingleToReducedSet and _ReduceGenerics
  // take a ctx but ignore it, and _ReduceSpecializedList answers with an empty tuple whatever it
  // is given.
  py::Class<Reducer>(m, "CResolvedReducerImpl")
      .Extends<CResolvedReducer>()
      .Init<[](Reducer& reducer, PyObject* engine, bool keep_hints, bool keep_any) {
        // Leaves the new reducer ready for use; _Init is needed only to bind it again.
        Bind(reducer, engine, keep_hints, keep_any);
      }>(bound)
      .Method<&Bind>("_Init", bound)
      .Method<&Reducer::Clear>("Clear")
      .Method<[](Reducer& reducer, py::FrozenSet resolved, CInferContext* ctx) {
        // Nothing is cleared here: a second call on the same reducer also answers with what the
        // first one added, unless Clear was called between them.
        return reducer.ReduceResolved(Iterated(resolved), ctx);
      }>("ReduceResolved", resolved)
      .Method<[](Reducer&, char kind) { return Reducer::_IsAlwaysCanonicalKind(kind); }>("_IsAlwaysCanonicalKind",
                                                                                         {{"kind"}})
      .Method<[](Reducer&, char kind) { return Reducer::_IsTypeHintKind(kind); }>("_IsTypeHintKind", {{"kind"}})
      .Method<Lenient<&AddToReducedSet>>("_AddToReducedSet", {{"resolved"}, {"ctx"}})
      .Method<[](Reducer& reducer, Answer single, PyObject*) { reducer._AddSingleToReducedSet(single); }>(
          "_AddSingleToReducedSet", {{"single"}, {"ctx"}})
      .Method<[](Reducer& reducer, PyObject*) { reducer._ReduceGenerics(); }>("_ReduceGenerics", {{"ctx"}})
      // Which of several specialized forms of a class go: none is better than another.
      .Method<[](Reducer&, PyObject*, PyObject*, PyObject*) { return py::MakeTuple(); }>(
          "_ReduceSpecializedList", {{"scope"}, {"specialized_list"}, {"ctx"}})
      .Method<&AllSubscriptsSubset>("_AllSubscriptsSubset", {{"union_choices_list"}, {"other_union_choices_list"}})
      .Method<[](Reducer& reducer, CScope& scope, String hint, CInferContext* ctx) {
        return Frozen{reducer._GetUnionChoices(scope, hint, ctx)};
      }>("_GetUnionChoices", {{"scope"}, {"hint"}, {"ctx"}})
      .Method<[](Reducer&, Answer single) { return Reducer::_GetClassNameOfClassOrInstance(single); }>(
          "_GetClassNameOfClassOrInstance", {{"single"}})
      .Method<Lenient<&Reducer::_ReduceSpecialFormSingle>>("_ReduceSpecialFormSingle",
                                                           {{"single"}, {"ctx"}, {"ignore_type_var", false}})
      .Method<Lenient<&Reducer::_ReduceTypeHintSingleResolved>>("_ReduceTypeHintSingleResolved", {{"single"}, {"ctx"}})
      .Method<Lenient<&ReduceGenericSubscripts>>("_ReduceGenericSubscripts",
                                                 {{"subscripts_text"}, {"is_hint"}, {"scope"}, {"ctx"}})
      .Method<[](Reducer&, Answer single) { return Reducer::_ConvertSingleResolvedFromHint(single); }>(
          "_ConvertSingleResolvedFromHint", {{"single"}})
      .ReadOnly<&Reducer::_fEngine>("_fEngine")
      .ReadOnly<&Reducer::_fTypingSupportImpl>("_fTypingSupportImpl")
      .ReadOnly<&Reducer::_fLocCache>("_fLocCache")
      .ReadOnly<&Reducer::_fKeepHints>("_fKeepHints")
      .ReadOnly<&Reducer::_fKeepAny>("_fKeepAny")
      .ReadOnly<&Reducer::_fReducedSet>("_fReducedSet")
      .ReadOnly<&Reducer::_fGenericDict>("_fGenericDict")
      .ReadOnly<&Reducer::_fPrimitivesForAddedHints>("_fPrimitivesForAddedHints")
      .ReadOnly<&Reducer::_fSubscriptReducer>("_fSubscriptReducer")
      .Done();
  // Unlike the constructor, this has no defaults: both options must be given.
  m.Exported<&ResolvedReducer>("ResolvedReducer", {{"engine"}, {"keep_hints"}, {"keep_any"}});
  ImportInferenceGroup(m);
}

}  // namespace

PY_MODULE(pysource, canonicalize, Start)
