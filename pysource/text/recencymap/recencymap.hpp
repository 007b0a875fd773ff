// A dictionary in order of use. With a maximum length it is a cache that drops what wasn't used for longest.
#pragma once

#include "binding/binding.hpp"

// An entry. One that left the map keeps its links, so that an iterator that stands on it finds on.
class _CRecencyMapItem final : public py::Instance {
 public:
  static constexpr int kKept = 200;
  py::Object key;
  py::Object val;
  py::Ref<_CRecencyMapItem> next;  // used less recently
  py::Ref<_CRecencyMapItem> prev;  // used more recently

  _CRecencyMapItem() = default;
  _CRecencyMapItem(PyObject* key, PyObject* val) { Init(key, val); }
  _CRecencyMapItem(const _CRecencyMapItem&) = delete;
  _CRecencyMapItem& operator=(const _CRecencyMapItem&) = delete;
  ~_CRecencyMapItem() override;
  void Init(PyObject* a_key, PyObject* value);
};

// Items are invisible to the cycle collector: a value that refers back to its map must be ended by Clear().
class CRecencyMap final : public py::Instance {
 public:
  py::Ref<_CRecencyMapItem> _fFirst;  // used last
  py::Ref<_CRecencyMapItem> _fLast;
  Py_ssize_t _fMaxLength;  // 0 or less: no limit

  explicit CRecencyMap(Py_ssize_t max_length = -1) : _fMaxLength(max_length), item_for_key_(py::MakeDict()) {}
  CRecencyMap(const CRecencyMap&) = delete;
  CRecencyMap& operator=(const CRecencyMap&) = delete;
  ~CRecencyMap() override { Clear(); }
  int VisitReferences(visitproc visit, void* arg) override {
    return py::VisitEach(visit, arg, item_for_key_, _fFirst, _fLast);
  }
  void DropReferences() override { Clear(); }

  // The value of a key; where there is none, the default, which native code may leave empty.
  py::Object get(PyObject* key, PyObject* default_value = nullptr, bool move_to_first = true);
  void Set(PyObject* key, PyObject* value, bool move_to_first = true);
  py::Object pop(PyObject* key, PyObject* default_value = nullptr);
  void Trim(Py_ssize_t count);
  py::Object PopLastItem();  // (key, value), empty when there is none
  Py_ssize_t length() const { return PyDict_GET_SIZE(item_for_key_.get()); }
  bool Contains(PyObject* key) const;
  void Clear();
  void _DifferenceUpdate(PyObject* key_seq);
  py::Object keys() const;
  py::Object items() const;

 private:
  py::Ref<_CRecencyMapItem> Take(PyObject* key);
  py::Ref<_CRecencyMapItem> TakeLast();
  void Unlink(_CRecencyMapItem* item);
  void LinkFirst(_CRecencyMapItem* item);
  void LinkLast(_CRecencyMapItem* item);
  void MoveToFirst(_CRecencyMapItem* item);

  py::Object item_for_key_;  // key -> item
};

class _CRecencyMapIter final : public py::Instance {
 public:
  static constexpr int kKept = 200;
  static constexpr int kKeyIterKind = 1, kValueIterKind = 2, kItemIterKind = 3;
  py::Object map;
  py::Ref<_CRecencyMapItem> next_;
  int kind_ = 0;
  bool reverse_ = false;

  PY_COLLECTED(py::Instance, map, next_)

  _CRecencyMapIter() = default;
  _CRecencyMapIter(PyObject* odict, bool reverse, int kind) { Init(odict, reverse, kind); }
  void Init(PyObject* odict, bool reverse, int kind);
  py::Object Next();  // empty at the end
};
