// What the faces of inference and of the floors above it make of a context and of answers that Python gives them.
#pragma once

#include <optional>

#include "pysource/inference/deduceframe/infer_context.hpp"
#include "pysource/records/namefacts/resolved_info.hpp"

// The context that Python gave. For None the call is a question of its own, in a context that make() begins.
class GivenContext {
 public:
  GivenContext(CInferContext* given, auto make) : ctx_(given ? given : &*own_.emplace(make())) {}
  operator CInferContext&() const { return *ctx_; }

 private:
  std::optional<OwnedContext> own_;
  CInferContext* ctx_;
};

// Answers that a loop is to go over, which None can't stand for.
inline Answers Iterated(PyObject* answers) {
  if (answers == Py_None) py::NoneIsNotIterable();
  return py::As<Answers>(answers);
}
