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


def main(file):
    with common.open_project_of(file) as (workspace, path):
        cache, loc = workspace.fManager.fInfoCache, workspace.Location(path)
        names = sorted(cache.GetAllScopeNames(loc))
        merged = [cache.GetBlockFacts(namefacts.NormalizedScope(loc, name)) for name in names]
    for name, facts in zip(names, merged):
        if facts is not None:
            title = name.replace("|0|", "") or "the module"
            show(f"an instance of {title[:-1]}" if title.endswith(":") else title, facts.type_equivs)
            show(f"{title}, on its instance", facts.inst_type_equivs)
