"""Which files an import leads to, and what the analysis is given as their text."""
import contextlib
import io
import os
import sys
import time
import types

import pytest

from config import GetTypeshedDir
from pysource import folders, managerimpl, pyconfig, stubs
from vexabase import location

FILES = """
    project/json.py project/types.py project/sys.py project/both.py project/both/__init__.py project/plain.py project/plain/x.py
    project/typed.py project/typed.pyi project/only.pyi project/fast.cpython-314-x86_64-linux-gnu.so project/space/a.py
    project/pkg/__init__.py project/pkg/sub.py project/pkg/deep/__init__.py project/pkg/not-a-name.py project/pkg/__pycache__/x.py
    project/env/pyvenv.cfg project/env/lib/site-packages/installed.py project/conda/conda-meta/history project/conda/lib/json.py
    project/scripts/helpers.py project/scripts/daily/report.py project/src/shop/stock.py project/src/pkg/x.py
    project/scripts/space.py project/scripts/data.py project/data/x/y.csv
    project/tool/setup.py project/tool/docs/conf.py project/tool/tool/__init__.py project/tool/tool/part.py
    project/kit/setup.py project/kit/src/kit/__init__.py project/site/gear/setup.py project/site/gear/gear/__init__.py
    project/pkg/deep/low.py project/pkg/deep/more/x.py project/pkg/deep/core/__init__.py project/pkg/deep/core/tools.py
    project/pkg/deep/src/stray.py
    project/libs/my-box/src/my_box/__init__.py project/libs/my-box/tests/unit/test_box.py
    project/open/__init__.py project/half/__init__.pyi more/open/__init__.py more/open/part.py more/half/part.py more/pkg/part.py
    more/space/b.py more/lib/__init__.py more/lib/part.py more/lib-stubs/__init__.pyi more/lib-stubs/part.pyi more/typed.py
"""


@pytest.fixture(scope="module")
def top(tmp_path_factory):
    top = tmp_path_factory.mktemp("modules").resolve()
    for name in FILES.split():
        (top / name).parent.mkdir(parents=True, exist_ok=True)
        (top / name).touch()
    (top / "project/open/__init__.py").write_text("__path__ = __import__('pkgutil').extend_path(__path__, __name__)\n")
    return top


@pytest.fixture
def make_factory():
    with contextlib.ExitStack() as ends:
        def make_factory(*arguments):
            factory = managerimpl.CAnalysisFactory(pyconfig.CPyConfig(*arguments), None)
            ends.callback(factory.destroy)
            return factory
        yield make_factory


@pytest.fixture
def factory(top, make_factory):
    return make_factory(top / "project", [top / "more"])


@pytest.fixture
def places(top, factory):
    """Turns "typeshed/os/path.pyi" into its location, and a location into such a text."""
    config = factory.fPyConfig
    roots = {"typeshed": config.fTypeshedDir, "library": config.fLibraryDirs[0], "project": top / "project", "more": top / "more"}

    def convert(place):
        if isinstance(place, str):
            root, slash, rest = place.partition("/")
            return location.CreateFromFilename(f"{roots[root]}{slash}{rest}")
        return next(name + place.fFilename[len(str(root)):] for name, root in roots.items() if place.fFilename.startswith(f"{root}/"))
    return convert


