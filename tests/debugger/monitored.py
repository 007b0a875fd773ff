"""Drives one of the monitoring modules as a debug server does, in the interpreter that runs this: MODULE FOLDER.

Every check has a module object of its own. FOLDER is where the debugged program lies."""
import _thread
import contextlib
import gc
import importlib
import io
import os
import signal
import sys
import threading
import types
import weakref

from checks import check, run_checks, same

MODULE, FOLDER = sys.argv[1:3]
GEN = MODULE == "eventsentrygen"
EVENTS = {name: getattr(sys.monitoring.events, name) for name in ("LINE", "PY_START", "PY_RETURN", "PY_YIELD", "PY_RESUME")}
package = sys.modules["tserver"] = types.ModuleType("tserver")
package.__path__ = sys.path


def plain(function):
    """A check of what only eventsentry does."""
    return GEN or check(function)


def generated(function):
    return GEN and check(function)


def fails(kind, text, function, *arguments, **named):
    try:
        result = function(*arguments, **named)
    except kind as error:
        assert text in str(error), f"{error!r} says nothing of {text!r}"
    else:
        raise AssertionError(f"{result!r}, not {kind.__name__}: {text}")


def load():
    sys.modules.pop("tserver." + MODULE, None)
    return importlib.import_module("tserver." + MODULE)


def program(name, text):
    """A module of the debugged program."""
    path = os.path.join(FOLDER, name)
    with open(path, "w") as file:
        file.write(text)
    module = types.ModuleType(name)
    exec(compile(text, path, "exec"), module.__dict__)
    return module


def code(name="user.py", text="pass"):
    return compile(text, os.path.join(FOLDER, name), "exec")


def drop_code(codes):
    """Free-threaded interpreters let go of code only when they collect."""
    del codes[0]
    if "t" in sys.abiflags:
        gc.collect()


@contextlib.contextmanager
def watching(callbacks):
    monitoring = sys.monitoring
    monitoring.use_tool_id(0, "checks")
    for name, callback in callbacks.items():
        monitoring.register_callback(0, EVENTS[name], callback)
    monitoring.set_events(0, sum(EVENTS[name] for name in callbacks))
    monitoring.restart_events()
    try:
        yield
    finally:
        monitoring.set_events(0, 0)
        for name in callbacks:
            monitoring.register_callback(0, EVENTS[name], None)
        monitoring.free_tool_id(0)


@contextlib.contextmanager
def log_of(m, domains):
    log = io.StringIO()
    m.set_dprintf_file(log, -1, 0)
    m.set_dprintf_mask(domains)
    yield log
    m.set_dprintf_file(None, -1, 0)


# --- the module

@check
def event_ids_and_constants():
    m = load()
    same([m.kPyLineEventId, m.kPyStartEventId, m.kPyReturnEventId, m.kPyYieldEventId, m.kPyResumeEventId],
         list(EVENTS.values()))
    same([m.kLogOther, m.kLogSecondMonitoringCallbacks, m.kVexaShellPathname], [1, 512, 5])
    same(m.get_dprintf_mask(), 0 if GEN else 84)


@check
def arguments_are_bound_by_the_same_rules_everywhere():
    m = load()
    kind, reset, get = m.GetPathnameKind, m.reset, m.CPerFile.GetPerFile
    same([kind("a"), kind(pathname="a"), get("a") is get(pathname="a", create=False)], [0, 0, True])
    for message, function, positions, names in [
            ("argument has both a positional value and a keyword value", kind, ["a"], {"pathname": "a"}),
            ("argument has both a positional value and a keyword value", get, ["a", True, 3], {"create": True, "x": 1}),
            ("argument is missing", kind, [], {"path": "a"}),
            ("argument is missing", get, [], {}),
            ("Excess keyword arguments passed to function", reset, [1], {"flag": 1}),
            ("Excess positional arguments passed to function", reset, [1], {}),
            ("Excess positional arguments passed to function", m.UpdateThisProcessPid, [1], {})]:
        fails(TypeError, message, function, *positions, **names)
    fails(TypeError, "expected CPerFile, got <class 'int'>", m.CPerFile.UpdateChecksum, 5)


