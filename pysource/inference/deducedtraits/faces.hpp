// What the faces of the records and of the store share.
#pragma once

#include "pysource/inference/deducedtraits/deducedtraits.hpp"
#include "pysource/inference/deducehints/lenient.hpp"

// Python gives a list here, and neither it nor an item of it may be None.
template <class T>
std::vector<T> ItemsOf(py::List list) {
  auto items = py::As<std::vector<T>>(list.get());
  if constexpr (std::same_as<T, Answer>)
    for (const Answer& single : items) single.For("kind");
  return items;
}

void RegisterDetails(py::Module& m);
void RegisterDetailsStore(py::Module& m);
