"""Calls the functions of the debugger's support library in the interpreter that runs this, from Python 2.6 on."""
from __future__ import print_function

import ctypes
import os
import sys
import tempfile
import threading
import weakref
from ctypes import POINTER, byref, c_char_p, c_int, c_uint32, c_void_p, py_object

from checks import check, run_checks, same

VERSION = sys.version_info[:2]
library = ctypes.PyDLL(sys.argv[1])


def native(name, result, *arguments):
    function = getattr(library, name)
    function.restype, function.argtypes = result, arguments
    return function


def text(pathname):
    return pathname.encode("ascii")


# ----------------------------------------------------------------------------------------------------------------------
# The binding.

get_tstate = ctypes.pythonapi.PyThreadState_Get
get_tstate.restype = c_void_p


@check
def binding_is_logged_and_can_be_refused():
    same(native("XPy_SetDPrintfFile", c_int, py_object, c_int, c_void_p)(sys.stdout, -1, None), 0)  # not bound yet
    log_file = tempfile.TemporaryFile()
    native("XPy_SetDPrintfNativeFile", c_int, c_int, c_void_p)(log_file.fileno(), None)
    same(library.XPy_DbgSetFailOnImport(1), 0)
    try:
        library.XPy_Initialize()
    except ImportError as error:
        same(str(error), "Unable to init XPy")
    else:
        raise AssertionError("bound")
    same(library.XPy_DbgSetFailOnImport(0), 1)
    same(library.XPy_Initialize(), 0)
    same((library.XPy_GetMajorVersion(), library.XPy_GetMinorVersion()), VERSION)
    log_file.seek(0)
    written = log_file.read()
    assert written.endswith(b"XPy_InitializeGlobalData() succeeded\n"), written
    assert text("major_version = %d" % VERSION[0]) in written, written
    library.XPy_SetDPrintfNativeFile(-1, None)
    log_file.close()


@check
def references_are_counted():
    class Thing(object):
        pass
    incref, decref = native("XPy_DoIncRef", c_int, c_void_p), native("XPy_DoDecRef", None, c_void_p)
    thing = Thing()
    watch, before = weakref.ref(thing), sys.getrefcount(thing)
    incref(id(thing))
    same(sys.getrefcount(thing), before + 1)
    decref(id(thing))
    same(sys.getrefcount(thing), before)
    if hasattr(sys, "gettotalrefcount"):
        total = sys.gettotalrefcount()
        for _ in range(100):
            incref(id(thing))
        assert sys.gettotalrefcount() - total > 90
        for _ in range(100):
            decref(id(thing))
    address = id(thing)
    incref(address)
    del thing
    assert watch()
    decref(address)
    assert watch() is None
    if VERSION >= (3, 12):
        before = sys.getrefcount(None)
        decref(id(None))
        same(sys.getrefcount(None), before)


@check
def fallbacks_do_what_the_interpreters_functions_do():
    found = py_object()
    pop = native("Backup_PyDict_Pop", c_int, py_object, py_object, POINTER(py_object))
    things = {"a": "kept alive " * 2}
    same(pop(things, "a", byref(found)), 1)
    same((found.value, things), ("kept alive " * 2, {}))
    same(pop(things, "a", byref(found)), 0)
    item = native("Backup_PyDict_GetItemRef", c_int, py_object, py_object, POINTER(py_object))
    same(item({"b": 5}, "b", byref(found)), 1)
    same(found.value, 5)
    same(native("Backup_PyObject_CallOneArg", py_object, py_object, py_object)(len, "abc"), 3)
    same(native("Backup_PyFrame_GetLineNumber", c_int, py_object)(sys._getframe()), sys._getframe().f_lineno)


# ----------------------------------------------------------------------------------------------------------------------
# Frames, threads and code objects.


