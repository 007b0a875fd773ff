"""The walks over scopes, records and answers, as Python sees them."""
import os

import pytest
from probe import Probe

from pysource import deducecursors as dc, namefacts as nf
from vexabase import location

SOURCE = """\
from colors import *
class Base: pass
class Outer(Base):
    class Inner: pass
    def method(self):
        def local(): pass
"""
FILES = {
    "main.py": SOURCE,
    "colors.py": "from shades import *\nfrom main import *\n__all__ = ['red', 'pale']\nred = green = 1\n",
    "shades.py": "pale = dark = 1\n",
    "lost.py": "from nowhere_to_be_found import *\n",
    "other.pyi": "",
}


@pytest.fixture
def probe(open_workspace):
    return Probe(open_workspace(FILES))


def module_of(loc):
    return loc and os.path.basename(loc.fFilename).partition(".")[0]


def test_records_are_cut_at_their_separators_and_placed_by_their_prefixes(probe):
    scope = probe.scope("Outer")
    other = nf.PrefixWithLocationAndScope(b"", probe.workspace.Location("other.pyi"), None)
    here = ("main", "Outer|0|")
    table = {
        b"": [],
        b"a;b;": [(*here, b"a"), (*here, b"b")],
        b";a": [(*here, b""), (*here, b"a")],
        b"f(a;b);'(;';c": [(*here, b"f(a;b)"), (*here, b"'(;'"), (*here, b"c")],
        b"f(a;b": [(*here, b"f(a;b")],
        other + b":sf|0| :n;x": [("other", "f|0|", b":n"), (*here, b"x")],
        b":s x": [("main", "", b"x")],
        b":u x": [(*here, b"x")],
        b":B:sint|0| x": [("builtins", "int|0|", b"x")],
        other + b":sint|0| :Bx": [("builtins", "", b"x")],
        b":B:Tx;:T:By": [("typing", "", b"x"), ("builtins", "", b"y")],
        b":sBox|0|[(:s Cat)] x": [("main", "Box|0|[(:s Cat)]", b"x")],
        b":I(hasattr(Outer, 'method')) yes;:I(hasattr(Outer, 'none')) no;x": [(*here, b"yes"), (*here, b"x")],
        b":unever-ended;x": [(*here, b"x")],
        b"x;:B": [(*here, b"x")],
    }
    with probe.context() as ctx:
        for records, entries in table.items():
            reader = dc.InfoBytesIter(records, scope, probe.engine, ctx)
            assert [(module_of(loc), name, record) for loc, name, record in reader] == entries, records
            assert reader._fCurrentTriple is dc.kExhaustedIterValue and list(reader) == []
        for cut_short in (b":u", b"x;:s"):
            with pytest.raises(ValueError, match="Invalid start"):
                list(dc.InfoBytesIter(cut_short, scope, probe.engine, ctx))


def test_a_filter_refuses_a_record_before_its_place_or_condition_is_looked_at():
    only_classes = nf.CKindFilter(nf.kClassPrefix)
    records = b":B:I(x) :df|0|();:cA|0|();plain"
    assert list(dc.CInfoBytesIter(records, None, None, None, only_classes)) == [(None, None, b":cA|0|()")]


def test_records_that_name_their_file_need_no_engine():
    loc = location.CreateFromUrl("file:/p/shapes.py")
    record = nf.PrefixWithLocationAndScope(b":cShape|0|()", loc, "a|0|")
    assert list(dc.CInfoBytesIter(record, None, None, None)) == [(loc, "a|0|", b":cShape|0|()")]


def test_a_function_of_the_source_is_the_class_that_its_stub_declares(probe):
    in_stub = nf.PrefixWithLocationAndScope(b"", probe.workspace.Location("other.pyi"), None)
    function, cls = b":dmake|0|(x)", b":cmake|0|(Base)"
    table = {
        (function, in_stub + cls): [b":cmake|0|", cls],
        (in_stub + function, in_stub + cls): [function, cls],
        (in_stub + b":n", function, cls): [b":n", function, cls],
    }
    with probe.context() as ctx:
        for records, wanted in table.items():
            answers = dc.SingleResolvedIter(b";".join(records), probe.scope(), probe.engine, ctx)
            assert [answer.ibytes for answer in answers] == wanted
        answers._Init(function + b";" + in_stub + cls, probe.scope(), probe.engine, ctx, None, transform_singles=False)
        assert [answer.ibytes for answer in answers] == [function, cls]


