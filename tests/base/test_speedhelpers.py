import pytest
from references import keeps_no_references
from vexautils.speedhelpers import AnyTestCallableFromCallables, AsUnicodeReplace, ChainSingleArgCallables


def test_chains():
    chained = ChainSingleArgCallables(len, str)
    assert chained("abc") == chained(arg=[1, 2, 3]) == "3"
    assert ChainSingleArgCallables()(5) == 5
    assert chained.__qualname__ == "ChainSingleArgCallables.<locals>.chained"


def test_any_test():
    either = AnyTestCallableFromCallables(lambda a, b: 0, lambda a, b: a + b, lambda a, b: 1 / 0)
    assert either("x", "y") is True
    with pytest.raises(ZeroDivisionError):
        either("", "")
    assert AnyTestCallableFromCallables()(1) is False


def test_text_of_any_bytes():
    assert AsUnicodeReplace(b"\xc3\xa9\xc3") == "é\ufffd"
    assert AsUnicodeReplace(None) is None


def test_no_reference_is_kept():
    keeps_no_references(lambda: (ChainSingleArgCallables(len, str)("abc"), AnyTestCallableFromCallables(len)("a")))
