#include "pysource/inference/deducequirks/enums.hpp"
#include "pysource/inference/deducequirks/named_tuples.hpp"
#include "pysource/inference/deducequirks/tuples.hpp"
#include "pysource/inference/deducequirks/type_makers.hpp"
#include "pysource/inference/deducequirks/typed_dicts.hpp"

namespace {

using Handler = _CSingleSpecialCasedSupport;
using Handlers = py::ListOf<py::Ref<Handler>>;

template <class T>
py::Ref<Handler> NewHandler(const CSpecialCasedTypesSupport& owner) {
  py::Ref<T> handler = py::New<T>();
  handler->Init(owner._fEngine, owner._fTypingSupport);
  return handler;
}

void AskEach(Handlers handlers, auto ask) {
  if (!handlers) py::NoneIsNotIterable();
  for (const py::Ref<Handler>& handler : handlers) ask(handler.For("ResolveCall"));
}

SpecialCased Dispatch(const Handlers& handlers, auto operation, const Answers& left_resolved, std::string_view trailer,
                      CInferContext& ctx) {
  SpecialCased result = {.answer = {}, .remaining = left_resolved};
  Consumed consumed;
  AskEach(handlers, [&](Handler& handler) {
    if (HandlerAnswer answer = (handler.*operation)(left_resolved, trailer, ctx, consumed))
      AddTo(result.answer, *answer);
  });
  if (consumed.empty()) return result;
  Answers gone;
  gone.Add(consumed);
  result.remaining.RemoveIf([&](const Answer& single) { return gone.Contains(single); });
  return result;
}

}  // namespace

void CSpecialCasedTypesSupport::Init(py::Ref<CDeduceCore> engine, py::Ref<CTypingGenericSupport> typing_support) {
  CDestroyable::Init();
  _fEngine = std::move(engine);
  _fTypingSupport = std::move(typing_support);
  _fSingleSpecialCasedList =
      Handlers::Of(std::array{NewHandler<_CEnumSupport>(*this), NewHandler<_CNamedTupleSupport>(*this),
                              NewHandler<_CSpecializedTupleSupport>(*this), NewHandler<_CTypeVarSupport>(*this),
                              NewHandler<_CNewTypeSupport>(*this), NewHandler<_CTypedDictSupport>(*this)});
}

void CSpecialCasedTypesSupport::_destroy_impl() {
  AskEach(_fSingleSpecialCasedList, [](Handler& handler) { handler.destroy(); });
}

SpecialCased CSpecialCasedTypesSupport::ResolveGetItem(const Answers& left_resolved, std::string_view trailer,
                                                       CInferContext& ctx) {
  return Dispatch(_fSingleSpecialCasedList, &Handler::ResolveGetItem, left_resolved, trailer, ctx);
}

SpecialCased CSpecialCasedTypesSupport::ResolveGetAttr(const Answers& left_resolved, std::string_view trailer,
                                                       CInferContext& ctx) {
  return Dispatch(_fSingleSpecialCasedList, &Handler::ResolveGetAttr, left_resolved, trailer, ctx);
}

SpecialCased CSpecialCasedTypesSupport::ResolveCall(const Answers& left_resolved, std::string_view trailer,
                                                    CInferContext& ctx) {
  return Dispatch(_fSingleSpecialCasedList, &Handler::ResolveCall, left_resolved, trailer, ctx);
}

void CSpecialCasedTypesSupport::AddCompletions(Answers& resolved, CompletionsTarget& builder, CInferContext& ctx) {
  AskEach(_fSingleSpecialCasedList, [&](Handler& handler) { handler.AddCompletions(resolved, builder, ctx); });
}

void CSpecialCasedTypesSupport::AddSubscriptCompletions(const Answers& resolved, CompletionsTarget& builder,
                                                        CInferContext& ctx) {
  Answers left = resolved;
  AskEach(_fSingleSpecialCasedList, [&](Handler& handler) { handler.AddSubscriptCompletions(left, builder, ctx); });
}
