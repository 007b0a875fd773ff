import copy
import pickle

from vexabase import location


def test_one_object_for_each_url():
    one, two = (location.CreateFromUrl(url) for url in ("file:/x/a.py", "file:/x/b.py"))
    assert location.CreateFromUrl("".join(["file:/x/", "a.py"])) is one is pickle.loads(pickle.dumps(one)) is copy.copy(one)
    assert (one < two, one == two, str(one), one.fUrl) == (True, False, "file:/x/a.py", "file:/x/a.py")
