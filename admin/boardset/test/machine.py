"""A machine made of files: boards, drivers, and scripts that replace the system's commands."""

import os
import shutil
import struct
import subprocess
import tempfile
import unittest

from collection import PATIENCE, program

# A module is installed if mdevice.d has a file with its name. The scripts copy files without cp,
# because starting a program is slow on a busy machine.
COMMANDS = {
    "etc/conf/bin/idinstall": """
copy() { while IFS= read -r line; do printf '%s\\n' "$line"; done <"$1" >"$IIROOT/etc/conf/$2/$module"; }
for module; do :; done
case "$*" in
*" -d "*) rm -f "$IIROOT/etc/conf/mdevice.d/$module" "$IIROOT/etc/conf/mod.d/$module" ;;
*) state=off
   while IFS= read -r line; do case $line in "$module	Y	"*) state=on ;; esac; done <System
   [ $state = on ] || { echo "$module is not switched on"; exit 3; }
   copy Master mdevice.d; : > "$IIROOT/etc/conf/mod.d/$module"
   copy System .sdevice.d; copy System sdevice.d ;;
esac""",
    "etc/conf/bin/idcheck": 'test ! -e "$IIROOT/etc/conf/mdevice.d/$2"',
    "etc/conf/bin/idbuild": "",
    "etc/conf/bin/idtune": '[ "$1" = -gc ] && echo "64	1	512"; true',
    "etc/conf/bin/idconfupdate": "",
    "sbin/modadmin": "",
    "usr/sbin/netinfo": "",
}

ISA_FILE = """#$version 1
#MANIFEST:
FILES="Driver.o Master System"
#DRIVER:
DRIVER_NAME=e3B
NAME="Example 3 Board"
TYPE=ODI
FAILOVER=false
HELPFILE=e3B.html
CUSTOM_NUM=1
CUSTOM[1]="
MEDIA
0 1
Copper Glass
Cable
help
Which cable
BASIC
ETHER
DRIVER"
#ADAPTER:
BUS=ISA
CONFORMANCE=0x0320
INT="2 5 10"
PORT="300-31f 320-33F"
MAX_BD=4
TOPOLOGY="ETHER TOKEN"
ACTUAL_SEND_SPEED=10000000
ACTUAL_RECEIVE_SPEED=10000000
"""
PCI_FILE = """#$version 1
#MANIFEST:
FILES=Driver.o
#DRIVER:
DRIVER_NAME=p100
NAME="Quick Card"
TYPE=MDI
FAILOVER=true
HELPFILE="nobook nohelp"
#ADAPTER:
BUS=PCI
BOARD_IDS="0x80861229 0x80860001"
CONFORMANCE=0x0200
MAX_BD=2
TOPOLOGY=ETHER
ACTUAL_SEND_SPEED=100000000
ACTUAL_RECEIVE_SPEED=100000000
"""
SYSTEM = "* the driver\n%s\tN\t1\t5\t1\t10\t300\t31f\t0\t0\t-1\n"


def driver_object(version):
    source = f'static char _ndversion[] __attribute__((used)) = "{version}";'
    with tempfile.NamedTemporaryFile(suffix=".o") as result:
        subprocess.run(["gcc", "-m32", "-c", "-x", "c", "-", "-o", result.name],
                       input=source.encode(), check=True)
        return result.read()


OBJECT = driver_object("1.2.3")

INSTALL_ISA = "idinstall 0 0 0 1 IRQ=2 IOADDR=320-33F MEDIA=1 MEDIA_=Glass"
SUCCESS = "NOERROR  { {STATUS {success}}  "

# A line for scripts that boardset runs. It starts a daemon that keeps the script's output open.
# boardset must not wait for the daemon.
DAEMON = 'while [ -e "$__BOARDSET_ROOT" ]; do sleep 0.1; done 2>/dev/null &'

# Copies of the programs, because other users may have no access to the build folder.
PROGRAMS = tempfile.TemporaryDirectory()
for name in "boardset", "boardset-link-kit":
    os.chmod(shutil.copy(program(name), PROGRAMS.name), 0o755)

# Runs a command as root.
SUPERUSER = () if os.geteuid() == 0 else ("unshare", "-r")
HAS_SUPERUSER = subprocess.run([*SUPERUSER, "true"], capture_output=True).returncode == 0


