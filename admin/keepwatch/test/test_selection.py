"""These tests run in namespaces, so that keepwatch finds only their own processes."""

import os
import subprocess
import sys
from pathlib import Path

import namespaces
from collection import wait_until
from holders import Case, has_ipv6, keepwatch


def setUpModule():
    namespaces.enter()


class Selection(Case):
    def setUp(self):
        super().setUp()
        self.one = self.hold('f = open("file", "w"); g = open("other", "w")\n'
                             's = socket.socket(); s.bind(("127.0.0.1", 0)); s.listen()\n'
                             'u = socket.socket(socket.AF_UNIX); u.bind("%s")' % self.path("sock"))
        self.two = self.hold('f = open("file")')
        lines, _ = keepwatch("-P", "-n", "-a", "-i", "-p", self.one)
        self.port = int(lines[1].rpartition(":")[2])

    def selected(self, *arguments):
        """Returns how many files of each process are listed, and the exit status."""
        lines, result = keepwatch("-Fpf", *arguments)
        files = {}
        for line in lines:
            if line[0] == "p":
                files[int(line[1:])] = 0
                last = int(line[1:])
            else:
                files[last] += 1
        return files.get(self.one, 0), files.get(self.two, 0), result.returncode

    def test_selections_are_joined(self):
        one, two, port = self.one, self.two, self.port
        file = self.path("file")
        everything, everything_two, _ = self.selected("-p", f"{one},{two}")
        for arguments, expected in {
            (file,): (1, 1, 0),
            (self.path("other"),): (1, 0, 0),
            (self.path("sock"),): (1, 0, 0),
            (file, self.path("other")): (2, 1, 0),
            ("-a", "-p", two, file): (0, 1, 0),
            ("-p", two, file): (1, everything_two, 0),
            ("-a", "-p", one, "-i"): (1, 0, 0),
            ("-a", "-p", one, "-U"): (1, 0, 0),
            ("-i", f"tcp:{port}"): (1, 0, 0),
            ("-i", f"tcp@127.0.0.1:{port - 1}-{port + 1}"): (1, 0, 0),
            ("-i", f"udp:{port}"): (0, 0, 0),
            ("-i", "tcp:http-alt"): (0, 0, 0),
            ("-i", f"tcp:{port},ftp-data-http-alt,ftp-telnet"): (1, 0, 0),
            ("-i", f"@127.0.0.2:{port}"): (0, 0, 0),
            ("-a", "-p", f"{one},{two}", "-d", "0-1,cwd"): (3, 3, 0),
            ("-a", "-g", os.getpgrp(), "-p", one, "-c", "nosuch"): (0, 0, 0),
            ("-a", "-g", os.getpgrp(), "-p", one, "-c", "py"): (everything, 0, 0),
            ("-a", "-p", one, "-u", os.geteuid()): (everything, 0, 0),
            ("-a", "-p", one, "-u", f"^{os.geteuid()}"): (0, 0, 0),
        }.items():
            with self.subTest(arguments=arguments):
                self.assertEqual(self.selected(*arguments), expected)
        # Users pass this output to kill, so it must not contain other processes.
        self.assertEqual(keepwatch("-t", "-a", "-p", f"{one},{two}", self.path("other"))[0], [str(one)])

    def test_long_commands_and_long_addresses(self):
        name = f"kömmandö-{os.getpid()}-with-a-long-name"
        os.symlink(sys.executable, self.path(name))
        family, address = ("AF_INET6", "::1") if has_ipv6() else ("AF_INET", "127.0.0.1")
        code = f"import socket\nself = socket.socket(socket.{family}); self.bind(('{address}', 0)); self.listen()"
        holder = subprocess.Popen([self.path(name), "-c",
                                   code + "\nprint(self.getsockname()[1], flush=True); import sys; sys.stdin.read()"],
                                  stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        with holder:
            port = int(holder.stdout.readline())
            for arguments in [("-c", name), ("-i", f"tcp:{port}")]:
                with self.subTest(arguments):
                    lines, _ = keepwatch("-t", *arguments)
                    self.assertEqual(lines, [str(holder.pid)])
            self.assertEqual(keepwatch("-c", name)[0][1][:10], "kömmandö- ")
            holder.stdin.close()

    def test_a_process_whose_first_thread_has_ended(self):
        code = """
import ctypes, sys, threading
file = open("held", "w")
def work():
    open("/proc/thread-self/comm", "w").write("worker")
    sys.stdin.read()
threading.Thread(target=work).start()
ctypes.CDLL(None).syscall(60, 0)  # ends only the thread that calls it"""
        with subprocess.Popen([sys.executable, "-c", code], cwd=self.folder, stdin=subprocess.PIPE) as holder:
            wait_until(lambda: ") Z " in Path(f"/proc/{holder.pid}/stat").read_text())
            lines = keepwatch("-Fc", self.path("held"))[0]
            self.assertEqual(lines, [f"p{holder.pid}", f"c{os.path.basename(sys.executable)}"])

    def test_a_file_that_nobody_holds(self):
        open(self.path("free"), "w").close()
        self.assertEqual(self.selected(self.path("free")), (0, 0, 1))
        self.assertEqual(self.selected(self.path("free"), self.path("file")), (1, 1, 1))
        for missing in self.path("missing"), "":
            lines, result = keepwatch(missing)
            self.assertEqual((lines, result.returncode), ([], 1))
            self.assertIn(b"status error on " + missing.encode() + b": No such file", result.stderr)
        _, result = keepwatch("/" + "long/" * 220)
        self.assertIn(b"path too long", result.stderr)

    def test_links_and_the_process_directory(self):
        os.symlink("file", self.path("link"))
        self.assertEqual(self.selected(self.path("link")), (1, 1, 0))
        holder = self.hold(f'd = os.open("/proc/{self.one}", os.O_RDONLY)')
        lines, result = keepwatch("-t", f"/proc/{self.one}")
        self.assertEqual((lines, result.returncode), ([str(holder)], 0))

    def test_without_the_name_cache(self):
        with_cache, _ = keepwatch("-Fn", "-a", "-p", self.two, "-d", 3)
        without, _ = keepwatch("-Fn", "-C", "-a", "-p", self.two, "-d", 3)
        self.assertEqual(with_cache[1], "n" + self.path("file"))
        # Without the cache, only the file's mount point is known.
        self.assertRegex(without[1], "^n/")
        self.assertNotIn("file", without[1])
