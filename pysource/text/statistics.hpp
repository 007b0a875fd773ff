// The counts that modules keep, in a dict of the caller's, for whoever is debugging them.
#pragma once

#include "binding/by_name.hpp"

// stats[key] = stats.get(key, 0) + amount
template <class Number = int>
void AddToStatistic(py::Object stats, const auto& key, Number amount = 1) {
  py::Object name = py::ToPython(key), before = py::Ask<"get">(stats, name, 0);
  py::Object sum = py::Object::Take(PyNumber_Add(before.get(), py::ToPython(amount).get()));
  py::Check(PyObject_SetItem(stats.get(), name.get(), sum.get()));
}
