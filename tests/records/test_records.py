"""Packed records: what a packer writes its reader gives back, whatever the text holds."""
import collections
import itertools
import json
import subprocess
import sys

import pytest
from references import keeps_no_references

from pysource import namefacts as nf
from vexabase import location

ops = nf.packedops

# Expressions with every delimiter of the format, blanks, quotes and text outside ASCII, as the walkers write them.
TEXTS = [
    "x",
    r"é.名['ü ß'](a, b)[0]",
    r"""f(a, "b'(\x3b,\x3a @ |" , {'k': [1]}, *c)""",
    "a if b else [c, (d)]",
    "[x for x in y if f'{x[0]}' != ' ->']",
]
SCOPES = ["f|0|", r"Bü|0|[Literal['a.b (c) @ |', int]].名|12|"]


def fields(record, names):
    return tuple(getattr(record, name) for name in names.split())


def params(text):
    return ops._UnpackDeclTypeParams(text)


PARAM = "name prefix expr default"

# How a record is written and read, and what must come back for a text.
KINDS = {
    "n": (lambda t: ops.PackSet(len(t)), ops.UnpackSet, lambda t: len(t)),
    "O": (ops.PackExpression, lambda r: ops.UnpackExpression(ops.StripLogicalIndexSuffix(r)), lambda t: t),
    "W": (lambda t: ops.PackAugAssignment(">>", t), ops.UnpackAugAssignment, lambda t: (">>", t)),
    "!": (ops.PackPlainEquiv, ops.UnpackPlainEquiv, lambda t: t),
    "N": (lambda t: ops.PackSetTrailers(".a['b c']", t), ops.UnpackSetTrailers, lambda t: (".a['b c']", t)),
    "X": (ops.PackDiscardCallResultStatement, ops.UnpackDiscardCallResultStatement, lambda t: t),
    "C": (lambda t: ops.PackCalled("f(1).g", f"({t})"), ops.UnpackCalled, lambda t: ("f(1).g", f"({t})")),
    "y": (ops.PackTypeHint, ops.UnpackTypeHint, lambda t: t),
    "Y": (ops.PackInferredTypeHint, ops.UnpackInferredTypeHint, lambda t: t),
    "t": (lambda t: nf.BuildLiteralInfo("D[int, str]", t), ops.UnpackTypedLiteral, lambda t: ("D|0|[int, str]:", t)),
    "f": (lambda t: ops.PackFromImport("..pkg", "名"), ops.UnpackFromImport, lambda t: ("..pkg", "名")),
}


@pytest.mark.parametrize("kind", KINDS)
def test_a_reader_gives_back_what_was_packed(kind):
    pack, unpack, expected = KINDS[kind]
    for text in TEXTS:
        record = pack(text)
        assert unpack(record) == expected(text)
        suffixed = ops.AppendLogicalIndexBytesSuffix(record, b"42")
        assert unpack(suffixed) == expected(text)
        assert (ops.Kind(record), ops.GetLogicalIndex(suffixed)) == (ord(kind), 42)
        assert ops.StripLogicalIndexSuffix(suffixed) == record
        assert ops.StripLogicalIndexSuffix(record) is record
        assert nf.NonNestedSplit(b";".join([suffixed, b":g", record]), b";") == [suffixed, b":g", record]


def test_records_without_a_suffix_come_back():
    for text in TEXTS:
        assert nf.UnpackArgInfo(nf.BuildArgInfo(3, text)) == (3, text)
        for prefix, default in itertools.product((None, "*", "**"), (None, "int", "'a b'")):
            param = ops.UnpackTypeParameter(ops.PackTypeParameter(prefix, text.replace("=", ""), default))
            assert fields(param, PARAM) == (None, prefix, text.replace("=", ""), default)
        name, declared, definition = ops.UnpackTypeAlias(ops.PackTypeAlias("P[int]", "[T: 'a=b',*Ts]", text))
        assert (name, definition) == ("P[int]", text)
        assert [fields(param, PARAM) for param in declared] == [("T", None, "'a=b'", None), ("Ts", "*", None, None)]
        assert ops._PackDeclTypeParams(declared) == b"[T: 'a=b',*Ts]"
    assert ops.UnpackWithinExpr(ops.PackWithinExpr(7)) == 7


