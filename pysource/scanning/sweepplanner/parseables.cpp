// Files that may be Python source. Finding out takes time, so a large request is worked off in idle slices.
#include "pysource/scanning/sweepplanner/sweepplanner.hpp"

using namespace sweep;

void CSweepPlanner::AddParseablesToQueue(const LocationList& locs, MaybePriority priority) {
  if (std::ssize(locs) <= kParseableCheckBatch) return _AddParseablesNow(locs, priority);
  _fPendingParseables.Append({py::ListOf<Location>::Of(locs), priority});
  if (_fPendingParseablesIdle.IsNone())
    _fPendingParseablesIdle = AskWith<"idle_add_while_alive">(Global<"timeout">(), {{"priority", fIdlePriority}},
                                                              BoundMethod<"_CB_ResolvePendingParseables">(this), this);
}

void CSweepPlanner::_AddParseablesNow(const LocationList& locs, MaybePriority priority) {
  auto mime_types = py::DictOf<Location, py::Object>::New();
  for (const Location& loc : locs) mime_types.Set(loc, {});
  Ask<"GetMultipleProbableMimeTypes">(Call<"fileflagkeeper", "GetFileFlagKeeper">(), mime_types);

  py::Object analyzable = Attr<"kAnalyzableMimeTypes">(Global<"mime">());
  ScopeList scopes;
  for (auto [loc, mime_type] : mime_types)
    if (py::Check(PySequence_Contains(analyzable.get(), mime_type.get()))) scopes.push_back(WildcardScope(loc));
  if (!scopes.empty()) AddScopesToPrimaryQueue(scopes, true, priority);
}

bool CSweepPlanner::_CB_ResolvePendingParseables() {
  try {
    ResolveParseablesUntil(GetNowTime() + kParseableCheckSlice);
  } catch (...) {
    py::Error error = CaughtError();
    ClearList(_fPendingParseables);
    _fPendingParseablesIdle = {};
    Log("Exception raised in _CB_ResolvePendingParseables()");
    Report(error);
    if (py::gAssertions) throw error;
    return false;
  }
  if (!_fPendingParseables.empty()) return true;
  _fPendingParseablesIdle = {};
  return false;
}

void CSweepPlanner::ResolveParseablesUntil(double end_time) {
  while (!_fPendingParseables.empty()) {
    auto [locs, priority] = _fPendingParseables[0];
    auto batch = py::As<LocationList>(py::Object::Take(PyList_GetSlice(locs.OrNone(), 0, kParseableCheckBatch)));
    ReplaceSlice(locs, 0, kParseableCheckBatch);
    if (locs.empty()) ReplaceSlice(_fPendingParseables, 0, 1);
    _AddParseablesNow(batch, priority);
    if (GetNowTime() > end_time) return;
  }
}