@pytest.mark.parametrize("name, folder, files", [
    ("json", "project", "project/json.py"),  # without the library's stub
    ("types", None, "typeshed/types.py typeshed/types.pyi"),
    ("types", "typeshed/os", "typeshed/types.py typeshed/types.pyi"),
    ("sys", "project", "typeshed/sys/__init__.py typeshed/sys/__init__.pyi"),  # built in
    ("os.path", "project", "typeshed/os/path.py typeshed/os/path.pyi"),
    ("typing", "project", "library/typing.py typeshed/typing.pyi"),
    ("_typing", "project", "typeshed/_typing.py"),
    ("asyncore", "project", ""),  # typeshed has it, for older versions
    ("both", "project", "project/both/__init__.py"),
    ("plain", "project", "project/plain.py"),
    ("typed", "more", "project/typed.py project/typed.pyi"),
    ("only", "project", "project/only.py project/only.pyi"),
    ("fast", "project", "project/fast.py"),
    ("space", "project", "project/space/__init__.py more/space/__init__.py"),
    ("space.b", "project", "more/space/b.py"),
    (".b", "project/space", "more/space/b.py"),
    ("lib.part", "project", "more/lib/part.py more/lib-stubs/part.pyi"),
    (".", "more/lib-stubs", "more/lib/__init__.py more/lib-stubs/__init__.pyi"),
    ("..sub", "project/pkg/deep", "project/pkg/sub.py"),
    ("sub", "project/pkg", "project/pkg/sub.py"),
    ("sub", "project/pkg/deep/more", "project/pkg/sub.py"),
    ("low", "project/pkg/deep", "project/pkg/deep/low.py"),
    ("low", "project/pkg/deep/more", ""),  # that a program is started in between
    ("core", "project/pkg/deep/more", ""),
    ("stray", "project/pkg/deep/more", ""),
    ("core.tools", "project/pkg/deep/more", "project/pkg/deep/core/tools.py"),  # shows by dotted names
    ("my_box", "project/libs/my-box/tests/unit", "project/libs/my-box/src/my_box/__init__.py"),
    ("open", "project", "project/open/__init__.py more/open/__init__.py"),
    ("open.part", "project", "more/open/part.py"),
    (".part", "project/open", "more/open/part.py"),
    ("half.part", "project", "more/half/part.py"),  # to the interpreter a stub makes no package
    ("pkg.part", "project", ""),
    ("sub", "project", ""),
    ("sub", "more/lib", ""),
    ("helpers", "project/scripts", "project/scripts/helpers.py"),
    ("daily.report", "project/scripts/daily", "project/scripts/daily/report.py"),
    ("helpers", "project/scripts/daily", "project/scripts/helpers.py"),
    ("data", "project/scripts", "project/scripts/data.py"),
    ("data.x", "project/scripts", "project/data/x/__init__.py"),
    ("space", "project/scripts", "project/space/__init__.py more/space/__init__.py"),
    ("tool", "project/scripts", "project/tool/tool/__init__.py project/tool/__init__.py"),
    ("kit", "project/tool/tool", "project/kit/src/kit/__init__.py project/kit/__init__.py"),
    ("gear", "project/site", "project/site/gear/gear/__init__.py project/site/gear/__init__.py"),  # though site is the library's
    ("b", "project/space", ""),  # lies in the other folder of the package
    ("tool.part", "project/tool", "project/tool/tool/part.py"),
    ("tool.tool.part", "project", "project/tool/tool/part.py"),
    ("tool.docs.conf", "project", "project/tool/docs/conf.py"),
    (".part", "project/tool/tool", "project/tool/tool/part.py"),
    ("", "project/scripts", ""),
    ("shop.stock", "project/scripts", "project/src/shop/stock.py"),
    (".stock", "project/src/shop", "project/src/shop/stock.py"),
    (".sub", None, ""),
])
def test_the_files_of_a_name(factory, places, name, folder, files):
    for place in files.split():
        factory.GetPrimaryLocation(places(place))  # what was asked before changes no answer
    found = factory.GetAllLocsForName(name, folder and places(folder), False)
    assert list(map(places, found)) == files.split()
    for loc in found:  # and back
        assert factory.GetPrimaryLocation(loc) is found[0] and loc.DoesResourceExist() and loc.GetLastModificationTime() > 1
        assert factory.GetSecondaryLocations(loc) == (found[1:] if loc is found[0] else [])
        assert name.startswith(".") or f".{factory.GetImportNameForLocation(loc)}".endswith(f".{name}")


@pytest.mark.parametrize("name, folder, found", [
    ("conftest", "a/tests", "a/conftest.py"),
    ("conftest", "b/tests", "b/conftest.py"),
    ("tests.helpers", "b/tests", "b/tests/helpers.py"),
    ("tests", "b/tests", "b/tests/__init__.py"),
    ("tests.more", "b/tests", "tests/more.py"),
    ("parts", "b/tests", "a/parts/__init__.py"),  # one package in both
    ("parts.part_b", "a/tests", "b/src/parts/part_b.py"),
    (".data", "b/src/parts", "b/src/parts/data.py"),
    ("json", "b/tests", None),
    ("util", "b/tests", "b/tests/util.py"),  # nearer than b/util.py
    ("util", "a/checks", "a/checks/util.py"),  # though checks is one package in both
    ("part_c", "b/tests", "c/part_c/__init__.py"),
    ("setup", "b/tests", None),  # lies beside part_c, which alone is installed
    ("tests.only_c", "c/tests", "c/tests/only_c.py"),
])
def test_each_project_that_is_installed_in_place_means_its_own_tests(
        tmp_path, install_at, make_factory, name, folder, found):
    for file in """tests/__init__.py tests/helpers.py tests/more.py conftest.py a/tests/__init__.py a/tests/helpers.py a/conftest.py
            b/tests/__init__.py b/tests/helpers.py b/conftest.py b/json.py a/parts/data.py b/src/parts/data.py
            b/src/parts/part_b.py b/util.py b/tests/util.py checks/util.py a/checks/util.py c/setup.py c/part_c/__init__.py
            c/tests/only_c.py""".split():
        (tmp_path / file).parent.mkdir(parents=True, exist_ok=True)
        (tmp_path / file).touch()
    (tmp_path / "site-packages").mkdir()
    (tmp_path / "site-packages/__editable___c_1_finder.py").write_text(f"MAPPING = {{'part_c': '{tmp_path}/c/part_c'}}\n")
    install_at(tmp_path / "a", tmp_path / "b/src", tmp_path / "site-packages")
    factory = make_factory(tmp_path)
    files = factory.GetAllLocsForName(name, location.CreateFromFilename(str(tmp_path / folder)))
    assert all(factory.GetPrimaryLocation(loc) is files[0] for loc in files)
    assert [loc.fFilename for loc in files[:1] if loc.fFilename.startswith(str(tmp_path))] == [f"{tmp_path}/{found}"] * bool(found)