@check
def frames_are_read():
    frame = sys._getframe()
    for name, wanted in [("back", frame.f_back), ("code", frame.f_code), ("globals", frame.f_globals),
                         ("filename", frame.f_code.co_filename), ("code_name", "frames_are_read")]:
        assert native("get_frame_" + name, py_object, py_object)(frame) is wanted, name
    same(native("get_frame_builtins", py_object, py_object)(frame), frame.f_builtins)
    assert locals()["frame"] is frame  # up to 3.12 this brings the mapping up to date
    same(native("get_frame_locals", py_object, py_object)(frame)["frame"], frame)
    same(native("get_frame_lineno", c_int, py_object)(frame), frame.f_lineno)
    assert native("get_thread_state_frame", py_object, c_void_p)(get_tstate()) is frame
    try:
        iblock = native("get_frame_iblock", c_int, py_object)(frame)
    finally:
        same(iblock, 1 if VERSION < (3, 11) else -1)
    depth = 0
    while frame:
        frame, last, depth = frame.f_back, frame, depth + 1
    same(native("get_stack_depth", c_int, c_void_p)(None), depth)
    outermost = native("is_outermost_frame", c_int, py_object)
    same((outermost(last), outermost(sys._getframe())), (1, 0))

    class Lookalike(object):
        f_back, f_globals, f_locals = None, {"g": 1}, {"l": 2}
    same(outermost(Lookalike()), 1)
    same(native("get_frame_locals", py_object, py_object)(Lookalike()), {"l": 2})


@check
def trace_functions_of_frames():
    def trace(frame, event, argument):
        return trace
    frame = sys._getframe()
    set_trace = native("set_frame_trace", None, py_object, c_void_p)
    borrow = native("borrow_frame_trace", c_void_p, py_object)
    same(borrow(frame), None)
    # Up to 3.9 a frame with a trace function counts its lines itself, from the line where it got it.
    line = (set_trace(frame, id(trace)), frame.f_lineno)[1]
    same(line, frame.f_code.co_firstlineno + 9)
    same((frame.f_trace, borrow(frame)), (trace, id(trace)))
    set_trace(frame, None)
    same(frame.f_trace, None)


@check
def suspended_generators():
    def numbers():
        yield sys._getframe()
    suspended = native("get_frame_suspended_generator", c_int, py_object)
    generator = numbers()
    frame = next(generator)
    same(suspended(frame), 1)
    list(generator)
    same(suspended(frame), 0)


@check
def tracebacks():
    try:
        raise KeyError(1)
    except KeyError:
        raised = sys.exc_info()[2]
    same(native("borrow_traceback_frame", c_void_p, py_object)(raised), id(sys._getframe()))
    same(native("borrow_traceback_next", c_void_p, py_object)(raised), None)


@check
def threads_are_read():
    ident = ctypes.c_ulong(threading.current_thread().ident).value
    same(native("get_thread_state_thread_id", ctypes.c_ulong, c_void_p)(get_tstate()), ident)
    events = []

    def trace(frame, event, argument):
        events.append(frame.f_code.co_name)

    def called():
        pass
    add = native("add_to_thread_state_tracing", None, c_void_p, c_int)
    read = native("get_thread_state_tracing", c_int, c_void_p)
    same(read(get_tstate()), 0)
    sys.settrace(trace)
    same(native("borrow_thread_state_traceobj", c_void_p, c_void_p)(get_tstate()), id(trace))
    add(get_tstate(), 2)
    called()
    same(read(get_tstate()), 2)
    add(get_tstate(), -2)
    called()
    sys.settrace(None)
    same(events.count("called"), 1)


@check
def eval_frame_function():
    generations = [("NoThreadState", (3, 6), (3, 8)), ("WithThreadState", (3, 9), (3, 10)),
                   ("PyInterpreterFrame", (3, 11), (3, 11))]
    for name, first, last in generations:
        function = native("XPy_GetEvalFrameFunction" + name, c_void_p)()
        applies = first <= VERSION <= last
        if applies:
            same(function, ctypes.cast(ctypes.pythonapi._PyEval_EvalFrameDefault, c_void_p).value)
        else:
            same(function, None)
        same(native("XPy_SetEvalFrameFunction" + name, c_int, c_void_p)(function), 0 if applies else -1)