@plain
def constructors_and_older_functions_complain_as_the_interpreter_does():
    m = load()
    for message, function, arguments in [
            ("set_dprintf_file() takes exactly 3 arguments (1 given)", m.set_dprintf_file, [None]),
            ("missing required argument 'pathname'", m.lookup_canonical_pathname, []),
            ("'str' object cannot be interpreted as an integer", m.set_dprintf_mask, ["1"]),
            ("CPerCodeObject.__init__() takes exactly 2 arguments (1 given)", m.CPerCodeObject, [code()])]:
        fails(TypeError, message, function, *arguments)
    fails(OverflowError, "signed integer is greater than maximum", m.set_dprintf_mask, 1 << 32)


@generated
def types_of_arguments_are_tested():
    m = load()
    for message, function, arguments in [
            ("expected int, got <class 'float'>", m.AddToThreadStateTracing, [1.0]),
            ("expected str, got <class 'int'>", m.GetPathnameKind, [5]),
            ("expected str | None, got <class 'int'>", m.lookup_canonical_pathname, ["a", 5]),
            ("expected dict, got <class 'list'>", m.SetInternalPathnameDict, [[]]),
            ("expected int | None, got <class 'float'>", m.GetNonInternalFrame, [1.5]),
            ("expected bool, got <class 'int'>", m.CPerFile.GetPerFile, ["a", 1]),
            ("expected int | None, got <class 'str'>", m.CPerThread.GetPerThread, ["1"]),
            ("expected bool, got <class 'int'>", m.CPerCodeObject._GetPathnameToUse, [code(), None, 1]),
            ("expected bool, got <class 'int'>", m.CInitialCallback, [1, print, 0]),
            ("expected CPerThread, got <class 'int'>", m._CPerThreadTssCache.Store, [5])]:
        fails(TypeError, message, function, *arguments)


@generated
def attributes_of_module_and_classes_are_final():
    m = load()
    names = [name for name in dir(type(m)) if not name.startswith("__")]
    same((len(names), [name for name in names if name in vars(m) or not hasattr(m, name)]), (73, []))
    fails(AttributeError, "", setattr, m, "kLogCore", 5)
    same((m.win32, m.reset.__name__, m.reset.__doc__, m.CPerFile.GetPerFile.__name__),
         (None, "reset", "", "CPerFile_GetPerFile"))
    final = "The final attribute '%s' is already set: "
    for cls, name in [(m.CPerFile, "GetPerFile"), (m.CPerThread, "_CCleanupSupport"), (m.CPerThread, "__init__"),
                      (m._CCanonicalPathnameMgr, "kNotFoundTtlSeconds")]:
        fails(AttributeError, final % name, setattr, cls, name, None)
        fails(AttributeError, final % name, delattr, cls, name)
    second = m.CInitialCallback(1, print, False)
    fails(AttributeError, final % "_fSecondCallback", setattr, second, "_fSecondCallback", None)
    registry = m.CPerFile._fPerFileDict = {}
    same(m.CPerFile.GetPerFile("a"), registry["a"])
    fails(AttributeError, "", setattr, registry["a"], "_fPerFileDict", {})
    del m.CPerFile._fPerFileDict, registry["a"].fChecksum
    fails(AttributeError, "Attribute error", getattr, m.CPerFile, "_fPerFileDict")
    fails(AttributeError, "Attribute error", getattr, registry["a"], "fChecksum")


@check
def what_the_ide_may_use_keeps_its_name():
    m = load()
    names = {m.CPerThread: """
        fOuterMostFrame fStopFrame fDontStopLinenoRange fReturnFrame fStopAtNextLine fSteppingEventsNeeded fCheckSuspendLock
        fExitingWithException fSuspendLock fThreadName fSteppingCodeObjects fDebugPolicy"""}
    if GEN:
        names[m._CCanonicalPathnameMgr] = """
            fByName fByUniqueFileno fByChecksum fNotFoundCache fChecksumCallback
            _AbsPath _Stat _PrunePycPyo _GetWindowsLongPathName _GetUniqueFileno"""
    same([name for cls in names for name in names[cls].split() if not hasattr(cls, name)], [])