@pytest.mark.parametrize("name, found", [
    ("migrate", "site-packages/migrate.py"), ("tests", "kit/tests/__init__.py"), ("steps", "kit/steps.py"), ("typed", "kit/typed.py")])
def test_what_is_installed_comes_before_a_project_s_own_but_for_its_tests(tmp_path, install_at, make_factory, name, found):
    for file in """steps.py site-packages/migrate.py site-packages/tests/__init__.py site-packages/typed-stubs/__init__.pyi
            kit/src/kit.py kit/steps.py kit/migrate/__init__.py kit/tests/__init__.py kit/typed.py""".split():
        (tmp_path / file).parent.mkdir(parents=True, exist_ok=True)
        (tmp_path / file).touch()
    install_at(tmp_path / "site-packages", tmp_path / "kit/src")
    files = make_factory(tmp_path).GetAllLocsForName(name, location.CreateFromFilename(str(tmp_path / "kit/migrate")))
    assert [loc.fFilename for loc in files] == [str(tmp_path / found)]


@pytest.mark.parametrize("settings, version, packages", [
    ("home = /usr/bin\nversion = 3.9.2\n", (3, 9, 0), "3.9 editable flat"),
    ("version_info=3.10.1.final.0", (3, 10, 0), "3.10"),
    ("home = HOME/bin\ninclude-system-site-packages = True\nversion = 3.9.2", (3, 9, 0), "3.9 editable system flat"),
    ("version = next\n\xff = =", None, "3.10 3.9 editable flat"),
    ("\0", None, "3.10 3.9 editable flat"),
])
def test_the_packages_of_an_environment(tmp_path, monkeypatch, settings, version, packages):
    folders = {"3.9": "env/lib/python3.9/site-packages", "3.10": "env/lib/python3.10/site-packages", "editable": "other/src",
               "flat": "flat's", "system": "system/lib/python3/dist-packages"}
    for folder in folders.values():
        (tmp_path / folder).mkdir(parents=True)
    (tmp_path / "env/lib64").symlink_to("lib")
    (tmp_path / folders["3.9"] / "kit.pth").write_text(f"# why\n\nimport os; os.mkdir('{tmp_path}/run')\n../../../../other/src\n/missing\n")
    (tmp_path / folders["3.9"] / "__editable___box_1_finder.py").write_text(
        f"import sys\nMAPPING: dict[str, str] = {{'gone': '/gone', 'a.b': {str(tmp_path / folders['flat'] / 'a/b')!r}, 'x': '/tmp/y'}}\n")
    (tmp_path / "env/pyvenv.cfg").write_text(settings.replace("HOME", str(tmp_path / "system")), encoding="latin-1")
    monkeypatch.setenv("VIRTUAL_ENV", str(tmp_path / "env"))
    config = pyconfig.CPyConfig(tmp_path)
    assert config.fSiteDirs == [str(tmp_path / folders[name]) for name in packages.split()]
    assert config.version_triple == (version or sys.version_info[:3]) and not (tmp_path / "run").exists()


@pytest.mark.parametrize("file, text", [
    ("site-packages/kit.pth", ".\n" * 120_000),
    ("site-packages/__editable___kit_finder.py", "MAPPING = {" + "'a': './a', " * 500_000),
    ("../../pyvenv.cfg", "a\n" * 3_000_000),
], ids=["pth", "setuptools", "settings"])
def test_what_an_environment_says_holds_nobody_up(tmp_path, file, text):
    (python := tmp_path / ".venv/lib/python3.9").joinpath("site-packages").mkdir(parents=True)
    (tmp_path / ".venv/pyvenv.cfg").touch()
    (python / file).write_text(text)
    begin = time.process_time()
    pyconfig.CPyConfig(tmp_path)
    assert time.process_time() - begin < 1


@pytest.mark.parametrize("virtual_env, conda_prefix, conda_name, project, chosen", [
    ("env", "conda", "base", "project", "env/lib/python3.9"),
    (None, "conda", "shop", "project", "conda/lib/python3.10"),
    (None, "conda", "base", "project", "project/.venv/lib/python3.11"),  # conda's base is active in every shell
    (None, "conda", "base", "env", "conda/lib/python3.10"),
    ("gone", "broken", "shop", "project", "project/.venv/lib/python3.11"),
    (None, "tools", "tools", "project", "project/.venv/lib/python3.11"),  # without Python
    (None, "conda", "base", "project/libs/kit", "project/.venv/lib/python3.11"),  # that of the repository around its own
    (None, "conda", "base", "home/notes", "conda/lib/python3.10"),  # a home folder may be a repository, but not of all it holds
])
def test_which_environment_counts(tmp_path, monkeypatch, virtual_env, conda_prefix, conda_name, project, chosen):
    for name, text in {"env/pyvenv.cfg": "version = 3.9.2", "project/.venv/pyvenv.cfg": "version = 3.11.1",
                       "conda/conda-meta/python-3.10.4-h12debd9_0.json": "", "broken/conda-meta": "",
                       "tools/conda-meta/cmake-3.28.3-hcfe8598_0.json": "", "home/.venv/pyvenv.cfg": "version = 3.9.2",
                       "project/.git/HEAD": "", "project/libs/kit/.git": "gitdir: x", "home/.git/HEAD": "", "home/notes/a": ""}.items():
        (tmp_path / name).parent.mkdir(parents=True, exist_ok=True)
        (tmp_path / name).write_text(text)
    (tmp_path / chosen / "site-packages").mkdir(parents=True)
    for name, folder in ("VIRTUAL_ENV", virtual_env), ("CONDA_PREFIX", conda_prefix):
        monkeypatch.setenv(name, str(tmp_path / folder) if folder else "")
    monkeypatch.setenv("CONDA_DEFAULT_ENV", conda_name)
    monkeypatch.setenv("VEXA_TYPESHED", GetTypeshedDir())
    monkeypatch.setenv("HOME", str(tmp_path / "home"))
    config = pyconfig.CPyConfig(tmp_path / project)
    assert config.fSiteDirs == [str(tmp_path / chosen / "site-packages")]
    assert chosen.endswith(".".join(map(str, config.version_triple[:2])))


