// Faces for the methods of the engine's support objects, to which Python may pass None for anything.
//
//     .Method<Lenient<&CTypingGenericSupport::IsAny>>("IsAny", {{"term"}, {"ctx"}})
//
// Without a context the call is a question of its own. None for an answer, a term or another instance fails as reading
// an attribute of None does.
#pragma once

#include <optional>
#include <span>

#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/given.hpp"

template <class Parameter>
struct Given {  // what Python passes for it, and how that becomes the real thing
  using Type = Parameter;
  static Parameter&& Real(auto&, std::remove_reference_t<Type>& value) { return static_cast<Parameter&&>(value); }
};
template <std::derived_from<py::Instance> T>
struct Given<T&> {
  using Type = T*;
  static T& Real(auto&, T* instance) {
    if (!instance) py::NoneHasNo("loc");
    return *instance;
  }
};
template <>
struct Given<const Answer&> {
  using Type = Answer;
  static const Answer& Real(auto&, const Answer& single) { return single.For("kind").Text(), single; }
};
template <>
struct Given<const Term&> {
  using Type = Term;
  static const Term& Real(auto&, const Term& term) { return term.For("name").scope.For("loc"), term; }
};
template <>
struct Given<std::span<const Term>> {
  using Type = std::vector<Term>;
  static std::span<const Term> Real(auto& support, const Type& terms) {
    for (const Term& term : terms) Given<const Term&>::Real(support, term);
    return terms;
  }
};
template <>
struct Given<CInferContext&> {
  using Type = CInferContext*;
  static py::Ref<CInferContext> NewContext(auto& support) {
    if constexpr (requires { support.Engine(); }) return support.Engine().NewContext();
    else return CInferContext::NewTopContext(py::New<CLogger>());  // a details record, which may have no engine
  }
  static GivenContext Real(auto& support, CInferContext* ctx) {
    return {ctx, [&] { return NewContext(support); }};
  }
};

template <auto F, class S = py::Signature<std::remove_const_t<decltype(F)>>, class All = typename S::All>
struct LenientFace;
template <auto F, class S, class... A>
requires(!std::is_void_v<typename S::Self>) struct LenientFace<F, S, std::tuple<A...>> {
  static typename S::Result Call(typename S::Self& self, typename Given<A>::Type... args) {
    auto own_body = reinterpret_cast<typename py::Direct<std::remove_const_t<decltype(F)>>::Pointer>(F);
    return own_body(&self, Given<A>::Real(self, args)...);
  }
};
template <auto F, class S, class Self, class... A>
requires std::is_void_v<typename S::Self>
struct LenientFace<F, S, std::tuple<Self&, A...>> {
  static typename S::Result Call(Self& self, typename Given<A>::Type... args) {
    return F(self, Given<A>::Real(self, args)...);
  }
};

// F is a member function, or a function whose first parameter is the object.
template <auto F>
inline constexpr auto Lenient = &LenientFace<F>::Call;

// As PY_OVERRIDES, where Python gets pointers in place of references.
#define PY_OVERRIDES_WITH(Result, name, parameters, arguments, for_python)                  \
  Result name parameters override {                                                         \
    if (py::Object method = py::FindOverride(this->self(), py::Name<#name>(), py::type<T>)) \
      return py::Override<Result>{method} for_python;                                       \
    return T::name arguments;                                                               \
  }

inline py::Object FrozenOrNone(const std::optional<Answers>& answers) {
  return answers ? py::ToPython(Frozen{*answers}) : nullptr;
}
