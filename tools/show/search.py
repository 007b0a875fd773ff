"""FOLDER FRAGMENT ...: the project's symbols that match"""
from show import common


def main(folder, fragment, *more):
    with common.open_folder(folder) as workspace:
        common.scan(workspace)
        found = workspace.Search(fragment, *more)
    for name, scope, path in found:
        print(f"{name:<30} {scope:<30} {path}")