OF_PARTS = [
    ("run.py", "box", "conda/SITE/box.py"),  # which is active in every shell
    ("lib/box/use.py", "box", "lib/box/__init__.py"),  # and has an older version
    ("run.py", "kit", "api/.venv/SITE/kit.py"),
    ("run.py", "app", "api/app/__init__.py"),
    ("run.py", "config", "api/config.py"),  # though of api only app is installed in its environment
    ("run.py", "two", "libs/two/__init__.py"),  # which lies beside one, but in another environment
    ("run.py", "redis", "worker/.venv/SITE/redis.py"),  # though a folder has its settings
    ("worker/run.py", "asyncore", "TYPESHED/asyncore.py"),  # its Python is older
    ("worker/run.py", "box", "worker/.venv/SITE/box.py"),
    ("worker/run.py", "kit", ""),
    ("worker/run.py", "frames", ""),
    ("worker/run.py", "top", "top.py"),
    ("worker/run.py", "app", "worker/app/__init__.py"),
    ("worker/run.py", "jobs", "worker/jobs/__init__.py"),  # there is only a package in it, but also in the other one
    ("worker/run.py", "shared", "worker/src/shared.py"),  # though an old copy is installed
    ("worker/app/tasks.py", "box", "worker/.venv/SITE/box.py"),  # app/box.py is app.box
    ("worker/worker/x.py", ".app", "worker/app/__init__.py"),  # worker.app, where only the folder is worker
    ("jobs/run.py", "config", "jobs/config.py"),  # and not api's, which is installed in place
    ("run.py", "tools.reel", "worker/tools/reel/reel/__init__.py"),  # the folder of a project, which stands for its package
    ("worker/tools/reel/reel/x.py", "reel", "worker/tools/reel/reel/__init__.py"),
]


@pytest.mark.parametrize("importer, name, found", OF_PARTS)
def test_a_part_with_an_environment_imports_as_if_it_were_opened_alone(tmp_path, monkeypatch, make_factory, importer, name, found):
    def path(text):
        return text.replace("SITE", "lib/python3/site-packages").replace("TYPESHED", GetTypeshedDir() + "/stdlib")

    for file in path("""top.py redis/redis.conf jobs/__init__.py jobs/config.py lib/box/__init__.py
            conda/conda-meta/python-3.13.1-0.json conda/SITE/box.py conda/SITE/frames.py
            api/.venv/pyvenv.cfg api/.venv/SITE/kit.py api/app/__init__.py api/config.py
            worker/.venv/SITE/box.py worker/.venv/SITE/shared.py worker/.venv/SITE/redis.py worker/src/shared.py
            worker/app/__init__.py worker/app/box.py worker/jobs/mail/__init__.py worker/worker/__init__.py
            worker/tools/reel/reel/__init__.py libs/one/__init__.py libs/two/__init__.py""").split():
        (tmp_path / file).parent.mkdir(parents=True, exist_ok=True)
        (tmp_path / file).touch()
    (tmp_path / "worker/.venv/pyvenv.cfg").write_text("version = 3.11.2")
    (tmp_path / path("worker/.venv/SITE/api.pth")).write_text(str(tmp_path / "api"))  # needs it, too
    for part, packages in ("api", "api/app libs/one"), ("worker", "libs/two"):
        mapping = {os.path.basename(package): str(tmp_path / package) for package in packages.split()}
        (tmp_path / path(f"{part}/.venv/SITE/__editable___{part}_finder.py")).write_text(f"MAPPING = {mapping}\n")
    monkeypatch.setenv("CONDA_PREFIX", str(tmp_path / "conda"))
    monkeypatch.setenv("CONDA_DEFAULT_ENV", "base")

    def find(factory, importer, name):
        files = factory.GetAllLocsForName(name, location.CreateFromFilename(str((tmp_path / importer).parent)))
        return [loc.fFilename for loc in files]

    files = find(make_factory(tmp_path), importer, name)
    assert files[:1] == [str(tmp_path / path(found))] * bool(found)
    factory = make_factory(tmp_path)
    for other, its_name, _ in OF_PARTS:
        find(factory, other, its_name)
    assert find(factory, importer, name) == files  # what was asked before changes no answer


