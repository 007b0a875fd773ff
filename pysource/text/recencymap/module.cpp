/*
 * Exposes the recency map, its items and its iterators to Python. Lookups go through the map's
 * dict, while the order lies in the links between items, from _fFirst to _fLast. An iterator
 * starts at one of these ends and steps to the following item before it returns an entry, so a
 * loop may remove or move the entry it was just given.
 */
#include "pysource/text/recencymap/recencymap.hpp"

static void Start(py::Module& m) {
  using Map = CRecencyMap;
  using Iter = _CRecencyMapIter;

  // The links are writable from Python, so the C++ code can't take for granted that neighbours
  // point back at each other.
  py::Class<_CRecencyMapItem>(m, "_CRecencyMapItem")
      .Init<&_CRecencyMapItem::Init>({{"key"}, {"val"}})
      .Writable<&_CRecencyMapItem::key>("key")
      .Writable<&_CRecencyMapItem::val>("val")
      .Writable<&_CRecencyMapItem::next>("next")
      .Writable<&_CRecencyMapItem::prev>("prev")
      .Done();

  py::Class<Map>(m, "CRecencyMap")
      .Init<[](Map& map, Py_ssize_t max_length) {
        // Python may call __init__ again on a filled map, so the old items go first.
        map.Clear();
        // Only a positive length is a limit: with 3, Set trims the map to 2 before it adds a new
        // key, while -1 and 0 never trim.
        map._fMaxLength = max_length;
      }>({{"max_length", -1}})
      .Method<&Map::get>("get", {{"key"}, {"default", nullptr}, {"move_to_first", true}})
      .Method<&Map::Set>("Set", {{"key"}, {"value"}, {"move_to_first", true}})
      .Method<&Map::pop>("pop", {{"key"}, {"default"}})
      .Method<&Map::Trim>("Trim", {{"count"}})
      .Method<&Map::PopLastItem>("PopLastItem")
      .Method<&Map::length>("length")
      .Method<&Map::Clear>("Clear")
      .Method<[](Map& map) { map.Clear(); }>("clear")
      .Method<&Map::_DifferenceUpdate>("_DifferenceUpdate", {{"key_seq"}})
      .Method<&Map::keys>("keys")
      .Method<&Map::items>("items")
      .Method<[](PyObject* map) { return py::New<Iter>(map, false, Iter::kKeyIterKind); }>("iterkeys")
      .Method<[](PyObject* map) { return py::New<Iter>(map, false, Iter::kItemIterKind); }>("iteritems")
      .Method<[](PyObject* map) { return py::New<Iter>(map, true, Iter::kKeyIterKind); }>("__reversed__")
      .Iter<[](Map& map) { return py::New<Iter>(map.self(), false, Iter::kKeyIterKind); }>()
      .Length<&Map::length>()
      .Contains<&Map::Contains>()
      .SetItem<[](Map& map, PyObject* key, PyObject* value) { value ? map.Set(key, value) : void(map.pop(key)); }>()
      .ReadOnly<&Map::_fFirst>("_fFirst")
      .ReadOnly<&Map::_fLast>("_fLast")
      .ReadOnly<&Map::_fMaxLength>("_fMaxLength")
      .Done();

  py::Class<Iter>(m, "_CRecencyMapIter")
      .Init<&Iter::Init>({{"odict"}, {"reverse"}, {"kind"}})
      .Iter<[](Iter& iter) { return py::Ref<Iter>(&iter); }>()
      .Next<&Iter::Next>()
      .Method<[](Iter& iter) {
        py::Object entry = iter.Next();
        // The method is called by name, so it has to turn the empty object that marks the end into
        // StopIteration itself.
        if (!entry) py::Raise(PyExc_StopIteration);
        return entry;
      }>("next")
      .Method<[](Iter& iter) { return py::Length(iter.map.get()); }>("__length_hint__")
      .Done({{"kKeyIterKind", py::ToPython(Iter::kKeyIterKind)},
             {"kValueIterKind", py::ToPython(Iter::kValueIterKind)},
             {"kItemIterKind", py::ToPython(Iter::kItemIterKind)}});
}

PY_MODULE(pysource, recencymap, Start)
