// How Python calls the engine's steps. It may give None for anything, where the steps take the real thing.
#pragma once

#include "pysource/inference/deducecore/engine.hpp"

using Engine = CDeduceCoreImpl;
using EngineType = py::Class<Engine>;

// For a parameter of a step: what Python gives, and how that becomes the argument.
template <class Wanted>
struct Parameter {
  using Given = std::remove_cvref_t<Wanted>;
  static Given& Take(Engine&, Given& given) { return given; }
};

// An instance that is taken by reference must be there.
template <std::derived_from<py::Instance> T>
struct Parameter<T&> {
  using Given = py::Ref<T>;
  static T& Take(Engine&, Given& given) { return given.For("loc"); }
};
template <class T>
struct Parameter<const py::Ref<T>&> {
  using Given = py::Ref<T>;
  static const Given& Take(Engine&, Given& given) { return given.For("scope"), given; }
};

// Without a context the call is a question of its own. That isn't ended, since an iterator may go on with it.
template <>
struct Parameter<CInferContext&> {
  using Given = py::Ref<CInferContext>;
  static CInferContext& Take(Engine& engine, Given& given) { return *(given ? given : given = engine.NewContext()); }
};

template <>
struct Parameter<std::string_view> {
  using Given = String;
  static std::string_view Take(Engine&, Given& given) { return given; }
};

// The caller's own set, which finds the changes.
template <>
struct Parameter<Answers&> {
  using Given = py::Set;
  static auto Take(Engine&, Given& given) {
    if (given.IsNone()) py::NoneHasNo("add");
    return py::Convert<Answers&>::From(given, "resolved");
  }
};

template <auto step, class Parameters>
struct StepFace;
template <auto step, class... Wanted>
struct StepFace<step, std::tuple<Wanted...>> {
  static auto Call(Engine& engine, typename Parameter<Wanted>::Given... given) {
    return std::invoke(step, engine, Parameter<Wanted>::Take(engine, given)...);
  }
};

// The step is a member of the engine, or a function that takes the engine first.
template <auto step>
void AddStep(EngineType& type, const char* name, py::Args args) {
  using Signature = py::Signature<std::remove_const_t<decltype(step)>>;
  if constexpr (std::is_void_v<typename Signature::Self>)
    type.Method<&StepFace<step, typename py::Tail<typename Signature::All>::Type>::Call>(name, args);
  else type.Method<&StepFace<step, typename Signature::All>::Call>(name, args);
}

inline py::Arg OptionalContext() { return {"ctx", nullptr}; }

// Of any iterable; None doesn't pass for an empty one.
inline Answers AnswersIn(PyObject* given) {
  if (given == Py_None) py::Raise(PyExc_TypeError, "'NoneType' object is not iterable");
  return py::As<Answers>(given);
}

inline py::Object AsFrozenset(const Answers& answers) {
  return answers.empty() ? py::Object(kEmptyFrozenSet) : py::ToPython(Frozen{answers});
}

void AddTermSteps(EngineType& type);    // term_faces.cpp
void AddLookupSteps(EngineType& type);  // lookup_faces.cpp
void AddHintSteps(EngineType& type);    // hint_faces.cpp
