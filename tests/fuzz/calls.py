"""Operations of the native modules that need no workspace, given anything: they may refuse, but never take the process down."""
import warnings

from pysource import _quickreach, codelexer, compiledkit, namefacts as nf, octetstream, recencymap, stmtspan, textkit
from vexabase import location


class Str(str):
    pass


class Bytes(bytes):
    pass


LOC = location.CreateFromUrl("file:/x/a.py")
SCOPE = nf.Scope(LOC, "C.f")
LINE = stmtspan.SingleLogicalForText("x: 'A' = f'{a:{b}}'  # type: int")
BUILDER = stmtspan._ObtainStmtSpanBuilder()
TEXTS = ["", "a", ":", "|", "|0|", "é.b[c]", "A|0|.B|12|[int, 'x.y']:", "<def-line-f>|0|", "(a, *b, c: int = f(')'))", "[T: int, **P]", "()",
         "'x'", "'\\", "f'{a['b']}", "{a: b}", "a -> b", "\ud800", "a\0b", "().List[int]", "from.os.import.path", "((a)", ") ] }(", "((" * 50,
         ":n12 :L3", ":df|0|(a, b=1)->'T' @c", ":cA|0|([T],B) @d", ":u!x :sA|0| :i", ":I(a b) :tint|0|: 5", ":EP[T]=x", ":P* =a", ":Cf(a)(b)",
         ":N.a b", ":fa b", ":@1 a", ":", "x;y;'z", "List|0| | None"]
VALUES = [None, True, 0, 1, 2, -1, 7, -2**62, 2**62, 2**70, 1.5, (), [], {}, set(), ("a", b":c"), ["(", "a", ")"], [b":c", None], {"a": "b"}, bytearray(b"a(b"),
          Str("a"), Bytes(b":c"), LOC, LINE, SCOPE, SCOPE.ExprIn("a.b"), nf.SingleResolvedInfo(b":i", LOC, "A", None),
          nf.CreateSingleResolvedForClass(LOC, "NamedTuple|0|['P', int]"), nf.CUnpackedDeclTypeParam("T"), nf.CKindFilter(b":c"), str, object(),
          *TEXTS, *(text.encode(errors="surrogatepass") for text in TEXTS), b"\xff\xfe", b"\xc3"]


def operations():
    for owner in (nf, nf.packedops, nf.exprops, nf.scopenameops, SCOPE, SCOPE.ExprIn("a[b]"), nf.SingleResolvedInfo(b":cA|0|[int](B)", LOC, "", b"c"),
                  nf.SingleResolvedInfo(b":yType[A[int]]", LOC, "f", None), compiledkit, textkit, codelexer, codelexer.CCodeLexer(),
                  codelexer.CStringTokenizer(""), _quickreach, _quickreach.CNonNestedSearch(), recencymap.CRecencyMap(5),
                  octetstream.CWritableOctetStream(), octetstream.CEncodedOctetStreamReader(), stmtspan, LINE, LINE._fEmbeddedExpInfo, BUILDER):
        for name in dir(owner):
            operation = getattr(owner, name)
            loops = name.endswith("Performance")  # as often as it is told
            spoils = name == "_ReleaseStmtSpanBuilder"  # hands anything on to who reads lines next
            if callable(operation) and not loops and not spoils and (not name.startswith("__") or name in ("__lt__", "__eq__", "__hash__", "__setstate__")):
                yield operation


def open_log(kept):
    return open(kept / "last_call.txt", "wb", buffering=0)


def note(log, operation, arguments):
    log.seek(0)
    log.write(f"{operation} {arguments}".encode(errors="replace")[:4000].ljust(4000) + b"\n")


def attempts(chance, kept):
    everything = list(operations())
    with open_log(kept) as log, warnings.catch_warnings(action="ignore"):
        while True:
            operation = chance.choice(everything)
            arguments = chance.choices(VALUES, k=chance.choice((0, 1, 1, 1, 2, 2, 3, 4, 5, 6)))
            note(log, operation, arguments)
            try:
                repr(operation(*arguments))
            except Exception:
                pass
            yield 1
