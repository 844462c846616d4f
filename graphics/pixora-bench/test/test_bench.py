"""pixora-bench as its users run it, with converters that the test supplies."""

import os
import subprocess

from collection import PATIENCE, FolderTest, program
from virtual_display import VirtualDisplay


class Bench(FolderTest):
    def setUp(self):
        super().setUp()
        self.environment = dict(os.environ, HOME=self.folder, PATH=self.folder + ":/usr/bin:/bin")

    def converter(self, name, script):
        os.chmod(self.write(name, "#!/bin/sh\n" + script), 0o755)

    def start_server(self):
        self.display = VirtualDisplay("300x300x24")
        self.addCleanup(self.display.close)
        self.environment["DISPLAY"] = self.display.name

    def start(self, *arguments, **settings):
        process = subprocess.Popen([program("pixora-bench"), *arguments], env=self.environment,
                                   stdout=subprocess.PIPE, stderr=subprocess.PIPE, text=True, **settings)
        self.addCleanup(process.communicate)
        self.addCleanup(process.kill)
        return process

    def test_without_a_display(self):
        self.environment["DISPLAY"] = ":no"
        process = self.start("x.ppm")
        self.assertEqual(process.communicate(timeout=PATIENCE), (".\nCannot open display\n", ""))
        self.assertEqual(process.returncode, 1)

    def test_reports(self):
        self.start_server()
        # The shell must read this name as one word.
        name = self.write("it's; exit 5 #.tga", b"P6\n2 1\n255\n\xff\x00\xff\x01\x02\x03")
        self.converter("convert", "exit 1\n")
        self.converter("tgatoppm", 'cat "$1"\n')
        process = self.start(name)
        lines = [process.stdout.readline() for _ in range(6)]
        self.assertEqual(lines[:4], [".\n", "PLAIN TRUCOL\n", "..\n", "...\n"])
        self.assertRegex("".join(lines[4:]), r"^time: \d+\.\d{5} sec\nfps:  \d+\.\d{5}\n$")
        # The program runs until it is killed, and cannot free its shared memory then. The system
        # does so only if the memory is already marked as removed.
        with open("/proc/sysvipc/shm") as segments:
            modes = [int(fields[2], 8) for fields in map(str.split, segments) if fields[4] == str(process.pid)]
        removed = 0o1000
        self.assertEqual([mode & removed for mode in modes], [removed])

    def test_without_standard_output(self):
        self.start_server()
        self.start(self.write("red.ppm", b"P6 1 1\n255\n\xff\0\0"), preexec_fn=lambda: os.close(1))
        self.display.wait_for(lambda: self.display.picture(self.display.root)[9][9] == (255, 0, 0), "picture")

    def test_no_picture(self):
        self.start_server()
        process = self.start("missing.ppm")
        self.assertIn("PixOra ERROR: Cannot load image: missing.ppm\n", process.communicate(timeout=PATIENCE)[1])
        self.assertEqual(process.returncode, 1)
