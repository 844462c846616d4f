"""Interrupted and simultaneous changes: nothing is left half done, and nothing is done twice."""

import os
import re
import signal
import subprocess
import unittest

from collection import PATIENCE, wait_until
from machine import ISA_FILE, PCI_FILE, SUPERUSER, Machine, rows

# A driver that needs no other modules.
PLAIN_FILE = ISA_FILE.replace("TYPE=ODI", "TYPE=DLPI")
INSTALL = "idinstall 0 0 0 1 IRQ=5 IOADDR=300-31f MEDIA=1 MEDIA_=Glass"
WAITING = """#!/bin/sh
: >"$IIROOT/started"
until [ -e "$IIROOT/signalled" ]; do sleep 0.01; done
"""


def machine_with(text):
    machine = Machine()
    machine.add_modules()
    machine.add_driver(re.search("DRIVER_NAME=(.*)", text)[1], text)
    return machine


class Interruptions(unittest.TestCase):
    def check_board(self, machine, is_installed):
        """Remove the board if it is installed, and check that nothing of it is left."""
        if is_installed:
            self.assertIn("success", machine.ask("idremove e3B_0 0")[0])
        self.assertEqual(machine.ask("resshowkey e3B_0"), ["NOERROR { }"])
        self.assertEqual(rows(machine.ask("getisaparams 0")[0])[0]["IRQ"], "2 5 10")
        self.assertEqual(os.listdir(machine.path("var/tmp")), [])
        for folder in ("info", "remove"):
            self.assertEqual(os.listdir(machine.path(f"usr/lib/linkset/{folder}")), [])

    def test_signals_leave_no_half_installed_board(self):
        cases = [  # signal, how it is sent, during which command, whether the installation succeeds
            (signal.SIGINT, os.killpg, "usr/sbin/netinfo", True),
            (signal.SIGINT, os.killpg, "etc/conf/bin/idconfupdate", False),
            (signal.SIGTERM, os.kill, "etc/conf/bin/idconfupdate", True),
            (signal.SIGHUP, os.killpg, "etc/conf/bin/idinstall", False),
        ]
        for number, send, command, is_installed in cases:
            with self.subTest(signal=number, command=command), machine_with(PLAIN_FILE) as machine:
                before = machine.read(command)
                machine.write(command, WAITING, 0o755)
                child = machine.start("-t", commands=[INSTALL, "count"], start_new_session=True)
                wait_until(lambda: os.path.exists(machine.path("started")))
                send(child.pid, number)
                machine.write("signalled", "")
                reply, _ = child.communicate(timeout=PATIENCE)
                # The reply is printed before the signal ends the program.
                self.assertEqual(reply.count("\n"), 1, reply)
                self.assertEqual("NOERROR" in reply, is_installed, reply)
                self.assertEqual(child.returncode, -number)
                machine.write(command, before, 0o755)
                os.makedirs(machine.path("usr/lib/linkset/info"), exist_ok=True)
                os.makedirs(machine.path("usr/lib/linkset/remove"), exist_ok=True)
                self.check_board(machine, is_installed)

    def test_a_closed_output_pipe(self):
        with machine_with(ISA_FILE) as machine:
            child = machine.start("-v", commands=[INSTALL], stderr=subprocess.STDOUT)
            child.stdout.readline()
            child.stdout.close()
            child.wait(PATIENCE)
            self.check_board(machine, True)

    def test_a_removal_that_failed_is_finished_by_the_next_one(self):
        with machine_with(PLAIN_FILE) as machine:
            self.assertIn("success", machine.ask(INSTALL)[0])
            update = machine.read("etc/conf/bin/idconfupdate")
            machine.write("etc/conf/bin/idconfupdate", "#!/bin/sh\nexit 1\n", 0o755)
            self.assertIn("command idconfupdate failed", machine.ask("idremove e3B_0 0")[0])
            machine.write("etc/conf/bin/idconfupdate", update, 0o755)
            self.assertEqual(machine.run("-z", "start").returncode, 0)
            self.check_board(machine, True)
            self.assertEqual(machine.ask("resget 5 MODNAME")[0][:9], "{BOARDSET")

    def test_a_board_without_its_driver_s_name_can_be_removed(self):
        # A power failure during an installation can leave such a board.
        with machine_with(PLAIN_FILE) as machine:
            machine.ask(INSTALL, "resput 3 MODNAME=unused", "resput 4 MODNAME=unused")
            self.check_board(machine, True)

    def test_an_interrupted_installation_can_be_removed_or_repeated(self):
        install = "idinstall 0 0 0 1 KEY=3"
        for again in [], [install]:
            with self.subTest(again), machine_with(PCI_FILE) as machine:
                machine.add_pci_board("0000:00:03.0", 0x80861229, 0x020000)
                netinfo = machine.read("usr/sbin/netinfo")
                machine.write("usr/sbin/netinfo", WAITING, 0o755)
                child = machine.start(commands=[install])
                wait_until(lambda: os.path.exists(machine.path("started")))
                child.kill()
                child.communicate()
                machine.write("signalled", "")
                machine.write("usr/sbin/netinfo", netinfo, 0o755)
                self.assertIn("net0", os.listdir(machine.path("etc/conf/mdevice.d")))
                self.assertEqual(rows(machine.ask("showtopo ETHER")[0])[0]["LSETELEMENT"], "net0")
                machine.write("usr/lib/linkset/notes", "")
                machine.ask(*again, "idremove net0 0", "idremove ../notes 0")
                self.assertNotIn("net0", os.listdir(machine.path("etc/conf/mdevice.d")))
                self.assertEqual(machine.read("etc/inst/nd/dlpimdi"), "")
                self.assertEqual([path for folder, _, files in os.walk(machine.path("usr/lib/linkset"))
                                  for path in files], ["notes", "boardset"])


