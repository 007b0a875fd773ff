// What each record offers, names and words, as far as it was worked out before. The cache goes with its engine.
#pragma once

#include "pysource/answers/suggestionmaker/suggestionmaker.hpp"

// Records never change, and their copies share their dictionary of names: that dictionary stands for the record.
// `options` tells apart the requests that see it differently.
py::Object OfferKey(const RecordView& view, int options);

Completions FindOffer(CDeduceCore& engine, const py::Object& key, CInferContext& ctx);  // absent when there is none
// sub_ctx worked it out.
void StoreOffer(CDeduceCore& engine, const py::Object& key, const RecordView& view, const Completions& offer,
                CInferContext& sub_ctx);