@pytest.mark.parametrize("scope_name", SCOPES)
@pytest.mark.parametrize("type_params", [None, "[T: (int, str),**P]"])
@pytest.mark.parametrize("decorators", [(), ["a.b", "名.setter"]])
def test_definitions_come_back(scope_name, type_params, decorators):
    names = [param.name for param in params(type_params)] if type_params else None
    for text in TEXTS:
        args, hint = f"(self, a: 'T'={text}, *, b)", f"Callable[[{text}], int]"
        record = nf.BuildDefInfoStr(nf.kUnboundMethodPrefix, scope_name, type_params, args, hint, decorators)
        info = nf.UnpackDefInfoStr(record, True)
        assert (info.prefix, info.scope_name, list(info.decorators)) == (b":U", scope_name, list(decorators))
        assert [(arg.name, arg.value) for arg in info.arg_info_list if arg.name] == [("self", None), ("a", text), ("b", None)]
        assert info.return_hint == hint
        assert (info.decl_type_params and [param.name for param in info.decl_type_params]) == names
        assert nf.ScopeNameDefinedByInfo(record) == scope_name

        bases = f"(Base, metaclass={text})"
        record = ops.PackClassInfo(scope_name, type_params, bases, decorators)
        info = ops.UnpackClassInfo(record)
        assert fields(info, "scope_name bases_text") == (scope_name, bases)
        assert (info.decorators or []) == list(decorators)
        assert (info.decl_type_params and [param.name for param in info.decl_type_params]) == names
        assert nf.ScopeNameDefinedByInfo(record) == scope_name


@pytest.mark.parametrize("record, expected", [
    (b":df|0|()", ("f|0|", "()", (), (), None)),
    (b":df|0|([T],)->'No' 'de' @c", ("f|0|", "([T],)->'No' 'de'", ["c"], (), "Node")),
    (b":df|0|()->'Node'|None", ("f|0|", "()->'Node'|None", (), (), "'Node'|None")),  # the quotes are part of the hint
    (rb":df|0|()->'\N{nothing}'", ("f|0|", r"()->'\N{nothing}'", (), (), r"'\N{nothing}'")),
    (b":df|0|()->b'x'", ("f|0|", "()->b'x'", (), (), None)),
    (b":d().TypeVar|0|()", ("().TypeVar|0|", "()", (), (), None)),
])
def test_return_hints_and_odd_signatures(record, expected):
    assert fields(nf.UnpackDefInfoStr(record, True), "scope_name signature decorators arg_info_list return_hint") == expected


def test_decorators_of_a_list_of_records():
    records = b":cA|0|(B) @a.b @c :L2;:df|0|()->int @c"
    assert (ops.DecoratorNames(records), ops.HasDecorator(b":df|0|()")) == (["a.b", "c", "c"], False)
    assert [ops.HasDecoratorNamed(records, name) for name in ("a.b", "a", "c")] == [True, False, True]


def test_names_of_imports():
    for record, full_name, bound in [(b":pos", "os", "os"), (b":pos.path", "os.path", None), (b":fos path", "os.path", "path"),
                                     (b":f.. x", "..x", "x"), (b":f.a *", ".a.*", "*"), (b":Ax", None, None)]:
        record = ops.AppendLogicalIndexBytesSuffix(record, b"3")
        assert ops.UnpackFullImportName(record) == full_name
        assert [name for name in ("os", "path", "x", "*", "a") if ops.ImportBindsName(record, name)] == ([bound] if bound else [])


def test_joining_gives_the_sorted_union():
    one = sorted({f"{chr(97 + i % 26)}{i}('a;b')".encode() for i in range(300)})
    two = sorted({f"{chr(97 + i % 26)}{i}('a;b')".encode() for i in range(0, 600, 2)} | {b":g", b"\xff"})
    assert nf.JoinInfoBytes(b";".join(one), b";".join(two)) == b";".join(sorted({*one, *two}))
    assert nf.JoinInfoBytes(b"", one[0]) is one[0] is nf.JoinInfoBytes(one[0], b"")


def test_a_list_of_answers_is_written_for_another_place():
    """Whatever has the four attributes is an answer."""
    answer = collections.namedtuple("answer", "loc scope_name conditional ibytes")
    here, there = location.CreateFromFilename("/p/here.py"), location.CreateFromFilename("/p/there.py")
    given = answer(here, "f|0|", None, b"a"), nf.SingleResolvedInfo(b":i", there, "C", b"x > 1")
    assert nf.BuildInfoBytesForInfoList(iter(given), here, "f|0|") == b"a;:I(x > 1) :u/p/there.py :sC|0| :i"


