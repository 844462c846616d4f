"""What the programs' tests share: finding the built programs and running them."""

import os
import subprocess

BIN = os.environ.get("COLLECTION_BIN") or os.path.join(
    os.path.dirname(os.path.dirname(os.path.abspath(__file__))), "build", "bin")


def program(name):
    """The path of a built program."""
    return os.path.join(BIN, name)


def run(name, *arguments, **options):
    """Run a built program to its end; its output and errors are bytes in the result."""
    options.setdefault("stdin", subprocess.DEVNULL if "input" not in options else None)
    if options["stdin"] is None:
        del options["stdin"]
    return subprocess.run([program(name), *arguments], capture_output=True,
                          timeout=options.pop("timeout", 60), **options)
