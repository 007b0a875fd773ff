"""The scope names of lines across edits, and the bodies found by them. Edits are made by the host's line cache."""
import random

import pytest

from pysource import blockcontentstash, spancache, stmtspan
from pysource.blockcontentstash import GetFullNameForScopeDef


class File:
    def __init__(self, text):
        self.cache = spancache.CStmtSpanCache(None, None)
        self.cache.SetText(text)
        self.lines = self.cache._fLogicalList
        self.finder = blockcontentstash.CChangeFinder(self.lines)

    def edit(self, text):
        """The changes of contents, of classes and of functions."""
        delta = self.cache.Replace(text)
        return self.finder.FindChanges(delta.added, delta.removed) if delta else (set(), set(), set())

    def edit_apart(self, rows):
        """As an editor that changes several places at once. A row is a new text, or the index of a line that stays."""
        old, place = self.lines[:], len(rows)
        self.lines[:] = [old[row] if isinstance(row, int) else stmtspan.LogicalsForText(row + "\n")[0] for row in rows]
        for i in reversed(range(len(old))):
            place = rows.index(i) if i in rows else place
            old[i].SetLineRange(place, 1)
        for i, line in enumerate(self.lines):
            line.SetLineRange(i, 1)
        return self.finder.FindChanges([line for line in self.lines if line not in old], [line for line in old if line not in self.lines])

    def code(self):
        return [line for line in self.lines if not stmtspan.IsWhitespaceLogical(line)]

    def names(self):
        return [(line.fFirstLine, line.fScopeName, line.fLocalScopeName) for line in self.code()]

    def lines_by_scope(self):
        found = {}
        for line in self.code():
            found.setdefault(line.fScopeName, []).append(line)
            if stmtspan.IsScopeStartLogical(line):
                found.setdefault(GetFullNameForScopeDef(line), []).append(line)
        return found


SAMPLE = """\
class A:
    def f(self):
        if x:
            def g(): pass
# at the margin
        y = 1
        # behind the body
    # before the def
    def f(self): pass
def A():
    z = 3
"""


def test_definitions_of_one_name_are_counted_and_comments_go_by_indentation():
    assert [line.fScopeName for line in File(SAMPLE).lines] == ["", "A|0|", *5 * ["A|0|.f|0|"], "A|0|", "A|0|", "", "A|1|"]


@pytest.mark.parametrize("old, new, contents, classes, functions", [
    ("y = 1", "y = 2", "A|0|.f|0|", "", ""),
    ("def f(self): pass", "def f(a): pass", "A|0|", "", "A|0|.f|1|"),
    ("def f(self): pass", "class h: pass", "A|0|", "A|0|.h|0|", "A|0|.f|1|"),
    ("    def f(self):\n", "    def f(self): pass\n    def f(self):\n",  # all that follows moves on, nested names too
     "A|0| A|0|.f|0| A|0|.f|1|", "", "A|0|.f|0| A|0|.f|1| A|0|.f|2| A|0|.f|0|.g|0| A|0|.f|1|.g|0|"),
])
def test_an_edit_reports_what_it_touched_and_no_more(old, new, contents, classes, functions):
    assert File(SAMPLE).edit(SAMPLE.replace(old, new)) == tuple(set(names.split()) for names in (contents, classes, functions))


def test_after_any_edits_names_and_bodies_are_those_of_a_fresh_reading():
    chance = random.Random(2)
    kinds = ["def f():", "def f():", "class f:", "class A: pass", "if x:", "x = 1", "# c", "# c", "", '"""', 'f"""{a.', "y = (",
             ")", "z = \\"]

    def some_rows(most):
        return ["    " * chance.randint(0, 3) + chance.choice(kinds) for _ in range(chance.randint(0, most))]

    def bodies(file, stash):
        return {name: [line.fFirstLine for line in stash.GetBodyOfScope(name)] for name in file.lines_by_scope()}

    for _ in range(1500):
        rows = some_rows(14)
        file = File("\n".join(rows))
        stash = blockcontentstash.CBlockContentStash(file.lines)
        for _ in range(4):
            before, old, at = "\n".join(rows), file.lines_by_scope(), chance.randint(0, len(rows))
            bodies(file, stash)
            rows[at:at + chance.randint(0, 3)] = some_rows(3)
            text = "\n".join(rows)
            reported, fresh, new = set().union(*file.edit(text)), File(text), file.lines_by_scope()
            stash.Clear(reported)
            assert file.names() == fresh.names(), (before, text)
            assert {name for name in old | new if old.get(name) != new.get(name)} <= reported, (before, text)
            assert bodies(file, stash) == bodies(fresh, blockcontentstash.CBlockContentStash(fresh.lines)), (before, text)


