// How this module reaches the IDE's Python code: by name, anew at each use, since the IDE may replace any of it.
#pragma once

#include "binding/binding.hpp"

namespace sweep {

inline py::Variable gModule;  // pysource.sweepplanner, whose attributes are the modules that it uses

template <py::Text name, class T = py::Object>
T Attr(const py::Object& o) {
  return py::As<T>(py::GetAttr(o.OrNone(), py::Name<name>()));
}
template <py::Text name, class T = py::Object>
T Ask(const py::Object& o, const auto&... args) {  // o.name(args)
  return py::As<T>(py::CallMethod(o.OrNone(), py::Name<name>(), args...));
}
template <py::Text name>
py::Object Global() {
  return Attr<name>(gModule);
}
template <py::Text module, py::Text function, class T = py::Object>
T Call(const auto&... args) {  // module.function(args)
  return Ask<function, T>(Global<module>(), args...);
}

struct Keyword {
  const char* name;
  py::Object value;
  Keyword(const char* name, const auto& value) : name(name), value(py::ToPython(value)) {}
};
// o.name(args, keywords)
template <py::Text name>
py::Object AskWith(const py::Object& o, std::initializer_list<Keyword> keywords, const auto&... args) {
  py::Object dict = py::MakeDict(), positional = py::MakeTuple(py::ToPython(args)...);
  for (const Keyword& keyword : keywords)
    py::Check(PyDict_SetItemString(dict.get(), keyword.name, keyword.value.get()));
  return py::Object::Take(PyObject_Call(Attr<name>(o).get(), positional.get(), dict.get()));
}

inline py::Object Share(const py::Instance* instance) { return py::Object::Share(instance->self()); }
template <py::Text name>
py::Object BoundMethod(const py::Instance* instance) {  // a Python subclass's own, if it has one
  return Attr<name>(Share(instance));
}

inline void Print(const auto&... values) { Ask<"print">(py::Import("builtins"), values...); }

// Takes the callback of a tag, if there is one, from the scheduler, and empties the tag.
inline void RemoveIdle(py::Object& tag) {
  if (tag.IsNone()) return;
  Call<"timeout", "idle_remove">(tag);
  tag = {};
}

// In a catch (...): whatever was thrown, as an exception of the interpreter.
inline py::Error CaughtError() {
  py::RestoreError();
  return py::Error{};
}
inline void Report(const py::Error& error) {
  py::Handling handling(error);
  Call<"reflect", "ReportCurrentException">();
}

}  // namespace sweep
