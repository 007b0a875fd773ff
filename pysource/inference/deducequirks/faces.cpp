/*
 * Converts the arguments and results of handler operations between C++ and Python. In one
 * direction a Python override gets copies of the C++ collections, and its changes are read back
 * after the call. In the other, small structs hold what a Python caller passed, and leave the
 * check for None until a value is needed.
 */
#include "pysource/inference/deducequirks/faces.hpp"

namespace {

CompletionsTarget* BuilderOrNull(PyObject* builder) {
  if (builder == Py_None) return nullptr;
  if (auto* target = dynamic_cast<CompletionsTarget*>(py::NativeOrNull<CDestroyable>(builder))) return target;
  py::Raise(PyExc_TypeError, "Cannot convert %.200s to pysource.suggestionmaker.CSuggestionMaker",
            Py_TYPE(builder)->tp_name);
}

}  // namespace

HandlerAnswer AskOverride(const py::Object& method, const Answers& left_resolved, std::string_view trailer,
                          CInferContext& ctx, Consumed& consumed) {
  // The list starts with what is already consumed, so reading it back can replace the whole
  // vector.
  auto shared = py::ListOf<Answer>::Of(consumed);
  py::Object answer = py::Call(method.get(), Frozen{left_resolved}, trailer, &ctx, shared);
  consumed = py::As<Consumed>(shared);
  // None means nothing to say, which differs from a set that is present but empty.
  return py::As<py::Set>(answer).IsNone() ? HandlerAnswer() : py::As<Answers>(answer);
}

void AskOverride(const py::Object& method, Answers& resolved, CompletionsTarget& builder, CInferContext& ctx) {
  auto shared = py::SetOf<Answer>::Of(resolved);
  py::Call(method.get(), shared, builder.self(), &ctx);
  // If the override turns {A, B} into {B, C}, this drops A and the next line adds C.
  resolved.RemoveIf([&](const Answer& single) { return !shared.Contains(single); });
  resolved.Add(py::As<Answers>(shared));
}

ResolveArguments::ResolveArguments(PyObject* left_resolved, PyObject* trailer, PyObject* ctx, PyObject* consumed)
    : left_resolved(py::As<py::FrozenSet>(left_resolved)),
      trailer(py::As<String>(trailer)),
      ctx(py::As<CInferContext*>(ctx)),
      consumed(py::As<py::List>(consumed)) {}

Answers ResolveArguments::Left() const {
  // Raised here rather than on construction, so that handlers that never read the left side accept
  // None.
  if (left_resolved.IsNone()) py::NoneIsNotIterable();
  return py::As<Answers>(left_resolved.get());
}

void ResolveArguments::HandBack(const Consumed& singles) const {
  for (const Answer& single : singles) py::CallMethod(consumed, py::Name<"append">(), single);
}

CompleteArguments::CompleteArguments(PyObject* resolved, PyObject* builder, PyObject* ctx)
    : resolved(py::As<py::Set>(resolved)), builder(BuilderOrNull(builder)), ctx(py::NativeOrNull<CInferContext>(ctx)) {}