def test_where_a_package_without_init_lies_in_several_parts_each_has_its_own_modules_first(open_workspace):
    site = "lib/python3/site-packages"
    workspace = open_workspace({
        "api/.venv/pyvenv.cfg": "", f"api/.venv/{site}/google/genai.py": "new = 1", f"api/.venv/{site}/google/cloud/storage.py": "client = 1",
        "web/.venv/pyvenv.cfg": "", f"web/.venv/{site}/google/genai.py": "old = 1", f"web/.venv/{site}/google/cloud/pubsub.py": "topic = 1",
        "apps/users.py": "top = 1", "apps/mail.py": "letter = 1", "api/apps/users.py": "api = 1", "web/apps/users.py": "web = 1"})
    for importer, package, module, name in [
            ("api", "google", "genai", "new"), ("web", "google", "genai", "old"), (".", "google", "genai", "new"),
            ("api", "google.cloud", "storage", "client"), ("web", "google.cloud", "pubsub", "topic"),
            (".", "google.cloud", "storage", "client"), (".", "google.cloud", "pubsub", "topic"),  # which only parts have
            ("api", "apps", "users", "api"), ("web", "apps", "users", "web"), (".", "apps", "users", "top"), ("web", "apps", "mail", "letter")]:
        for text in f"from {package} import {module}\n{module}.", f"import {package}.{module}\n{package}.{module}.":
            workspace.Edit(f"{importer}/run.py", text)
            offered = workspace.Complete(f"{importer}/run.py", 2, len(text.split("\n")[1]))
            assert {"new", "old", "client", "topic", "top", "letter", "api", "web"}.intersection(offered) == {name}, (importer, text)


def test_what_a_user_has_installed_counts_with_the_given_interpreter(tmp_path, monkeypatch):
    site = tmp_path / "lib/python{}.{}/site-packages".format(*sys.version_info)  # which isn't there yet
    monkeypatch.setenv("PYTHONUSERBASE", str(tmp_path))
    for unwanted in "", "1":
        monkeypatch.setenv("PYTHONNOUSERSITE", unwanted)
        config = pyconfig.CPyConfig(tmp_path, python=sys._base_executable)  # an environment has only its own
        assert (str(site) in config.fSiteDirs) == (not unwanted)


def test_a_given_interpreter_counts_more_than_an_environment(tmp_path):
    (tmp_path / ".venv/lib/python3.9/site-packages").mkdir(parents=True)
    (tmp_path / ".venv/pyvenv.cfg").write_text("version = 3.9.2\n")
    config = pyconfig.CPyConfig(tmp_path, python=sys.executable)
    assert config.version_triple == sys.version_info[:3] and not any(tmp_path.name in folder for folder in config.fSiteDirs)


@pytest.fixture
def share(tmp_path, monkeypatch):
    """share(folder, ...): the user's python3, which is of an older version and says goodbye, has its packages there."""
    def share(*folders, after=""):
        python = tmp_path / "bin/python3"
        python.parent.mkdir()
        python.write_text(f"""#!/bin/sh\n{after}\necho "{{'version': (3, 8, 1), 'site': {list(map(str, folders))}}}"\necho bye\n""")
        python.chmod(0o755)
        monkeypatch.setenv("PATH", f"{python.parent}:{os.environ['PATH']}")
    return share


def test_what_an_interpreter_has_in_place_may_come_and_go(tmp_path, share):
    site, kit, tool, other = folders = [tmp_path / name for name in ("site-packages", "kit", "tool", "other")]
    for folder in folders:
        folder.mkdir()
    (site / "kit.pth").write_text("../kit")
    (kit / "no_site.pth").write_text("../other")
    share(site, kit, other)
    config = pyconfig.CPyConfig(tmp_path)
    assert config.fSiteDirs[:3] == [str(site), str(kit), str(other)]
    (site / "kit.pth").rename(site / "tool.pth").write_text("../tool")
    assert config.FindImportPath() and config.fSiteDirs[:3] == [str(site), str(tool), str(other)]


def test_an_interpreter_that_doesn_t_answer_holds_nobody_up_for_long(tmp_path, share, monkeypatch):
    monkeypatch.setattr(pyconfig, "kProbeSecondsAtOpening", 0.1)
    share(tmp_path, after="exec sleep 60")
    assert str(tmp_path) not in pyconfig.CPyConfig(tmp_path / "bin").fSiteDirs


