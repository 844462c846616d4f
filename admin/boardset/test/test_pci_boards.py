"""Boards that the firmware finds: installed, checked at system start, and removed."""

import os
import shutil
import subprocess
import unittest

from machine import (DAEMON, INSTALL_ISA, PCI_FILE, SUCCESS, SUPERUSER, drivers_by_key,
                     linkset_files, machine_with_drivers, rows)


class PciBoards(unittest.TestCase):
    def test_the_life_of_a_board(self):
        with machine_with_drivers() as machine:
            machine.write("etc/inst/nd/dlpimdi", "net7:x0:N:0::N\n")
            # An empty file. boardset doesn't copy it, but must still install the board.
            machine.write("etc/inst/nd/netX/Space.c", "")
            result = machine.run("-t", "-b", commands=["idinstall 1 0 0 1 KEY=3"])
            self.assertIn(SUCCESS + "{YOU_RUN_IDBUILD {N}}", result.stdout)
            calls = machine.calls()
            self.assertEqual(calls[-4:], ["idconfupdate -f", "modadmin -U p100 dlpi net0",
                                          "idbuild -M p100 -M dlpi -M net0", "modadmin -l p100 dlpi net0"])
            self.assertEqual(machine.read("etc/inst/nd/dlpimdi"), "net7:x0:N:0::N\nnet0:p1000:N:0::N\n")
            self.assertEqual(machine.read("etc/conf/mdevice.d/net0"), "net0 NET0\n")
            self.assertIn("already taken by driver p100", machine.ask("idinstall 1 0 0 1 KEY=3")[0])
            self.assertIn(SUCCESS, machine.ask("idremove net0 0")[0])
            self.assertEqual(machine.read("etc/inst/nd/dlpimdi"), "net7:x0:N:0::N\n")
            self.assertEqual(os.listdir(machine.path("etc/conf/mdevice.d")), ["dlpi"])

    def test_the_removal_script_removes_the_board(self):
        with machine_with_drivers() as machine:
            # An upgrade may replace the running program. Then the link must not point to "boardset (deleted)".
            idinstall = machine.read("etc/conf/bin/idinstall")
            machine.write("etc/conf/bin/idinstall", idinstall + "\ncd $IIROOT; ln boardset new; rm boardset; mv new boardset",
                          0o755)
            machine.ask("idinstall 1 0 0 1 KEY=3")
            machine.start(commands=[INSTALL_ISA], stderr=subprocess.DEVNULL).communicate()
            self.assertEqual(os.readlink(machine.path("usr/lib/linkset/bin/boardset")),
                             machine.path("boardset"))
            script = machine.read("usr/lib/linkset/remove/net0")
            script = script.replace("/usr/lib/linkset", machine.path("usr/lib/linkset"))
            path = machine.write("remove", script, 0o755)
            for answer, is_left in [("N", True), ("Y", False)]:
                subprocess.run([*SUPERUSER, path, "1", "2", "3", "4", answer], check=True,
                               env={**os.environ, "__BOARDSET_ROOT": machine.root})
                self.assertEqual("KEY" in machine.ask("resshowkey net0")[0], is_left)

    def test_outside_commands_get_no_input_and_may_leave_daemons(self):
        with machine_with_drivers() as machine:
            machine.write("usr/sbin/netinfo", f"#!/bin/sh\nreadlink /proc/$$/fd/0 >$IIROOT/input\n{DAEMON}",
                          0o755)
            machine.ask("idinstall 1 0 0 1 KEY=3")
            self.assertEqual(machine.read("input"), "/dev/null\n")

    def test_another_card_gets_another_name(self):
        with machine_with_drivers() as machine:
            machine.add_driver("p100", PCI_FILE.replace("TYPE=MDI", "TYPE=DLPI"))
            machine.ask("idinstall 1 0 0 1 KEY=3")
            self.assertIn("{VALUE {1}}", machine.ask("resget 3 ITYPE")[0])
            machine.remove_pci_board("0000:00:03.0")
            machine.add_pci_board("0000:00:03.0", 0x80860001, 0x020000)
            key, name = [rows(machine.ask("resshowunclaimed")[0])[0][column]
                         for column in ("KEY", "LSETELEMENT")]
            self.assertEqual(name, "p100_1")
            # After idremove of both boards, the check at boot must not restore them.
            machine.ask(f"idinstall 1 0 0 1 KEY={key}")
            for element in ("p100_0", "p100_1"):
                self.assertIn(SUCCESS, machine.ask(f"idremove {element} 0")[0])
            self.assertEqual(machine.run("-z", "start").returncode, 0)
            self.assertEqual(drivers_by_key(machine), {"2": "-", key: "-"})
            self.assertIn("ITYPE not set", machine.ask(f"resget {key} ITYPE")[0].replace("'", ""))

    def test_a_failed_installation_is_undone(self):
        with machine_with_drivers() as machine:
            before = drivers_by_key(machine)
            machine.write("etc/conf/bin/idconfupdate", "#!/bin/sh\necho no space {left}; exit 4\n", 0o755)
            reply, = machine.ask("idinstall 1 0 0 1 KEY=3")
            self.assertIn("idconfupdate -f\" failed with the following error: no space"
                          .replace('"', " "), reply)
            self.assertEqual(machine.read("etc/inst/nd/dlpimdi"), "")
            self.assertEqual(linkset_files(machine, "net0"), [])
            self.assertEqual(machine.calls()[-2:], ["idinstall -P nics -d net0", "netinfo -r -d net0"])
            self.assertEqual(drivers_by_key(machine), before)

            # A failed step is undone too, since it may have made its change.
            idinstall = machine.read("etc/conf/bin/idinstall")
            machine.write("etc/conf/bin/idinstall", idinstall + '\n[ "$module" != net0 ]', 0o755)
            self.assertIn("trouble installing mangled net0", machine.ask("idinstall 1 0 0 1 KEY=3")[0])
            self.assertNotIn("net0", os.listdir(machine.path("etc/conf/mdevice.d")))

    def test_missing_packages_are_named(self):
        for package in ("netX", "dlpi"):
            with self.subTest(package), machine_with_drivers() as machine:
                shutil.rmtree(machine.path(f"etc/inst/nd/{package}"))
                self.assertRegex(machine.ask("idinstall 1 0 0 1 KEY=3")[0],
                                 f"couldn't chdir into .*/etc/inst/nd/{package} for {package} driver")
        with machine_with_drivers() as machine:
            file = machine.path("etc/inst/nics/drivers/p100/p100.bcfg")
            self.assertIn(f"copyfile: {file} doesn't exist",
                          machine.ask(f"! rm {file}", "idinstall 1 0 0 1 KEY=3")[0])

    def test_the_check_at_system_start(self):
        with machine_with_drivers() as machine:
            machine.write("dev/mdi/p1000", "")
            machine.ask("idinstall 1 0 0 1 KEY=3")
            # If no board is missing, nothing is written: the disk may still be read-only.
            lock = machine.path("var/lib/boardset/resmgr.lock")
            os.remove(lock)
            self.assertEqual(machine.run("-z", "start").returncode, 0)
            self.assertFalse(os.path.exists(lock))
            # While idconfupdate runs, it can use the resource manager.
            update = machine.read("etc/conf/bin/idconfupdate")
            machine.write("etc/conf/bin/idconfupdate", update + "echo resput 2 UNIT=7 | "
                          "$IIROOT/boardset -t -W 1 | grep -q success", 0o755)

            machine.ask("resput 4 SPEED,n=256 7", "resput 4 WORDS,s=of two")
            machine.remove_pci_board("0000:00:03.0")
            machine.add_pci_board("0000:00:05.0", 0x80861229, 0x020000)
            machine.calls()
            result = machine.run("-z", "start")
            self.assertEqual((result.returncode, result.stderr), (0, ""))
            self.assertEqual(machine.calls(), ["idconfupdate -f"])
            key = rows(machine.ask("resshowkey net0")[0])[0]["KEY"]
            for parameter, values in [("DEVNUM", ["5"]), ("SPEED,n", ["256", "7"]),
                                      ("WORDS,s", ["of", "two"])]:
                reply, = machine.ask(f"resget {key} {parameter}")
                self.assertEqual([row["VALUE"] for row in rows(reply)], values)

            machine.remove_pci_board("0000:00:05.0")
            self.assertEqual(machine.run("-z", "start now").returncode, 0)
            self.assertEqual(machine.run("-z", "start", __BOARDSET_NOPOLICEMAN="1").returncode, 0)
            result = machine.run("-z", "start")
            self.assertEqual(result.returncode, 1)
            self.assertIn("The network card 'Quick Card'\n\rwith board id 0x80861229 representing "
                          "/dev/net0 was not found in the resmgr!".replace("\r", "\n"),
                          result.stderr)
            # idremove works although the board is missing.
            self.assertIn(SUCCESS, machine.ask("idremove net0 0")[0])
            self.assertEqual(machine.run("-z", "start").returncode, 0)


if __name__ == "__main__":
    unittest.main()
