"""What people write and the library doesn't: names in other scripts, odd values where the analysis evaluates one, the rarer
forms of the grammar, and lines half-written above others."""
import keyword
import re

LETTERS = "éßжΩ中あ한अعŉ𝒳²"
DEFINED = re.compile(r"(?:\b(?:class|def|for|as) +|^ *)([^\W\d]\w*)(?= *[(:=\[]| in )", re.MULTILINE)

# $V is a value, $N a name of the text.
VALUES = ("None", "3", "-1.5", "True", "...", "''", "'a b'", "'1 def'", "b'a'", "r'\\N{'", "f'{a:#x}'", "[]", "[None]", "['a', 3]", "[$N]",
          "('a', 'b')", "{'a': 1}", "{}", "$N", "$N()", "*$N", "**$N", "a=*$N", "lambda: 3", "(x for x in $N)", "['a'] * 2", "['a'] + None", "")
EVALUATED = (
    "__all__ = $V", "__all__ += $V", "__all__.append($V)", "__all__[0] = $V", "__slots__ = $V", "__match_args__ = $V", "from $N import *",
    "$N = namedtuple($V, $V)", "class $N(namedtuple('$N', $V, $V)): pass", "$N = NamedTuple($V, $V)", "$N = TypedDict($V, $V)",
    "$N = NewType($V, $V)", "$N = TypeVar($V, $V)", "$N = TypeVarTuple($V)", "$N = Enum($V, $V)", "class $N(Enum): a = $V",
    "$N: Literal[$V] = $V", "$N: Annotated[$V, $V]", "$N = type($V, $V, $V)", "$N = super($V).$N",
    "from collections import namedtuple", "from typing import *", "from enum import *")
FORMS = (
    "type $N[T: int = str, *Ts = *tuple[int, str], **P = [int]] = list[T]", "class $N[*Ts = *tuple[int]]($N[*Ts], metaclass=$N, **a):",
    "def $N[T: (int, str) = int, **P = ...](self, a: T, /, b=$V, *c: *Ts, d: 'T', **e) -> T:",
    "async def $N(*, a=(yield), b: $V = $V): return await $N", "@$N[0].a(b).c", "@(a := $N)", "try: $N", "except* $N as a:", "except $N, $N:",
    "finally:", "async with ($N() as a, $N as b.c,):", "async for a, (b, *c) in $N:", "match $N:", "match $N, a:",
    "case {'a': $N(), **b} | [-1+2j, *_, (c)] as d if d:", "case $N.a | $N(b, c=d) | None:", "case 'a' 'b', *rest:",
    "$N = t'{$N!r:>{$N}}' t'a'", "$N = rf'''{$N['a']=:%H:%M}'''", "return *$N, $V", "$N = yield from $N", "$N = lambda *a, b=$V, **c: (yield)",
    "a = b, *c = $N[1:2, ..., *d, ::$N]", "$N: int = $N", "($N): $V", "$N.a[0]: $N", "del $N, ($N.a, $N[0])", "global $N", "nonlocal $N",
    "raise $N from $V", "{**$N, 'a': [b async for b in $N if not b if c]}", "$N @= $N @ ~$N if $N is not $N else not $N in $N",
    "print(*$N, a := $N, sep=$V, **$N)", "for $N in $V: continue", "while $N < 0x_f <= 1_0.5e-3j: break", "else:", "elif ($N := $V):",
    "import $N.$N as a, $N", "from ...$N import ($N as a, b,)", "assert isinstance($N, ($N, $V)), $V", "if not hasattr($N, 'a'): pass",
    "class $N: a: $N; b = $V")


def names_in(text):
    return [name for name in DEFINED.findall(text) if not keyword.iskeyword(name)] or ["a"]


def renamed(text, chance):
    """A name that the text defines gets a letter of another script, in front or within, or is that letter alone."""
    name = chance.choice(names_in(text))
    letter = chance.choice(LETTERS)
    forms = letter + name, letter + name[1:], name[0] + letter + name[1:], name + letter, letter
    return re.sub(rf"\b{name}\b", chance.choice(forms), text)


def row(text, chance):
    names = names_in(text)
    made = chance.choice(chance.choice((EVALUATED, FORMS)))
    while "$" in made:
        made = re.sub(r"\$[NV]", lambda hole: chance.choice(names if hole[0] == "$N" else VALUES), made)
    return made[:chance.randrange(len(made) + 1)] if chance.random() < 0.4 else made


def inhabited(text, chance):
    """Renames, and puts rows above others, mostly above defs and classes."""
    for _ in range(chance.choice((1, 1, 3, 10))):
        if chance.random() < 0.3:
            text = renamed(text, chance)
            continue
        starts = [found.start() for found in re.finditer(chance.choice((r"^ *(?:def|class) ", r"^ *\S")), text, re.MULTILINE)]
        at = chance.choice(starts or [0])
        indent = re.match(" *", text[at:])[0] + chance.choice(("", "", "    "))
        text = f"{text[:at]}{indent}{row(text, chance)}\n{text[at:]}"
    return text
