"""Listing directories and asking for the state of many files."""
import os
import resource

import pytest
from fsquery import fsquery


@pytest.fixture
def tree(tmp_path):
    for name in ("a/b/c.txt", "a/d.txt", "f.txt"):
        path = tmp_path / name
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_text(name)
    return str(tmp_path)


def test_odd_trees(tree):
    os.symlink("a", f"{tree}/link")            # to a folder: listed, never entered
    os.symlink("..", f"{tree}/a/up")           # a loop
    os.symlink("nowhere", f"{tree}/dangling")  # a file like any other
    open(os.fsencode(f"{tree}/a/") + b"\xff", "w").close()  # no str can hold this name
    files, folders = fsquery.ListFilesAndDirs(tree, 1)
    assert sorted(files) == [f"{tree}/{name}" for name in ("a/b/c.txt", "a/d.txt", "dangling", "f.txt")]
    assert sorted(folders) == [f"{tree}/{name}" for name in ("a", "a/b", "a/up", "link")]
    assert sorted(sum(fsquery.ListFilesAndDirs(os.fsencode(tree) + b"/", 0), [])) == [
        f"{tree}//{name}" for name in ("a", "dangling", "f.txt", "link")]
    with pytest.raises(OSError, match="Cannot read directory: "):
        fsquery.ListFilesAndDirs(f"{tree}/none", 1)
    with pytest.raises(ValueError):
        fsquery.ListFilesAndDirs(f"{tree}\0/none", 1)


def test_more_folders_inside_each_other_than_open_files(tmp_path):
    depth = 200  # with more of them, pytest couldn't remove them either
    tmp_path.joinpath(*["d"] * depth).mkdir(parents=True)
    lowest_free = os.open(tmp_path, os.O_RDONLY)
    os.close(lowest_free)
    limits = resource.getrlimit(resource.RLIMIT_NOFILE)
    resource.setrlimit(resource.RLIMIT_NOFILE, (lowest_free + depth // 2, limits[1]))
    try:
        assert len(fsquery.ListFilesAndDirs(str(tmp_path), 1)[1]) == depth
    finally:
        resource.setrlimit(resource.RLIMIT_NOFILE, limits)


def test_values_are_those_of_the_stat_result(tree, monkeypatch):
    path = f"{tree}/f.txt"
    state = os.stat(path)
    everything = tuple(range(-10, 10))
    expected = tuple(state.st_mtime if i == 8 else state[i] for i in everything)
    for _ in range(2):  # natively, then through the replaced attribute
        assert fsquery.StatFileSeq([path, f"{tree}/none"], everything, -1) == [expected, -1]
        with pytest.raises(IndexError):
            fsquery.StatFileSeq([path], 10, None)
        monkeypatch.setattr(fsquery, "stat", lambda given: os.stat(given))
    assert fsquery.StatFileSeq([path], ((), (6, (8,))), None) == [((), (5, (state.st_mtime,)))]
    assert fsquery.StatAndCompareFileSeq([path], 8, None, [state.st_mtime]) == []
    assert fsquery.StatAndCompareFileSeq([path], 6, None, ()) == [(path, 5, None)]
