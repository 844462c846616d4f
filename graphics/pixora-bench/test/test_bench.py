"""pixora-bench as its users run it, with converters that the test supplies."""

import os
import signal
import subprocess

from collection import FolderTest, program
from virtual_display import VirtualDisplay


class Bench(FolderTest):
    def setUp(self):
        super().setUp()
        self.environment = dict(os.environ, HOME=self.folder, PATH=self.folder + ":/usr/bin:/bin")

    def converter(self, name, script):
        os.chmod(self.write(name, "#!/bin/sh\n" + script), 0o755)

    def start_server(self):
        display = VirtualDisplay("300x300x24")
        self.addCleanup(display.close)
        self.environment["DISPLAY"] = display.name

    def run_for(self, seconds, *arguments):
        process = subprocess.Popen([program("pixora-bench"), *arguments], env=self.environment,
                                   stdout=subprocess.PIPE, stderr=subprocess.PIPE, text=True)
        try:
            output, errors = process.communicate(timeout=seconds)
        except subprocess.TimeoutExpired:
            process.send_signal(signal.SIGTERM)
            output, errors = process.communicate()
        return process.returncode, output, errors

    def test_without_a_display(self):
        self.environment["DISPLAY"] = ":no"
        self.assertEqual(self.run_for(5, "x.ppm")[:2], (1, ".\nCannot open display\n"))

    def test_reports(self):
        self.start_server()
        # The name is one word for the shell, and no option; the first converter has nothing to say.
        name = self.write("it's; exit 5 #.tga", b"P6\n2 1\n255\n\xff\x00\xff\x01\x02\x03")
        self.converter("convert", "exit 1\n")
        self.converter("tgatoppm", 'cat "$1"\n')
        status, output, _ = self.run_for(2, name)
        lines = output.splitlines()
        self.assertEqual(lines[:4], [".", "PLAIN TRUCOL", "..", "..."])
        self.assertRegex("\n".join(lines[4:6]), r"^time: \d+\.\d{5} sec\nfps:  \d+\.\d{5}$")
        self.assertEqual(status, -signal.SIGTERM)

    def test_no_picture(self):
        self.start_server()
        status, _, errors = self.run_for(5, "missing.ppm")
        self.assertEqual(status, 1)
        self.assertIn("PixOra ERROR: Cannot load image: missing.ppm\n", errors)
