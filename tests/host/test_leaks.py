"""A workspace that is closed leaves nothing behind, and neither does work in one that stays open."""
import pytest
from every_kind import LIB, MAIN
from references import keeps_no_references

ASKED = "box.both[0]", "Box[Colour](1).item", "Colour.red.value", "pick('a').x", "rows[0]['key']", "circle", "1 + 2"


def work(w):
    for expression in ASKED:
        w.Resolve("main.py", 5, expression)
    for typed, offered in (("box.", "extra"), ("rows[0][", "key"), ("pick(", "a="), ("0, ", "Colour")):
        w.Edit("main.py", MAIN + typed)
        assert any(offered in name for name in w.Complete("main.py", 6, len(typed)))
    w.Edit("lib.py", LIB.replace("item", "thing"))
    w.Settle()
    assert w.Search("both")
    w.Close("lib.py")
    w.Save("main.py")
    w.Edit("main.py", MAIN)
    w.Save("main.py")
    w.Settle()


@pytest.mark.slow
def test_opening_and_closing(open_workspace):
    def session():
        w = open_workspace({"lib.py": LIB, "main.py": MAIN})
        work(w)
        w.Edit("main.py", "unsaved = 1\n")  # it ends with scans queued
        w.destroy()

    keeps_no_references(session, few=2, many=24)


@pytest.mark.slow
def test_working_on(open_workspace):
    w = None

    def go_on():
        nonlocal w
        w = w or open_workspace({"lib.py": LIB, "main.py": MAIN})
        work(w)
        w.fManager.fInfoCache.fInfoSerializer.ClearDependsCache()  # it takes thousands of rounds to reach its limit

    keeps_no_references(go_on, few=2, many=150, slack=440)  # the count rises and falls by some 300