@pytest.mark.parametrize("rows", [
    ["class A: pass", 0, 1, "    def g(self): pass", 2, 3, 4],  # a new header in a class that has moved on
    ["class A: pass", 0, 2, 3, 4],  # an old one that has lost the line above it
    ["class A: pass", 0, "    y = 1", 1, 2, 3, 4],
    ["class A: pass", 0, 1, 2, "        def g(): pass", 3, 4],
])
def test_one_part_of_an_edit_may_renumber_the_scope_of_another(rows):
    old = ["class A:", "    x = 1", "    def f(self):", "        pass", "class A: pass"]
    file = File("\n".join(old))
    _, classes, functions = file.edit_apart(rows)
    assert file.names() == File("\n".join(old[row] if isinstance(row, int) else row for row in rows)).names()
    assert classes == {"A|0|", "A|1|", "A|2|"} and {"A|0|.f|0|", "A|1|.f|0|"} <= functions


def test_thousands_of_definitions_are_renumbered_by_one_edit():
    text = "x = 1\n" + "    def f(self):\n        pass\n" * 20_000
    file = File("class A:\n    def f(self): pass\nif " + text)
    file.edit("class A:\n    def f(self): pass\n    " + text)
    assert file.lines[-1].fScopeName == "A|0|.f|20000|"


def test_thousands_of_definitions_are_pasted_and_each_is_found():
    file = File("class A:\n    pass\n")
    file.edit("class A:\n    pass\n" + "    def f(self): pass\n" * 20_000)
    stash = blockcontentstash.CBlockContentStash(file.lines)
    assert [stash.GetScopeDef(f"A.f|{i}|") for i in range(20_000)] == file.lines[2:]


def test_bodies_are_kept_until_they_are_cleared_by_their_full_names():
    file = File(SAMPLE)
    stash = blockcontentstash.CBlockContentStash(file.lines)
    assert [line.fFirstLine for line in stash.GetBodyOfScope("A.f")] == [2, 3, 5]
    assert [line.fFirstLine for line in stash.GetBodyOfScope(b"A.f", include_comments=True)] == [2, 3, 4, 5, 6, 7]
    assert (stash.GetScopeDef(""), stash.GetScopeDef("A.f.g")) == (None, file.lines[3])
    with pytest.raises(KeyError, match="No logical found for scope name"):
        stash.GetScopeDef("A.f|2|")
    for names, stays in ((["A.f", "A|0|", "**"], True), (["A|0|.f|0|"], False), ("*", False)):
        body = stash.GetBodyOfScope("A.f")
        stash.Clear(names)
        assert (stash.GetBodyOfScope("A|0|.f") is body) == stays


def test_a_find_that_fails_leaves_the_finder_usable():
    file = File(SAMPLE)
    with pytest.raises(AssertionError):
        file.finder.FindChanges([File("x = 1").lines[0]], [])
    assert file.edit(SAMPLE + "w = 1\n") == ({""}, set(), set())


def test_the_steps_of_a_find_can_be_taken_one_by_one():
    file = File(SAMPLE)
    finder, second_f = file.finder, file.lines[8]
    finder._PrepareForFind()
    assert finder._FindScopeIndexForLogical(second_f, 8) == finder._UpdateScopesSeenWithStartScopeLogical(second_f, "A|0|", False) == 1
    assert [finder._GetLeafScopeWithIndex(second_f, index) for index in (-1, 1, 5)] == [None, "f|1|", "f|5|"]
    finder._LogicalInScopeChanged(second_f, "A|0|", "B|0|", "f|3|")
    assert (finder._fCurrentContentsChanges, finder._fCurrentFunctionChanges) == ({"A|0|", "B|0|"}, {"A|0|.f|1|", "B|0|.f|3|"})
    with pytest.raises(ValueError, match="cannot be called recursively"):
        finder.FindChanges([], [])
