// Reaching Python code by name, anew at each use: whoever owns it may have replaced it meanwhile.
//
//     auto name = py::Attr<"fName", String>(scope);
//     py::Ask<"idle_remove">(py::Loaded<"vexabase.timeout">(), tag);
#pragma once
#include "binding/binding.hpp"

namespace py {

// A module, imported if it has to be. One that is still loading is taken as it stands.
template <Text name>
Object Loaded() {
  Object module = Lookup(PyImport_GetModuleDict(), Name<name>());
  return module ? module : Object::Take(PyImport_Import(Name<name>()));
}

template <Text name, class T = Object>
T Attr(const Object& o) {  // o.name
  return As<T>(GetAttr(o.OrNone(), Name<name>()));
}

template <Text name, class T = Object>
T Ask(const Object& o, const auto&... args) {  // o.name(args)
  return As<T>(CallMethod(o.OrNone(), Name<name>(), args...));
}

template <Text name>
Object BoundMethod(const Instance* instance) {  // to hand on as a callback; a Python subclass's own, if it has one
  return GetAttr(instance->self(), Name<name>());
}

struct KeywordArg {
  const char* name;
  Object value;
  KeywordArg(const char* name, const auto& value) : name(name), value(ToPython(value)) {}
};
template <Text name>
Object AskWith(const Object& o, std::initializer_list<KeywordArg> keywords, const auto&... args) {
  Object dict = MakeDict(), positional = MakeTuple(ToPython(args)...);
  for (const KeywordArg& keyword : keywords) Check(PyDict_SetItemString(dict.get(), keyword.name, keyword.value.get()));
  return Object::Take(PyObject_Call(Attr<name>(o).get(), positional.get(), dict.get()));
}

void Print(const auto&... values) { Ask<"print">(Loaded<"builtins">(), values...); }

}  // namespace py