@pytest.mark.parametrize("importer, name, found", [
    ("main.py", "frames", "shared/frames.py"),
    ("main.py", "node", "ros/node.py"),  # on PYTHONPATH
    ("main.py", "flask", "shared/flask/__init__.py"),  # to the interpreter a folder without __init__ comes last
    ("apps/flask/run.py", "flask", "shared/flask/__init__.py"),
    ("lib/kit/use.py", "kit", "project/lib/kit/__init__.py"),  # an older version is installed
    ("robots/leg/leg/use.py", "leg", "project/robots/leg/leg/__init__.py"),  # there is a leg.py beside it
    ("src/eye/eye/use.py", "arm", "project/src/arm/arm/__init__.py"),  # another repository, whose folder stands for it
    ("scripts/run.py", "frames", "project/scripts/frames.py"),
    ("shop/models/item.py", "frames", "shared/frames.py"),  # and not shop.models.frames
    ("shop/models/item.py", "kit.old", "shared/kit/old.py"),
    ("main.py", "mine", "project/mine.py"),  # without the stubs that are installed
    ("main.py", "scripts.frames", "project/scripts/frames.py"),  # a package called scripts is installed
    ("apps/tests/run.py", "tests", "project/apps/tests/__init__.py"),  # and one called tests, by mistake
    ("lib/run.py", "org.web", "project/lib/org/web/__init__.py"),  # org has no __init__ anywhere
    ("lib/org/run.py", ".mail", "shared/org/mail/__init__.py"),
    ("tools/tests/run.py", "cut", "project/tools/tests/cut.py"),  # although tools is on PYTHONPATH
])
def test_what_all_programs_share_comes_after_what_is_written_here(tmp_path, share, monkeypatch, make_factory, importer, name,
                                                                  found):
    for file in """shared/frames.py shared/flask/__init__.py shared/kit/__init__.py shared/kit/old.py shared/scripts/__init__.py
            shared/mine-stubs/__init__.pyi project/mine.py shared/tests/__init__.py shared/org/web/__init__.py shared/org/mail/__init__.py
            ros/node.py ros/arm/__init__.py ros/leg/__init__.py
            project/flask/app.py project/apps/flask/run.py project/apps/tests/run.py project/scripts/frames.py
            project/lib/kit/__init__.py project/lib/org/web/__init__.py project/tools/cut.py project/tools/tests/cut.py
            project/robots/leg/leg/__init__.py project/robots/leg/leg/leg.py
            project/src/arm/arm/__init__.py project/src/eye/eye/__init__.py project/src/eye/.git
            project/shop/__init__.py project/shop/models/__init__.py project/shop/models/frames.py""".split():
        (tmp_path / file).parent.mkdir(parents=True, exist_ok=True)
        (tmp_path / file).touch()
    share(tmp_path / "shared")
    monkeypatch.setenv("PROGRAMS_PATH", f":lib:{tmp_path}/project:{tmp_path}/project/tools:{tmp_path}/ros")
    factory = make_factory(tmp_path / "project")
    files = factory.GetAllLocsForName(name, location.CreateFromFilename(str((tmp_path / "project" / importer).parent)))
    stubs = [loc for loc in files if loc.fName.endswith(".pyi")]
    assert [loc.fFilename for loc in files[:1] + stubs] == [str(tmp_path / found)]
    assert factory.fPyConfig.version_triple == sys.version_info[:3]


@pytest.mark.parametrize("project", ["other", "other/app"])
def test_a_worktree_has_its_own_of_what_is_installed_in_place(tmp_path, monkeypatch, project):
    site = ".venv/lib/python3/site-packages"
    for folder in f"main/{site}", "main/box/src", "main/gone", f"other/{site}", "other/box/src", "other/app":
        (tmp_path / folder).mkdir(parents=True)
    (tmp_path / "other/.git").write_text(f"gitdir: {tmp_path}/main/.git/worktrees/other\n")
    (tmp_path / "main/.venv/pyvenv.cfg").touch()
    (tmp_path / "main" / site / "box.pth").write_text(f"{tmp_path}/main/box/src\n{tmp_path}/main/gone")
    monkeypatch.setenv("VIRTUAL_ENV", f"{tmp_path}/main/.venv")
    found = [os.path.relpath(folder, tmp_path) for folder in pyconfig.CPyConfig(tmp_path / project).fSiteDirs]
    assert found == [f"main/{site}", "other/box/src", "main/gone"]


