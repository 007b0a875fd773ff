// The scans of what the user is looking at go first. Nothing moves back when a document is hidden again.
#include "pysource/scanning/sweepplanner/scan_queue.hpp"

void _CScanQueue::UpdateForVisibleDocuments(const Location& active_loc, const LocationList& visible_locs) {
  OrderedSet<Location> in_order;
  if (active_loc) in_order.Add(active_loc);
  in_order.Add(visible_locs);
  auto visible = py::SetOf<Location>::Of(in_order);
  if (py::Equal(active_loc.OrNone(), _fActiveDocLoc.OrNone()) && py::Equal(visible.get(), _fVisibleDocLocs.OrNone()))
    return;
  _fActiveDocLoc = active_loc;
  _fVisibleDocLocs = visible;
  for (const Location& loc : in_order | std::views::reverse) BringForward(loc);
}

void _CScanQueue::BringForward(const Location& loc) {
  std::optional<LocationInfo> info = _fPerLocationInfo.Get(loc);
  if (!info) return;
  OrderedSet<std::pair<String, ScanPriority>> queues;
  for (auto [scan, priority] : info->second) queues.Add({scan.scan_name, priority});
  for (const auto& [scan_name, priority] : queues) {
    py::Ref<_CSingleScanQueue> queue = _GetSingleQueue(scan_name, priority);
    if (priority <= kInteractivePriority) queue.For("fOrderedDict").ScopesOf(loc, true);
    else _MoveScansBetweenQueues(loc, {}, queue, _GetSingleQueue(scan_name, kInteractivePriority));
  }
}

void _CScanQueue::_MoveScansBetweenQueues(const Location& loc, const std::optional<std::vector<String>>& names_to_move,
                                          const py::Ref<_CSingleScanQueue>& from,
                                          const py::Ref<_CSingleScanQueue>& to) {
  String scan_name = to.For("fScanName").fScanName;
  py::Assert(from.For("fScanName").fScanName == scan_name);
  std::optional<LocationInfo> info = _fPerLocationInfo.Get(loc);
  if (!info) return;
  QueuedScopes queued = from->ScopesOf(loc, false), moved(py::MakeList());
  for (py::Ref<CScope> scope : queued)
    if (!names_to_move || std::ranges::count(*names_to_move, scope->name)) moved.Append(scope);
  if (moved.empty()) return;

  QueuedScopes there = to->ScopesOf(loc, true);
  if (from == to) return;  // the file has come to its front, and nothing else changes
  if (there.HoldsWholeFile()) {
    for (py::Ref<CScope> scope : moved) _RemoveScanFromPerLocationMap(scope, scan_name, from->fPriority);
  } else {
    if (there.empty()) to->Put(loc, moved, true);
    else if (moved.HoldsWholeFile()) ReplaceByWholeFile(there, moved[0], scan_name, to->fPriority);
    else
      for (py::Ref<CScope> scope : moved) there.Insert(scope);
    for (py::Ref<CScope> scope : moved)
      if (info->second.Contains({scope, scan_name})) info->second.Set({scope, scan_name}, to->fPriority);
  }
  // Last, so that one that is listed is never without a queue, even if memory runs out.
  for (py::Ref<CScope> scope : moved) queued.Take(scope->name);
  if (queued.empty()) from->Take(loc);
}
