// The five operations of a handler at the border: as Python calls them, and as a Python subclass overrides them.
#pragma once

#include "pysource/inference/deducehints/lenient.hpp"
#include "pysource/inference/deducequirks/named_tuples.hpp"

// ---- overrides

HandlerAnswer AskOverride(const py::Object& method, const Answers& left_resolved, std::string_view trailer,
                          CInferContext& ctx, Consumed& consumed);
void AskOverride(const py::Object& method, Answers& resolved, CompletionsTarget& builder, CInferContext& ctx);

// The C++ class behind a Python subclass of T. Its virtual methods look for a Python override on
// the object first, so engine code that calls a handler through the base class reaches Python code
// too.
template <class T>
struct _CSingleSpecialCasedSupport::FromPython : CDestroyable::FromPython<T> {
#define OVERRIDE(Result, name, parameters, ...)                                         \
  Result name parameters override {                                                     \
    py::Object method = py::FindOverride(this->self(), py::Name<#name>(), py::type<T>); \
    return method ? AskOverride(method, __VA_ARGS__) : T::name(__VA_ARGS__);            \
  }
#define RESOLVES(name)                                                                                               \
  OVERRIDE(HandlerAnswer, name, (const Answers& left, std::string_view trailer, CInferContext& ctx, Consumed& done), \
           left, trailer, ctx, done)
#define COMPLETES(name) \
  OVERRIDE(void, name, (Answers & resolved, CompletionsTarget & builder, CInferContext & ctx), resolved, builder, ctx)
  RESOLVES(ResolveGetAttr)
  RESOLVES(ResolveGetItem)
  RESOLVES(ResolveCall)
  COMPLETES(AddCompletions)
  COMPLETES(AddSubscriptCompletions)
#undef COMPLETES
#undef RESOLVES
#undef OVERRIDE
};

template <class T>
struct _CNamedTupleSupport::FromPython : _CSingleSpecialCasedSupport::FromPython<T> {
  PY_OVERRIDES(void, _AddFieldFromHintArg, (std::string_view field, const py::Object& names, const py::Object& hints),
               (field, names, hints))
};

// ---- calls. The defaults do nothing, whatever is None.

struct ResolveArguments {
  // May hold None; Left() raises for it.
  py::FrozenSet left_resolved;
  String trailer;
  CInferContext* ctx;
  // The caller's own list, which HandBack extends so that the caller sees the consumed answers.
  py::List consumed;

  ResolveArguments(PyObject* left_resolved, PyObject* trailer, PyObject* ctx, PyObject* consumed);
  Answers Left() const;
  void HandBack(const Consumed& singles) const;
};

struct CompleteArguments {
  py::Set resolved;
  // Null when Python passed None.
  CompletionsTarget* builder;
  CInferContext* ctx;

  CompleteArguments(PyObject* resolved, PyObject* builder, PyObject* ctx);
};

// The class that declares the operation. For a method that T merely inherits this is the base,
// which the two functions below use to recognise the defaults.
template <auto operation>
using HandlerOf = typename py::Signature<decltype(operation)>::Self;
// A Python override often calls the method of its base class. Were that call dispatched virtually,
// it would find the override again and never end, so the member pointer is turned into a plain
// function that takes the handler first.
template <auto operation>
auto OwnBody() {  // not that of an override, which may be the caller
  return reinterpret_cast<typename py::Direct<decltype(operation)>::Pointer>(operation);
}

template <auto operation>
HandlerAnswer Resolving(HandlerOf<operation>& handler, PyObject* left_resolved, PyObject* trailer, PyObject* ctx,
                        PyObject* consumed) {
  ResolveArguments given(left_resolved, trailer, ctx, consumed);
  // The arguments are converted even for a default that does nothing, but None on the left is not
  // rejected, since Left() is not reached.
  if constexpr (std::is_same_v<HandlerOf<operation>, _CSingleSpecialCasedSupport>) return {};
  Consumed singles;
  HandlerAnswer answer;
  try {
    answer = OwnBody<operation>()(&handler, given.Left(), given.trailer,
                                  Given<CInferContext&>::Real(handler, given.ctx), singles);
  } catch (const py::Error&) {
    // What was consumed before the error is still reported, as it would be if the handler had
    // appended to the list directly.
    given.HandBack(singles);
    throw;
  }
  given.HandBack(singles);
  return answer;
}

template <auto operation>
void Completing(HandlerOf<operation>& handler, PyObject* resolved, PyObject* builder, PyObject* ctx) {
  CompleteArguments given(resolved, builder, ctx);
  if constexpr (std::is_same_v<HandlerOf<operation>, _CSingleSpecialCasedSupport>) return;
  // Comes after the return for the defaults, which accept a missing builder.
  if (!given.builder) py::NoneHasNo("_fCompletionsDict");
  OwnBody<operation>()(&handler, py::Convert<Answers&>::From(given.resolved, nullptr), *given.builder,
                       Given<CInferContext&>::Real(handler, given.ctx));
}
