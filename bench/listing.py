"""A tree of 20,000 files, listed and asked for its files' states, beside the os module."""
import os
import tempfile

from against import compare
from fsquery import fsquery


def walk(top):
    files, folders = [], []
    for folder, below, names in os.walk(top):
        folders += [os.path.join(folder, name) for name in below]
        files += [os.path.join(folder, name) for name in names]
    return files, folders


with tempfile.TemporaryDirectory() as top:
    for i in range(200):
        folder = f"{top}/{i % 20}/{i}"
        os.makedirs(folder)
        for j in range(100):
            open(f"{folder}/{j}.py", "w").close()
    files = fsquery.ListFilesAndDirs(top, 1)[0]
    compare("ListFilesAndDirs / os.walk with path building", lambda: fsquery.ListFilesAndDirs(top, 1), lambda: walk(top))
    compare("StatFileSeq / a list of os.stat results", lambda: fsquery.StatFileSeq(files, 8, None),
            lambda: [os.stat(file) for file in files])
