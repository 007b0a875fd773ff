// What each record offers, names and words, as far as it was worked out before. The cache goes with its engine.
#pragma once

#include "pysource/answers/suggestionmaker/suggestionmaker.hpp"

// A record is known by its scope and its names, not as an object: it is merged anew whenever its cache lets it go.
// `options` tells apart the requests that see it differently.
py::Object OfferKey(const RecordView& view, std::initializer_list<bool> options);

Offer FindOffer(CDeduceCore& engine, const py::Object& key, const RecordView& view, CInferContext& ctx);
// sub_ctx worked it out, and may have run out of time since.
void StoreOffer(CDeduceCore& engine, const py::Object& key, const RecordView& view, const Offer& offer,
                CInferContext& sub_ctx);
