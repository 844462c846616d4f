"""Separate namespaces for tests that need a network, fixed paths or the rights of root."""

import fcntl
import os
import socket
import struct
import subprocess
import sys
import unittest

UNSHARE = ["unshare", "--mount", "--pid", "--net", "--kill-child", "--mount-proc",
           *([] if os.geteuid() == 0 else ["--user", "--map-root-user"])]

# In the namespaces, an empty file system in memory covers this folder. /boot exists on every
# machine, and no test needs its files.
MEMORY = "/boot"


def inside():
    return os.getpid() == 1


_possible = inside() or subprocess.run([*UNSHARE, "true"], capture_output=True).returncode == 0
needs_namespaces = unittest.skipUnless(_possible, "needs the right to make namespaces")


def enter():
    """Restart this test as the first process of new namespaces, with only a loopback device.

    When this process ends, the kernel ends all others there. Return True in the namespaces, or
    False if this user can't make any.
    """
    if not inside():
        if _possible:
            os.execvp("unshare", [*UNSHARE, *sys.orig_argv])
        return False
    mount("tmpfs", MEMORY)
    set_up("lo")
    return True


def mount(kind, path, options="mode=755"):
    subprocess.run(["mount", "-t", kind, "-o", options, "none", path], check=True)


def set_up(device):
    set_flags, up = 0x8914, 1
    _change_device(device, set_flags, struct.pack("H22x", up))


def set_address(device, address):
    request = 0x8916
    _change_device(device, request, struct.pack("Hxx4s16x", socket.AF_INET, socket.inet_aton(address)))


def replace_file(path, text):
    """Replace the file's text for the programs in these namespaces."""
    replacement = MEMORY + "/" + os.path.basename(path)
    with open(replacement, "w") as file:
        file.write(text)
    subprocess.run(["mount", "--bind", replacement, path], check=True)


class SilentNameServer:
    """The name server in these namespaces. It never answers."""

    def __enter__(self):
        replace_file("/etc/resolv.conf", "nameserver 127.0.0.1\n")
        self.socket = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        self.socket.bind(("127.0.0.1", 53))
        return self.socket

    def __exit__(self, *_):
        self.socket.close()


def _change_device(name, request, value):
    with socket.socket() as any_socket:
        fcntl.ioctl(any_socket, request, struct.pack("16s", name.encode()) + value)
