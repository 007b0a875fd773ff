// How the location cache reads and remembers what it is told.
#pragma once

#include "pysource/text/handles.hpp"

// What is remembered under a key; else what ask() says, which is remembered. None counts as no answer.
template <class Key, class Value>
Value Remembered(const py::DictOf<Key, Value>& answers, const Key& key, auto ask) {
  if (auto known = answers.Get(key)) [[likely]] {
    if constexpr (std::derived_from<Value, py::Object>) return known;
    else return *known;
  }
  py::DictOf<Key, Value> asked_for = answers;  // if asking clears the cache, the answer isn't for the new one
  Value answer = ask();
  asked_for.Set(key, answer);
  return answer;
}

// The same where None is an answer.
template <class Key>
Location RememberedEvenIfNone(py::DictOf<Key, Location> answers, const Key& key, auto ask) {
  py::Object key_object = py::ToPython(key);
  if (py::Object known = answers ? py::Lookup(answers.get(), key_object.get()) : nullptr) return Location(known);
  Location answer = ask();
  py::SetItem(answers.OrNone(), key_object.get(), answer.OrNone());
  return answer;
}

// Each new scope has its location classified, so a factory that can't tell must not keep scopes from being made.
template <py::Text question>
bool CanTell(const py::Object& factory) {
  return factory && py::GetAttrOrEmpty(factory.get(), py::Name<question>());
}

inline Location FirstLocation(const py::Object& sequence) {  // empty when there is none
  return py::Length(sequence.get()) ? Location(py::Object::Take(PySequence_GetItem(sequence.get(), 0))) : Location();
}

inline String RequiredUrl(const Location& loc) {
  String url = loc.Url();
  if (!url) py::NoneHasNo("endswith");
  return url;
}
