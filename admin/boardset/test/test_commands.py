"""The command language, and the replies to users and to front ends."""

import os
import pty
import select
import signal
import socket
import subprocess
import termios
import unittest

from collection import PATIENCE, program
from machine import ISA_FILE, OBJECT, Machine, rows


class Replies(unittest.TestCase):
    def test_a_front_end_gets_one_line_for_each_command(self):
        cases = [
            ("COUNT # all of them", "NOERROR  { {BCFGCOUNT {1}} } "),
            ("", "{BOARDSET: Unknown command received - BOARDSET_UI_ERR_UNKNOWN_REQ}"),
            ("Help", "{BOARDSET: Unknown command received - ignoring previous command}"),
            (" count", "{BOARDSET: Unknown command received - ignoring previous command}"),
            ("count 1", "{BOARDSET: the count command has failed - no argument with count command}"),
            ("tcl on", "{BOARDSET: the tcl command has failed - tcl requires a numeric argument}"),
            ("showvariable 0", "{BOARDSET: the showvariable command has failed - "
                               "showvariable has bcfgindex and variable as parameters (1)}"),
            ("count %", "NOERROR  { {BCFGCOUNT {1}} } "),
            ("showindex e3B;", "{BOARDSET: the showindex command has failed - "
                               "Unexpected character ';' in line 9}"),
            ("showcustomnum 7\\", "{BOARDSET: the showcustomnum command has failed - invalid number 7 }"),
            ("stamp /tmp 1.2", "{BOARDSET: the stamp command has failed - "
                               "elfop: problem opening file /tmp errno=21 - error in stamp}"),
            ("loadfile /proc/self/mem", "{BOARDSET: the loadfile command which loads a bcfg file has failed - "
                                        "read1bcfg: could not open file /proc/self/mem}"),
            ("! echo 'a  b' >&2; echo c", "c"),
            ("showindex e3B", "NOERROR  { {BCFGINDEX {0}} } "),
            (" resshowunclaimed", "NOERROR { }"),
            ("showserialttys", "NOERROR { }"),
            ("showhelpfile 0", "NOERROR  { {HELPFILE {e3B.html}} } "),
            ("bcfghasverify 0", "NOERROR  { {ANSWER {N}} } "),
            ("bcfgpathtoindex /none", "NOERROR  { {INDEX {-1}} } "),
            ("eisashort", "{BOARDSET: the eisashort command has failed - Sorry, this machine "
                          "doesn't have that type of bus - problem in ResDumpCA}"),
        ]
        with Machine() as machine:
            machine.add_driver("e3B", ISA_FILE)
            replies = machine.ask(*(line for line, _ in cases), ",", "q", "count")
            self.assertEqual(len(replies), len(cases))
            for (line, expected), reply in zip(cases, replies):
                with self.subTest(line):
                    self.assertEqual(reply, expected or reply)

    def test_users_get_columns(self):
        with Machine() as machine:
            machine.add_driver("e3B", ISA_FILE)
            result = machine.run("-h", commands=["driver", "foo", "showbus 7", "tcl 1", "driver"])
            self.assertEqual(result.stdout, "BCFGINDEX DRIVER_NAME\n0         e3B       \n"
                                            "NOERROR  { {BCFGINDEX {0}}  {DRIVER_NAME {e3B}} } \n")
            self.assertEqual(result.stderr, "")
            result = machine.run("-a", commands=["driver", "foo"], __BOARDSET_VFLAG="")
            self.assertEqual(result.stdout, "0\te3B\n")
            # A value that fills its column is still separated from the next one.
            self.assertRegex(machine.run("-h", commands=["sysdat"]).stdout,
                             r"^SECONDS   NANOSECONDS\n\d{10} \d{1,9} *\n$")
            self.assertIn('boardset: error: ignoring Syntax error at line 2:"foo"\n', result.stderr)

    def test_values_cannot_break_the_list(self):
        with Machine() as machine:
            machine.add_driver("e3B", ISA_FILE.replace("Example 3 Board", "odd }{ card"))
            reply, = machine.ask("showname 0")
        self.assertEqual(rows(reply), [{"NAME": "odd    card"}])

    def test_pages(self):
        with Machine() as machine:
            machine.add_driver("e3B", ISA_FILE)
            line = "showlines 0 CUSTOM[1]\n"
            for is_typed in (True, False):
                with self.subTest(is_typed=is_typed), open(machine.write("commands", line), encoding="utf-8") as file:
                    self.check_pages(machine, line if is_typed else "", file)
            # Output to a file must not wait for a key.
            result = machine.run("-m", commands=[line], LINES="5")
            self.assertNotIn("--More--", result.stdout)

    def check_pages(self, machine, typed, file):
        terminal, other_end = pty.openpty()
        child = subprocess.Popen(
            [program("boardset"), "-m"], stdin=other_end if typed else file, stdout=other_end, stderr=other_end,
            start_new_session=True, preexec_fn=lambda: os.close(os.open(os.ttyname(1), os.O_RDWR)),
            env={**os.environ, "TERM": "vt100", "LINES": "5", "__BOARDSET_ROOT": machine.root})
        os.write(terminal, typed.encode())
        shown = b""
        while b"--More--" not in shown:
            shown += os.read(terminal, 1000)
        self.assertEqual(shown.count(b"\n4 "), 1)
        self.assertNotIn(b"\n5 ", shown)
        os.write(terminal, b" ")
        while shown.count(b"--More--") < 2:
            shown += os.read(terminal, 1000)
        self.assertIn(b"\r        \r5 ", shown)
        # Ordinary keys continue a listing, so users press Ctrl-C to end it.
        os.write(terminal, b"\3")
        self.assertEqual(child.wait(PATIENCE), -signal.SIGINT)
        self.assertTrue(termios.tcgetattr(other_end)[3] & termios.ECHO)
        os.close(other_end)
        os.close(terminal)

    def test_the_log_shows_input_and_output(self):
        with Machine() as machine:
            path = machine.path("log")
            machine.run("-q", "-l", path, commands=["count", f"loadfile {machine.write('x', 'BUS')}"])
            log = machine.read("log")
        for text in ("Logfile started at ", "boardset>'count' at ", "boardset>'\\n' at ",
                     "\n0         \n", f"boardset: error in {machine.root}/x: syntax \n"):
            self.assertIn(text, log)

    def test_lost_output_is_a_failure(self):
        with Machine() as machine:
            result = machine.run_as_user("-q", commands=["count"],
                                         wrapper=("sh", "-c", 'exec "$0" "$@" > /dev/full'))
        self.assertEqual((result.returncode, result.stderr), (1, "can't write all of the output\n"))

    def test_usage(self):
        with Machine() as machine:
            result = machine.run("-k")
        self.assertEqual(result.returncode, 1)
        self.assertIn("where option is one or more of the following\n -a  ", result.stderr)


