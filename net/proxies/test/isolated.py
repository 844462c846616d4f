"""The proxies' paths are fixed, and they leave daemons: their tests run in namespaces of their own."""

import os
import subprocess
import sys
import time
import unittest

from collection import program

STATE = "/var/jvortad"
INSTALLED = "/usr/lib/vorta/jvortad"
UNSHARE = ["unshare", "--mount", "--pid", "--fork", "--mount-proc"]


def _possible():
    return os.geteuid() == 0 and subprocess.run([*UNSHARE, "true"], capture_output=True).returncode == 0


needs_namespaces = unittest.skipUnless(
    os.getpid() == 1 or _possible(), "needs root and the right to make namespaces")


def enter():
    """Start this run again as the first process of new namespaces; its end ends all the others."""
    if os.getpid() != 1 and _possible():
        os.execvp("unshare", [*UNSHARE, *sys.orig_argv])


def fresh_directories():
    """Hide the system's files, and those of earlier tests, below empty directories."""
    for path in STATE, INSTALLED:
        os.makedirs(path, exist_ok=True)
        subprocess.run(["mount", "-t", "tmpfs", "none", path], check=True)
    os.symlink(program("proxy_vortad"), INSTALLED + "/proxy_vortad")


def read(name):
    with open(os.path.join(STATE, name)) as file:
        return file.read()


def wait_until(condition):
    end = time.monotonic() + 20
    while not condition():
        if time.monotonic() > end:
            raise AssertionError("nothing happened for 20 seconds")
        time.sleep(0.01)
