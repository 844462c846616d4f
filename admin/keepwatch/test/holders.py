"""Processes with known files, for keepwatch to list."""

import os
import subprocess
import sys

from collection import FolderTest, run

# A program that runs the code at {}, and then keeps its files open until its input ends.
HOLDER = """
import fcntl, os, socket, sys
os.chdir(sys.argv[1])
{}
print("ready", flush=True)
sys.stdin.read()
"""


def keepwatch(*arguments, **options):
    """Runs keepwatch without the device cache file. Returns its output lines, and its result."""
    result = run("keepwatch", "-D", "i", *map(str, arguments), **options)
    return result.stdout.decode().splitlines(), result


class Case(FolderTest):
    def setUp(self):
        super().setUp()
        self.folder = self.path("with a blank")
        os.mkdir(self.folder)

    def hold(self, code):
        """Starts a process that runs the code; it ends with the test."""
        holder = subprocess.Popen([sys.executable, "-c", HOLDER.format(code), self.folder],
                                  stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        self.addCleanup(holder.wait)
        self.addCleanup(holder.stdin.close)
        self.addCleanup(holder.stdout.close)
        self.assertEqual(holder.stdout.readline(), b"ready\n")
        return holder.pid
