"""Symbol search in a project of 100,000 symbols, beside the same test written in Python."""
import pathlib
import tempfile

from against import compare
from pysource.workspace import CWorkspace

VERBS = "get set make find drop load save read send list".split()


def write_project(folder):
    for module in range(100):
        rows = []
        for cls in range(10):
            rows.append(f"class Thing{cls}:")
            rows += [f"    def {VERBS[i % 10]}_item{module}_{i}(self): pass" for i in range(99)]
        (folder / f"module{module}.py").write_text("\n".join(rows) + "\n")


with tempfile.TemporaryDirectory() as folder:
    write_project(pathlib.Path(folder))
    with CWorkspace(folder, ":memory:") as w:
        w.Scan()
        w.Settle()
        index = [(name.lower(), scope.lower(), path.lower(), (name, scope, path)) for name, scope, path in w.Search("")]
        for fragments in ["item42_"], ["save", "thing3"]:
            def in_python():
                return sorted([found for name, scope, path, found in index if any(part in name for part in fragments)
                               and all(part in name or part in scope or part in path for part in fragments)])

            assert w.Search(*fragments) == in_python()
            compare(f"Search{tuple(fragments)} among {len(index)} symbols / a list comprehension", lambda: w.Search(*fragments), in_python)