@pytest.mark.parametrize("importer, name, found", [
    ("tests/test_core.py", "shop.core", "src/shop/core.py"),
    (".trees/a/tests/test_core.py", "shop.core", ".trees/a/src/shop/core.py"),
    (".trees/a/tests/test_core.py", "tools.cut", ".trees/a/tools/cut.py"),  # without __init__
    (".trees/a/tests/test_core.py", "tools", ".trees/a/tools/__init__.py"),
    (".trees/a/libs/mail/run.py", "box", ".trees/a/libs/box/src/box/__init__.py"),  # of which the other one is installed in place
    (".trees/a/libs/box/tests/run.py", "tests.cut", ".trees/a/libs/box/tests/cut.py"),  # and not .trees/a/tests
    (".trees/a/run.py", "shapes", ".trees/a/src/shapes.py"),  # there is a folder of this name without __init__
    (".trees/a/tests/test_core.py", "new", "new.py"),  # of which it has only data, and a package is installed
    ("net/models/yolo.py", "utils", "net/utils/__init__.py"),
    ("net/models/yolo.py", "frames", "net/frames.py"),  # a package called frames is installed
    ("plugin/views.py", "utils", "utils.py"),  # a package of this project
    (".trees/a/org/run.py", ".mail", "SITE/org/mail.py"),  # the rest of a package without __init__
    (".trees/a/run.py", "given", ".trees/a/more/given.py"),  # the other one is in a folder given with the project
])
def test_a_repository_within_the_project_means_its_own_modules(tmp_path, make_factory, importer, name, found):
    site = ".venv/lib/python3/site-packages"
    for file in f"""src/shop/__init__.py src/shop/core.py tools/cut.py libs/box/src/box/__init__.py utils.py new.py
            .trees/a/.git .trees/a/new/a.csv .trees/a/src/shop/__init__.py .trees/a/src/shop/core.py .trees/a/tools/cut.py
            .trees/a/libs/box/src/box/__init__.py net/.git net/utils/__init__.py net/frames.py plugin/.git plugin/__init__.py
            plugin/utils.py .venv/pyvenv.cfg {site}/frames.py {site}/new.py {site}/box.pth org/web.py .trees/a/org/web.py
            {site}/org/mail.py more/given.py .trees/a/more/given.py tests/cut.py .trees/a/tests/cut.py
            .trees/a/libs/box/tests/cut.py .trees/a/src/shapes.py .trees/a/shapes/draw.py""".split():
        (tmp_path / file).parent.mkdir(parents=True, exist_ok=True)
        (tmp_path / file).touch()
    (tmp_path / site / "box.pth").write_text(str(tmp_path / "libs/box/src"))
    folder = location.CreateFromFilename(str((tmp_path / importer).parent))
    files = make_factory(tmp_path, [tmp_path / "more"]).GetAllLocsForName(name, folder)
    assert [loc.fFilename for loc in files[:1]] == [str(tmp_path / found.replace("SITE", site))]


def test_typeshed_s_stubs_find_each_other_first_but_not_as_their_own_package(factory, places):
    first = [places(factory.GetAllLocsForName(name, places("typeshed/os"), False, True)[0]) for name in ("socket", ".")]
    assert first == ["typeshed/socket.pyi", "typeshed/os/__init__.py"]


def test_what_belongs_to_the_project(factory, places):
    assert factory.ListAllModuleNamesInDir(places("project/pkg")) == ({"__init__", "sub"}, {"deep"})
    installed = places("project/env/lib/site-packages/installed.py")
    assert factory.IsSitePackagesModule(installed)
    assert not {installed, places("project/conda/lib/json.py")}.intersection(factory.GetProjectFiles())
    stable = [name for name in ("project/json.py", "more/typed.py", "library/typing.py", "typeshed/types.py", "library/site-packages/a.py")
              if factory.IsStdlibModule(places(name))]
    assert stable == ["library/typing.py", "typeshed/types.py"]
    assert not places("project/missing.py").DoesResourceExist()
    assert not factory.IsOwnFile(location.CreateFromFilename("//elsewhere/a.py"))  # two slashes are another root


@pytest.mark.parametrize("own, others", [
    ("kit/a.py", "build/lib/kit/a.py build/bdist.linux-x86_64/x web/node_modules/y/z.py"),
    ("src/kit/__init__.py build/make.py", "build/lib/kit/__init__.py"),
    ("six.py", "build/lib.linux-x86_64-cpython-314/six.py build/scripts-3.14/run.py build/__editable__.six-1-py3-none-any/six.py"),
    ("src/build/__init__.py src/build/lib/__init__.py src/lib/__init__.py", ""),
    ("build/lib/util.py app/util.py lib/app/util.py", ""),
], ids=["installed", "built", "for a platform", "a package called build", "a folder called build"])
def test_copies_that_a_build_has_left_are_not_the_project_s(tmp_path, own, others):
    (tmp_path / "bazel-out").symlink_to(tmp_path.parent / "cache")  # behind which is a copy for each program
    for file in [*own.split(), *others.split()]:
        (tmp_path / file).parent.mkdir(parents=True, exist_ok=True)
        (tmp_path / file).touch()
    assert folders.CListings().FindSources(str(tmp_path)) == sorted(str(tmp_path / file) for file in own.split())


def test_only_the_live_branches_of_a_stub_are_left_in_their_rows():
    stub = """\
        if sys.version_info >= (3, 15):  |
            a: int                       |
        elif sys.platform != "win32":    |
            @final                       |    @final
            class B:                     |    class B:
                if sys.version_info < (3, 9) or sys.platform.startswith("dar"): |
                    b: int               |
                c: int                   |        c: int
        else:                            |
            d: int                       |
        if TYPE_CHECKING:                |if TYPE_CHECKING:
            e: int                       |    e: int"""
    before, after = zip(*(row[8:].split("|") for row in stub.split("\n")))
    found = stubs.BlankDeadBranches("\n".join(map(str.rstrip, before)), (3, 14, 0), "linux")
    assert found.split("\n") == ["if 1:", *after[1:]]
    assert stubs.BlankDeadBranches("if sys.platform == (", (3, 14, 0), "linux") == "if sys.platform == ("


def test_what_only_an_older_version_has_is_left_where_that_counts_too():
    stub = "if sys.version_info < (3, 12):\n a: int\nif sys.version_info >= (3, 14):\n b: int\nelse:\n b: str"
    found = stubs.BlankDeadBranches(stub, (3, 14, 0), "linux", older_versions=[(3, 11)])
    assert found == "if 1:\n a: int\nif 1:\n b: int\n\n"


