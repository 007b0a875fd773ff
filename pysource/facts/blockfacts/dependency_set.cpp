#include "pysource/facts/blockfacts/dependency_set.hpp"

#include <span>

#include "pysource/text/uncollected.hpp"

namespace {

constexpr Py_ssize_t kMaxCanonicalItems = 1 << 15;
constexpr size_t kLongestStride = 8;  // up to which walking is quicker than a binary search
py::Variable gCanonicalItems;         // dict: item -> the first equal one

bool LiesBefore(const py::Object& a, PyObject* b) { return std::less<>()(a.get(), b); }

size_t HashPart(PyObject* item) { return absl::Hash<PyObject*>()(item); }

size_t CountCommon(std::span<const py::Object> some, std::span<const py::Object> others) {
  if (some.size() > others.size()) std::swap(some, others);
  size_t common = 0;
  auto at = others.begin();
  const bool in_strides = others.size() > kLongestStride * some.size();
  for (const py::Object& item : some) {
    if (in_strides) at = std::lower_bound(at, others.end(), item.get(), LiesBefore);
    while (at != others.end() && LiesBefore(*at, item.get())) ++at;
    if (at == others.end()) break;
    common += at->get() == item.get();
  }
  return common;
}

}  // namespace

// Should the table start over, a set may come to hold two equal items, which does no harm.
py::Object IdentitySet::Canonical(py::Object item) {
  if (item.IsNone()) py::Raise(PyExc_TypeError, "None is not allowed as an item");
  if (Py_IS_TYPE(item.get(), py::type<CScope>)) return item;
  if (!gCanonicalItems || PyDict_GET_SIZE(gCanonicalItems.get()) >= kMaxCanonicalItems)
    gCanonicalItems = py::MakeDict();
  py::Object table = gCanonicalItems;
  PyObject* first;
  py::Check(PyDict_SetDefaultRef(table.get(), item.get(), item.get(), &first));
  return py::Object::Adopt(first);
}

void IdentitySet::ForgetCanonicalItems() { gCanonicalItems = nullptr; }

py::Object IdentitySet::AsFrozenset() const {
  if (!body_) return kEmptyFrozenSet;
  IdentitySet kept = *this;  // hashing the items can run any code
  if (!kept.body_->frozenset) kept.body_->frozenset = py::SetOf<py::Object>::Frozen(kept.body_->items);
  return kept.body_->frozenset;
}

bool IdentitySet::HasSameItems(const IdentitySet& other) const {
  return std::equal(first(), first() + size(), other.first(), other.first() + other.size(),
                    [](const py::Object& a, const py::Object& b) { return a.get() == b.get(); });
}

bool IdentitySet::Holds(PyObject* item) const {
  const py::Object *end = first() + size(), *at = std::lower_bound(first(), end, item, LiesBefore);
  return at != end && at->get() == item;
}

IdentitySet::Body& IdentitySet::BodyToChange(size_t further_items) {
  if (!body_) body_ = new Body;
  if (body_->users > 1) {
    auto own = std::make_unique<Body>();
    own->hash = body_->hash;
    own->items.reserve(size() + further_items);
    own->items.assign(body_->items.begin(), body_->items.end());
    --body_->users;
    body_ = own.release();
  }
  body_->frozenset = {};
  return *body_;
}

void IdentitySet::Insert(const py::Object& item) {
  size_t i = std::lower_bound(first(), first() + size(), item.get(), LiesBefore) - first();
  if (!item || (i < size() && first()[i].get() == item.get())) return;
  Body& body = BodyToChange(1);
  body.items.insert(body.items.begin() + i, item);
  body.hash += HashPart(item.get());
}

void IdentitySet::Unite(const IdentitySet& other) {
  if (!other.body_ || body_ == other.body_) return;
  size_t mine = size(), theirs = other.size();
  size_t missing = theirs - (body_ ? CountCommon(other.body_->items, body_->items) : 0);
  if (missing == 0) return;
  if (mine + missing == theirs) return void(*this = other);

  // From the back, so that each item moves once.
  Body& body = BodyToChange(missing);
  body.items.resize(mine + missing);
  py::Object* items = body.items.data();
  for (size_t to = mine + missing; to > mine;) {
    const py::Object& next = other.first()[theirs - 1];
    if (mine > 0 && !LiesBefore(items[mine - 1], next.get())) {
      theirs -= items[mine - 1].get() == next.get();
      swap(items[--to], items[--mine]);
    } else {
      items[--to] = next;
      body.hash += HashPart(next.get());
      --theirs;
    }
  }
}

void IdentitySet::Read(PyObject* iterable) {
  std::vector<py::Object> items;
  for (const py::Object& item : py::Each(iterable)) items.push_back(Canonical(item));
  std::ranges::sort(items, std::less<>(), &py::Object::get);
  for (const py::Object& item : items) Insert(item);
  if (body_ && PyFrozenSet_CheckExact(iterable)) body_->frozenset = py::Object::Share(iterable);
}

// ---- imports

ResolvedImport py::Convert<ResolvedImport>::From(PyObject* o, const char*) {
  auto [from_loc, name, target_loc] = As<std::tuple<Location, String, Location>>(o);
  return {std::move(from_loc), std::move(name), std::move(target_loc)};
}

PyObject* py::Convert<ResolvedImport>::To(const ResolvedImport& import) {
  return LeaveToReferenceCount(MakeTuple(Object(import.from_loc), Object(import.name), Object(import.target_loc)))
      .release();
}
