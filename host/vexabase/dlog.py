"""The debug server's log, in the program being debugged. It imports nothing that the program might not have."""
import sys
import traceback


def Log(text):
    sys.stderr.write(text + "\n")


def LogException(text=None, with_traceback=True):
    """Writes the exception being handled, which is the debugger's own and not the program's."""
    if text:
        Log(text)
    if with_traceback:
        traceback.print_exc()
