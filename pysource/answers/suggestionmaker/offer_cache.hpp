// What each scope offers, names and words, as far as it was worked out before. The cache goes with its engine.
#pragma once

#include "pysource/answers/suggestionmaker/suggestionmaker.hpp"

// Facts are known by their scope and their names, not as an object: they are merged anew whenever their cache lets them
// go. `options` tells apart the requests that see it differently.
py::Object OfferKey(const FactsView& view, std::initializer_list<bool> options);

Offer FindOffer(CDeduceCore& engine, const py::Object& key, const FactsView& view, CInferContext& ctx);
// sub_ctx worked it out, and may have run out of time since.
void StoreOffer(CDeduceCore& engine, const py::Object& key, const FactsView& view, const Offer& offer,
                CInferContext& sub_ctx);
