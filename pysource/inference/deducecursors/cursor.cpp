/*
 * Keeps alive what an iterator in Python's hands borrows, and makes a context, once until the next
 * Borrow, for one that was given none.
 */
#include "pysource/inference/deducecursors/cursor.hpp"

#include "pysource/inference/deducecore/deducecore.hpp"
#include "pysource/inference/deduceframe/deduceframe.hpp"

void Cursor::Keep(CDeduceCore* engine, CInferContext* ctx, const py::Instance* prefix_filter) {
  auto held = [](const py::Instance* instance) { return py::Object::Share(instance ? instance->self() : nullptr); };
  kept_ = py::MakeTuple(held(engine), held(ctx), held(prefix_filter));
}

CInferContext& Cursor::OwnContext() {
  if (!own_ctx_) own_ctx_ = Engine().NewContext();
  return own_ctx_.For("SubContext");
}
