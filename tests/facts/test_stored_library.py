"""All that the scanner finds in the standard library and in its stubs comes back from the database as it was."""
import shutil
import sysconfig

import config
import pytest

from pysource import blockfacts, namefacts

FIELDS = ("scope_ibytes", "does_not_exist", "type_equivs", "_domains", "inst_type_equivs", "_inst_domains")


def scan_primary(workspace):
    workspace.Scan()
    while workspace.Step() and workspace.fManager.fSweepPlanner._fScanQueue.GetFileCount(":primary", None):
        pass


def storing_nothing(open_workspace):
    """What counts as being edited is never encoded: so the facts are seen as the scanner made them."""
    workspace = open_workspace(scan=False, database=":memory:")
    workspace.fManager.fSavableMgr.GetLastModTime = lambda loc: blockfacts.kFileModifiedInMemoryMtime
    return workspace


def primary_facts(workspace, files):
    cache, found = workspace.fManager.fInfoCache, {}
    for file in files:
        loc = workspace.Location(file)
        cache.GetMultipleBlockFacts(loc, scopes := [namefacts.NormalizedScope(loc, name) for name in cache.GetAllScopeNames(loc)], False)
        for scope in scopes:
            if info := cache.GetPrimaryBlockFacts(scope):
                found[file, scope.name] = info
    return found


@pytest.mark.slow
@pytest.mark.parametrize("root", [sysconfig.get_path("stdlib"), config.GetTypeshedDir()], ids=["library", "stubs"])
def test_every_record_reads_back_equal(open_workspace, tmp_path, root):
    left_out = shutil.ignore_patterns("test", "site-packages", "dist-packages", "__pycache__", "lib-dynload", "config-*")
    shutil.copytree(root, tmp_path / "copy", ignore=left_out, ignore_dangling_symlinks=True)
    files = [path for path in (tmp_path / "copy").rglob("*.py*") if path.suffix in (".py", ".pyi")]

    workspace = storing_nothing(open_workspace)
    scan_primary(workspace)
    assert workspace.fManager.fInfoCache._fSerializedStore.GetRecordsForLoc(workspace.Location(files[0])) == []
    made = primary_facts(workspace, files)

    scan_primary(open_workspace(scan=False, database=tmp_path / "own.db"))
    workspace = open_workspace(scan=False, database=tmp_path / "own.db")
    read = primary_facts(workspace, files)

    assert len(made) > 10 * len(files) and read.keys() == made.keys()
    cache = workspace.fManager.fInfoCache
    for name, info in made.items():
        assert [getattr(read[name], field) or None for field in FIELDS] == [getattr(info, field) or None for field in FIELDS], name
        tokens = cache._fSerializedStore.PerFileTokensForKey(info.key, read[name].disk_mtime)
        assert cache.fInfoSerializer.WriteBlockFacts(info, tokens) == cache.fInfoSerializer.WriteBlockFacts(read[name], tokens)
        assert not tokens.NeedsWrite(), name


@pytest.mark.slow
def test_every_derived_record_reads_back_equal_with_what_it_rests_on(open_workspace, tmp_path):
    for package in ("json", "logging", "tomllib"):  # the standard library itself gets no derived scans
        shutil.copytree(f"{sysconfig.get_path('stdlib')}/{package}", tmp_path / f"own_{package}", ignore_dangling_symlinks=True)
    workspace = storing_nothing(open_workspace)
    workspace.Scan()
    workspace.Settle()
    index = workspace.fManager.fInfoCache._fCrossFileData
    made = [index._DbgLookupExistingSourceInfo(key) for key in index._DbgAllInfoKeys() if key.scan_name == ":derived"]
    made = [info for info in made if info]
    assert len(made) > 100

    cache = open_workspace(scan=False, database=tmp_path / "own.db").fManager.fInfoCache
    for info in made:
        on_disk = blockfacts.CBlockFacts(info.key, info.scope_ibytes, cache.GetDiskMTime(info.key.for_scope.loc), False)
        for field in (*FIELDS[1:], "scopes_seen", "resolved_imports"):
            setattr(on_disk, field, getattr(info, field))
        cache.AddBlockFacts(on_disk)

    cache = open_workspace(scan=False, database=tmp_path / "own.db").fManager.fInfoCache
    for info in made:
        scope = info.key.for_scope
        entry = cache._GetPerFile(scope.loc, True)
        cache._fSerializedStore.ReadRecordsFromDb(entry, [scope, scope])  # a single scope is read only if it has a primary record
        record = cache._fSerializedStore.LookupSerializedRecord(info.key)
        read = entry.CreateInfoFromSerializedRecord(record)
        fields = (*FIELDS, "resolved_imports")
        assert [getattr(read, field) or None for field in fields] == [getattr(info, field) or None for field in fields], info.key
        seen = info.scopes_seen or set()
        if len(seen) > blockfacts.kMaxNamedDependsScopes:
            seen = {namefacts.WildcardScope(each.loc) for each in seen}
        assert (read.scopes_seen or set()) == seen and entry._CheckDepends(record.dep_mtimes, record.resolved_imports), info.key
