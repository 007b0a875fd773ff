#include "pysource/text/recencymap/recencymap.hpp"

#include <vector>

#include "pysource/text/uncollected.hpp"

using Item = _CRecencyMapItem;

void Item::Init(PyObject* a_key, PyObject* value) {
  key = py::Object::Share(a_key);
  val = py::Object::Share(value);
  next = prev = {};
}

// Whoever holds one removed item holds all that were removed after it. They are freed one after the other: recursion
// would exhaust the stack.
Item::~_CRecencyMapItem() {
  static auto& doomed = *new std::vector<py::Ref<Item>>;
  static bool freeing = false;
  for (py::Ref<Item>* link : {&next, &prev})
    if (*link) doomed.push_back(std::move(*link));
  if (freeing) return;
  freeing = true;
  while (!doomed.empty()) {
    py::Ref<Item> last = std::move(doomed.back());
    doomed.pop_back();
  }
  freeing = false;
}

// Comparing and dropping keys and values may run Python code that changes the map. So an item is unlinked by whoever
// took it out of the dict, and references go when the links are in order again.

py::Ref<Item> CRecencyMap::Take(PyObject* key) {
  PyObject* taken;
  py::Check(PyDict_Pop(item_for_key_.get(), key, &taken));
  py::Ref<Item> item(py::Object::Adopt(taken));
  if (item) Unlink(item.native());
  return item;
}

// The item's own links stay, for iterators. Python can write links, so only those that lead to the item are changed.
void CRecencyMap::Unlink(Item* item) {
  if (_fLast.native() == item) _fLast = item->prev;
  else if (item->next && item->next->prev.native() == item) item->next->prev = item->prev;
  if (_fFirst.native() == item) _fFirst = item->next;
  else if (item->prev && item->prev->next.native() == item) item->prev->next = item->next;
}

void CRecencyMap::LinkFirst(Item* item) {
  item->prev = {};
  item->next = std::move(_fFirst);
  _fFirst = py::Ref<Item>(item);
  (item->next ? item->next->prev : _fLast) = _fFirst;
}

void CRecencyMap::LinkLast(Item* item) {
  item->next = {};
  item->prev = std::move(_fLast);
  _fLast = py::Ref<Item>(item);
  (item->prev ? item->prev->next : _fFirst) = _fLast;
}

void CRecencyMap::MoveToFirst(Item* item) {
  if (_fFirst.native() == item) return;
  Item* before = item->prev.native();
  bool is_linked =
      _fFirst && before && before->next.native() == item && (item->next ? item->next->prev : _fLast).native() == item;
  if (!is_linked) [[unlikely]] {  // its key had another hash when it was dropped, or Python wrote its links
    py::Ref<Item> links[] = {item->prev, item->next};
    Unlink(item);
    return LinkFirst(item);
  }
  // As many references to each item are needed as before: they change places.
  swap(item->prev, item->next ? item->next->prev : _fLast);
  swap(item->next, before->next);  // both links of the item lead to itself now
  swap(item->next, _fFirst);
  swap(item->prev, item->next->prev);
}

py::Object CRecencyMap::get(PyObject* key, PyObject* default_value, bool move_to_first) {
  py::Ref<Item> item(py::Lookup(item_for_key_.get(), key));
  if (!item) return py::Object::Share(default_value);
  if (move_to_first) MoveToFirst(item.native());
  return item->val;
}

void CRecencyMap::Set(PyObject* key, PyObject* value, bool move_to_first) {
  py::Ref<Item> item(py::Lookup(item_for_key_.get(), key));
  if (!item) {
    if (_fMaxLength > 0) Trim(_fMaxLength - 1);  // first, so that the new entry can't be the one that goes
    if (!_fFirst)
      LeaveToReferenceCount(item_for_key_);  // each key is held by its item too, which the collector doesn't see
    py::Ref<Item> made = py::New<Item>(key, value);
    PyObject* entered;
    int was_there = PyDict_SetDefaultRef(item_for_key_.get(), key, made.get(), &entered);
    item = py::Ref<Item>(py::Object::Adopt(entered));
    py::Check(was_there);
    if (!was_there) return move_to_first ? LinkFirst(item.native()) : LinkLast(item.native());
  }
  py::Object replaced = std::exchange(item->val, py::Object::Share(value));
  if (move_to_first) MoveToFirst(item.native());
}

py::Object CRecencyMap::pop(PyObject* key, PyObject* default_value) {
  py::Ref<Item> item = Take(key);
  return item ? item->val : py::Object::Share(default_value);
}

py::Ref<Item> CRecencyMap::TakeLast() {
  py::Ref<Item> last = _fLast;
  if (last && !Take(last->key.OrNone()) && last.native() == _fLast.native())
    Unlink(last.native());  // its key has another hash by now
  return last;
}

void CRecencyMap::Trim(Py_ssize_t count) {
  if (count < 0) py::Raise(PyExc_ValueError, "Count cannot be negative: count=%zd", count);
  while (length() > count && _fLast) TakeLast();
}

py::Object CRecencyMap::PopLastItem() {
  py::Ref<Item> last = TakeLast();
  return last ? py::MakeTuple(last->key, last->val) : py::Object();
}

bool CRecencyMap::Contains(PyObject* key) const {
  int found = PyDict_Contains(item_for_key_.get(), key);
  py::Check(found);
  return found;
}

void CRecencyMap::Clear() {
  py::Ref<Item> item = std::move(_fFirst);
  _fLast = {};
  while (item) {
    item->prev = {};
    item = std::exchange(item->next, {});
  }
  PyDict_Clear(item_for_key_.get());
}

void CRecencyMap::_DifferenceUpdate(PyObject* key_seq) {
  for (const py::Object& key : py::Each(key_seq)) Take(key.get());
}

static py::Object EntryOf(const Item& item, int kind) {
  if (kind == _CRecencyMapIter::kKeyIterKind) return py::Object::Share(item.key.OrNone());
  if (kind == _CRecencyMapIter::kValueIterKind) return py::Object::Share(item.val.OrNone());
  py::Assert(kind == _CRecencyMapIter::kItemIterKind);
  return py::MakeTuple(item.key, item.val);
}

static py::Object Entries(Item* item, int kind) {
  py::Object list = py::MakeList();
  for (; item; item = item->next.native()) py::Append(list.get(), EntryOf(*item, kind).get());
  return list;
}
py::Object CRecencyMap::keys() const { return Entries(_fFirst.native(), _CRecencyMapIter::kKeyIterKind); }
py::Object CRecencyMap::items() const { return Entries(_fFirst.native(), _CRecencyMapIter::kItemIterKind); }

void _CRecencyMapIter::Init(PyObject* odict, bool reverse, int kind) {
  map = py::Object::Share(odict);
  reverse_ = reverse;
  kind_ = kind;
  py::Object start = py::GetAttr(odict, reverse ? py::Name<"_fLast">() : py::Name<"_fFirst">());
  next_ = py::Convert<py::Ref<Item>>::From(start.get(), "odict");
}

py::Object _CRecencyMapIter::Next() {
  py::Ref<Item> item = next_;
  if (!item) return {};
  next_ = reverse_ ? item->prev : item->next;
  return EntryOf(*item, kind_);
}