@plain
def failures_name_their_way_in_the_log():
    m = load()
    for wanted, function, arguments in [
            (["GetPathnameKind_direct", "GetPathnameKind"], m.GetPathnameKind, [5]),
            (["IsInternalFrame"], m.IsInternalFrame, []),
            (["CPerThread_GetPerThread_direct()"], m.CPerThread.GetPerThread, ["1"]),
            (["CPerFile_GetPerFile()"], m.CPerFile.GetPerFile, []),
            (["CPerCodeObject_GetPerCodeObject_direct()"], m.CPerCodeObject.GetPerCodeObject, [5])]:
        with log_of(m, m.kLogInternalFailures) as log:
            fails(TypeError, "", function, *arguments)
        same([line[13:] for line in log.getvalue().splitlines() if line.startswith("Exception in ")], wanted)
        assert "TypeError" in log.getvalue()


@check
def what_the_server_puts_into_registries_is_not_taken_for_state():
    m = load()
    m.CPerThread._fPerThreadDict[threading.get_ident()] = 5
    fails(TypeError, "expected CPerThread, got <class 'int'>", m.CPerThread.GetPerThread)
    if GEN:
        user = code()
        m.CPerCodeObject._fCodeObjectExtraIndex = -1
        m.CPerCodeObject._fPerCodeObjectDict[weakref.ref(user)] = 5
        fails(TypeError, "expected CPerCodeObject | None, got <class 'int'>", m.CPerCodeObject.GetPerCodeObject, user)
        fails(TypeError, "expected _Zolt_Module instance", getattr, type(m)("another"), "kLogCore")


@check
def nothing_is_kept_alive():
    """Module object, code, files and threads go when nobody holds them.

    Once there has been a thread, free-threaded 3.13 keeps code and modules for good."""
    m = load()
    m.CPerThread.GetPerThread()
    codes = [code()]
    state = m.CPerCodeObject.GetPerCodeObject(codes[0])
    drop_code(codes)
    count = len(gc.get_referrers(state))
    same(count <= 1, True)
    if GEN:
        gone = weakref.ref(m)
        m.reset()
        del m, state, sys.modules["tserver." + MODULE], package.eventsentrygen
        gc.collect()
        same(gone(), None)


# --- files

@check
def files_have_one_name():
    m = load()
    path = os.path.join(FOLDER, "one.py")
    open(path, "w").close()
    for link in (os.link, os.symlink):
        link(path, os.path.join(FOLDER, link.__name__ + ".py"))
    same([m.get_canonical_pathname(path), m.get_canonical_pathname(os.path.join(FOLDER, "link.pyc")),
          m.lookup_canonical_pathname(os.path.join(FOLDER, "symlink.py"))], [path] * 3)
    same([m.get_canonical_pathname(name) for name in ("<string>", "", "<frozen os>")], [None, None, "<frozen os>"])
    copy = os.path.join(FOLDER, "copy.py")
    m.register_canonical_pathname(os.path.join(FOLDER, "original.py"), "sum")
    same(m.lookup_canonical_pathname(copy, "sum"), os.path.join(FOLDER, "original.py"))
    same(m.register_canonical_pathname(copy, "sum"), os.path.join(FOLDER, "original.py" if GEN else "copy.py"))


@check
def saved_files_are_known_by_their_links():
    """Editors put another file in the place of the one that was loaded."""
    m = load()
    path, link, new = (os.path.join(FOLDER, name) for name in ("saved.py", "saved_link.py", "new"))
    os.symlink(path, link)
    for find in m.get_canonical_pathname, m.get_canonical_pathname, m.lookup_canonical_pathname:
        open(new, "w").close()
        os.replace(new, path)
        same((find(link), find(path)), (link, link))


@check
def what_was_missing_a_moment_ago_is_not_looked_for():
    m = load()
    path, link = (os.path.join(FOLDER, name) for name in ("there.py", "there_link.py"))
    open(path, "w").close()
    same((m.get_canonical_pathname(path), m.lookup_canonical_pathname(link)), (path, None))
    os.symlink(path, link)
    same(m.lookup_canonical_pathname(link), None)


