"""Where the installation and its companions lie, and what it can do."""
import os

kInstallationDir = os.path.dirname(os.path.dirname(os.path.realpath(__file__)))
kPackagesDir = os.path.dirname(os.path.abspath(__file__))  # the built tree, which holds the library

kDisableGui = False  # there are editor buffers
kAvailRemoteSupport = False


def GetVexaFilename(name):
    """The full path of a file given relative to the installation."""
    return os.path.join(kInstallationDir, name)


def GetUserCacheDir():
    """The folder that tools/toolchain uses too."""
    caches = os.environ.get("XDG_CACHE_HOME") or os.path.expanduser("~/.cache")
    return os.environ.get("VEXA_CACHE") or os.path.join(caches, "vexa")


def GetTypeshedDir():
    laid_out = os.path.join(GetUserCacheDir(), "typeshed/root/usr/lib/python3/dist-packages/mypy/typeshed")
    return os.environ.get("VEXA_TYPESHED") or laid_out
