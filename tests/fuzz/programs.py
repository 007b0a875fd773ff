"""Senseless programs, in which a few names stand for everything at once: no question may raise or outlast its time."""
import re

from fuzz.habits import inhabited
from fuzz.questions import ask, ask_anywhere
from pysource.workspace import CWorkspace

# $N is a name, $E an expression.
NAMES = "a", "b", "c", "A", "B", "T", "self"
ATOMS = (*NAMES * 6, *"""1 1.5 None ... 'a' b'a' t'a' () [] {} int str list dict tuple type object super property main Any
         Self Union Optional Literal Callable Tuple Type ClassVar Final Generic Protocol Annotated TypeVar NewType
         NamedTuple TypedDict Never LiteralString TypeAlias Required Enum contextmanager classmethod overload""".split())
EXPRESSIONS = ("$E.$N", "$E.$N", "$E()", "$E($E)", "$E($E, $E)", "$E($N=$E)", "$E(*$E)", "$E[$E]", "$E[$E]", "$E[$E, $E]",
               "$E[:$E]", "$E[*$E]", "($E | $E)", "$E | $E", "-$N", "$E + $E", "($E, $E)", "[$E]", "{$E: $E}", "'$N'", "'$N[$N]'",
               "TypeVar('$N', bound=$E)", "TypeVar('$N', $E, $E)", "NewType('$N', $E)", "NamedTuple('$N', [('$N', $E)])",
               "super().$N", "type($E)", "property($E)")
STATEMENTS = ("$N = $E", "$N = $E", "$N: $E", "$N: $E = $E", "$N.$N = $E", "$N, *$N = $E", "$N += $E", "$N($E)", "return $E",
              "yield $E", "type $N = $E", "type $N[$N: $E] = $E", "global $N", "from main import $N as $N", "import main as $N",
              "__all__ = $E", "assert isinstance($N, $E)")
BLOCKS = ("def $N(self, $N=$E):", "def $N($N: $E) -> $E:", "def $N[$N: $E = $E](self, *$N: $E) -> $E:", "@$E\ndef $N(self):",
          "def __getitem__(self, $N):", "class $N:", "class $N($E):", "class $N[$N]($E, $E):", "for $N in $E:", "with $E as $N:")
IMPORTS = ("from typing import *\nfrom collections import namedtuple\nfrom enum import Enum\nfrom contextlib import contextmanager\n"
           "import main\n")


def fill(form, chance, depth=2):
    def one(hole):
        if hole[0] == "$N":
            return chance.choice(NAMES)
        return fill(chance.choice(EXPRESSIONS if depth and chance.random() < 0.5 else ATOMS), chance, depth - 1)

    return re.sub(r"\$[NE]", one, form)


def block(chance, count, depth=0):
    for _ in range(count):
        opens = depth < 3 and chance.random() < 0.3
        for row in fill(chance.choice(BLOCKS if opens else STATEMENTS), chance).split("\n"):
            yield "    " * depth + row
        if opens:
            yield from block(chance, chance.randint(1, 4), depth + 1)


def attempts(chance, kept):
    (kept / "main.py").touch()
    with CWorkspace(kept, database=":memory:") as workspace:
        while True:
            text = IMPORTS + "".join(row + "\n" for row in block(chance, chance.randint(2, 10)))
            text = inhabited(text, chance)
            (kept / "typed.txt").write_text(text)
            workspace.Edit("main.py", text)
            workspace.Save("main.py")
            workspace.Settle()
            for _ in range(40):
                asked = fill(chance.choice(("$N", "$N.$N", "$N()", "$N().$N", "$N[0].$N", "$E")), chance)
                ask(workspace, "main.py", chance.randint(1, text.count("\n")), asked)
                ask_anywhere(workspace, "main.py", text, chance)
            yield 1
