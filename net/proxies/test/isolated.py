"""The proxies' paths are fixed, and they leave daemons: their tests run in namespaces of their own.

There this machine has the address HERE. REMOTE and STRANGER are no addresses of it, but tests can
connect from them; the hosts of HERE and REMOTE have names.
"""

import os
import socket

import namespaces
from collection import PATIENCE, program
from namespaces import MEMORY, mount

STATE = "/var/jvortad"
INSTALLED = "/usr/lib/vorta/jvortad"
HERE, REMOTE, STRANGER = "192.0.2.1", "192.0.2.77", "192.0.2.99"


def enter():
    """For setUpModule."""
    if not namespaces.enter():
        return
    # The loopback device takes the whole network of its address for this machine's.
    namespaces.set_address("lo:1", HERE)
    # What is made in these two stays in memory.
    for path in "/var", "/usr/lib":
        layers = MEMORY + path
        os.makedirs(layers + "/upper")
        os.mkdir(layers + "/work")
        mount("overlay", path, f"lowerdir={path},upperdir={layers}/upper,workdir={layers}/work")
    namespaces.replace_file("/etc/hosts",
                            f"127.0.0.1 localhost\n{HERE} here.example\n{REMOTE} remote.example\n")


def fresh_directories():
    """Hide the system's files, and those of earlier tests, below empty directories."""
    for path in STATE, INSTALLED:
        os.makedirs(path, exist_ok=True)
        mount("tmpfs", path)
    os.symlink(program("proxy_vortad"), INSTALLED + "/proxy_vortad")


def connect(port, source="127.0.0.1"):
    return socket.create_connection(("127.0.0.1", port), PATIENCE, (source, 0))


def read(name):
    with open(os.path.join(STATE, name)) as file:
        return file.read()
