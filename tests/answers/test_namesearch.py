"""Symbol search: which entries match, and what a project's index holds."""
import collections

import pytest
from pysource import namefacts
from pysource.namesearch import CFragmentMatcher, GetIgnoreCaseKey
from vexabase import location

Entry = collections.namedtuple("Entry", "symbol key")


@pytest.mark.parametrize("typed, matches", [
    ("GRÖ", True), ("t_g", True), ("get größe", True), ("get box.lid", True), ("get util box", True),
    ("get main", False), ("get |3|", False), ("box", False), ("box util", False), ("", False),
])
def test_each_fragment_is_somewhere_and_one_in_the_name(typed, matches):
    scope = namefacts.NormalizedScope(location.CreateFromFilename("/p/Util.py"), "Box|0|.Lid|3|")
    matcher = CFragmentMatcher(map(GetIgnoreCaseKey, typed.split()), -1, 0)
    entry = (scope.ExprIn("get_Größe"), GetIgnoreCaseKey("get_Größe"))
    assert matcher.Matches(entry) is matcher.Matches(Entry(*entry)) is matches


@pytest.mark.parametrize("entry, error", [
    (None, TypeError), (("ab",), IndexError), ((b"ab", None), TypeError), (("ab", None), TypeError), (("ab", 1), TypeError),
])
def test_a_malformed_entry_raises(entry, error):
    with pytest.raises(error):
        CFragmentMatcher(["a", "z"], 0, 1).Matches(entry)


def test_a_subclass_says_what_a_file_is_called(open_workspace):
    class CByNickname(CFragmentMatcher):
        def GetPathForLoc(self, loc):
            return "Nick"

    symbol = namefacts.GlobalScope(open_workspace({}).Location("main.py")).ExprIn("get")
    assert CByNickname(["get", "nick"], 0, 1).Matches(("get", symbol))


def test_the_index_follows_edits(open_workspace):
    source = "import total_os\nclass Till:\n    def total(self, total_arg):\n        self.subtotal = total_local = 0\n"
    w = open_workspace({"shop/till.py": source})
    assert w.Search("total") == [("subtotal", "Till", "shop/till.py"), ("total", "Till", "shop/till.py")]
    w.Edit("shop/till.py", source.replace("def total", "def sum"))
    w.Save("shop/till.py")
    w.Settle()
    assert w.Search("total", "till") == [("subtotal", "Till", "shop/till.py")]
