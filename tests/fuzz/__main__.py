"""What tools/fuzz runs: NAME [SEED [SECONDS]]."""
import importlib
import random
import sys
import time

import fuzz


def main(name, seed=random.randrange(10**9), seconds="inf"):
    due = 0

    def report(count, kept):
        nonlocal due
        if time.monotonic() >= due:
            due = time.monotonic() + 10
            print(f"seed {seed}: {count} inputs tried; the present one is in {kept}", file=sys.__stdout__, flush=True)

    count = fuzz.run(importlib.import_module(f"fuzz.{name}"), float(seconds), int(seed), report)
    print(f"no finding in {count} inputs")


main(*sys.argv[1:])