class Machine:
    """The machine's files are in a temporary directory, removed at the end of a with statement."""

    def __init__(self):
        if not HAS_SUPERUSER:
            raise unittest.SkipTest("needs the right to make namespaces")
        self.folder = tempfile.TemporaryDirectory()
        self.root = self.folder.name
        for path in ("etc/conf/mdevice.d", "etc/conf/mod.d", "etc/conf/sdevice.d",
                     "etc/conf/.sdevice.d", "etc/inst/nd/mdi", "etc/inst/nics/drivers", "var/tmp",
                     "dev"):
            os.makedirs(self.path(path))
        for path, text in COMMANDS.items():
            name = os.path.basename(path)
            self.write(path, f'#!/bin/sh\necho "{name} $*" >> "$IIROOT/calls"\n{text}\n', 0o755)
        for name in os.listdir(PROGRAMS.name):
            os.link(os.path.join(PROGRAMS.name, name), self.path(name))
        self.add_pci_board("0000:00:01.0", 0x80867000, 0x060100)  # the bridge to the ISA bus

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.folder.cleanup()

    def path(self, path):
        return os.path.join(self.root, path)

    def write(self, path, content, mode=0o644):
        os.makedirs(os.path.dirname(self.path(path)), exist_ok=True)
        with open(self.path(path), "wb") as file:
            file.write(content if isinstance(content, bytes) else content.encode())
        os.chmod(self.path(path), mode)
        return self.path(path)

    def read(self, path):
        with open(self.path(path), encoding="utf-8") as file:
            return file.read()

    def add_pci_board(self, place, identity, class_code, subsystem=0):
        """The upper half of an identity is the vendor."""
        header = bytearray(64)
        struct.pack_into("<HH", header, 0, identity >> 16, identity & 0xFFFF)
        header[8] = 1
        header[9:12] = class_code.to_bytes(3, "little")
        struct.pack_into("<HH", header, 44, subsystem >> 16, subsystem & 0xFFFF)
        self.write(f"sys/bus/pci/devices/{place}/config", bytes(header))

    def remove_pci_board(self, place):
        os.remove(self.path(f"sys/bus/pci/devices/{place}/config"))
        os.rmdir(self.path(f"sys/bus/pci/devices/{place}"))

    def add_modules(self):
        """Add the packages that ODI and MDI drivers need."""
        for name in ("ethtsm", "toktsm", "odisr", "msm", "lsl", "odimem"):
            self.write(f"etc/inst/nics/drivers/{name}/Master", f"{name}\n$depend odimem\n")
            self.write(f"etc/inst/nics/drivers/{name}/System", SYSTEM % name)
        for package, name in (("dlpi", "dlpi"), ("netX", "XXXX")):
            for file in ("Master", "Space.c", "Node"):
                self.write(f"etc/inst/nd/{package}/{file}", f"{name} YYYY\n")
            self.write(f"etc/inst/nd/{package}/System", SYSTEM % name)

    def add_driver(self, name, text, folder="etc/inst/nics/drivers"):
        """Add a driver package with its board-configuration file, and return the file's path."""
        self.write(f"{folder}/{name}/Driver.o", OBJECT)
        self.write(f"{folder}/{name}/Master", f"{name} -\n")
        self.write(f"{folder}/{name}/System", SYSTEM % name)
        return self.write(f"{folder}/{name}/{name}.bcfg", text)

    def remove_commands(self):
        """Leave the machine without the system's configuration commands."""
        for path in COMMANDS:
            os.remove(self.path(path))

    def start(self, *arguments, commands=(), **options):
        """Start boardset as root, with lines of commands in a file."""
        with tempfile.TemporaryFile("w+") as lines:
            lines.writelines(line + "\n" for line in commands)
            lines.seek(0)
            return subprocess.Popen(
                [*SUPERUSER, program("boardset"), *arguments], stdin=lines, stdout=subprocess.PIPE,
                text=True, env={**os.environ, "TERM": "vt100", "__BOARDSET_ROOT": self.root}, **options)

    def run_as_user(self, *arguments, commands=(), environment=None, wrapper=(), **options):
        """Run boardset with lines of commands as its input, and wait until it ends."""
        variables = {**os.environ, "TERM": "vt100", "__BOARDSET_ROOT": self.root,
                     **(environment or {})}
        return subprocess.run([*wrapper, self.path("boardset"), *arguments], capture_output=True,
                              input="".join(line + "\n" for line in commands), env=variables,
                              timeout=PATIENCE, text=True, **options)

    def run(self, *arguments, commands=(), **environment):
        """Like run_as_user, but as root."""
        return self.run_as_user(*arguments, commands=commands, environment=environment,
                                wrapper=SUPERUSER)

    def ask(self, *commands):
        """Return the replies for a front end, one per line."""
        result = self.run("-t", commands=commands)
        return result.stdout.splitlines()

    def calls(self):
        """Return the configuration commands that ran, except idcheck, and forget them."""
        if not os.path.exists(self.path("calls")):
            return []
        calls = self.read("calls").splitlines()
        os.remove(self.path("calls"))
        return [call for call in calls if not call.startswith("idcheck")]


def elements(text):
    """Return the texts in the outermost braces of a Tcl list."""
    found, depth, start = [], 0, 0
    for place, character in enumerate(text):
        if character == "{":
            depth += 1
            start = place + 1 if depth == 1 else start
        elif character == "}":
            depth -= 1
            if depth == 0:
                found.append(text[start:place])
    assert depth == 0, text
    return found


def rows(reply):
    """Return the rows of boardset's reply to a front end, as dictionaries."""
    assert reply.startswith("NOERROR "), reply
    fields = [[field.split(" ", 1) for field in elements(row)] for row in elements(reply)]
    return [{name: elements(value)[0] for name, value in row} for row in fields]


def machine_with_drivers():
    machine = Machine()
    machine.add_modules()
    machine.add_driver("e3B", ISA_FILE)
    machine.add_driver("p100", PCI_FILE)
    machine.add_pci_board("0000:00:03.0", 0x80861229, 0x020000)
    return machine


def drivers_by_key(machine):
    return {row["KEY"]: row["MODNAME"] for row in rows(machine.ask("resmgr")[0])}


def linkset_files(machine, element):
    return [folder for folder in ("info", "init", "remove", "list", "reconf")
            if os.path.exists(machine.path(f"usr/lib/linkset/{folder}/{element}"))]
