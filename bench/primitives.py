"""What every module rests on: a call from Python, the cache in order of use, lists of records."""
import collections
import itertools
import random

from against import compare
from pysource.namefacts import JoinInfoBytes
from pysource.recencymap import CRecencyMap
from pysource.textkit import AdjustPosArg

choose = random.Random(1)


def two_arguments():
    for _ in itertools.repeat(None, 1_000_000):
        AdjustPosArg(3, 10)


def length_of_a_list():
    for _ in itertools.repeat(None, 1_000_000):
        len([])


compare("a million calls with two converted arguments / len([])", two_arguments, length_of_a_list)

# ---- a bounded cache

keys = choose.choices([f"key {i}" for i in range(20_000)], k=1_000_000)
used, ordered = CRecencyMap(10_000), collections.OrderedDict()


def get_and_set():
    get, put = used.get, used.Set
    for key in keys:
        get(key)
        put(key, key)


def get_and_set_ordered():
    get, move, drop = ordered.get, ordered.move_to_end, ordered.popitem
    for key in keys:
        if get(key) is not None:
            move(key)
        ordered[key] = key
        move(key)
        if len(ordered) > 10_000:
            drop(last=False)


def look_up():
    get, put = used.get, used.Set
    for key in keys:
        if get(key) is None:
            put(key, key)


def look_up_ordered():
    get, move, drop = ordered.get, ordered.move_to_end, ordered.popitem
    for key in keys:
        if get(key) is not None:
            move(key)
        else:
            if len(ordered) >= 10_000:
                drop(last=False)
            ordered[key] = key


compare("CRecencyMap(10000), two million get and Set / OrderedDict", get_and_set, get_and_set_ordered)
compare("the same, with a Set only for what is missing", look_up, look_up_ordered)

# ---- sorted lists of records, half of them in both


def two_lists(share_with_literals):
    records = set()
    while len(records) < 750:
        text = f"name_{choose.randrange(100_000)}:m{choose.choice(['int', 'str', 'pysource.textkit', 'None'])}"
        if choose.random() < share_with_literals:
            text += f"(x, 'a;{choose.randrange(99)}')[1]"
        records.add(text.encode())
    records = choose.sample(sorted(records), 750)
    return b";".join(sorted(records[:500])), b";".join(sorted(records[250:]))


def join_with_sets():
    for _ in itertools.repeat(None, 300):
        b";".join(sorted(set(plain[0].split(b";")) | set(plain[1].split(b";"))))


def join(lists):
    def work():
        for _ in itertools.repeat(None, 300):
            JoinInfoBytes(*lists)
    return work


plain, with_literals = two_lists(0), two_lists(0.2)
compare("joining two lists of 500 records / the same with sets", join(plain), join_with_sets)
compare("a fifth of them with brackets and strings / with none", join(with_literals), join(plain))
