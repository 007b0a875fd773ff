// Calls of builtin classes and of the methods of values. A call is made only when each argument has exactly one value.
#include "pysource/inference/constantdata/allowed_values.hpp"
#include "pysource/inference/constantdata/value_finder.hpp"
#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/placestash/placestash.hpp"

py::Object CValueFinderImpl::TupleOfArguments(const Arguments& arguments) {
  if (arguments.size() > kMaxArgumentCount) return {};
  Values all;
  ValueSize size;  // together: s.union(a, a, ...) hashes each, and the file can choose keys that collide
  for (const Values& argument : arguments) {
    if (argument.size() != 1 || !size.Add(argument.front())) return {};
    all = all.With(argument.front());
  }
  return all.AsTuple();
}

CValueFinderImpl::Arguments CValueFinderImpl::_GetValueTupleListFromAllArgsText(std::string_view all_args_text,
                                                                                CScope* scope, CInferContext& ctx) {
  Arguments arguments;
  for (std::string_view text : SplitArguments(all_args_text))
    arguments.push_back(arguments.size() < kMaxArgumentCount ? FindValues(TermIn(scope, text), ctx) : Values());
  return arguments;
}

Values CValueFinderImpl::_EvaluateCall(const Values& callees, const Arguments& arguments, CScope*, CInferContext&) {
  py::Object given = TupleOfArguments(arguments);
  if (!given) return {};
  Values results;
  for (PyObject* callee : callees)
    if (py::Object result = CallIfAllowed(callee, given.get())) results = results.With(result.get());
  return results;
}

Values CValueFinderImpl::_DoMethodCall(const Values& receivers, std::string_view method_name,
                                       const Arguments& arguments, CScope*, CInferContext&) {
  return CallMethodOfFirst(receivers, method_name, arguments);
}

Values CValueFinderImpl::CallMethodOfFirst(const Values& receivers, std::string_view method_name,
                                           const Arguments& arguments) {
  py::Object given = TupleOfArguments(arguments);
  if (!given) return {};
  for (PyObject* receiver : receivers)
    if (py::Object method = AllowedMethod(receiver, method_name))
      return Values::Of(CallAllowedMethod(method.get(), given.get()));
  return {};
}

Values CValueFinderImpl::_TryGetBuiltin(const Term&, const std::vector<Answer>& singles, CInferContext&) {
  for (const Answer& single : singles) {
    if (!Engine().Places().IsBuiltinLoc(single.For("loc").loc())) continue;
    for (std::string_view name : kAllowedClassNames)
      if (single->ClassNameMatches(name)) return Values().With(AllowedClassNamed(name));
  }
  return {};
}
