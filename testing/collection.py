"""What the programs' tests share: finding the built programs and running them."""

import errno
import os
import subprocess
import tempfile
import time
import unittest

BIN = os.environ.get("COLLECTION_BIN") or os.path.join(
    os.path.dirname(os.path.dirname(os.path.abspath(__file__))), "build", "bin")

# Seconds until a test gives up what it waits for. It only ends what hangs, before CTest's own limit
# does: on a busy machine everything takes many times as long as it should. PATIENCE=5 in the environment
# suits those who work on a program, and wait for its failures.
PATIENCE = int(os.environ.get("PATIENCE", 120))


def program(name):
    """The path of a built program."""
    return os.path.join(BIN, name)


def run(name, *arguments, **options):
    """Run a built program to its end; its output and errors are bytes in the result."""
    options.setdefault("stdin", subprocess.DEVNULL if "input" not in options else None)
    if options["stdin"] is None:
        del options["stdin"]
    return subprocess.run([program(name), *arguments], capture_output=True,
                          timeout=options.pop("timeout", PATIENCE), **options)


def run_i386(command, **options):
    """As subprocess.run for a program of i386, emulated where the kernel runs none."""
    options.setdefault("timeout", PATIENCE)
    try:
        return subprocess.run(command, **options)
    except OSError as error:
        if error.errno != errno.ENOEXEC:
            raise
        return subprocess.run(["qemu-i386", *command], **options)


def wait_until(condition, what="such thing", pause=0.02):
    """Call CONDITION until it returns something true, and return that.

    WHAT names it for those who wait in vain: a text, or a function that makes one when it is needed.
    Between two calls, PAUSE seconds pass: 0 for a condition that does the waiting itself.
    """
    end = time.monotonic() + PATIENCE
    while not (result := condition()):
        if time.monotonic() > end:
            raise AssertionError(f"after {PATIENCE} seconds there is no {what() if callable(what) else what}")
        time.sleep(pause)
    return result


class FolderTest(unittest.TestCase):
    """A test with a folder of its own, which goes with it."""

    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.folder = os.path.realpath(folder.name)

    def path(self, name):
        return os.path.join(self.folder, name)

    def write(self, name, contents):
        """Make a file of bytes or text; returns its path."""
        with open(self.path(name), "wb") as file:
            file.write(contents.encode() if isinstance(contents, str) else contents)
        return self.path(name)