# Readers given a record of another kind, or one that lacks its separator, and what they answer without assertions.
REFUSED = [
    ("UnpackSet", ":g", -1), ("UnpackPlainEquiv", ":g", ""), ("UnpackDiscardCallResultStatement", "x", ""),
    ("UnpackSetTrailers", "x", ["", ""]), ("UnpackSetTrailers", ":N.a", ["", ".a"]), ("UnpackCalled", "x", ["", ""]),
    ("UnpackCalled", ":Cf", ["", "f"]), ("UnpackFromImport", ":pos", ["", ""]),
]


def test_records_of_another_kind_in_both_modes_of_the_interpreter():
    for name, record, _ in REFUSED:
        with pytest.raises(AssertionError):
            getattr(ops, name)(record.encode())
    program = """if 1:
        import json, sys
        from pysource import namefacts as nf
        print(json.dumps([getattr(nf.packedops, name)(record.encode()) for name, record, _ in json.load(sys.stdin)]))
        info = nf.UnpackDefInfoStr(b":dname", True)
        print(info.scope_name, info.signature, info.arg_info_list, nf.UnpackDefInfoStr(b"").signature)"""
    done = subprocess.run([sys.executable, "-O", "-c", program], input=json.dumps(REFUSED), capture_output=True, text=True, timeout=60)
    assert done.stderr == ""
    quiet, malformed = done.stdout.splitlines()
    assert json.loads(quiet) == [answer for _, _, answer in REFUSED]
    assert malformed == "name () () ()"


def test_positions_from_python_never_leave_the_text():
    text = ":EA=f('é')".encode()
    far = 1 << 62
    calls = [
        lambda a, b: nf._CreateSinglePart(text, a, b, True, True), lambda a, b: nf.NextNonNestedUtf8PtrIndex(text, a, b),
        lambda a, b: nf._NonInlineNextNonNestedUtf8PtrIndex(text, a, b), lambda a, b: nf.NonNestedFind(text, b"(", a, b),
        lambda a, b: nf._AppendOneTrailer([], text, a, b), lambda a, b: nf.NonNestedSplit(text, b",", a, b),
        lambda a, b: nf._TypeHintStrFromDefBytes(text, a, b), lambda a, b: ops.UnpackTypeAlias(text, a, b),
        lambda a, b: ops.UnpackAugAssignment(b":W+ 1", a, b), lambda a, b: ops.UnpackTypedLiteral(b":tint|0|: 1", a),
        lambda a, b: ops.GetLogicalIndex(b"x :L1", a), lambda a, b: ops.Kind(text, a),
        lambda a, b: nf.exprops.IsDottedName(text.decode(), a, b), lambda a, b: nf.exprops.IsSlotName(text.decode(), a, b),
        lambda a, b: nf.NextMatchingTokTypeIndex([1, 2], 2, a, b), lambda a, b: nf.FindNestingEnd(["(", "a"], a),
    ]
    for call, start, end in itertools.product(calls, (-far, -3, 0, 5, far), (-far, -3, 0, 5, far)):
        try:
            call(start, end)
        except (AssertionError, IndexError, ValueError):
            pass


def test_no_references_are_forgotten():
    record = nf.BuildDefInfoStr(nf.kFunctionPrefix, "f|0|", "[T]", "(a, b=1)", "'T'", ["c"])

    def operation():
        for pack, unpack, _ in KINDS.values():
            unpack(pack("f('a')"))
        nf.UnpackDefInfoStr(record, True)._replace(signature="()")
        ops.UnpackClassInfo(ops.PackClassInfo("C|0|", "[T]", "(A)", ["c"]))
        nf.SplitTrailers("a.b(c)"), nf.NonNestedSplit("a, 'b'", ","), nf.ObjectForStringLiteral(r"'\n'"), list(nf.MatchingInfo("a;b", "a"))
        for refused in (lambda: ops.UnpackTypeHint(b"x"), lambda: ops.PackClassInfo("C|0|", None, "()", [1]), lambda: nf.ObjectForConstantLiteral("x y")):
            with pytest.raises((TypeError, ValueError, SyntaxError)):
                refused()

    keeps_no_references(operation, many=220)