@check
def numbers_of_files_are_used_again():
    m = load()
    old, new, link = (os.path.join(FOLDER, name) for name in ("old.py", "new.py", "new_link.py"))
    open(old, "w").close()
    same(m.get_canonical_pathname(old), old)
    os.rename(old, new)                 # as if the file system had given a new file the old one's number
    os.symlink(new, link)
    same([m.get_canonical_pathname(path) for path in (new, link, old)], [new, new, old])


@check
def files_that_join_another_by_checksum_are_known_by_their_links():
    m = load()
    here, link = (os.path.join(FOLDER, name) for name in ("here.py", "here_link.py"))
    open(here, "w").close()
    os.symlink(here, link)
    m.register_canonical_pathname("/elsewhere.py", "sum")
    same(m.register_canonical_pathname(here, "sum"), m.lookup_canonical_pathname(link))


@generated
def names_stay_relative_in_a_folder_that_is_gone():
    m = load()
    here, gone = os.getcwd(), os.path.join(FOLDER, "gone")
    os.mkdir(gone)
    os.chdir(gone)
    os.rmdir(gone)
    try:
        same(m.CPerCodeObject.GetPerCodeObject(compile("pass", "page.html", "exec")).fPathnameToReport, "page.html")
    finally:
        os.chdir(here)


@generated
def names_of_windows():
    m = load()
    manager, platform = m._gCanonicalPathnameMgr, sys.platform
    sys.platform = "win32"
    try:
        same([manager._GetAbsnameForCanonical(name) for name in ("C:/A\\b.PYC", "\\\\Server\\Share/x.py", "//?/C:")],
             ["c:\\a\\b.py", "\\\\server\\share\\x.py", "\\\\?\\c:"])
        same([manager._IsObviousAbsPathname(name) for name in ("\\\\server\\share", "C:a.py", "/a.py", "")], [False] * 4)
        m.SetInternalPathnameDict({"c:\\a.py": 1})
        same(m.IsInternalPathname("C:\\A.py"), True)
    finally:
        sys.platform = platform


@check
def checksums_group_files():
    m = load()
    sums = {"a": "1", "b": "1"}
    m.set_checksum_callback(sums.get)
    a, b, c = map(m.CPerFile.GetPerFile, "abc")
    same((m.CPerFile.GetPerFileSetForChecksum("1"), c.fChecksum), ({a, b}, None))
    sums["a"] = "2"
    a.UpdateChecksum()
    same((list(m.CPerFile._fByChecksum.values()), m.CPerFile.GetAllPerFiles()), ([{b}, {a}], [a, b, c]))

    def broken(pathname):
        raise KeyError(pathname)
    m.set_checksum_callback(broken)
    if GEN:
        fails(KeyError, "d", m.CPerFile.GetPerFile, "d")
    else:
        same(m.CPerFile.GetPerFile("d").fChecksum, None)


@check
def callbacks_that_fail_leave_the_object():
    m = load()
    made = []

    def fail(new):
        made.append(new)
        raise KeyError("no")
    m.CPerFile.SetNewPerFileCreatedCallback(fail)
    m.CPerCodeObject.SetNewPerCodeObjectCreatedCallback(fail)
    m.CPerThread.SetNewPerThreadCreatedCallback(fail)
    for get, key in [(m.CPerFile.GetPerFile, "a"), (m.CPerCodeObject.GetPerCodeObject, compile("1", "<x>", "exec")),
                     (m.CPerThread.GetPerThread, None)]:
        fails(KeyError, "no", get, key)
        same(get(key) is made[-1], True)
    same(len(made), 3)


# --- code objects