def test_a_python_subclass_takes_part_in_the_steps_of_the_answer_iterator(probe):
    class Twice(dc.CSingleResolvedIter):
        def _Init(self, records, *others):
            super()._Init(records + b";" + records, *others)

        def _PopNextLookupResultAndGetNext(self):
            loc, scope_name, _ = super()._PopNextLookupResultAndGetNext()
            return loc, scope_name, b":cOther|0|()"

    with probe.context() as ctx:
        answers = Twice(b":cA|0|()", probe.scope(), probe.engine, ctx)
        assert [answer.ibytes for answer in answers] == [b":cA|0|()"] * 2
        answers._InitWithNameLookupResults(probe.engine.LookupName(probe.scope().ExprIn("Base")), probe.engine, ctx, None)
        assert answers.GetNext().ibytes == b":cOther|0|()"


def walk(probe, scope, builtins=False, attributes=False, **options):
    """A word for each step: "module:Scope", with ":" behind it for an instance, in brackets when its names don't count."""
    words = []
    with probe.context() as ctx:
        scopes = dc.BlockFactsIter(scope, probe.engine, ctx, builtins, attributes, **options)
        for facts in scopes:
            word = facts and f"{module_of(facts.key.for_scope.loc)}:{facts.key.for_scope.LeafName()}"
            words.append("-" if facts is None else word if scopes.fCurrIncludeNames else f"[{word}]")
        assert scopes.fLeafScope is None and scopes.GetNext() is dc.kExhaustedIterValue
        scopes.Done()
        return " ".join(words), ctx.fReasonIncomplete


def test_scopes_come_in_the_order_in_which_python_resolves_a_name(probe):
    scope, plain = probe.scope, {"skip_import_star": True}
    table = [
        (scope("Outer.method.local"), {"builtins": True}, "main:local main:method [main:Outer] main: colors: shades: builtins:"),
        (scope("Outer.Inner"), plain, "main:Inner main:Outer main:"),
        (scope("Outer").ChildDefLineScope("method"), plain, "main:<def-line-method> main:Outer main:"),
        (scope(), {"leaf_only": True, "builtins": True}, "main: colors: shades:"),
        (scope(), {"attributes": True, "builtins": True, **plain}, "main: types:ModuleType: builtins:object:"),
        (scope("Outer"), {"attributes": True}, "main:Outer main:Base builtins:object builtins:type: builtins:object:"),
        (scope("Outer"), {"attributes": True, "leaf_only": True}, "main:Outer"),
        (scope("Outer").InstanceForClass(), {"attributes": True, "leaf_only": True}, "main:Outer:"),
        (scope("Outer").InstanceForClass(), {"attributes": True}, "main:Outer: main:Base: builtins:object:"),
        (scope("Outer.method"), {"attributes": True}, "types:FunctionType: builtins:object:"),
        (None, {}, ""),
    ]
    for leaf, options, words in table:
        assert walk(probe, leaf, **options) == (words, None), (leaf, options)
    assert walk(probe, scope("", "lost.py")) == ("lost: -", "missing-import-star")


@pytest.mark.parametrize("take", [dc.ClearedSingleResolvedIter, lambda: dc.BlockFactsIter(None, None, None, False, False)])
def test_a_hundred_iterators_are_kept_and_the_last_is_used_first(take):
    given_back = [take() for _ in range(101)]
    for iterator in given_back:
        iterator.Done()
    again = [take() for _ in range(101)]
    assert again[:100] == given_back[99::-1] and again[100] not in given_back
    assert all(iterator.GetNext() is dc.kExhaustedIterValue for iterator in again)


def test_an_iterator_keeps_what_it_reads_from_until_it_is_done(probe):
    with probe.context() as ctx:
        answers = dc.SingleResolvedIter(b":cA|0|();:n;:cB|0|()", probe.scope(), probe.engine, ctx, nf.CKindFilter(nf.kClassPrefix))
        assert answers.GetNext().ibytes == b":cA|0|()" and answers._fPrefixFilter.KindMatches(ord("c"))
        reader = answers._fInfoBytesIter
        answers.Done()
        assert (answers._fEngine, answers._fCtx, answers._fInfoBytesIter, reader._fCompoundInfoBytes) == (None,) * 4
        assert dc.InfoBytesIter(b"", None, None, None) is reader
    with pytest.raises(NotImplementedError, match=r"Use _BlockFactsIter\(\) function"):
        dc.CBlockFactsIter(1, 2)
