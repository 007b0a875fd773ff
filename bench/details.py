"""The details of a class: asked for again, beside a dict lookup; made for a new specialization, beside typing's own."""
import pathlib
import tempfile
import time
import types
import typing

from against import compare
from pysource import namefacts
from pysource.workspace import CWorkspace

CLASSES = 200

with tempfile.TemporaryDirectory() as folder:
    text = "class Rows[T](list[T]): ...\n" + "".join(f"class C{i}: ...\n" for i in range(CLASSES))
    pathlib.Path(folder, "main.py").write_text(text)
    with CWorkspace(folder, ":memory:") as w:
        w.Scan()
        w.Settle()
        engine = w.fManager.fDeduceCore._fNativeEngine
        store, ctx = engine._fDetailsStore, engine.NewContext(time.time() + 3600)
        scopes = [namefacts.NormalizedScope(w.Location("main.py"), f"Rows|0|[C{i}]") for i in range(CLASSES)]
        known = {scope: store.GetDetails(scope, ctx) for scope in scopes}
        many = scopes * 500
        compare("details that are known, 100,000 times / dict.get",
                lambda: [store.GetDetails(scope, ctx) for scope in many], lambda: [known.get(scope, ctx) for scope in many])

        def specialize():
            engine.ClearAllCaches()
            store._fClassDetailsCache.Clear()
            for scope in scopes:
                store.GetDetails(scope, ctx)

        compare(f"{CLASSES} specializations of a list with all bases / classes made at run time", specialize,
                lambda: [types.new_class("Rows", (typing.MutableSequence[type("C", (), {})],)) for _ in scopes])
        ctx.Done()