@check
def pathnames_of_code():
    m = load()
    here, state = os.getcwd(), m.CPerCodeObject.GetPerCodeObject
    os.chdir(FOLDER)
    try:
        for name, reported, canonical in [("/a/Mod.PYC", "/a/Mod.PY", "/a/Mod.PY"), ("<string>", "<string>", None),
                                          ("sub/../m.py", FOLDER + "/m.py", FOLDER + "/m.py"),
                                          ("<frozen os>", "<frozen os>", "<frozen os>")]:
            made = state(compile("pass", name, "exec"))
            same((made.fPathnameToReport, made.fCanonicalPathname), (reported, canonical))
        os.mkdir("next")
        os.chdir("next")
        open("m.py", "w").close()
        same(state(compile("pass", "sub/../m.py", "exec")).fPathnameToReport, FOLDER + "/next/m.py")
    finally:
        os.chdir(here)
    state(compile("pass", "/a/\udcff.py", "exec"))  # a name that isn't valid Unicode fails nobody's events


@check
def frozen_code_gets_its_file_from_its_frame():
    m = load()
    frozen = compile("import sys; frame = sys._getframe()", "<frozen x>", "exec")
    state = m.CPerCodeObject.GetPerCodeObject(frozen)
    same((state.fCanonicalPathname, state.fIsInternal), ("<frozen x>", False))
    m.SetInternalPathnameDict({"/lib/x.py": 1})
    scope = {"__file__": "/lib/x.pyc"}
    exec(frozen, scope)
    m.CPerCodeObject.GetPerCodeObject(frozen, True, scope["frame"])
    same((state.fPathnameToReport, state.fCanonicalPathname, state.fIsInternal), ("/lib/x.py", "/lib/x.py", True))
    same([file.fCanonicalPathname for file in m.CPerFile.GetAllPerFiles() if state in file.fKnownPerCodeObjects],
         ["/lib/x.py"])
    scope["__file__"] = "/lib/y.py"
    m.CPerCodeObject.GetPerCodeObject(frozen, True, scope["frame"])
    same(state.fCanonicalPathname, "/lib/x.py", "known for good:")


@check
def state_goes_with_its_code():
    """Also when the interpreter takes the code of two files for equal."""
    m = load()
    codes = [code("one.py"), code("two.py")]
    states = [m.CPerCodeObject.GetPerCodeObject(one) for one in codes]
    files = [m.CPerFile.GetPerFile(state.fCanonicalPathname) for state in states]
    same((codes[0] == codes[1], states[0] is states[1], len(m.CPerCodeObject._fPerCodeObjectDict)), (True, False, 1))
    drop_code(codes)
    same([len(file.fKnownPerCodeObjects) for file in files], [0, 1])
    same(list(m.CPerCodeObject._fPerCodeObjectDict.values()), [states[1]])
    drop_code(codes)
    same((files[1].fKnownPerCodeObjects, m.CPerCodeObject._fPerCodeObjectDict), (set(), {}))


