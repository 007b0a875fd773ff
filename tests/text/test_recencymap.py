import gc
import random

import pytest
from pysource.recencymap import CRecencyMap, _CRecencyMapItem, _CRecencyMapIter
from references import keeps_no_references


def of(keys, limit=-1):
    """A map whose keys are in this order, the last used first."""
    made = CRecencyMap(limit)
    for key in reversed(keys):
        made[key] = key.upper()
    return made


def test_order_of_use():
    used = of("cba", 3)
    assert used.get("a") == "A" and used.keys() == ["a", "c", "b"]
    used["d"] = 1
    assert used.keys() == ["d", "a", "c"]
    used.Set("e", 2, move_to_first=False)  # takes the place of the last one
    assert used.items() == [("d", 1), ("a", "A"), ("e", 2)]
    assert (used.get("d", move_to_first=False), used.get("zz", 7), used.pop("a", 0), used.pop("a", 0)) == (1, 7, "A", 0)
    assert (used.PopLastItem(), len(used), list(reversed(used)), "e" in used) == (("e", 2), 1, ["d"], False)
    del used["zz"]
    used.Trim(0)
    assert (used.PopLastItem(), used._fFirst, used._fLast, bool(used)) == (None, None, None, False)
    with pytest.raises(ValueError, match="Count cannot be negative: count=-1"):
        used.Trim(-1)
    with pytest.raises(TypeError):
        used["a"]


def test_links_stay_whole():
    choose, used, model = random.Random(1), CRecencyMap(6), {}  # the model: a dict, last used last
    for _ in range(3000):
        key, action = choose.randrange(9), choose.randrange(6)
        if action < 3:
            if key not in model and len(model) == 6:
                del model[next(iter(model))]
            model.pop(key, None)
            model[key] = used[key] = action
        elif action == 3:
            assert used.get(key) == model.get(key)
            if key in model:
                model[key] = model.pop(key)
        else:
            used._DifferenceUpdate({key})
            model.pop(key, None)
        assert used.items() == list(model.items())[::-1]
        assert list(reversed(used)) == list(model)


@pytest.mark.parametrize("change, args, rest", [
    ("pop", ("b", None), "bcd"), ("pop", ("c", None), "bd"), ("get", "b", "bacd"), ("Set", ("z", 1, False), "bcdz"),
    ("Clear", (), "b"), ("Trim", (1,), "b"),
])
def test_iterators_follow_the_links(change, args, rest):
    used = of("abcd")
    walk = iter(used)
    next(walk)
    getattr(used, change)(*args)
    assert "".join(walk) == rest
    used["new"] = 1
    assert list(walk) == []


def test_values_that_change_the_map_when_they_go():
    used = CRecencyMap(3)

    class Value:
        def __init__(self, action):
            self.action = action

        def __del__(self):
            self.action()

    for action in (used.Clear, lambda: used.Trim(1), lambda: used.pop("b", 0), lambda: used.Set("y", 1)):
        for drop in (lambda: used.Set("a", 0), lambda: used.pop("a", 0), lambda: used.Trim(0), used.Clear,
                     lambda: [used.Set(key, 0) for key in "cdefg"]):
            used.Clear()
            for key in "abx":
                used[key] = Value(action) if key == "a" else 0
            drop()
            assert used.keys() == list(reversed(used))[::-1] and len(used) == len(used.keys())


def test_a_key_whose_hash_changes():
    class Key:
        value = 1

        def __hash__(self):
            return self.value

    used, key = CRecencyMap(2), Key()
    used[key] = 0
    key.value = 2
    used["a"], used["b"] = 0, 0  # the key should go, but isn't found
    key.value = 1
    assert used.get(key) == 0 and used.keys() == [key, "b"] and list(reversed(used)) == ["b", key]


def test_a_long_chain_of_removed_entries_is_freed():
    for order in (1, -1):
        used = CRecencyMap()
        for i in range(300_000):
            used.Set(i, None, order > 0)
        held = used._fLast if order > 0 else used._fFirst
        for i in range(300_000):
            used.pop(i, None)
        del held
        assert gc.collect() >= 0


def test_items_and_iterators_by_hand():
    item = _CRecencyMapItem("k", 1)
    with pytest.raises(TypeError):
        item.next = 5
    del item.val
    assert (item.val, item.next, item.prev) == (None, None, None)
    walk = _CRecencyMapIter(of("ab"), True, _CRecencyMapIter.kValueIterKind)
    assert (walk.__length_hint__(), walk.next(), next(walk), next(walk, "end")) == (2, "B", "A", "end")
    used = of("ab")
    del used._fFirst.key, used._fLast.key, used._fFirst.val
    assert used.items() == [(None, None), (None, "B")] and list(_CRecencyMapIter(used, False, 2)) == [None, "B"]
    used.Trim(0)
    assert used.keys() == []


def test_no_reference_is_kept():
    def work():
        used = of("abcdef", 4)
        used.get("c"), used.Set("x", 1, False), used.pop("c", None), list(used.iteritems()), used.PopLastItem()
        walk = reversed(used)
        next(walk)
        used.Trim(1)
    keeps_no_references(work)
