"""FILE: what is known of each scope once the project is scanned, with what its callers taught"""
from pysource import namefacts
from show import common, records


def show(title, names):
    if names:
        print(title)
        for name, packed in sorted(names.items()):
            phrases = dict.fromkeys(map(records.readable, namefacts.NonNestedSplit(packed, b";")))
            print(f"    {name:<16} {'; '.join(phrases)}")
        print()


def collect(cache, loc):
    """Each scope's title and its names."""
    for name in sorted(name for name in cache.GetAllScopeNames(loc) if not name.endswith(":")):
        title = name.replace("|0|", "") or "the module"
        if facts := cache.GetBlockFacts(namefacts.NormalizedScope(loc, name)):
            yield title, facts.type_equivs
            if facts.scope_ibytes.startswith(namefacts.kClassPrefix):
                instance = cache.GetBlockFacts(namefacts.NormalizedScope(loc, name + ":"))
                yield f"an instance of {title}", instance and instance.inst_type_equivs


def main(file):
    with common.open_project_of(file) as (workspace, path):
        scopes = list(collect(workspace.fManager.fInfoCache, workspace.Location(path)))
    for title, names in scopes:
        show(title, names)
