"""What the programs' tests share: finding the built programs and running them."""

import os
import subprocess
import tempfile
import unittest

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