class SimultaneousChanges(unittest.TestCase):
    def test_two_installations_get_different_resources(self):
        for text, first, second in [
                (PLAIN_FILE, INSTALL, INSTALL.replace("300-31f", "320-33f")),
                (PCI_FILE, "idinstall 0 0 0 1 KEY=3", "idinstall 0 0 0 1 KEY=3")]:
            with self.subTest(first), machine_with(text) as machine:
                machine.add_pci_board("0000:00:03.0", 0x80861229, 0x020000)
                install = machine.read("etc/conf/bin/idinstall")
                machine.write("etc/conf/bin/idinstall", install.replace("\n", "\nsleep 1\n", 1), 0o755)
                children = [machine.start("-t", commands=[line]) for line in (first, second)]
                replies = [child.communicate(timeout=PATIENCE)[0] for child in children]
                self.assertEqual(sorted("NOERROR" in reply for reply in replies), [False, True])
                self.assertIn("already taken", "".join(replies))

    def test_other_users_can_read_files_but_not_lock_them(self):
        with machine_with(PLAIN_FILE) as machine:
            machine.run_as_user("-t", commands=[INSTALL], wrapper=SUPERUSER, umask=0o077)
            modes = {}
            for top in ("var/lib/boardset", "usr/lib/linkset"):
                for folder, _, files in os.walk(machine.path(top)):
                    for path in [folder, *(os.path.join(folder, name) for name in files)]:
                        modes.setdefault(os.stat(path).st_mode & 0o777, set()).add(os.path.basename(path))
        self.assertEqual(modes.pop(0o600), {"resmgr.lock", "changes.lock"})
        self.assertEqual(modes.pop(0o644), {"resmgr", "e3B_0"})
        self.assertEqual(set(modes), {0o755})


class SystemsWithoutCommands(unittest.TestCase):
    def test_boards_are_installed_and_removed(self):
        choice = "IRQ=5 IOADDR=300-31f MEDIA=1 MEDIA_=Glass"
        for text, arguments, element in [(ISA_FILE, choice, "e3B_0"), (PCI_FILE, "KEY=3", "net0"),
                                         (PLAIN_FILE.replace("e3B", "my-card"), choice, "my-card_0")]:
            with self.subTest(element), machine_with(text) as machine:
                machine.add_pci_board("0000:00:03.0", 0x80861229, 0x020000)
                machine.remove_commands()
                offered, installed = machine.ask("showtopo ETHER", f"idinstall 0 0 0 1 {arguments}")
                self.assertEqual(rows(offered)[0]["LSETELEMENT"], element)
                self.assertIn("success", installed)
                self.assertTrue(machine.read("etc/conf/.sdevice.d/" + rows(offered)[0]["DRIVER_NAME"]))
                reply = machine.run("-t", "-b", commands=[f"idremove {element} 0"]).stdout
                self.assertIn("success", reply)
                self.assertEqual(set(os.listdir(machine.path("etc/conf/mdevice.d"))) - {"odimem", "dlpi"},
                                 set())

    def test_a_command_that_cannot_run_is_reported(self):
        with machine_with(PCI_FILE) as machine:
            machine.add_pci_board("0000:00:03.0", 0x80861229, 0x020000)
            os.chmod(machine.path("etc/conf/bin/idcheck"), 0o644)
            self.assertIn("problem running cmd 'idcheck -p net0'",
                          machine.ask("showtopo ETHER")[0])


if __name__ == "__main__":
    unittest.main()
