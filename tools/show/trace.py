"""FILE [LINE ...]: runs the file; shows each stop at these lines (or at every line), with the variables"""
import linecache
import os
import sys

import config
from pysource import sourcefiles
from show import common

TOP = os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__))))
sys.path[:0] = [os.path.join(TOP, "host", "debug"), os.path.join(os.path.dirname(config.kPackagesDir), "debugger")]

import debugserver

LONGEST = 60


def shorten(value):
    try:
        text = repr(value)
    except Exception as error:
        text = "<%s in repr()>" % type(error).__name__
    return text if len(text) <= LONGEST else text[:LONGEST - 3] + "..."


def show(kind, frame, value):
    if kind == "exception":                 # reported where it is caught: shown where it was raised
        traceback = value[2]
        while traceback and traceback.tb_next:
            traceback = traceback.tb_next
        frame = traceback.tb_frame if traceback else frame
        print("%s: %s" % (value[0].__name__, value[1]))
    path, line, code = frame.f_code.co_filename, frame.f_lineno, frame.f_code
    print("%s:%d %s  %s" % (os.path.basename(path), line, code.co_name, linecache.getline(path, line).strip()))
    if code.co_name != "<module>":
        for name, local in sorted(frame.f_locals.items()):
            print("    %s = %s" % (name, shorten(local)))
    sys.stdout.flush()


def main(file, *lines):
    sourcefiles.ReadSource(file)  # says what is wrong with it
    path, lines = os.path.abspath(file), [common.line_number(line, file) for line in lines]

    def stopped(kind, frame, value):
        if lines or kind == "exception":
            show(kind, frame, value)
            return "continue_run"
        if frame.f_code.co_filename != path:
            return "step_out"
        if kind == "line":
            show(kind, frame, value)
        return "step_into"

    server = debugserver.DebugServer(stopped)
    for line in lines or [1]:
        server.set_break(path, line)
    try:
        return server.run(path)
    except SyntaxError as error:
        raise ValueError(f"Line {error.lineno} of {file!r}: {error.msg}") from None
