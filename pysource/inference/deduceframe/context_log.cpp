// Following a question step by step, and other aids for debugging it.
#include "binding/by_name.hpp"
#include "pysource/inference/deduceframe/infer_context.hpp"
#include "pysource/inference/deduceframe/module_state.hpp"

void CInferContext::WriteToLog(const py::Object& text, const py::Object& args) {
  py::Object line = py::Object::Take(PyNumber_Add(fLoggingPrefix.OrNone(), text.OrNone()));
  py::Ref<CLogger> log = fLog;
  log.For("__call__").Write(line.get(), args.get());
}

void CInferContext::IncreaseLogIndent() {
  if (fLoggingEnabled) fLoggingPrefix = py::Object::Take(PyNumber_Add(fLoggingPrefix.OrNone(), kLogIndent.get()));
}

void CInferContext::DecreaseLogIndent() {
  if (!fLoggingEnabled) return;
  py::Object prefix = fLoggingPrefix;
  fLoggingPrefix = py::Object::Take(PySequence_GetSlice(prefix.OrNone(), 0, -py::Length(kLogIndent.get())));
}

LogIndent::~LogIndent() {
  if (py::Guard(-1, [&] { return ctx_.DecreaseLogIndent(), 0; }) < 0) PyErr_WriteUnraisable(ctx_.self());
}

int CInferContext::_PrintCtxStack() const {
  std::vector<py::Ref<CInferContext>> chain;
  for (py::Ref<CInferContext> ctx(py::Object::Share(self())); ctx; ctx = ctx->fParentCtx) chain.push_back(ctx);
  String format("  {}: start time = {:0.3f}; whole expr: {!r}");
  int depth = -1;
  for (auto ctx = chain.rbegin(); ctx != chain.rend(); ++ctx)
    py::Print(py::Ask<"format">(format, ++depth, (*ctx)->_fStartTime, (*ctx)->fWholeExpr));
  return depth;
}

void CInferContext::_DbgDisableTimeChecks() {
  for (CInferContext* ctx = this; ctx; ctx = ctx->fParentCtx.native()) ctx->end_time = double(PY_SSIZE_T_MAX);
}
