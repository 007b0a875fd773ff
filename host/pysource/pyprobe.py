"""What an interpreter says of itself. Run as a script by the one that is analysed, so it must suit any Python 3."""
import builtins
import os
import site
import sys


def Describe():
    library = os.path.dirname(os.__file__)
    own = [library] + [folder for folder in sys.path if os.path.basename(folder) == "lib-dynload"]
    behind = sys.path[sys.path.index(library):] if library in sys.path else []  # before it: the script's, PYTHONPATH
    if site.ENABLE_USER_SITE and site.USER_SITE not in behind:
        behind.insert(0, site.USER_SITE)  # it is on the path once something has been installed there
    return {
        "version": tuple(sys.version_info[:3]),
        "platform": sys.platform,
        "library": own,
        "site": [folder for folder in behind if folder not in own and os.path.isabs(folder)],
        "modules": list(sys.builtin_module_names),
        "names": [name for name in dir(builtins) if name != "_"],
        "classes": [name for name, value in vars(builtins).items()
                    if isinstance(value, type) and value.__name__ == name and not name.startswith("_")],
    }


if __name__ == "__main__":
    print(ascii(Describe()))
