"""Processes with known files, for keepwatch to list."""

import os
import re
import socket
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


def has_ipv6():
    """Whether this machine has the address ::1. Many containers don't."""
    try:
        with socket.socket(socket.AF_INET6) as any_socket:
            any_socket.bind(("::1", 0))
        return True
    except OSError:
        return False


# On many machines, there are mounts that this user can't reach, such as those of Docker's containers.
UNREACHABLE_MOUNT = re.compile(rb"keepwatch: WARNING: can't stat\(\) .* file system .*\n"
                               rb" *Output information may be incomplete\.\n *assuming .*\n")


def without_mounts(output):
    """Removes the warnings about mounts that this user can't reach."""
    return UNREACHABLE_MOUNT.sub(b"", output)


def keepwatch(*arguments, **options):
    """Runs keepwatch without the device cache file. Returns its output lines, and its result."""
    result = run("keepwatch", "-D", "i", *map(str, arguments), **options)
    result.stderr = without_mounts(result.stderr)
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