@check
def texts():
    to_c = native("_pystring_to_c_string", c_char_p, py_object)
    same(to_c("abc"), b"abc")
    same(to_c(5), None)
    equal = native("string_objects_equal", c_int, py_object, py_object)
    same([equal("a" * 3, "aaa"), equal("a", "b"), equal("a", 5), equal("a", u"a")], [1, 0, 0, 1])
    assert native("get_imported_module", py_object, c_char_p)(b"sys") is sys


# ----------------------------------------------------------------------------------------------------------------------
# The hash table.


class Table(ctypes.Structure):
    pass


class Entry(ctypes.Structure):
    _fields_ = [("next", c_void_p), ("table", c_void_p), ("bucket", c_void_p), ("value", c_void_p)]


class Search(ctypes.Structure):
    _fields_ = [("table", c_void_p), ("next_index", c_uint32), ("next_entry", c_void_p)]


Table._fields_ = [
    ("buckets", c_void_p), ("static_buckets", c_void_p * 4), ("size", c_uint32), ("entries", c_uint32),
    ("rebuild_size", c_uint32), ("down_shift", c_uint32), ("mask", c_uint32), ("key_type", ctypes.c_int32),
    ("find", ctypes.PYFUNCTYPE(POINTER(Entry), POINTER(Table), c_char_p)),
    ("create", ctypes.PYFUNCTYPE(POINTER(Entry), POINTER(Table), c_char_p, POINTER(c_int))),
]


def insert(table, key):
    is_new = c_int(5)
    return table.create(byref(table), key, byref(is_new)), is_new.value


