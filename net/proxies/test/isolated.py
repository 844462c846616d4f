"""The proxies use fixed paths and start daemons, so their tests run in namespaces of their own.

There, this machine has the address HERE. REMOTE and STRANGER are not its addresses, but tests
can connect from them. HERE and REMOTE have host names.
"""

import os
import socket
import subprocess

import namespaces
from collection import PATIENCE, program
from namespaces import MEMORY, mount

STATE = "/var/jvortad"
INSTALLED = "/usr/lib/vorta/jvortad"
HERE, REMOTE, STRANGER = "192.0.2.1", "192.0.2.77", "192.0.2.99"


def enter():
    """Call this in setUpModule."""
    if not namespaces.enter():
        return
    # This also adds REMOTE and STRANGER: the loopback device accepts the whole network of its
    # address.
    namespaces.set_address("lo:1", HERE)
    # Files created in these two stay in memory. An overlay would not do: without root's rights, it
    # can't cover a directory in which something is mounted.
    system = MEMORY + "/system"
    os.mkdir(system)
    subprocess.run(["mount", "--rbind", "/", system], check=True)
    for path in "/var", "/usr/lib":
        copy = MEMORY + path
        os.makedirs(copy)
        for name in os.listdir(path):
            os.symlink(f"{system}{path}/{name}", f"{copy}/{name}")
        subprocess.run(["mount", "--bind", copy, path], check=True)
    namespaces.replace_file("/etc/hosts",
                            f"127.0.0.1 localhost\n{HERE} here.example\n{REMOTE} remote.example\n")


def fresh_directories():
    """Give the proxies new directories, without files of the system or of earlier tests."""
    for path in STATE, INSTALLED:
        os.makedirs(path, exist_ok=True)
        mount("tmpfs", path)
    os.symlink(program("proxy_vortad"), INSTALLED + "/proxy_vortad")


def connect(port, source="127.0.0.1"):
    return socket.create_connection(("127.0.0.1", port), PATIENCE, (source, 0))


def read(name):
    with open(os.path.join(STATE, name)) as file:
        return file.read()
