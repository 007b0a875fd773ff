// What an answer rests on. It flows upwards: from a context that is done to its parent, and from a cache to its asker.
#include "pysource/inference/deduceframe/infer_context.hpp"

template <class T>
DependencySet<T> Dependencies<T>::All() {
  if (!own_) return borrowed_;
  frozen_ = true;
  return own_.Get();
}

template <class T>
GrowingSet<T>& Dependencies<T>::Own() {
  if (!own_) own_.Add(std::exchange(borrowed_, {}));
  frozen_ = false;
  return own_;
}

template <class T>
void Dependencies<T>::Update(const DependencySet<T>& items) {
  if (items.empty() || !merged_.Add(items)) return;
  if (!own_ && borrowed_.empty()) borrowed_ = items;
  else Own().Add(items);
}

template <class T>
void Dependencies<T>::MoveTo(Dependencies& parent) {
  if (!borrowed_.empty()) return parent.Update(borrowed_);
  if (own_.empty()) return;
  if (parent.own_ || !parent.borrowed_.empty()) return parent.Own().Add(own_.Get());
  parent.own_ = std::exchange(own_, {});
  parent.frozen_ = frozen_ = false;
}

template <class T>
void Dependencies<T>::Clear() {
  borrowed_ = {};
  own_ = {};
  frozen_ = false;
  if (!merged_.empty()) merged_.Clear();
}

template class Dependencies<py::Ref<CScope>>;
template class Dependencies<ResolvedImport>;

void CInferContext::_MoveDepsToParent(CInferContext& parent) {
  scopes_seen_.MoveTo(parent.scopes_seen_);
  resolved_imports_.MoveTo(parent.resolved_imports_);
}

void CInferContext::AddResolvedImport(const Location& from_loc, const String& name, const Location& target_loc) {
  resolved_imports_.Add({from_loc, name, target_loc});
}

// The scopes count as seen even where they are stable: the answer is to go when their scans arrive.
void CInferContext::AddToNeedsScan(const ScanRequests& to_add_set) {
  if (!fNeedsScan) fNeedsScan = py::SetOf<ScanRequest>::New();
  for (const ScanRequest& request : to_add_set) {
    fNeedsScan.Add(request);
    scopes_seen_.Add(request.scope);
  }
}

ScanRequests CInferContext::NeededScans() const { return py::As<ScanRequests>(fNeedsScan); }
