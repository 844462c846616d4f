import os
import sys
import unittest

from collection import program, run

REPORT = "import os; print(os.getpid() == os.getpgid(0), sorted(map(int, os.listdir('/proc/self/fd')))[:-1])"


class Hollin(unittest.TestCase):
    def test_command_leads_its_group_with_three_descriptors(self):
        with open(os.devnull) as stray:
            os.set_inheritable(stray.fileno(), True)
            result = run("hollin", sys.executable, "-c", REPORT, close_fds=False)
        self.assertEqual(result.stdout, b"True [0, 1, 2]\n")

    def test_failures(self):
        name = program("hollin").encode()
        for arguments, message in [
                ([], b"Usage:  %s command [ arg ... ]\n" % name),
                (["/no/such"], b"%s: /no/such not executed.  No such file or directory\n" % name)]:
            result = run("hollin", *arguments)
            self.assertEqual((result.returncode, result.stderr), (1, message))

    def test_exit_status_of_the_command(self):
        self.assertEqual(run("hollin", "sh", "-c", "exit 7").returncode, 7)
