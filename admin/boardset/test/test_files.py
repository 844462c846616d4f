"""Board-configuration files: what is accepted, what is rejected, and why."""

import os
import subprocess
import unittest

from machine import ISA_FILE, PCI_FILE, Machine, driver_object, rows


def changed(text, *changes):
    for old, new in changes:
        assert old in text, old
        text = text.replace(old, new, 1)
    return text


V0_FILE = """DRIVER_NAME=old
NAME='It"s old'
BUS=ISA
INT=3
TOPOLOGY=ETHER
"""


class RejectedFiles(unittest.TestCase):
    def test_each_fault_has_its_reason_and_message(self):
        cases = [
            (("BUS=ISA", "BUS = ISA"), "syntax ",
             ["Unexpected character ' ' in line 22",
              "no whitespace unless surrounded by single or double quotes in line 22",
              "Error found at line 22 token ' ':Syntax error:\nBUS = ISA\n     ^"]),
            (("#$version 1", "#$version one"), "syntax ",
             ["$version requires a number not 'one' in line 1"]),
            (("#$version 1", "#$version 2"), "versions ",
             ["$version number at line 1 must be between 0 and 1"]),
            (("#$version 1", "#$version 0"), "sections ",
             ["sections('#MANIFEST:') not allowed in $version 0 bcfg files"]),
            (("TYPE=ODI\n", "TYPE\n"), "syntax ", ["missing equal sign in line 7"]),
            (("TYPE=ODI", "TYPES=ODI"), "bad_variable ",
             ["invalid variable name 'TYPES' at line 7"]),
            (("TYPE=ODI", "TYPE=ODI\nMAX_BD=4"), "bad_variable ",
             ["You can't define variable 'MAX_BD' in this section"
              "       It can only be defined in section 'ADAPTER:'"]),
            (("TYPE=ODI", "TYPE=ODI\nTYPE=ODI"), "multiple_defines ",
             ["variable 'TYPE' previously defined; delete one of the definitions"]),
            (("BUS=ISA", 'BUS="ISA PCI"'), "no_multivalue_variables ",
             ["Variable 'BUS' on line 22 can not be multivalued"]),
            (("FAILOVER=false", "FAILOVER=no"), "not_true/false ",
             ["variable 'FAILOVER' at line 8 can only be 'true' or 'false'"]),
            (("BUS=ISA", "BUS=MCA"), "na_bus ",
             ["skipping bcfg since only for non-applicable bus MCA"]),
            (("BUS=ISA", "BUS=PCI"), "mand_PCI_symb_not_def ",
             ["bcfg bus=PCI, no AUTOCONF=false, and BOARD_IDS not set"]),
            (('INT="2 5 10"\n', ""), "mand_ISA_symb_not_def ", ["INT= not defined"]),
            (("TYPE=ODI\n", ""), "mand_symb_not_def ",
             ["The following version 1 bcfg symbol(s) are not defined: TYPE \n"]),
            (('INT="2 5 10"', 'INT="2 -5"'), "bad_number ",
             ["no negative numbers ('-5') allowed in variable INT"]),
            (('INT="2 5 10"', "INT=5x"), "bad_number ", ["bad character 'x' in variable INT"]),
            (("300-31f", "300-"), "bad_number ", ["missing right hand side value for range in PORT"]),
            (("300-31f 320-33F", "300"), "bad_number ", ["'300' in variable PORT is not a range like 300-31f"]),
            (('PORT="300-31f 320-33F"', "PORT=300-31f\nMEM=d3fff-d0000"), "bad_number ",
             ["'d3fff-d0000' in variable MEM is not a range"]),
            (("DRIVER_NAME=e3B", "DRIVER_NAME=../e3B"), "bad_variable ", ["invalid DRIVER_NAME '../e3B'"]),
            (("TYPE=ODI", "TYPE=\33\0ODI \r"), "syntax ",
             ["Unexpected character '\\033' in line 7", "Unexpected character '\\0' in line 7",
              "Syntax error:\nTYPE=\\033\\0ODI \\r\n              ^"]),
            (('INT="2 5 10"', "INT=new"), "bad_number ",
             ["couldn't convert 'new' as a base 10 number in variable INT"]),
        ]
        with Machine() as machine:
            paths = [machine.add_driver(f"driver{number}", changed(ISA_FILE, change))
                     for number, (change, _, _) in enumerate(cases)]
            rejects, count = machine.ask("showrejects", "count")
            self.assertEqual(count, "NOERROR  { {BCFGCOUNT {0}} } ")
            reasons = {row["PATHNAME"]: row["REASON"] for row in rows(rejects)}
            for path, (change, reason, messages) in zip(paths, cases):
                with self.subTest(change):
                    self.assertIn(reason, reasons[path])
                    result = machine.run("-f", path)
                    self.assertEqual(result.returncode, 1)
                    for message in messages:
                        self.assertIn(message, result.stderr)

    def test_a_file_needs_its_driver_object(self):
        with Machine() as machine:
            path = machine.add_driver("e3B", ISA_FILE)
            machine.write("etc/inst/nics/drivers/e3B/Driver.o", "no object" * 9)
            self.assertIn("invalid ELF", machine.run("-f", path).stderr)
            os.remove(machine.path("etc/inst/nics/drivers/e3B/Driver.o"))
            self.assertIn("No DSP available for this driver", machine.run("-f", path).stderr)

    def test_a_line_that_is_too_long(self):
        with Machine() as machine:
            path = machine.add_driver("e3B", "#$version 1\nNAME=" + "x" * 5120)
            result = machine.run("-f", path)
            self.assertEqual((result.returncode, result.stdout), (1, "Input string too long, limit 5120\n"))
            self.assertIn(f"{path}: line 2 is too long", result.stderr)

    def test_an_unfinished_file_leaves_the_next_one_alone(self):
        with Machine() as machine:
            machine.add_driver("a", ISA_FILE + "UNIT=")
            machine.add_driver("b", ISA_FILE)
            rejects, drivers = machine.ask("showrejects", "location")
        self.assertEqual([(row["PATHNAME"][-6:], row["REASON"]) for row in rows(rejects)],
                         [("a.bcfg", "syntax ")])
        self.assertEqual([row["LOCATION"][-6:] for row in rows(drivers)], ["b.bcfg"])


