"""The facts of every scope of the standard library, to bytes and back, beside pickle on the same dictionaries."""
import pathlib
import pickle
import tempfile

from against import compare
from pysource import blockfacts, factspacking, namefacts
from pysource.workspace import CWorkspace
from scanning import copy_library

SERIALIZER = factspacking.CBlockFactsSerializer()


def facts_by_file(project):
    """As the scanner made them: read back, their names would be sorted already. What counts as edited is never stored."""
    with CWorkspace(project, ":memory:") as w:
        w.fManager.fSavableMgr.GetLastModTime = lambda loc: blockfacts.kFileModifiedInMemoryMtime
        cache, queue = w.fManager.fInfoCache, w.fManager.fSweepPlanner._fScanQueue
        w.Scan()
        while w.Step() and queue.GetFileCount(w.fManager.fPrimaryScanName, None):
            pass
        for loc in map(w.Location, sorted(project.rglob("*.py"))):
            scopes = [namefacts.NormalizedScope(loc, name) for name in sorted(cache.GetAllScopeNames(loc))]
            yield list(filter(None, map(cache.GetPrimaryBlockFacts, scopes)))


def encode(files):
    write = SERIALIZER.WriteBlockFacts
    for infos in files:
        tokens = factspacking.CPerFileTokens()
        yield [write(info, tokens) for info in infos], SERIALIZER.EncodeTokenTable(tokens)


def decode(stored, key):
    read = SERIALIZER.ReadBlockFacts
    for records, table in stored:
        tokens = SERIALIZER.DecodeTokenTable(table)
        [read(key, 5.0, False, data, tokens) for data in records]


def dump(files):
    return [[pickle.dumps(record, 5) for record in records] for records in files]


def load(pickled):
    for records in pickled:
        [pickle.loads(data) for data in records]


def main(top):
    files = list(facts_by_file(copy_library(top / "library")))
    plain = [[(info.scope_ibytes, info.type_equivs, info._domains, info.inst_type_equivs, info._inst_domains,
               info.does_not_exist) for info in infos] for infos in files]
    key = next(filter(None, files))[0].key
    stored, pickled = list(encode(files)), dump(plain)

    compare(f"encoding {sum(map(len, files))} records / pickle", lambda: list(encode(files)), lambda: dump(plain), 15)
    compare("decoding them / pickle", lambda: decode(stored, key), lambda: load(pickled), 15)
    compare("both / pickle", lambda: decode(encode(files), key), lambda: load(dump(plain)), 15)
    ours, tables = sum(len(data) for records, _ in stored for data in records), sum(len(table) for _, table in stored)
    theirs = sum(len(data) for records in pickled for data in records)
    print(f"{ours + tables} bytes, of which {tables} are token tables; pickled {theirs}")


if __name__ == "__main__":
    with tempfile.TemporaryDirectory() as folder:
        main(pathlib.Path(folder))