@check
def tables_grow_and_shrink():
    first = native("CU_FirstHashEntry", POINTER(Entry), c_void_p, c_void_p)
    following = native("CU_NextHashEntry", POINTER(Entry), c_void_p)
    delete = native("CU_DeleteHashEntry", None, c_void_p)
    for key_type, keys in [(0, [text("name%d" % i) for i in range(400)] + [b"", b"\xc3\xa4"]),
                           (4, [text("%04d" % i) for i in range(400)])]:
        table = Table()
        library.CU_InitHashTable(byref(table), key_type)
        for count, key in enumerate(keys, 1):
            entry, is_new = insert(table, key)
            entry.contents.value = count
            same(is_new, 1)
            if count in (11, 12):
                same((table.size, table.rebuild_size, table.down_shift, table.mask),
                     (4, 12, 28, 3) if count == 11 else (16, 48, 26, 15))
        same((insert(table, keys[7])[1], table.entries), (0, len(keys)))
        same([table.find(byref(table), key).contents.value for key in keys], list(range(1, len(keys) + 1)))
        search, visited = Search(), 0
        entry = first(byref(table), byref(search))
        while entry:
            visited += 1
            if entry.contents.value % 2:
                delete(entry)
            entry = following(byref(search))
        same((visited, table.entries), (len(keys), len(keys) // 2))
        same([bool(table.find(byref(table), key)) for key in keys[:4]], [False, True, False, True])
        library.CU_DeleteHashTable(byref(table))
        same((bool(table.find(byref(table), keys[1])), bool(insert(table, keys[1])[0])), (False, False))


@check
def table_statistics():
    table = Table()
    library.CU_InitHashTable(byref(table), 4)
    for key in (b"\1\2\0\0", b"\2\1\0\0", b"\0\0\1\2"):  # the same sum, so the same bucket
        insert(table, key)
    stats = native("CU_HashStats", c_void_p, c_void_p)(byref(table))
    lines = ctypes.string_at(stats).decode("ascii").split("\n")
    same((lines[0], lines[1], lines[4], lines[-1]),
         ("3 entries in table, 4 buckets", "number of buckets with 0 entries: 3", "number of buckets with 3 entries: 1",
          "average search distance for entry: 2.0"))


# ----------------------------------------------------------------------------------------------------------------------
# The debug log.

set_file = native("set_dprintf_file", None, py_object, c_int, c_void_p)
set_mask = native("set_dprintf_mask", None, c_int)
log = native("do_dprintf", None, c_int, c_char_p)
FILENAMES, CORE, INTERNAL_FAILURES = 2, 4, 64


class Log(object):
    """The server's file object. What its own code logs must not come back to it."""
    def __init__(self):
        self.lines = []

    def write(self, line):
        log(CORE, b"from write\n")
        self.lines.append(line)

    def flush(self):
        self.lines.append("flush")

    def __enter__(self):
        set_file(self, -1, None)
        return self.lines

    def __exit__(self, *error):
        set_file(None, -1, None)


@check
def lines_are_written_by_domain():
    log(CORE, b"logging is off\n")
    with Log() as lines:
        log(FILENAMES, b"not in the mask\n")
        log(INTERNAL_FAILURES, b"hello\n")
        same(lines, ["hello\n", "flush"])
        del lines[:]
        set_mask(FILENAMES)
        log(FILENAMES, b"now it is\n")
        log(CORE, b"and this is not\n")
        set_mask(84)
        same(lines, ["now it is\n", "flush"])
        del lines[:]
        library.do_dprintf_repr(CORE, b"<", py_object([1, "a"]), b">\n")
        same(lines, ["<[1, 'a']>\n", "flush"])
    log(CORE, b"off again\n")
    same(len(lines), 2)


@check
def exceptions_are_written():
    def fail(pathname):
        raise KeyError(pathname)
    target = native("create_dp_data", c_void_p)()
    state = native("create_file_ops_data", c_void_p, c_void_p)(target)
    native("set_checksum_callback", c_int, c_void_p, py_object)(state, fail)
    stderr = sys.stderr
    log_file = Log()
    with log_file as lines:
        native("set_dp_data_file_obj", None, c_void_p, py_object, c_int, c_void_p)(target, log_file, -1, None)
        same(native("get_checksum_for_pathname", py_object, c_void_p, py_object)(state, "lost"), None)
    native("destroy_file_ops_data", None, c_void_p)(state)
    native("free_dp_data", None, c_void_p)(target)
    written = "".join(line for line in lines if line not in ("flush", "from write\n"))
    assert written.startswith("Failure in get_checksum_for_pathname()\nEXCEPTION IN DEBUG TRACER:\nTraceback"), written
    assert written.endswith("KeyError: 'lost'\n"), written
    assert sys.stderr is stderr


@check
def reprs_and_frames():
    class Broken(object):
        def __repr__(self):
            raise ValueError()
    represent = native("get_dprintf_repr_str1", c_char_p, c_void_p, py_object)
    same(represent(None, "x" * 5000), text("'" + "x" * 3999))
    same(represent(None, Broken()), b"exception getting repr in fill_str_with_repr()")
    describe = native("get_dprintf_frame_str1", c_char_p, c_void_p)
    same(describe(None), b"<NULL>")
    code = sys._getframe().f_code
    line, of, where = describe(id(sys._getframe())).partition(b" of ")
    expected = "%s (%s: %d)" % (code.co_name, code.co_filename, code.co_firstlineno)
    same(where, expected if isinstance(expected, bytes) else expected.encode("utf-8"))
    same(line, text("line %d" % (code.co_firstlineno + 11)))


# ----------------------------------------------------------------------------------------------------------------------
# Canonical pathnames.

look_up = native("lookup_canonical_pathname", c_char_p, c_void_p, c_char_p, c_char_p)
register_name = native("register_canonical_pathname", c_char_p, c_void_p, c_char_p, c_char_p, POINTER(c_int))
get_absname = native("get_absname", c_char_p, c_void_p, c_char_p)
same_file = native("samefile", c_int, c_void_p, c_char_p, c_char_p)


class Files(object):
    """A folder of its own as the working directory, and a state for it."""
    def __enter__(self):
        self.folder = os.path.realpath(tempfile.mkdtemp())
        self.before = os.getcwd()
        os.chdir(self.folder)
        self.state = native("create_file_ops_data", c_void_p, c_void_p)(native("create_dp_data", c_void_p)())
        return self

    def __exit__(self, *error):
        native("destroy_file_ops_data", None, c_void_p)(self.state)
        os.chdir(self.before)
        for name in os.listdir(self.folder):
            os.unlink(os.path.join(self.folder, name))
        os.rmdir(self.folder)

    def write(self, name):
        with open(name, "w") as file:
            file.write(name)
        return self.path(name)

    def path(self, name):
        return text(os.path.join(self.folder, name))

    def register(self, path, checksum=None):
        is_new = c_int(5)
        return register_name(self.state, path, checksum, byref(is_new)), is_new.value


@check
def absolute_names():
    with Files() as files:
        for given, wanted in [(b"m.py", "m.py"), (b"src/../lib/./m.py", "lib/m.py"), (b"a//b/", "a/b"), (b".", "")]:
            same(get_absname(files.state, given), files.path(wanted).rstrip(b"/"))
        up = text("../" * 20)
        same([get_absname(files.state, path) for path in (up + b"m.py", up, b"/a/../b")], [b"/m.py", b"/", b"/a/../b"])


@check
def one_file_has_one_name():
    with Files() as files:
        first = files.write("x.py")
        same(files.register(first + b"c"), (first, 1))
        same(files.register(first), (first, 0))
        same(look_up(files.state, b"x.PYO", None), None)
        os.link("x.py", "y.py")
        os.symlink("x.py", "z.py")
        same(look_up(files.state, b"z.py", None), first)
        same(files.register(files.path("y.py")), (first, 1))
        same([same_file(files.state, first, files.path(name)) for name in ("x.pyc", "z.py", "none.py")], [1, 1, 0])

        copy = files.write("copy.py")
        same(files.register(first, b"sum"), (first, 0))
        same(files.register(copy, b"sum"), (copy, 1))
        same(look_up(files.state, b"/not/here.py", b"sum"), first)
        same([look_up(files.state, b"/not/here.py", checksum) for checksum in (b"", None, b"other")], [None] * 3)


@check
def reused_file_numbers():
    """A file system may give a new file the number of a deleted one."""
    with Files() as files:
        old = files.write("old.py")
        same(files.register(old), (old, 1))
        os.rename("old.py", "new.py")
        new = files.path("new.py")
        same(look_up(files.state, new, None), None)
        same(files.register(new), (new, 1))
        same(same_file(files.state, old, new), 0)


@check
def names_as_python_texts():
    look_up_text = native("lookup_canonical_pathname_pystr", py_object, c_void_p, py_object, py_object)
    register_text = native("register_canonical_pathname_pystr", py_object, c_void_p, py_object, py_object)
    checksum = native("get_checksum_for_pathname", py_object, c_void_p, py_object)
    with Files() as files:
        pseudo = "<string>"
        assert look_up_text(files.state, pseudo, None) is pseudo
        same(register_text(files.state, pseudo, None), pseudo)
        same(look_up_text(files.state, "/none.py", None), None)
        same(register_text(files.state, "/none.pyc", "sum"), "/none.py")
        same(look_up_text(files.state, "/other.py", "sum"), "/none.py")
        same(checksum(files.state, "a"), None)
        native("set_checksum_callback", c_int, c_void_p, py_object)(files.state, lambda path: path + "!")
        same(checksum(files.state, "a"), "a!")
        same(checksum(files.state, 5), None)


run_checks()