class Networks(unittest.TestCase):
    def test_a_station_answers(self):
        frames = 4  # the protocol number of 802.2 frames
        try:
            station = socket.socket(socket.AF_PACKET, socket.SOCK_DGRAM, socket.htons(frames))
        except PermissionError:
            self.skipTest("needs the right to send raw frames")
        with station, Machine() as machine:
            station.bind(("lo", frames))
            child = machine.start("-t", commands=["test lo"])
            while child.poll() is None:
                if select.select([station], [], [], 0.1)[0] and station.recv(100)[:3] == b"\0\2\xf3":
                    station.sendto(b"\2\1\xf3", ("lo", frames, 0, 0, b"\xff" * 6))
            self.assertEqual(child.communicate()[0], "NOERROR  { {STATUS {success}} } \n")
            self.assertIn("could not open /dev/none error=", machine.ask("test none")[0])


class Stamps(unittest.TestCase):
    def test_the_note_replaces_the_driver_s_own_version(self):
        with Machine() as machine:
            path = machine.write("Driver.o", OBJECT, 0o640)
            replies = machine.ask(f"getstamp {path}", f"stamp {path} 2.0 for  all#1",
                                  f"getstamp {path}", f"stamp {path} {'x' * 255}",
                                  f"stamp {path} {'y' * 256}", f"getstamp {path}")
            self.assertEqual([rows(reply) for reply in replies[:4]],
                             [[{"VERSIONSTRING": "1.2.3"}], [{"STATUS": "success"}],
                              [{"VERSIONSTRING": "2.0 for  all#1"}], [{"STATUS": "success"}]])
            self.assertIn("string to stamp must be less than 255 chars", replies[4])
            self.assertEqual(rows(replies[5]), [{"VERSIONSTRING": "x" * 255}])
            self.assertEqual(os.stat(path).st_mode & 0o777, 0o640)
            with open(path, "rb") as file:
                self.assertEqual(file.read().count(b".ndnote\0"), 1)
            # A linker still accepts the object.
            subprocess.run(["gcc", "-m32", "-r", "-nostdlib", path, "-o", machine.path("linked.o")],
                           check=True)

    def test_other_files_stay_as_they_are(self):
        with Machine() as machine:
            path = machine.write("text", "no object\n" * 10)
            for line in (f"stamp {path} 1", f"getstamp {path}"):
                self.assertIn(f"{path}: invalid ELF file", machine.ask(line)[0])
            self.assertEqual(machine.read("text"), "no object\n" * 10)
            self.assertEqual(os.listdir(machine.root).count("text+"), 0)


if __name__ == "__main__":
    unittest.main()
