"""A debug server at its smallest: it runs a program under the tracer and asks a function what to do at each stop.

It runs inside the debugged program, under whatever interpreter that uses, so it keeps to what Python 2.7 and 3 share.
"""
import atexit
import hashlib
import os
import sys
import threading
import types

import runwatch

try:
    import builtins
except ImportError:
    import __builtin__ as builtins

UNHANDLED, ALWAYS, PRINTED = 2, 1, 4        # which exceptions stop; run() and threading print all, and none is UNHANDLED


class CatchInfo(object):
    """Says that a function prints the exceptions that it catches: they count as unhandled."""
    def __init__(self, co_name, mod_name=__name__):
        self.co_name, self.mod_name, self.containing_class = co_name, mod_name, "*"
        self.prints, self.parent = True, False


class DebugServer(object):
    """`stopped(kind, frame, value)` is called at each stop with "line", "return" and the value returned, or "exception"
    and its (type, value, traceback). It answers how to go on: the name of a run-control function, or a tuple of that
    name and its arguments. From a "return" only "step_out" leads on to the caller: "step_over" stays in the frame that ends.

    Until it answers, the program's other threads wait wherever they leave the standard library, so it must not wait for
    what they do there. When it raises something its thread is traced no more, and only the log tells why:
    runwatch.set_dprintf_file(sys.stderr, -1, 0) and set_dprintf_mask(64) show that.

    `idle()` is called every `idle_period` seconds, which must be one or more. There runwatch.stop() pauses the program, or
    rather the calling thread: after set_use_idle_thread(1) that may be one that runs nothing of the program."""

    def __init__(self, stopped, exceptions=PRINTED, idle=None, idle_period=1.0):
        self.stopped = stopped
        self.idle = idle or (lambda: None)
        here = __file__[:-1] if __file__.endswith(("c", "o")) else __file__
        runwatch.init(idle_period, exceptions, self.install_thread_hooks, checksum, lambda: self.idle(),
                      lambda frame: self.stop("line", frame), lambda frame, value: self.stop("return", frame, value),
                      lambda frame, info: self.stop("exception", frame, info), lambda: None,
                      confirm_forks_of_uwsgi if "uwsgi" in sys.modules else None, original_import,
                      {os.path.abspath(here): 1})
        runwatch.set_exc_catch_info_list([CatchInfo("run"), CatchInfo(bootstrap_inner.__code__.co_name, "threading"),
                                          CatchInfo("_bootstrap", "multiprocessing.process"),
                                          CatchInfo("_spawn_n_impl", "eventlet.greenpool")])
        atexit.register(runwatch.atexit_func)
        if hasattr(os, "register_at_fork"):
            os.register_at_fork(after_in_child=runwatch.fork_ok)
        confirm_forks_of_uwsgi()
        sys.breakpointhook = runwatch.breakpointhook

    def stop(self, kind, frame, value=None):
        if frame.f_code.co_filename.startswith(IMPORTERS):      # they hold locks that the server and other threads want
            if kind != "exception":
                runwatch.step_into()
            return
        if kind != "exception" and runwatch.is_internal_frame(frame):
            return                          # goes on stepping through the server's own lines
        if kind == "exception" and issubclass(value[0], exits()) and runwatch.get_exception_mode() != ALWAYS:
            return                          # the program, thread or greenlet ends, as it wants to
        step = self.stopped(kind, frame, value) or "continue_run"
        name, arguments = (step, ()) if isinstance(step, str) else (step[0], step[1:])
        getattr(runwatch, name)(*arguments)

    def install_thread_hooks(self, install):
        threading.settrace(runwatch.bootstrap_new_thread if install else None)
        setattr(thread_class, BOOTSTRAP, with_farewell if install else bootstrap_inner)

    def set_break(self, path, line, condition=None, ignore_count=0, temporary=0):
        return self.set_breaks(path, [line], condition, ignore_count, temporary)[0]

    def set_breaks(self, path, lines, condition=None, ignore_count=0, temporary=0):
        path = os.path.abspath(path)
        contents = checksum(path) or ""
        return [runwatch.set_break(path, contents, line, 1, temporary, condition, ignore_count) for line in lines]

    def run(self, path, arguments=(), stop_at_once=False):
        """Runs a program as the interpreter would and answers what to end the process with by sys.exit()."""
        module = types.ModuleType("__main__")
        module.__file__, module.__builtins__ = path, builtins
        sys.modules["__main__"], sys.argv = module, [path] + list(arguments)
        if not getattr(sys.flags, "safe_path", False):      # python -P
            sys.path[0] = os.path.dirname(os.path.realpath(path))
        with open(path, "rb") as stream:
            code = compile(stream.read(), path, "exec", 0, True)
        runwatch.start_trace()
        if stop_at_once:
            runwatch.step_into()
        try:
            exec(code, module.__dict__)
        except SystemExit as end:
            return end.code
        except BaseException:
            kind, value, traceback = sys.exc_info()
            traceback = traceback and traceback.tb_next     # none: Ctrl-C at the stop for an exception that ends the program
            if hasattr(value, "with_traceback"):
                value.with_traceback(traceback)
            sys.excepthook(kind, value, traceback)
            if kind is not KeyboardInterrupt:
                return 1
            sys.excepthook = lambda *said: None
            raise                           # the interpreter ends by the signal, and a shell's loop with it
        finally:
            sys.settrace(None)              # what ends the interpreter is nothing to step through
            if others_run():                # the interpreter waits for them before it ends
                atexit.register(runwatch.stop_trace)
            else:
                runwatch.stop_trace()
        return 0


original_import = builtins.__import__
IMPORTERS = "<frozen importlib._", "<frozen zipimport>"
BOOTSTRAP = "_bootstrap_inner" if sys.version_info[0] > 2 else "_Thread__bootstrap_inner"
thread_class = next(c for c in threading.Thread.__mro__ if BOOTSTRAP in vars(c))    # gevent puts a subclass in its place
bootstrap_inner = vars(thread_class)[BOOTSTRAP]


def exits():
    greenlet_exit = getattr(sys.modules.get("greenlet"), "GreenletExit", None)
    return (SystemExit, GeneratorExit) + (greenlet_exit,) * isinstance(greenlet_exit, type)     # else a mock stands in for it


def others_run():
    return any(not thread.daemon for thread in threading.enumerate() if thread is not threading.current_thread())


def confirm_forks_of_uwsgi(imported=None):
    """It forks in C, where no function of os.register_at_fork runs, and then calls this hook. The program may have one already,
    or get one by importing `uwsgidecorators`."""
    uwsgi = sys.modules.get("uwsgi")
    hook = getattr(uwsgi, "post_fork_hook", None)
    if not uwsgi or hasattr(hook, "confirms"):
        return

    def after_fork():
        runwatch.fork_ok()                  # first, as the program's own may fail
        if hook:
            hook()
    after_fork.confirms = True
    uwsgi.post_fork_hook = after_fork


def with_farewell(thread, run=bootstrap_inner, farewell=runwatch.thread_exiting):
    """Without a farewell runwatch goes on to list the thread. In Python 2 the interpreter can end, and clear all modules, while
    a thread is on its last lines. So what it calls is kept in its defaults."""
    try:
        run(thread)
    finally:
        farewell()


def checksum(path):
    """Tells a file by its contents when it is known here under another name."""
    try:
        with open(path, "rb") as stream:
            return hashlib.sha1(stream.read()).hexdigest()
    except (IOError, OSError):
        return None
