"""The proxies' paths are fixed, and they leave daemons: their tests run in namespaces of their own.

There this machine has the address HERE. REMOTE and STRANGER are no addresses of it, but tests can
connect from them; the hosts of HERE and REMOTE have names.
"""

import fcntl
import os
import socket
import struct
import subprocess
import sys
import time
import unittest

from collection import program

STATE = "/var/jvortad"
INSTALLED = "/usr/lib/vorta/jvortad"
HERE, REMOTE, STRANGER = "192.0.2.1", "192.0.2.77", "192.0.2.99"
UNSHARE = ["unshare", "--mount", "--pid", "--net", "--fork", "--mount-proc",
           *([] if os.geteuid() == 0 else ["--user", "--map-root-user"])]

needs_namespaces = unittest.skipUnless(
    os.getpid() == 1 or subprocess.run([*UNSHARE, "true"], capture_output=True).returncode == 0,
    "needs the right to make namespaces")


def enter():
    """Start this run again as the first process of new namespaces; its end ends all the others."""
    if os.getpid() != 1:
        if subprocess.run([*UNSHARE, "true"], capture_output=True).returncode == 0:
            os.execvp("unshare", [*UNSHARE, *sys.orig_argv])
        return
    _mount("tmpfs", "/mnt")
    # What is made in these two stays in memory.
    for path in "/var", "/usr/lib":
        layers = "/mnt" + path
        os.makedirs(layers + "/upper")
        os.mkdir(layers + "/work")
        _mount("overlay", path, "lowerdir=%s,upperdir=%s/upper,workdir=%s/work" % (path, layers, layers))
    for name, text in [("hosts", "127.0.0.1 localhost\n%s here.example\n%s remote.example\n" % (HERE, REMOTE)),
                       ("resolv.conf", "nameserver 127.0.0.1\n")]:
        with open("/mnt/" + name, "w") as file:
            file.write(text)
        subprocess.run(["mount", "--bind", "/mnt/" + name, "/etc/" + name], check=True)
    with socket.socket() as any_socket:
        set_flags, set_address, up = 0x8914, 0x8916, 1
        fcntl.ioctl(any_socket, set_flags, struct.pack("16sH22x", b"lo", up))
        # The loopback device takes the address's whole network for this machine's.
        fcntl.ioctl(any_socket, set_address, struct.pack(
            "16sHxx4s16x", b"lo:1", socket.AF_INET, socket.inet_aton(HERE)))


def _mount(kind, path, options="mode=755"):
    subprocess.run(["mount", "-t", kind, "-o", options, "none", path], check=True)


def fresh_directories():
    """Hide the system's files, and those of earlier tests, below empty directories."""
    for path in STATE, INSTALLED:
        os.makedirs(path, exist_ok=True)
        _mount("tmpfs", path)
    os.symlink(program("proxy_vortad"), INSTALLED + "/proxy_vortad")


def connect(port, source="127.0.0.1"):
    return socket.create_connection(("127.0.0.1", port), 20, (source, 0))


def read(name):
    with open(os.path.join(STATE, name)) as file:
        return file.read()


def wait_until(condition):
    end = time.monotonic() + 20
    while not condition():
        if time.monotonic() > end:
            raise AssertionError("nothing happened for 20 seconds")
        time.sleep(0.01)