@pytest.mark.parametrize("before, after", [
    ("if (sys.platform ==  # why\n'win32'):\n a: int\n# c\nelse:  # d\n b: (\nint)\nc: int", "if 1:\n\n\n\n\n b: (\nint)\nc: int"),
    ("if sys.platform == 'win32': a: int\nelse:\n b: int", "if 1:\n\n b: int"),
    ("if sys.platform == 'linux': a: int\nelse:\n b: int", None),
    ("if sys.platform == 'linux':\n a: int\nelif OTHER:\n b: int", None),
    ("'''\nif sys.platform == 'win32':\n a: int\n'''", None),
    ("def f():\n if sys.platform == 'win32':\n  a: int", None),
    ("if sys.platform == 'win32':\n a: int\nb = = 1", None),
], ids=["broken rows", "dead in its row", "live in its row", "undecided", "in a string", "in a def", "syntax error"])
def test_branches_are_found_however_a_stub_is_laid_out(before, after):
    assert stubs.BlankDeadBranches(before, (3, 14, 0), "linux") == (after or before)


def test_two_writes_never_share_a_time(tmp_path):
    path, times = tmp_path / "a.py", set()
    for number in range(5):
        path.write_text(str(number))
        os.utime(path, (1, 1))
        times.add(location.CreateFromFilename(str(path)).GetLastModificationTime())
    assert len(times) == 5 and min(times) > 1


@pytest.mark.parametrize("seconds", [0, 1, 2])
def test_a_file_from_a_reproducible_image_counts_as_present(monkeypatch, seconds):
    monkeypatch.setattr(os, "stat", lambda path: os.stat_result([seconds] * 10))
    assert location.CreateFromFilename("/image/a.py").GetLastModificationTime() > location.kStandInTime


@pytest.mark.parametrize("before, after, has_changed", [
    ({}, {"st_size": 11}, True), ({}, {"st_ctime": 1e9 + 1}, True), ({"st_dev": 44}, {"st_dev": 44, "st_ctime": 1e9 + 1}, False)],
    ids=["another size in the same second", "another second", "looked at again by KDE"])
def test_when_a_file_has_changed(monkeypatch, before, after, has_changed):
    def time_of(**status):
        status = {"st_dev": 45, "st_size": 10, "st_mtime": 1e9, "st_ctime": 1e9} | status
        monkeypatch.setattr(os, "stat", lambda path: types.SimpleNamespace(**status))
        return location.CreateFromFilename("/far/a.py").GetLastModificationTime()
    mounts = "43 36 0:45 / /a rw - fuse.sshfs here: rw\n50 32 0:44 / /b rw - fuse.kio-fuse kio-fuse rw\n"
    monkeypatch.setattr(location, "open", lambda *args, **options: io.StringIO(mounts), raising=False)
    location._HasChangeTimes.cache_clear()
    assert (time_of(**before) != time_of(**after)) == has_changed
    location._HasChangeTimes.cache_clear()


def test_only_folders_that_may_have_changed_are_listed_again(tmp_path, monkeypatch):
    def put(name, changed=0.5):
        (tmp_path / name).parent.mkdir(parents=True, exist_ok=True)
        (tmp_path / name).touch()
        for folder in (tmp_path / name).parents[:name.count("/")]:
            os.utime(folder, (changed, changed))

    def find():
        listed.clear()
        listings.Renew()
        return {os.path.relpath(path, tmp_path / "top") for path in listings.FindSources(str(tmp_path / "top"))}

    listed, list_folder = [], os.scandir
    monkeypatch.setattr(os, "scandir", lambda path: listed.append(os.path.basename(path)) or list_folder(path))
    monkeypatch.setattr(folders, "kListedAnyway", 0)
    put("top/a/one.py")
    put("top/b/two.py")
    put("other/three.py")
    (tmp_path / "top/b/link").symlink_to(tmp_path / "later")
    put("top/b/two.py")
    listings = folders.CListings()
    listings.FindSources(str(tmp_path / "top"))
    assert (find(), listed) == ({"a/one.py", "b/two.py"}, ["b"])  # a link's target may come and go unseen
    put("later/four.py")
    assert find() == {"a/one.py", "b/two.py", "b/link/four.py"}
    (tmp_path / "top/a").rename(tmp_path / "away")
    (tmp_path / "other").rename(tmp_path / "top/a")
    put("top/a/three.py")
    assert find() == {"a/three.py", "b/two.py", "b/link/four.py"}
    now = int(time.time())  # where times are whole seconds, two changes may have the same
    put("top/a/five.py", now)
    assert "a/five.py" in find()
    put("top/a/six.py", now)
    assert "a/six.py" in find()
    (tmp_path / "top/a/seven.py").touch()
    (tmp_path / "later/eight.py").touch()
    listings.Renew(str(tmp_path / "later/eight.py"))
    assert "b/link/eight.py" in {os.path.relpath(path, tmp_path / "top") for path in listings.FindSources(str(tmp_path / "top"))}
