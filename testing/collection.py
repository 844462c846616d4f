"""Shared by the programs' tests: finds the built programs and runs them."""

import errno
import os
import subprocess
import tempfile
import time
import unittest

BIN = os.environ.get("COLLECTION_BIN") or os.path.join(
    os.path.dirname(os.path.dirname(os.path.abspath(__file__))), "build", "bin")

# A test fails when it has waited this many seconds for something. Busy machines can be very slow.
# Keep this below CTest's own limit. To see failures sooner, set PATIENCE=5 in the environment.
PATIENCE = int(os.environ.get("PATIENCE", 120))

os.umask(0o022)  # some tests run programs as another user

# Tests run programs in temporary folders, which some machines allow only in home directories. Screens would cut the
# longer paths that TMPDIR can have.
tempfile.tempdir = next((folder for folder in ("/tmp", "/var/tmp") if not os.statvfs(folder).f_flag & os.ST_NOEXEC),
                        os.path.expanduser("~"))


def program(name):
    return os.path.join(BIN, name)


def run(name, *arguments, **options):
    """Run a built program to its end. The result has its output and errors as bytes."""
    if "input" not in options:
        options.setdefault("stdin", subprocess.DEVNULL)
    return subprocess.run([program(name), *arguments], capture_output=True,
                          timeout=options.pop("timeout", PATIENCE), **options)


def run_i386(command, **options):
    """Like subprocess.run, for an i386 program. Emulates it if the kernel can't run it."""
    options.setdefault("timeout", PATIENCE)
    try:
        return subprocess.run(command, **options)
    except OSError as error:
        if error.errno != errno.ENOEXEC:
            raise
        return subprocess.run(["qemu-i386", *command], **options)


def wait_until(condition, what="such thing", pause=0.02):
    """Call condition until it returns something true, and return that.

    `what` names the missing thing in the error message: a text, or a function that returns one.
    `pause` is the time between two calls in seconds: 0 if condition waits itself.
    """
    end = time.monotonic() + PATIENCE
    while not (result := condition()):
        if time.monotonic() > end:
            raise AssertionError(f"after {PATIENCE} seconds there is no {what() if callable(what) else what}")
        time.sleep(pause)
    return result


class FolderTest(unittest.TestCase):
    """A test with its own folder, which is removed afterwards."""

    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.folder = os.path.realpath(folder.name)

    def path(self, name):
        return os.path.join(self.folder, name)

    def write(self, name, contents):
        with open(self.path(name), "wb") as file:
            file.write(contents.encode() if isinstance(contents, str) else contents)
        return self.path(name)
