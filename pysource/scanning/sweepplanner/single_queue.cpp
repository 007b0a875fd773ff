// The scans of one priority and scan order: files in the order of scanning, each with its sorted scopes.
#include "pysource/scanning/sweepplanner/scan_queue.hpp"

QueuedScopes QueuedScopes::Only(const py::Ref<CScope>& scope) {
  QueuedScopes scopes(py::MakeList());
  scopes.Append(scope);
  return scopes;
}

Py_ssize_t QueuedScopes::PlaceOf(const String& name) const {
  auto places = std::views::iota(0, int(size()));
  auto sorts_before = [&](int i) { return SortsBefore((*this)[i].For("name").name, name); };
  return std::ranges::partition_point(places, sorts_before) - places.begin();
}

bool QueuedScopes::Insert(const py::Ref<CScope>& scope) const {
  Py_ssize_t place = PlaceOf(scope.For("name").name);
  if (place < size() && (*this)[place].For("name").name == scope->name) return false;
  py::Check(PyList_Insert(OrNone(), place, scope.get()));
  return true;
}

py::Ref<CScope> QueuedScopes::Take(const String& name) const {
  Py_ssize_t place = PlaceOf(name);
  if (place == size() || (*this)[place].For("name").name != name) return {};
  py::Ref<CScope> scope = (*this)[place];
  py::Check(PySequence_DelItem(get(), place));
  return scope;
}

void _CSingleScanQueue::Init(String scan_name, ScanPriority priority, Py_ssize_t order) {
  CDestroyable::Init();
  fScanName = std::move(scan_name);
  fPriority = priority;
  fOrder = order;
  Files().Clear();
}

Location _CSingleScanQueue::Front() const { return Files()._fFirst ? Location(Files()._fFirst->key) : Location(); }

std::vector<std::pair<Location, QueuedScopes>> _CSingleScanQueue::Entries() const {
  return py::As<std::vector<std::pair<Location, QueuedScopes>>>(Files().items());
}

QueuedScopes _CSingleScanQueue::ScopesOf(const Location& loc, bool move_to_front) const {
  return py::As<QueuedScopes>(Files().get(loc.OrNone(), nullptr, move_to_front));
}

void _CSingleScanQueue::Put(const Location& loc, const QueuedScopes& scopes, bool at_front) {
  Files().Set(loc.OrNone(), scopes.OrNone(), at_front);
}

QueuedScopes _CSingleScanQueue::Take(const Location& loc) { return py::As<QueuedScopes>(Files().pop(loc.OrNone())); }
