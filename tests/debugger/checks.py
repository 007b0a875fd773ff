"""For the scripts that run in other interpreters, from Python 2.6 on, where there is no pytest."""
import sys
import traceback

checks = []


def check(function):
    checks.append(function)


def same(found, wanted, note=""):
    assert found == wanted, "%s\n  found %r\n wanted %r" % (note, found, wanted)


def run_checks():
    """In their order. Says "all held", or which failed and how, and ends the process."""
    failed = 0
    for function in checks:
        try:
            function()
        except Exception:
            failed += 1
            print(function.__name__)
            traceback.print_exc(file=sys.stdout)
    print("%d failed" % failed if failed else "all held")
    sys.exit(bool(failed))
