// How Python calls the engine's steps. It may give None for anything, where the steps take the real thing.
#pragma once

#include "pysource/inference/deducecore/engine.hpp"
#include "pysource/inference/given.hpp"

using Engine = CDeduceCoreImpl;
using EngineType = py::Class<Engine>;

[[noreturn]] inline void RefuseAsContext(PyObject* given) {
  py::Raise(PyExc_TypeError, "ctx must be a deduceframe.CInferContext, not %R", given);
}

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

// What call() returns, as Python gets it.
py::Object ResultOf(auto call) {
  if constexpr (std::is_void_v<decltype(call())>) return call(), py::Object::None();
  else return py::ToPython(call());
}

// For the steps that take any object for a context, and mind only when they have had to resolve a term in it.
py::Object InAnyContext(Engine& engine, PyObject* given, auto step) {
  py::Ref<CInferContext> ctx(py::NativeOrNull<CInferContext>(given));
  bool is_foreign = !ctx && given != Py_None;
  Py_ssize_t resolved_before = engine._fResolveCount;
  py::Object result = ResultOf([&] { return step(Parameter<CInferContext&>::Take(engine, ctx)); });
  if (is_foreign && engine._fResolveCount != resolved_before) RefuseAsContext(given);
  return result;
}

template <auto step, class Parameters>
struct StepFace;
template <auto step, class... Wanted>
struct StepFace<step, std::tuple<Wanted...>> {
  static auto Call(Engine& engine, typename Parameter<Wanted>::Given... given) {
    return std::invoke(step, engine, Parameter<Wanted>::Take(engine, given)...);
  }
};

// A step that changes the caller's set. That has the changes also when the step fails, and None will do for it as long
// as there are none.
template <auto step, class... Wanted>
struct StepFace<step, std::tuple<Answers&, Wanted...>> {
  static py::Object Call(Engine& engine, py::Set set, typename Parameter<Wanted>::Given... given) {
    Answers answers = py::As<Answers>(set.get());
    py::Object result;
    try {
      result = ResultOf([&] { return std::invoke(step, engine, answers, Parameter<Wanted>::Take(engine, given)...); });
    } catch (const py::Error&) {
      if (!set.IsNone()) Refill(set, answers);
      throw;
    }
    if (!set.IsNone()) Refill(set, answers);
    else if (!answers.empty()) py::NoneHasNo("add");
    return result;
  }

  static void Refill(PyObject* set, const Answers& answers) {
    py::Check(PySet_Clear(set));
    for (const Answer& single : answers) py::Check(PySet_Add(set, single.get()));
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

inline py::Object AsFrozenset(const Answers& answers) {
  return answers.empty() ? py::Object(kEmptyFrozenSet) : py::ToPython(Frozen{answers});
}

void AddTermSteps(EngineType& type);    // term_faces.cpp
void AddLookupSteps(EngineType& type);  // lookup_faces.cpp
void AddHintSteps(EngineType& type);    // hint_faces.cpp