@check
def state_that_nobody_uses_goes_at_once():
    """Somebody else has been faster, or the server fails. Else it would hear of the code's end, and complain."""
    m = load()
    codes, faster = [code("one.py"), code("two.py")], []
    state = m.CPerCodeObject.GetPerCodeObject
    m.CPerFile.SetNewPerFileCreatedCallback(lambda file: faster.append(state(codes[0])))
    same([state(codes[0])], faster)
    same(m.CPerFile.GetPerFile(faster[0].fCanonicalPathname).fKnownPerCodeObjects, set(faster))
    m.CPerFile.SetNewPerFileCreatedCallback(lambda file: 1 // 0)
    fails(ZeroDivisionError, "", state, codes[1])
    same([weakref.getweakrefcount(one) for one in codes], [1, 0])


@check
def code_from_before_a_reset_is_announced_again():
    m = load()
    old = code()
    state = m.CPerCodeObject.GetPerCodeObject(old)
    state.fEnabledBpLinenos, state.fSteppingEventsNeededCount = {1}, 1
    m.reset()
    announced = []
    m.CPerCodeObject.SetNewPerCodeObjectCreatedCallback(announced.append)
    m.SetInternalPathnameDict({state.fCanonicalPathname: 1})
    m.CInitialCallback(EVENTS["LINE"], print, False).Callback(old, 1)
    same((announced, state.fEnabledBpLinenos, state.fSteppingEventsNeededCount, state.fIsInternal), ([state], None, 0, True))
    same(m.CPerFile.GetAllPerFiles()[0].fKnownPerCodeObjects, {state})


# --- frames

STACK = "import sys\ndef call(function, *arguments):\n    return function(*arguments)\ndef here():\n    return sys._getframe()\n"


@check
def frames_of_the_debugger_are_passed_over():
    m = load()
    user, own = program("user.py", STACK), program("own.py", STACK)
    internal = own.call.__code__.co_filename, run_checks.__code__.co_filename, __file__
    m.SetInternalPathnameDict({m.get_canonical_pathname(path): 1 for path in internal})
    same([m.IsInternalFrame(module.here()) for module in (user, own)], [False, True])
    found = {}

    def ask():
        for back in (None, 0, -3, 1, 2, 3, 1 << 40):
            frame = m.GetNonInternalFrame(back)
            found[back] = frame and frame.f_code.co_name
    #          program        debugger      program      debugger  program
    user.call(own.call, own.call, user.call, own.call, user.call, ask)
    beyond = None if GEN else "call"    # where C keeps 32 bits of it
    same(found, {None: "call", 0: "call", -3: "call", 1: "call", 2: "call", 3: None, 1 << 40: beyond})
    fails(TypeError, "", m.GetNonInternalFrame, "1")


# --- threads

@check
def a_thread_uses_what_the_server_made_for_it():
    m = load()
    ready, go, seen = threading.Event(), threading.Event(), []

    def work():
        ready.set()
        go.wait()
        seen.extend([m.CPerThread.GetPerThread(), m.CPerThread.GetPerThread(threading.get_ident())])
    thread = threading.Thread(target=work)
    thread.start()
    ready.wait()
    made = m.CPerThread.GetPerThread(thread.ident)
    go.set()
    thread.join()
    same(seen, [made, made])
    same((m.CPerThread.GetAllPerThreads(), m.CPerThread.GetPerThread(thread.ident, False)), ([], None))
    if not GEN:
        fails(AttributeError, "", getattr, made, "fThreadId")


@check
def the_server_and_a_new_thread_make_one_state():
    m = load()
    lock, made = threading.Lock, []

    def meanwhile():
        threading.Lock = lock
        made.append(m.CPerThread.GetPerThread(5))
        return lock()
    threading.Lock = meanwhile
    made.append(m.CPerThread.GetPerThread(5))
    same(made, m.CPerThread.GetAllPerThreads() * 2)


@check
def a_thread_is_known_while_its_events_are_on():
    m = load()
    with watching({"PY_START": m.CInitialCallback(EVENTS["PY_START"], lambda *arguments: None, True).Callback}):
        found = []
        for before in (lambda: None), m.reset:
            before()
            found.append((m.CPerThread.GetPerThread(), m.CPerThread.GetAllPerThreads()))
    same([[thread] for thread, _ in found], [known for _, known in found])


@check
def a_thread_is_resumed_after_a_reset():
    m = load()
    known, gone_on = threading.Event(), threading.Event()

    def work():
        m.CPerThread.GetPerThread()
        known.set()
        gone_on.wait()
        m.CPerThread.GetPerThread()

    thread = threading.Thread(target=work)
    thread.start()
    known.wait()
    state = m.CPerThread.GetPerThread(thread.ident)
    with state.fSuspendLock:
        m.reset()
        gone_on.set()
        thread.join()
    same(state.fSuspendLock.locked(), False)


@check
def policy_and_name_are_asked_once():
    m = load()
    asked = []
    thread = m.CPerThread.GetPerThread()
    same((thread.GetDebugPolicy(), thread.FindThreadName(), thread.fThreadName), (1, None if GEN else 0, None))
    m.CPerThread.SetDebugPolicyCallback(lambda ident: asked.append(ident) or 7)
    m.CPerThread.SetGetThreadNameCallback(lambda thread: asked.append(thread) or "main")
    for _ in range(2):
        same((thread.GetDebugPolicy(), thread.FindThreadName(), thread.fThreadName), (7, None if GEN else 0, "main"))
    same(asked, [threading.get_ident(), thread])


@generated
def the_slot_knows_only_its_own_records():
    m = load()
    thread = m.CPerThread.GetPerThread()
    address = thread._fPyTssDataPtr
    fails(ValueError, "", setattr, thread, "_fPyTssDataPtr", 4096)
    thread._fPyTssDataPtr = address
    same(m._CPerThreadTssCache.Get() is thread, True)
    thread._fPyTssDataPtr = 0
    same((m._CPerThreadTssCache.Get(), m.CPerThread.GetPerThread() is thread), (None, True))
    other = load()
    same(other.CPerThread.GetPerThread() is thread, False, "another module object:")


# --- events

@check
def only_lines_with_breakpoints_reach_the_server():
    m = load()
    heard = []
    user = program("user.py", "def add(a, b):\n    total = a + b\n    return total\n\ndef work():\n    add(1, 2)\n    add(3, 4)\n")
    m.SetInternalPathnameDict({m.get_canonical_pathname(__file__): 1})
    m.CPerCodeObject.SetNewPerCodeObjectCreatedCallback(lambda new: setattr(new, "fEnabledBpLinenos", {3, 7}))
    callbacks = {name: m.CInitialCallback(event, lambda code, *rest, name=name: heard.append((name, *rest)), True)
                 for name, event in EVENTS.items()}
    with watching({name: callback.Callback for name, callback in callbacks.items()}):
        user.work()
        m.CPerCodeObject.GetPerCodeObject(user.add.__code__).fReturnEventsNeededCount = 1
        user.add(1, 1)
    same([event[:2] if event[0] == "LINE" else (event[0], event[2]) for event in heard],
         [("LINE", 3), ("LINE", 7), ("LINE", 3), ("LINE", 3), ("PY_RETURN", 2)])


@plain
def a_failing_server_disturbs_nobody():
    m = load()
    reported = io.StringIO()
    fail = m.CInitialCallback(EVENTS["LINE"], lambda *arguments: 1 // 0, False)
    with contextlib.redirect_stderr(reported):
        try:
            raise KeyError("the program's own")
        except KeyError as error:
            same((fail.Callback(code(), 1), sys.exc_info()[1]), (None, error))
    assert "\nZeroDivisionError: " in reported.getvalue(), reported.getvalue()


@check
def the_server_may_go_during_an_event():
    """The interpreter doesn't hold a callback while it calls it."""
    m = load()
    waiting, gone, ended = (threading.Semaphore(0) for _ in range(3))
    m.CPerThread.GetPerThread()
    m.CPerThread.SetNewPerThreadCreatedCallback(lambda thread: waiting.release() or gone.acquire())
    user = program("left.py", "def work(ended):\n    ended.release()\n")
    with watching({"PY_START": m.CInitialCallback(EVENTS["PY_START"], lambda *arguments: None, False).Callback}):
        _thread.start_new_thread(user.work, (ended,))
        waiting.acquire()
    others = [m.CInitialCallback(0, None, False) for _ in range(9)]  # where it was
    gone.release()
    same((ended.acquire(timeout=20), len(others)), (True, 9))


@check
def what_signals_raise_reaches_the_program():
    """Ctrl-C, and a handler of the program's own, while the debug server works or has the thread parked."""
    if "EMULATED_PYTHON" in os.environ:  # an emulator can take no signals once there have been threads
        return
    m = load()
    signal.signal(signal.SIGINT, signal.default_int_handler)  # a process in the background may begin with it ignored
    signal.signal(signal.SIGALRM, lambda *_, flag=False: {}["late"])
    thread = m.CPerThread.GetPerThread()
    thread.fSuspendLock.acquire()
    thread.fCheckSuspendLock = True
    for number, wanted, parked in [(signal.SIGINT, KeyboardInterrupt, False), (signal.SIGALRM, KeyError, False),
                                   (signal.SIGALRM, KeyError, True)]:
        initial = m.CInitialCallback(EVENTS["LINE"], lambda *arguments: os.kill(os.getpid(), number) or sum(range(9)), False)
        initial.fAnySuspendThread = parked
        signal.setitimer(signal.ITIMER_REAL, 0.1 * parked)
        try:
            initial.Callback(code(), 1)
        except wanted:
            continue
        raise AssertionError("swallowed")


run_checks()
