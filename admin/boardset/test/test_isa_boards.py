"""Boards whose resources the user chooses: installed, changed and removed."""

import os
import shutil
import unittest

from machine import (DAEMON, INSTALL_ISA, ISA_FILE, SUCCESS, drivers_by_key, linkset_files,
                     machine_with_drivers, rows)


class IsaBoards(unittest.TestCase):
    def test_the_life_of_a_board(self):
        with machine_with_drivers() as machine:
            reply, = machine.ask(INSTALL_ISA)
            self.assertEqual(rows(reply), [{
                "STATUS": "success", "YOU_RUN_IDBUILD": "Y", "FULL_IDBUILD_NECESSARY": "Y",
                "REBOOT_NECESSARY": "Y",
                "IDBUILDARGS": "-M e3B -M ethtsm -M toktsm -M odisr -M msm -M lsl ",
                "MODULES": "e3B ethtsm toktsm odisr msm lsl "}])
            self.assertEqual(machine.calls(), [
                *(f"idinstall -P nics -a -N -e -k {module}"
                  for module in ("e3B", "ethtsm", "toktsm", "odisr", "msm", "lsl", "odimem")),
                "idtune -f -c MEDIA Glass", "netinfo -a -d e3B_0", "idconfupdate -f",
                "idconfupdate -f"])
            self.assertEqual(os.listdir(machine.path("var/tmp")), [])
            self.assertIn("$static\nodimem", machine.read("etc/conf/sdevice.d/odimem"))
            self.assertNotIn("odimem", machine.read("etc/conf/mdevice.d/lsl"))
            self.assertIn('DEV_NAME="/dev/e3B_0"\nDESCRIPTION="Example 3 Board"\nUP="dlpi"\n',
                          machine.read("usr/lib/linkset/info/e3B_0"))
            self.assertIn('[ "$5" = "Y" ] && /bin/echo idremove e3B_0 0 | ',
                          machine.read("usr/lib/linkset/remove/e3B_0"))

            free, taken, changed, current, choice, known, again, unoffered, misspelt, other = machine.ask(
                "getisaparams 0", "idinstall 0 0 0 1 IRQ=9 IOADDR=300-31f MEDIA=1 MEDIA_=1",
                "idmodify e3B_0 IRQ=5 IOADDR=300-31F MEDIA=0 MEDIA_=Copper", "showisacurrent e3B_0",
                "showcustomcurrent e3B_0", "getallisaparams e3B_0", "idmodify e3B_0 IRQ=6 MEDIA=1",
                "idmodify e3B_0 IOADDR=1-2", "idmodify e3B_0 irq=10", "isaautodetect set e3B_0 IRQ 10")
            self.assertEqual(rows(free)[0]["IRQ"], "5 10")
            self.assertIn("IRQ=9 value not valid for bcfg file range", taken)
            self.assertTrue(changed.startswith(SUCCESS + "{FULLRELINKREQUIRED {Y}}"), changed)
            self.assertEqual(rows(current)[0], {"IRQ": "5", "DMAC": " ", "IOADDR": "300-31F",
                                                "MEMADDR": " "})
            self.assertEqual(rows(choice), [{"MEDIA": "Copper"}])
            self.assertEqual(rows(known)[0]["IOADDR"], "300-31F 320-33F")
            self.assertIn("required argument 'MEDIA_=' not supplied", again)
            self.assertIn("IOADDR=1-2 value not valid for bcfg file range", unoffered)
            self.assertIn("idmodify: unknown argument 'irq=10'", misspelt)
            self.assertIn("isaautodetect: unknown argument 'IRQ'", other)

            # The second board needs no new driver, and keeps its number when the first one is
            # removed.
            machine.calls()
            second = INSTALL_ISA.replace("IRQ=2", "IRQ=10")
            replies = machine.ask(second, "idremove e3B_0 0", "resshowkey e3B_0", "resshowkey e3B_1",
                                  "showtopo TOKEN")
            self.assertIn("{MODULES {}}", replies[0])
            self.assertEqual(replies[2], "NOERROR { }")
            self.assertTrue(replies[3].startswith("NOERROR  { {KEY "))
            self.assertEqual(rows(replies[4])[0]["LSETELEMENT"], "e3B_0")
            self.assertEqual(linkset_files(machine, "e3B_0"), [])
            self.assertEqual(len(linkset_files(machine, "e3B_1")), 5)
            self.assertNotIn("idinstall", "".join(machine.calls()))

            self.assertIn(SUCCESS, machine.ask("idremove e3B_1 0")[0])
            calls = machine.calls()
            for module in ("e3B", "toktsm", "fdditsm", "ethtsm", "msm", "lsl", "odisr"):
                self.assertIn(f"idinstall -P nics -d {module}", calls)
            self.assertIn(SUCCESS, machine.ask("idremove e3B_1 0")[0])
            self.assertEqual(machine.calls(), [])

    def test_leading_zeros_do_not_matter(self):
        with machine_with_drivers() as machine:
            machine.add_driver("e3B", ISA_FILE.replace('"2 5 10"', '"05 10"'))
            first = INSTALL_ISA.replace("IRQ=2", "IRQ=05")
            replies = machine.ask(first, "getisaparams 0", first.replace("320-33F", "300-31F"),
                                  "idmodify e3B_0 IRQ=5", "showisacurrent e3B_0")
            self.assertIn(SUCCESS, replies[0])
            self.assertEqual(rows(replies[1])[0]["IRQ"], "10")
            self.assertIn("IRQ 05 already taken", replies[2])
            self.assertIn(SUCCESS, replies[3])
            self.assertEqual(rows(replies[4])[0]["IRQ"], "5")

    def test_empty_values_are_ignored(self):
        with machine_with_drivers() as machine:
            lines = "".join(f'\n{name}=""' for name in ("CONFIG_CMDS", "PRE_SCRIPT", "POST_SCRIPT"))
            machine.add_driver("e3B", ISA_FILE.replace('FILES="Driver.o Master System"', 'FILES=""' + lines)
                               .replace("TYPE=ODI", 'TYPE=DLPI\nDEPEND=""\nRM_ON_FAILURE=""'))
            result = machine.run("-b", commands=[INSTALL_ISA, "idremove e3B_0 0"])
            self.assertEqual(result.stdout.count("success"), 2, result.stderr)
            self.assertNotIn("PRE_SCRIPT", result.stderr)

    def test_kernel_variables_that_cannot_be_written_are_not_fatal(self):
        with machine_with_drivers() as machine:
            machine.add_driver("e3B", ISA_FILE.replace("TYPE=ODI", "TYPE=DLPI").replace("\nDRIVER\"", "\nPATCH\""))
            machine.write("dev/e3B_0", "")
            lines = [INSTALL_ISA.replace("Glass", "12"), "idmodify e3B_0 MEDIA=-1 MEDIA_=-1",
                     "idmodify e3B_0 MEDIA=0x10 MEDIA_=0x10"]
            replies = machine.ask(*lines)
            self.assertEqual([reply[:len(SUCCESS)] for reply in replies], [SUCCESS] * 3)
            result = machine.run("-b", commands=["idmodify e3B_0 MEDIA=12x MEDIA_=-1"])
            self.assertIn("notice: DoPatchCustom: invalid patch value 12x", result.stderr)
            result = machine.run("-z", "start")
            self.assertEqual(result.returncode, 0)
            self.assertIn("notice: could not open /dev/kmem to write symbol MEDIA", result.stderr)
            self.assertIn("could not open /dev/kmem", machine.ask("nlist MEDIA 1")[0])

    def test_refusals_change_nothing(self):
        cases = [
            ("idinstall 0 0 0 1", "idinstall requires at least 5 arguments"),
            ("idinstall 9 0 0 1 IRQ=2", "bcfgindex 9 >= maximum(2)"),
            ("idinstall 0 1 0 1 IRQ=2", "invalid oldnetisl 1 (must be 0)"),
            ("idinstall 0 0 2 1 IRQ=2", "invalid failover 2 (must be 0 or 1)"),
            ("idinstall 0 0 1 1 IRQ=2", "driver does not support failover mode"),
            ("idinstall 0 0 0 2 IRQ=2", "bcfgindex 0 doesn't support lanwan of 2"),
            ("idinstall 0 0 0 1 IRQ=2 MEDIA=1", "PORT= exists in bcfg but IOADDR=x arg. not supplied"),
            ("idinstall 0 0 0 1 IRQ=2 DMAC=1", "DMA isn't defined in bcfg file so don't pass DMAC"),
            ("idinstall 1 0 0 1 IRQ=2", "BUS is non-ISA at bcfgindex 1 but no KEY= argument supplied!"),
            ("idinstall 1 0 0 1 KEY=7", "idinstall: key must be from 1 to 3"),
            ("idinstall 1 0 0 1 KEY=3 IRQ=2",
             "ISA specific parameter IRQ= supplied as arg but bcfg bus != ISA"),
            ("idinstall 1 0 0 1 KEY=2", "bcfgindex 1 does not support the board at resmgr key 2"),
            ("idinstall 0 0 0 1 IRQ=2 IOADDR=300-31f MEDIA=1", "parameter 'MEDIA_=' not supplied"),
            ("idmodify e3B_7 IRQ=2", "idmodify: elementtoindex failed"),
            ("idremove e3B_7 2", "failover must be 0 or 1"),
        ]
        with machine_with_drivers() as machine:
            before = drivers_by_key(machine)
            for (line, expected), reply in zip(cases, machine.ask(*(line for line, _ in cases))):
                with self.subTest(line):
                    self.assertIn(expected, reply)
            self.assertEqual(drivers_by_key(machine), before)
            self.assertEqual(machine.calls(), [])

    def test_refusals_after_an_installation(self):
        with machine_with_drivers() as machine:
            machine.ask(INSTALL_ISA)
            machine.calls()
            before = drivers_by_key(machine)
            other = INSTALL_ISA.replace("320-33F", "300-31F")
            taken, = machine.ask(other)
            os.remove(machine.path("etc/inst/nics/drivers/e3B/Master"))
            os.remove(machine.path("etc/inst/nics/drivers/p100/System"))
            missing, unread = machine.ask(other.replace("IRQ=2", "IRQ=5"), "idinstall 1 0 0 1 KEY=3")
            self.assertIn("e3B/Master listed in FILES= not present", missing)
            self.assertIn("Couldn't open System file", unread)
            self.assertEqual(drivers_by_key(machine), before)
            self.assertEqual(machine.calls(), [])

    def test_ordinary_users_are_refused(self):
        with machine_with_drivers() as machine:
            os.chmod(machine.root, 0o755)
            options = {"user": 65534, "group": 65534, "extra_groups": []} if os.geteuid() == 0 else {}
            result = machine.run_as_user("-t", commands=[INSTALL_ISA, "auths"], **options)
        self.assertIn("this command requires the 'owner' priviledge", result.stdout)
        self.assertIn("working set:\n", result.stdout)

    def test_boards_are_found_by_verify_routines(self):
        # The routine exits with 1 if there is no board, or if the board refuses the settings.
        routine = f"""#!/bin/sh
{DAEMON}
echo "verify $*" >> "$__BOARDSET_ROOT/calls"
case "$*" in *_IRQ=10*) exit 1 ;;
*"IOADDR=300 31f"*) printf '_IRQ=5\\n_MEMADDR=d0000 d3fff\\nMEDIA=1\\n' ;; *) exit 1 ;; esac
"""
        with machine_with_drivers() as machine:
            machine.add_driver("e3B", ISA_FILE.replace("TYPE=ODI", 'TYPE=MDI\nISAVERIFY="WRITEIRQ"'))
            machine.write("etc/conf/verify.d/e3B", routine, 0o755)
            idinstall = machine.read("etc/conf/bin/idinstall")
            machine.write("etc/conf/bin/idinstall",
                          idinstall + '\ncase "$*" in *" -a "*e3B) ls e3B.bcfg ;; esac', 0o755)
            shutil.move(machine.path("etc/inst/nd/dlpi"), machine.path("dlpi"))
            self.assertRegex(machine.ask("isaautodetect get 0")[0],
                             "GoInstallDriver: couldn't chdir to .*/etc/inst/nd/dlpi")
            shutil.move(machine.path("dlpi"), machine.path("etc/inst/nd/dlpi"))
            found, = machine.ask("isaautodetect get 0")
            self.assertEqual(len(rows(found)), 1)
            self.assertLessEqual(
                {"_IOADDR": "300-31F", "_IRQ": "5", "_IRQWC": "Y", "_IRQCON": "N", "_DMA": "?",
                 "_MEMADDR": "D0000-D3FFF", "MEDIA": "1"}.items(),
                rows(found)[0].items())
            self.assertEqual(os.listdir(machine.path("etc/conf/mdevice.d")), [])
            self.assertIn("idbuild -c -M dlpi -M e3B", machine.calls())
            self.assertEqual(len(rows(machine.ask("resmgr")[0])), 2)
            machine.calls()
            machine.ask(INSTALL_ISA.replace("IOADDR", "OLDIOADDR=300-31f IOADDR"))
            self.assertIn("verify IOADDR=300 31f ISAVERIFYMODE=2 MEDIA=1 PUTCONFKEY=4 "
                          "_IOADDR=320 33f _IRQ=2", machine.calls())
            refused, key = machine.ask(INSTALL_ISA.replace("IRQ=2", "IRQ=10").replace("320-33F", "300-31F"),
                                       "resshowkey e3B_1")
            self.assertIn("idinstall: isaautodetect returned error", refused)
            self.assertEqual(key, "NOERROR { }")


if __name__ == "__main__":
    unittest.main()
