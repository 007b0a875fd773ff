// What the faces of this module share.
#pragma once

#include "pysource/inference/deducehints/lenient.hpp"
#include "pysource/inference/deduceinvoke/deduceinvoke.hpp"

void RegisterCallRecords(py::Module& m);

inline std::optional<std::vector<String>> ListOrNone(const TypeVarNames& names) {
  return names.empty() ? std::nullopt : std::optional(std::vector(names.begin(), names.end()));
}

inline _CCallableMatchData& Parsed(_CCallableMatchData& call) {
  if (!call.is_parsed) py::Length(Py_None);  // its lists are None
  return call;
}

inline Overloads WithoutNone(const py::ListOf<Overload>& list) {
  Overloads overloads;
  for (const Overload& overload : list) overloads.emplace_back(&overload.For("def_single"));
  return overloads;
}

// Python finds what was bound in the dict that it gave.
template <>
struct Given<TypeVarBindings&> {
  using Type = py::DictOf<String, Term>;
  struct Lent {
    Type dict;
    TypeVarBindings bindings;
    int errors_before = std::uncaught_exceptions();
    operator TypeVarBindings&() { return bindings; }
    ~Lent() noexcept(false) {
      if (std::uncaught_exceptions() > errors_before || bindings.empty()) return;
      if (!dict) py::Raise(PyExc_TypeError, "'NoneType' object does not support item assignment");
      for (auto [name, term] : bindings) dict.Set(name, term);
    }
  };
  static Lent Real(auto& support, const Type& dict) {
    for (auto [name, term] : dict)
      if (term) Given<const Term&>::Real(support, term);
    return {dict, py::As<TypeVarBindings>(dict)};
  }
};
