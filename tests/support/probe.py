"""The engine of an open workspace, for tests that call its support objects themselves."""
import contextlib
import math

from pysource import namefacts as nf


class Probe:
    def __init__(self, workspace):
        self.workspace = workspace
        self.engine = workspace.fManager.fDeduceCore._fNativeEngine
        self.places = workspace.fManager.fLocCache
        self.typing = self.engine._fTypingGenericSupport
        self.calls = self.engine._fCallableSupport

    def scope(self, name="", path="main.py"):
        return nf.Scope(self.workspace.Location(path), name)

    def term(self, text, scope="", path="main.py"):
        return self.scope(scope, path).ExprIn(text)

    @contextlib.contextmanager
    def context(self):
        """Of a question about main.py that has all the time it needs."""
        ctx = self.engine.NewContext(math.inf)
        try:
            ctx.SetWholeExpr(self.term("question"), False)
            yield ctx
        finally:
            ctx.Done()

    def resolve(self, text, scope="", path="main.py"):
        with self.context() as ctx:
            return frozenset(self.engine.Resolve(self.term(text, scope, path), ctx))

    def one(self, text, scope="", path="main.py"):
        (answer,) = self.resolve(text, scope, path)
        return answer


def names(answers):
    """The bare names of the classes and defs that the answers are, or are instances of."""
    return sorted({(answer.GetDefinedScope() if answer.IsDef() else answer.GetClassScope()).LeafName() for answer in answers})
