"""Runs a command of ./vexa. Each is the function main of its module, whose parameters are the command's arguments."""
import signal

if signal.getsignal(signal.SIGINT) is signal.default_int_handler:  # as an exception it would end in the callback that is running
    signal.signal(signal.SIGINT, signal.SIG_DFL)

import importlib
import inspect
import os
import sys


def bind(main, words):
    """The words as arguments of main, None if they don't fit. Its keyword-only parameters are switches."""
    signature = inspect.signature(main)
    switches = {f"--{name}": name for name, parameter in signature.parameters.items() if parameter.kind is parameter.KEYWORD_ONLY}
    try:
        return signature.bind(*[word for word in words if word not in switches],
                              **{switches[word]: True for word in words if word in switches})
    except TypeError:
        return None


def run(name, *words):
    command = importlib.import_module(f"show.{name}")
    usage, _, summary = command.__doc__.partition(": ")
    if words in (("-h",), ("--help",)):
        print(f"./vexa {name} {usage}\n{summary.strip()}")
        return 0
    arguments = bind(command.main, words)
    if arguments is None:
        print(f"vexa: the arguments are: ./vexa {name} {usage}", file=sys.stderr)
        return 2
    try:
        status = command.main(*arguments.args, **arguments.kwargs)
        sys.stdout.flush()
        return status
    except BrokenPipeError:  # who reads may stop early, as head does
        os.dup2(os.open(os.devnull, os.O_WRONLY), sys.stdout.fileno())
        return 128 + signal.SIGPIPE
    except OSError as error:
        return f"vexa: {error.strerror}: {error.filename!r}" if error.filename else f"vexa: {error}"
    except ValueError as error:
        return f"vexa: {error}"


sys.stdout.reconfigure(errors="backslashreplace")
sys.exit(run(*sys.argv[1:]))
