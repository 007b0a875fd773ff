"""Finds references that an operation forgets to give back, with the interpreter that counts them all (./test --refs)."""
import gc
import sys

import pytest


def keeps_no_references(operation, few=20, many=1020, slack=20):
    """Fails when more rounds of the operation leave more references behind."""
    if not hasattr(sys, "gettotalrefcount"):
        pytest.skip("this interpreter counts no references")

    def tidy():
        gc.collect()
        sys._clear_internal_caches()  # the cache of attributes keeps names alive

    def growth(rounds):
        tidy()
        before = sys.gettotalrefcount()
        for _ in range(rounds):
            operation()
        tidy()
        return sys.gettotalrefcount() - before

    growth(few)  # fills caches and free lists
    for _ in range(3):  # a cache that fills late shows once, a forgotten reference every time
        after_few, after_many = growth(few), growth(many)
        if abs(after_many - after_few) < slack:
            return
    pytest.fail(f"{after_few} references left after {few} rounds, {after_many} after {many}")
