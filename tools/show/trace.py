"""FILE [LINE ...]: runs the file; shows each stop at these lines (or at every line), with the variables"""
import codecs
import collections
import contextlib
import gc
import io
import itertools
import linecache
import os
import signal
import sys
import types

LONGEST = 60
LIBRARY = (os.path.dirname(os.__file__), "<frozen ")
BRACKETS = {list: "[]", tuple: "()", set: "{}", dict: "{}", frozenset: ("frozenset({", "})")}
VIEWS = [view() for table in ({}, collections.OrderedDict()) for view in (table.keys, table.values, table.items)]
BRACKETS.update((type(like), (type(like).__name__ + "([", "])")) for like in (collections.deque(), *VIEWS))


def describing_class(value):
    """The nearest whose repr() can be asked for. The program's own may want a lock that is held at the stop, and that of
    a Counter goes through all of it."""
    for kind in type(value).__mro__:
        code = getattr(getattr(kind.__repr__, "__wrapped__", kind.__repr__), "__code__", None)
        is_programs = code and not code.co_filename.startswith(LIBRARY) and "-packages/" not in code.co_filename
        if kind in BRACKETS or not is_programs and not issubclass(kind, (list, set, dict)):
            return kind


def attributes(value):
    """What it has stored, its private ones last. It isn't asked itself, since it may have a __getattr__."""
    found = {}
    for name, member in (item for kind in type(value).__mro__ for item in vars(kind).items()):
        with contextlib.suppress(AttributeError):                   # it isn't set yet
            if type(member) is types.MemberDescriptorType:
                found[name] = member.__get__(value)
            elif name == "__dict__" and type(member) is types.GetSetDescriptorType:
                found.update(member.__get__(value))
    return dict(sorted(found.items(), key=lambda entry: type(entry[0]) is str and entry[0].startswith("_")))


def pieces(value, around=()):
    """What repr() makes of a value, bit by bit: it may be long, or hold long ones, and only its beginning is shown."""
    if type(value) is types.MethodType:
        value = value.__func__              # which says as much, and doesn't ask the object for its repr()
    elif type(value) in (str, bytes, bytearray):
        value = value[:LONGEST]
    elif type(value) is types.MappingProxyType:     # it would ask the mapping behind it, which may be the program's own
        yield "mappingproxy("
        yield from pieces(*gc.get_referents(value), around)
        yield ")"
        return
    kind = describing_class(value)
    if kind is not type(value) and (kind in BRACKETS or kind.__repr__ is object.__repr__):
        yield type(value).__name__ + " "
        if kind not in BRACKETS:
            value, kind = attributes(value), dict
    opening, closing = BRACKETS.get(kind, ("", ""))
    if not opening or not kind.__len__(value):
        yield kind.__repr__(value)
    elif id(value) in around:
        yield opening + "..." + closing
    else:
        entries = dict.items(value) if kind is dict else zip(kind.__iter__(value))
        for entry in list(itertools.islice(entries, LONGEST)):      # other threads may change it meanwhile
            for separator, part in zip((opening, ": "), entry):
                yield separator
                yield from pieces(part, (*around, id(value)))
            opening = ", "
        yield ",)" if kind is tuple and len(value) == 1 else closing


def shorten(value):
    text = ""
    try:
        for piece in pieces(value):
            text += piece
            if len(text) > LONGEST:
                return text[:LONGEST - 3] + "..."
    except Exception as error:
        return "<%s in repr()>" % type(error).__name__
    return text


def message(error):
    try:
        return str(error)
    except Exception as failure:
        return "<%s in str()>" % type(failure).__name__


def flush():
    """Writes out what the program has printed, whatever it has made of its streams. One of its own classes is left alone:
    it may hold a lock at the stop."""
    for name in "stdout", "stderr", "__stdout__":
        stream = getattr(sys, name, None)
        try:
            if isinstance(stream, (io.TextIOWrapper, codecs.StreamWriter)):
                stream.flush()
        except BrokenPipeError:
            raise
        except Exception:  # it is closed, detached, or writing just now
            pass


