"""The resource manager has a key for each board. Commands read and set the values of a key."""

import fcntl
import time
import unittest

from machine import PCI_FILE, Machine, rows


def value(machine, key, parameter):
    reply, = machine.ask(f"resget {key} {parameter}")
    return rows(reply)[0]["VALUE"] if reply.startswith("NOERROR") else None


class ResourceManager(unittest.TestCase):
    def test_values(self):
        with Machine() as machine:
            cases = [
                ("resput 2 IRQ=5 7", "NOERROR  { {ADDSTATUS {success}} } "),
                ("resget 2 IRQ", "NOERROR  { {KEY {2}}  {PARAM {IRQ}}  {VALN {0}}  {VALUE {5}} }  "
                                 "{ {KEY {2}}  {PARAM {IRQ}}  {VALN {1}}  {VALUE {7}} } "),
                ("resput 2 IOADDR=300 31f", None),
                ("resget 2 IOADDR", "NOERROR  { {KEY {2}}  {PARAM {IOADDR}}  {VALN {0}}  "
                                    "{VALUE {300 31f}} } "),
                ("resput 2 FOO=1", "paramvalue 'FOO' needs ,[nsr] typing".replace("[nsr]", " nsr ")),
                ("resput 2 IRQ=five", "RMputvals key=2 param='IRQ' failed with 22"),
                ("resget 2 IRQ", "{VALUE {5}}"),
                ("resput 2 IRQ=0x5 05", None),
                ("resget 2 IRQ", "NOERROR  { {KEY {2}}  {PARAM {IRQ}}  {VALN {0}}  {VALUE {5}} }  "
                                 "{ {KEY {2}}  {PARAM {IRQ}}  {VALN {1}}  {VALUE {5}} } "),
                ("resget 2 BRDBUSTYPE,s", "{VALUE {\x04}} } "),
                ("resput 0 IRQ=5", "invalid key 0"),
                ("resput 99 IRQ=5", "failed with 2(No such file"),
                ("resput 2 IRQ", "no '=' found"),
                ("resput 2 IRQ=", "no value in 'IRQ=' found"),
                ("resget 2 BAR,s", "parameter 'BAR' not set at key 2"),
                ("resget 2 BAR", "add , nsr  after BAR"),
                ("resput RM_KEY BAR,s=x", "success"),
                ("resget -1 BAR,s", "{VALUE {x}}"),
                ("resput -1 BAR,s=y", "success"),
                ("resget RM_KEY BAR,s", "{VALUE {y}}"),
                ("resdump 1", "keys start at 2"),
            ]
            for (line, expected), reply in zip(cases, machine.ask(*(line for line, _ in cases))):
                with self.subTest(line):
                    self.assertIn(expected or "NOERROR", reply)
            machine.run("-d", ":", commands=["resput 2 FOO,s=one text:another"])
            reply, = machine.ask("resget 2 FOO,s")
            self.assertEqual([row["VALUE"] for row in rows(reply)], ["one text", "another"])

    def test_boards_come_and_go(self):
        with Machine() as machine:
            machine.add_pci_board("0000:02:03.1", 0x80861229, 0x020000, subsystem=0x10B70009)
            keys = [row["BRDID"] for row in rows(machine.ask("resmgr")[0])]
            self.assertEqual(keys, ["0x80867000", "0x80861229"])
            machine.ask("resput 2 UNIT=7")
            machine.remove_pci_board("0000:02:03.1")
            machine.add_pci_board("0000:00:00.0", 0x80861237, 0x060000)
            self.assertEqual([(row["BRDID"], row["UNIT"]) for row in rows(machine.ask("resmgr")[0])],
                             [("0x80867000", "7"), ("0x80861237", "-")])

    def test_a_board_is_also_found_by_its_subsystem(self):
        with Machine() as machine:
            machine.add_modules()
            machine.add_driver("p100", PCI_FILE)
            machine.add_pci_board("0000:02:03.1", 0x12345678, 0x020000, subsystem=0x80860001)
            reply, topologies, by_topology = machine.ask(
                "resshowunclaimed", "showalltopologies lan", "showtopo ether")
        self.assertEqual(rows(reply), [{
            "KEY": "3", "BCFGINDEX": "0", "DRIVER_NAME": "p100", "LSETELEMENT": "net0", "BUS": "PCI",
            "NAME": "Quick Card (MDI - version 1.2.3) - PCI Bus#2 Device#3 Function#1",
            "TOPOLOGIES": "ETHER"}])
        self.assertEqual(rows(topologies), [{"TOPOLOGY": "ETHER", "FULLNAME": "Ethernet"}])
        self.assertEqual(rows(by_topology), rows(reply))

    def test_pci_boards_in_words(self):
        with Machine() as machine:
            machine.add_pci_board("0000:02:03.1", 0x80861229, 0x020000)
            result = machine.run("-v", commands=["pcishort 3", "pcilong 3", "pcishort 4"])
        self.assertTrue(result.stdout.startswith(
            "3   2   18     1        0     8086   1229   1   INTEL CORPORATION"), result.stdout)
        self.assertIn("\nClass Code=0x20000=Network controller - Ethernet controller\n", result.stdout)
        self.assertIn("resmgr key must be from 0-3\n", result.stderr)

    def test_one_process_at_a_time_changes_keys(self):
        with Machine() as machine:
            machine.ask("resput 2 UNIT=1")
            with open(machine.path("var/lib/boardset/resmgr.lock"), "w", encoding="utf-8") as lock:
                fcntl.flock(lock, fcntl.LOCK_SH)
                start = time.monotonic()
                reply = machine.run("-t", "-W", "0", commands=["resput 2 UNIT=2"]).stdout
                self.assertGreater(time.monotonic() - start, 0.9)
                self.assertIn("someone else using resmgr, giving up after 1 seconds", reply)
            self.assertEqual(value(machine, 2, "UNIT"), "1")

    def test_a_damaged_database_is_not_overwritten(self):
        with Machine() as machine:
            machine.write("var/lib/boardset/resmgr", "2\tUNIT\n")
            result = machine.run()
            self.assertEqual(machine.read("var/lib/boardset/resmgr"), "2\tUNIT\n")
        self.assertIn("the resmgr is damaged at ", result.stdout)
        self.assertIn("/var/lib/boardset/resmgr, line 1 ", result.stdout)
        self.assertIn("couldn't read CM_BUSTYPES", result.stdout)

    def test_a_wrong_number_of_buses_is_not_fatal(self):
        with Machine() as machine:
            machine.ask("resput RM_KEY BUSTYPES,n=4294967295")
            self.assertEqual(machine.ask("count"), ["NOERROR  { {BCFGCOUNT {0}} } "])

    def test_readers_need_no_lock(self):
        with Machine() as machine:
            machine.ask("resput 2 UNIT=1")
            with open(machine.path("var/lib/boardset/resmgr.lock"), "w", encoding="utf-8") as lock:
                fcntl.flock(lock, fcntl.LOCK_EX)
                self.assertEqual(value(machine, 2, "UNIT"), "1")


if __name__ == "__main__":
    unittest.main()