class AcceptedFiles(unittest.TestCase):
    def test_values(self):
        text = changed(
            ISA_FILE, ("#$version 1", "#$version 0x1  # first"),
            ('"Example 3 Board"', "'the \"new\"  board'# comment"),
            ("INT=", "  INT="),
            ("TYPE=ODI", 'TYPE=ODI\nRM_ON_FAILURE="\n/a # "\n/b /c\n"\n #$version 0\nDEPEND=""'))
        with Machine() as machine:
            machine.add_driver("e3B", text)
            name, lines, depend, numbers, unknown, unset, index = machine.ask(
                "showvariable 0 NAME", "showlines 0 RM_ON_FAILURE", "showvariable 0 DEPEND",
                "showvariable 0 PORT", "showvariable 0 port", "showvariable 0 UNIT", "showbus 1")
            trace = machine.run("-D", "8", "-f", machine.path("etc/inst/nics/drivers/e3B/e3B.bcfg")).stderr
        self.assertIn("VARIABLE EQUAL SQUOTE WORD WHITESPACE DQUOTE_AS_WORD WORD DQUOTE_AS_WORD ", trace)
        self.assertEqual(name, 'NOERROR  { {NAME {the"new"board}} } ')
        self.assertEqual([row["CONTENTS"] for row in rows(lines)], ["/a", "/b /c", ""])
        self.assertEqual(rows(depend), [{"DEPEND": '""'}])
        self.assertEqual(rows(numbers), [{"PORT": "300-31f 320-33f"}])
        self.assertTrue(unknown.endswith("for port - port is an unknown variable}"), unknown)
        self.assertTrue(unset.endswith("UNIT not set for index 0}"), unset)
        self.assertTrue(index.endswith("highest index allowed is 0}"), index)

    def test_files_of_version_0_get_defaults(self):
        with Machine() as machine:
            machine.add_driver("old", V0_FILE)
            machine.write("etc/inst/nics/drivers/old/Master", "old\n$interface odi 3.3\n")
            machine.write("etc/inst/nics/drivers/old/help/page", "text")
            names = {"CONFORMANCE": "0x330", "TYPE": "ODI", "MAX_BD": "999", "WRITEFW": "false",
                     "HELPFILE": "nobook nohelp"}
            replies = machine.ask(*(f"showvariable 0 {name}" for name in names),
                                  "showvariable 0 FILES", "version")
            # The reply is one line, even if the version in Driver.o contains a newline.
            versions = []
            for text in ("2.0\\n", ""):
                machine.write("etc/inst/nics/drivers/old/Driver.o", driver_object(text))
                versions += [rows(reply)[0]["DRIVERVERSION"] for reply in machine.ask("version")]
        self.assertEqual([rows(reply)[0] for reply in replies[:-2]],
                         [{name: value} for name, value in names.items()])
        self.assertEqual(sorted(rows(replies[-2])[0]["FILES"].split()),
                         ["Driver.o", "Master", "System", "help/page", "old.bcfg"])
        self.assertEqual(rows(replies[-1])[0]["DRIVERVERSION"], " (ODI - version 1.2.3)")
        self.assertEqual(versions, [" (ODI - version 2.0 )", " (ODI - version )"])

    def test_letters_have_the_same_case_in_every_locale(self):
        with Machine() as machine:
            machine.add_driver("e3B", changed(ISA_FILE, ("BUS=ISA", "BUS=isa")))
            # In Turkish, the capital of i has a dot.
            locale = "tr_TR.ISO-8859-9"
            if subprocess.run(["localedef", "-i", "tr_TR", "-f", "ISO-8859-9", machine.path(locale)],
                              capture_output=True).returncode:
                self.skipTest("no Turkish locale can be made")
            result = machine.run(commands=["VERSION", "showbus 0", "showalltopologies wan"],
                                 LOCPATH=machine.root, LC_ALL=locale)
        self.assertEqual(result.stdout.split()[-1], "ISA")
        self.assertIn("e3B.bcfg", result.stdout)

    def test_a_pci_board_without_autoconfiguration_is_an_isa_board(self):
        with Machine() as machine:
            machine.add_driver("p100", changed(PCI_FILE, ("TYPE=MDI", "TYPE=MDI\nAUTOCONF=false"),
                                               ('BOARD_IDS="0x80861229 0x80860001"', "INT=5")))
            self.assertEqual(rows(machine.ask("showbus 0")[0]), [{"BUS": "ISA"}])

    def test_single_files(self):
        with Machine() as machine:
            path = machine.add_driver("e3B", ISA_FILE)
            result = machine.run("-f", path)
            self.assertEqual((result.stdout, result.returncode),
                             (f"boardset: no errors found in {path}\n", 0))
            result = machine.run("-f", path, "-l", "/none/log")
            self.assertEqual(result.returncode, 0)
            self.assertIn("can not append to /none/log", result.stderr)
            old = machine.add_driver("old", V0_FILE)
            os.remove(machine.path("etc/inst/nics/drivers/old/Master"))
            self.assertEqual(machine.run("-f", old).returncode, 0)
            result = machine.run("-f", "e3B.bcfg")
            self.assertIn("must provide absolute pathname to file e3B.bcfg", result.stderr)
            self.assertEqual(result.returncode, 1)
            result = machine.run("-c", commands=["count", f"loadfile {path}", "count", "unloadall",
                                                 "count"], __BOARDSET_FFLAG=path)
            self.assertEqual(result.stdout.split(), ["1", "2", "success", "0"])


if __name__ == "__main__":
    unittest.main()
