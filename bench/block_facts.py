"""The facts of scopes that are cached, beside a plain dict with the same keys."""
import shutil
import tempfile

from against import compare, library_files
from pysource.namefacts import NormalizedScope
from pysource.workspace import CWorkspace

with tempfile.TemporaryDirectory() as folder:
    copies = [shutil.copy(whole, f"{folder}/copy_of_{path.name}") for path, whole in library_files() if path.parts[0] == "email"]
    with CWorkspace(folder, database=":memory:") as w:
        w.Scan()
        w.Settle()
        cache = w.fManager.fInfoCache
        keys = [(loc, name) for loc in map(w.Location, copies) for name in sorted(cache.GetAllScopeNames(loc))]
        scopes, table = [NormalizedScope(*key) for key in keys], dict.fromkeys(keys)
        assert len(scopes) < cache.kMergedInfoTrimCount and all(map(cache.GetBlockFacts, scopes))
        keys, scopes = keys * 100, scopes * 100

        def look_up_facts():
            for scope in scopes:
                cache.GetBlockFacts(scope)

        def look_up_keys():
            for key in keys:
                table[key]

        compare(f"GetBlockFacts of {len(table)} cached scopes / dict[location, name]", look_up_facts, look_up_keys, 21)
