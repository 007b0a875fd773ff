// A readable picture of the scan queue.
#include "pysource/scanning/sweepplanner/by_name.hpp"
#include "pysource/scanning/sweepplanner/scan_queue.hpp"

namespace {

class QueueReport {
 public:
  QueueReport(py::Object write, Py_ssize_t limit) : write_(std::move(write)), limit_(limit) {}

  void Line(const char* format, auto... values) { py::Call(write_.get(), py::Format(format, values...)); }

  void Queue(const _CSingleScanQueue& queue) {
    Line(" Scan queue for %S; priority=%zd count=%zd\n", queue.fScanName.OrNone(), queue.fPriority, queue.FileCount());
    for (const auto& [loc, scopes] : queue.Entries())
      if (count_ < limit_) File(loc, scopes);
    if (count_ >= limit_) Line("  ...\n");
  }

  // Each of these sections has the whole limit for itself.
  void Waiting(const char* header, const char* line, const py::Object& collection) {
    if (!py::IsTrue(collection.OrNone())) return;
    auto waiting = py::As<std::vector<py::Object>>(collection);
    Line(header, std::ssize(waiting));
    for (Py_ssize_t i = 0; i < std::min(std::ssize(waiting), limit_); ++i) Line(line, waiting[i].get());
    if (std::ssize(waiting) >= limit_) Line("  ...\n");
  }

 private:
  void File(const Location& loc, const QueuedScopes& scopes) {
    Line("  %R\n", loc.OrNone());
    ++count_;
    for (py::Ref<CScope> scope : scopes) {
      if (count_ >= limit_) return Line("    ...\n");
      Line("    %S\n", scope.OrNone());
      ++count_;
    }
  }

  py::Object write_;
  Py_ssize_t limit_;
  Py_ssize_t count_ = 0;  // lines of files and scopes, over all single queues
};

}  // namespace

void _CScanQueue::PrintScanQueues(py::Object write, Py_ssize_t limit) {
  using namespace sweep;
  QueueReport report(write.IsNone() ? Attr<"write">(Attr<"stdout">(Global<"sys">())) : write, limit);
  report.Line("_CScanQueue contents:\n");
  for (py::Ref<_CSingleScanQueue> queue : _fOrderedQueues) report.Queue(queue.For("fScanName"));
  report.Waiting("Waiting for %zd remote files to be inspected\n", "  File: %R\n", _fWaitingForInspectByLoc);
  report.Waiting("Waiting for remote on %zd scans\n", "  Scan: %R\n", _fScanItemsWaitingForData);
}
