// How this module reaches the IDE's Python code: by name, anew at each use, since the IDE may replace any of it.
#pragma once

#include "binding/by_name.hpp"

namespace sweep {

using py::Ask, py::AskWith, py::Attr, py::BoundMethod, py::Print;

inline py::Variable gModule;  // pysource.sweepplanner, whose attributes are the modules that it uses

template <py::Text name>
py::Object Global() {
  return Attr<name>(gModule);
}
template <py::Text module, py::Text function, class T = py::Object>
T Call(const auto&... args) {  // module.function(args)
  return Ask<function, T>(Global<module>(), args...);
}

inline py::Object Share(const py::Instance* instance) { return py::Object::Share(instance->self()); }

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
