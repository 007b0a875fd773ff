"""Packed records and answers, beside what Python does with the same texts."""
import ast
import random
import re
import warnings

from against import compare, for_each, library
from pysource import namefacts as nf
from vexabase import location

chance = random.Random(1)

# ---- definitions, of the whole standard library

records, headers = [], []
with warnings.catch_warnings():
    warnings.simplefilter("ignore")
    trees = [ast.parse(text) for text in library()]
for node in (node for tree in trees for node in ast.walk(tree)):
    if isinstance(node, (ast.FunctionDef, ast.AsyncFunctionDef)) and not node.type_params:
        args, hint = f"({ast.unparse(node.args)})", node.returns and ast.unparse(node.returns)
        decorators = [name for name in map(ast.unparse, node.decorator_list) if re.fullmatch(r"[\w.]+", name)]
        records.append(nf.BuildDefInfoStr(nf.kFunctionPrefix, f"{node.name}|0|", None, args, hint, decorators))
        headers.append(f"def {node.name}{args}{f'->{hint}' if hint else ''}: pass")
del trees
parse = for_each(ast.parse, headers)
compare("UnpackDefInfoStr of each def / ast.parse of its header", for_each(nf.UnpackDefInfoStr, records), parse, 3)
compare("the same with the parameters", for_each(nf.UnpackDefInfoStr, records, True), parse, 3)

# ---- lists of records

plain = [b":n%d" % i for i in range(200)] + [b":pos.path :L3", b"os.path.join :L3", b"self.name", b":tint|0|: 5 :L7"]
nested = [b"f(a, b) :L3", b":tstr|0|: 'abc def' :L33", b"x['a'] :L5", b":df|0|(self, a=1)->int @property :L4"]


def lists(share):
    return [b";".join(chance.choice(nested if chance.random() < share else plain) for _ in range(chance.randint(1, 50)))
            for _ in range(10_000)]


for title, share in [("without brackets", 0), ("a tenth with brackets or strings", 0.1)]:
    texts = lists(share)
    size = sum(map(len, texts)) / 1e6
    compare(f"NonNestedSplit of {size:.1f} MB of records, {title} / bytes.split",
            for_each(nf.NonNestedSplit, texts, b";"), for_each(bytes.split, texts, b";"))

one, two = (b";".join(sorted({b"%c%d" % (chance.randrange(97, 123), chance.randrange(1000)) for _ in range(count)}))
            for count in (200, 130))
compare("JoinInfoBytes of 200 and 130 records / the same with sets",
        lambda: [nf.JoinInfoBytes(one, two) for _ in range(1000)],
        lambda: [b";".join(sorted(set(one.split(b";")) | set(two.split(b";")))) for _ in range(1000)])

# ---- answers

infos = sorted(set(records))[:1000]
scopes = [nf.Scope(location.CreateFromUrl("file:/x/a.py"), f"f{i}") for i in range(1000)]
answer = nf.SingleResolvedInfoWithScope
compare("a set of a million answers / of as many tuples",
        lambda: {answer(info, scope, None) for scope in scopes for info in infos},
        lambda: {(info, scope, None) for scope in scopes for info in infos})
