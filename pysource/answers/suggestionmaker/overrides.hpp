// The steps of the builder as a Python subclass overrides them.
#pragma once

#include "pysource/answers/suggestionmaker/suggestionmaker.hpp"
#include "pysource/inference/deducehints/lenient.hpp"

template <class T>
struct CSuggestionMaker::FromPython : CDestroyable::FromPython<T> {
  bool GoesByName() const override { return true; }

  PY_OVERRIDES_WITH(void, _AddAllNamesFromResolved, (const Answers& resolved, int depth, CInferContext& ctx),
                    (resolved, depth, ctx), (resolved, depth, &ctx))
  PY_OVERRIDES_WITH(py::SetOf<String>, _FindInvocationKeywordArgs, (const Answers& reduced, CInferContext& ctx),
                    (reduced, ctx), (reduced, &ctx))
  PY_OVERRIDES_WITH(void, _AddFullyScopedToDicts,
                    (const String& name, const py::Object& fully_scoped, const py::TupleOf<String>& domains,
                     const py::SetOf<Answer>& resolved, const Reason& reason),
                    (name, fully_scoped, domains, resolved, reason), (fully_scoped, domains, resolved, reason))

  // These two fill a set that they are given.
  Reason _AddToResolved(const Term& term, Answers& resolved, CInferContext& ctx) override {
    py::Object method = py::FindOverride(this->self(), py::Name<"_AddToResolved">(), py::type<T>);
    if (!method) return T::_AddToResolved(term, resolved, ctx);
    auto shared = py::SetOf<Answer>::Of(resolved);
    Reason reason = py::Override<Reason>{method}(term, shared, &ctx);
    resolved = py::As<Answers>(shared);
    return reason;
  }
  void _AddToDomainsFromSingleNameResolved(DomainWords& domains, const Answers& resolved) override {
    py::Object method = py::FindOverride(this->self(), py::Name<"_AddToDomainsFromSingleNameResolved">(), py::type<T>);
    if (!method) return T::_AddToDomainsFromSingleNameResolved(domains, resolved);
    auto shared = py::SetOf<String>::Of(domains.Tuple());
    py::Call(method.get(), shared, resolved);
    domains = {};
    for (String word : shared) domains.Add(word);
  }
};