def show(kind, frame, value):
    rows = []
    if kind == "exception":                 # reported where it is caught: shown where it was raised
        traceback = value[2]
        while traceback and traceback.tb_next:
            traceback = traceback.tb_next
        frame = traceback.tb_frame if traceback else frame
        rows.append("%s: %s" % (value[0].__name__, message(value[1])))
    path, line, code = frame.f_code.co_filename, frame.f_lineno, frame.f_code
    rows.append("%s:%d %s  %s" % (os.path.basename(path), line, code.co_name, linecache.getline(path, line).strip()))
    if code.co_name != "<module>":
        rows += ["    %s = %s" % (name, shorten(local)) for name, local in sorted(frame.f_locals.items())]
    try:
        flush()
        print(*rows, sep="\n", file=out, flush=True)
    except BrokenPipeError:
        if os.getpid() == traced:           # a child goes on: the program may need what it works out
            for child in getattr(sys.modules.get("multiprocessing"), "active_children", list)():
                child.kill()                # nobody will ever ask it for anything
            os._exit(128 + signal.SIGPIPE)


def trace(file, *lines):
    path = os.path.abspath(file)

    passing = None                          # the exception that was shown last: it stops in each frame that it leaves

    def stopped(kind, frame, value):
        nonlocal passing
        if lines:
            show(kind, frame, value)
            return "continue_run"
        own = frame.f_code.co_filename == path
        if kind == "exception":
            if id(value[1]) != passing:
                show(kind, frame, value)
            passing = id(value[1])
        elif own and kind == "line" and frame.f_lineno:     # an empty file has a line 0
            show(kind, frame, value)
            passing = None
        return "step_into" if own else "step_out"

    server = debugserver.DebugServer(stopped)
    # What only the library calls, as a thread's function, is never stepped into.
    server.set_breaks(path, map(int, lines) if lines else range(1, len(linecache.getlines(path)) + 1))
    try:
        return server.run(path, stop_at_once=not lines)
    except SyntaxError as error:
        return "vexa: Line %s of %r: %s" % (error.lineno, file, error.msg)


def find_interpreter(file, debugger):
    """That of the nearest environment, whose packages the program may need; or else the user's; or else ours."""
    import subprocess
    from pysource import environments, pyconfig
    from show import common
    path, _, repository = common.find_project_of(file)
    own = next(folder for folder in path.parents if folder == repository or environments.FindEnvironmentIn(folder))
    environment, of_parts = environments.FindEnvironments(os.path.realpath(own))
    found = [environment] if environment else list(of_parts.values())
    # It may also lie beside several projects that have theirs.
    python = found[0].GetPython() if len(found) == 1 else pyconfig.FindUsersInterpreter() or sys.executable
    load = "import sys; sys.path.insert(0, sys.argv[1]); import runwatch"
    try:
        # Python 2 has no -I, and can't run this file either.
        subprocess.run([python, "-IS", "-c", load, debugger], capture_output=True, check=True)
    except (OSError, subprocess.CalledProcessError):
        print("vexa: %r can't be traced, so the program runs without its packages" % python, file=sys.stderr)
        return sys.executable
    return python


def main(file, *lines):
    """Runs this file in a fresh interpreter, where the program's imports can't find our modules."""
    import config
    from pysource import sourcefiles
    from show import common
    sourcefiles.ReadSource(file)  # says what is wrong with it
    for line in lines:
        common.line_number(line, file)
    tools, build = os.path.dirname(os.path.dirname(os.path.abspath(__file__))), os.path.dirname(config.kPackagesDir)
    theirs = os.environ.pop("PROGRAMS_PATH", "").split(os.pathsep)
    os.environ["PYTHONPATH"] = os.pathsep.join(filter(None, theirs))  # an empty one would be the current folder
    debugger = os.path.join(build, "debugger")
    python = find_interpreter(file, debugger)
    os.execv(python, [python, __file__, os.path.join(os.path.dirname(tools), "host", "debug"), debugger, file, *lines])


if __name__ == "__main__":
    sys.path[:0] = sys.argv[1:3]
    try:
        import debugserver                  # here it is imported at once, whatever Python 3.15 is told
    finally:
        del sys.path[:2]
    out = open(os.dup(1), "w", encoding=sys.stdout.encoding, errors="backslashreplace")  # the program may close its own
    traced = os.getpid()
    try:
        status = trace(*sys.argv[3:])
        flush()
    except BrokenPipeError:  # who reads may stop early, as head does
        os.dup2(os.open(os.devnull, os.O_WRONLY), 1)
        status = 128 + signal.SIGPIPE
    sys.exit(status)
