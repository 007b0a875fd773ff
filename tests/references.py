"""Finds references that an operation forgets to give back, with the interpreter that counts them all (./test --refs)."""
import gc
import sys

import pytest


def keeps_no_references(operation, few=20, many=1020):
    """Fails when more rounds of the operation leave more references behind."""
    if not hasattr(sys, "gettotalrefcount"):
        pytest.skip("this interpreter counts no references")

    def growth(rounds):
        gc.collect()
        before = sys.gettotalrefcount()
        for _ in range(rounds):
            operation()
        gc.collect()
        return sys.gettotalrefcount() - before

    growth(few)  # fills caches and free lists
    for _ in range(3):  # a cache that fills late shows once, a forgotten reference every time
        after_few, after_many = growth(few), growth(many)
        if abs(after_many - after_few) < 20:
            return
    pytest.fail(f"{after_few} references left after {few} rounds, {after_many} after {many}")
