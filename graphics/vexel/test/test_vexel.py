"""vexel as its users see it: options, zooming, keys, picture and state files."""

import os
import resource
import signal
import subprocess
import tempfile
import unittest

from collection import PATIENCE, FolderTest, program, run
from virtual_display import VirtualDisplay, WindowManager, read_picture

USAGE = b"vexel [-Ls][-W#]"


class Options(unittest.TestCase):
    def test_refused(self):
        with tempfile.NamedTemporaryFile() as wrong:
            wrong.write(b"# width=70000 height=1\n")
            wrong.flush()
            for arguments, status, beginning in (
                    (["-u"], 1, USAGE),
                    (["-m", "5"], 1, USAGE),
                    (["-a", "2,5"], 1, program("vexel").encode() + b": `2,5' is not a number\n"),
                    (["-W", "9", "aab"], 1, program("vexel").encode() + b": unexpected argument `aab'\n"),
                    (["-F", "015"], 1, USAGE),
                    (["-F", "01234012340123401"], 1, USAGE),
                    (["-f", "abc"], 1, USAGE),
                    (["-f", "ab" * 32 + "a"], 1, USAGE),
                    (["-i", "missing"], 255, b"missing: No such file or directory\n"),
                    (["-i", wrong.name], 255, wrong.name.encode() + b": not a saved state of vexel\n")):
                result = run("vexel", *arguments, env={**os.environ, "DISPLAY": ":no"})
                self.assertEqual((result.returncode, result.stderr[:len(beginning)]), (status, beginning), arguments)


class OnDisplay(FolderTest):
    def display(self, screen="800x600x24"):
        self.screen = VirtualDisplay(screen)
        self.addCleanup(self.screen.close)

    def start(self, *arguments):
        process = subprocess.Popen([program("vexel"), *arguments], cwd=self.folder, stderr=subprocess.DEVNULL,
                                   env={**os.environ, "DISPLAY": self.screen.name, "HOME": self.folder},
                                   # With this signal ignored, a file size limit acts like a full disk.
                                   preexec_fn=lambda: signal.signal(signal.SIGXFSZ, signal.SIG_IGN))
        self.addCleanup(process.wait)
        self.addCleanup(process.kill)
        return process, self.screen.window("Vexel")

    def finish(self, process):
        self.screen.wait_for(lambda: self.screen.is_idle(process), "finished picture")

    def picture(self, *arguments):
        """Return the comments and the rows of a finished picture."""
        process, window = self.start("-o", "picture", *arguments)
        self.finish(process)
        self.screen.key_in(window, "q")
        self.assertEqual(process.wait(PATIENCE), 0)
        return read_picture(self.path("picture"))

    def test_settings_and_warnings(self):
        self.display()
        result = run("vexel", "-v", "-m", "1", "-a", "0.5", "-w", "1", "-M", "-2", "-Delay", "200", "-W", "0",
                     env={**os.environ, "DISPLAY": self.screen.name})
        self.assertEqual(result.stdout.decode().splitlines(), [
            "Width=800  Height=256  numcolors=256  settle=50  dwell=100",
            "min_a=0.500000  a_range=1.000000  max_a=1.500000",
            "min_b=0.000000  b_range=1.000000  max_b=1.000000",
            "minvexel=2.000000  minexp=-2.000000  maxexp=2.000000"])
        self.assertEqual(result.stderr.decode().splitlines(), [
            "Warning! Parameter 'a' out of range.",
            "You have requested a range of (0.500000,1.500000).",
            "Valid range is (0.000000,1.000000)."])

    def test_pictures_are_the_same_on_all_displays(self):
        pictures = []
        for depth in (8, 16, 24):
            self.display(f"800x600x{depth}")
            pictures.append(self.picture("-W", "32", "-H", "24", "-f", "aab"))
        self.assertTrue(pictures[0] == pictures[1] == pictures[2])
        comments, rows = pictures[0]
        self.assertEqual(comments[3], "# periodic forcing=001")
        self.assertEqual(self.picture("-W", "32", "-H", "24", "-f", "aabaab")[1], rows)
        # The first pixel has the exponent -1074. The colours start again at each whole number, so this pixel has the
        # first colour.
        self.assertEqual(rows[0][0], (0, 85, 255))

    def test_zoom_and_frames(self):
        self.display()
        process, window = self.start("-W", "64", "-H", "64", "-x", "30", "-y", "50", "-o", "picture")
        self.finish(process)
        self.assertEqual(self.screen.place(window), (35, 55))  # the window's border is 5 pixels wide
        whole = self.screen.picture(window)
        self.assertEqual(read_picture(self.path("picture"))[1], whole)
        self.screen.drag_in(window, (16, 16), (48, 48))
        self.finish(process)
        comments, part = read_picture(self.path("picture"))
        self.assertEqual(comments[1:3], ["# min_a=2.500000  a_rng=1.000000  max_a=3.500000",
                                         "# min_b=2.500000  b_rng=1.000000  max_b=3.500000"])
        self.assertEqual(part[0][::2], whole[16][16:48])
        # The keys go back and forth between two pictures, change the colours, and drop the second
        # picture.
        for keys, shown in (("u", whole), ("d", part), ("ww", None), ("WW", part), ("p", None), ("p", part),
                            ("X", whole)):
            for key in keys:
                self.screen.key_in(window, key)
            self.finish(process)
            self.assertEqual(self.screen.picture(window) == (shown or part), shown is not None, keys)
        # The interval of the stripes is 7 at first. The key "i" reduces it, but not below 0. So typing
        # "I" seven times restores it.
        self.screen.key_in(window, "v")
        info = self.screen.window("Info")
        pictures = []
        for keys in "", "iiiiiiiii", "IIIIIII":
            for key in keys:
                self.screen.key_in(window, key)
            self.finish(process)
            pictures.append(self.screen.picture(info))
        self.assertNotEqual(pictures[0], pictures[1])
        self.assertEqual(pictures[0], pictures[2])

    def test_drags_without_a_zoom(self):
        self.display()
        process, window = self.start("-W", "64", "-H", "64", "-o", "picture")
        self.finish(process)
        whole = self.screen.picture(window)
        # These drags don't zoom: one has no height, the other is cancelled by a redraw.
        self.screen.drag_in(window, (16, 16), (48, 16))
        left, top = self.screen.place(window)
        self.screen.point(left + 16, top + 16)
        self.screen.press(1)
        self.screen.point(left + 48, top + 48)
        self.screen.key_in(window, "R")
        self.finish(process)
        self.screen.point(left, top)
        self.screen.press(1, 0)
        self.finish(process)
        self.assertEqual(self.screen.picture(window), whole)
        self.screen.drag_in(window, (16, 0), (48, 16))
        self.finish(process)
        self.assertEqual(read_picture(self.path("picture"))[0][1:3],
                         ["# min_a=2.500000  a_rng=1.000000  max_a=3.500000",
                          "# min_b=2.000000  b_rng=0.500000  max_b=2.500000"])

    def test_failures_to_save(self):
        self.display()
        result = run("vexel", "-W", "64", "-H", "64", "-o", "/dev/full",
                     env={**os.environ, "DISPLAY": self.screen.name})
        self.assertEqual(result.returncode, 255)

        # If a key can't save a file, the old file stays, and the program continues.
        process, window = self.start("-W", "64", "-H", "64")
        self.finish(process)
        for limit in -1, 1000:
            resource.prlimit(process.pid, resource.RLIMIT_FSIZE, (limit, -1))
            for key in "fF":
                self.screen.key_in(window, key)
                self.finish(process)
            self.assertIsNone(process.poll())
            self.assertEqual({name: os.path.getsize(self.path(name)) > 4096 for name in os.listdir(self.folder)},
                             {"vexel.sav": True, "vexel.ppm": True})

    def test_cycling_colors(self):
        for depth in (8, 24):
            self.display(f"800x600x{depth}")
            process, window = self.start("-W", "32", "-H", "24", "-Delay", "1")
            self.finish(process)
            before = sum(self.screen.picture(window), [])
            self.screen.key_in(window, "s")
            self.screen.wait_for(lambda: sum(self.screen.picture(window), []) != before, "other colours")
            self.screen.key_in(window, "S")
            self.finish(process)
            after = sum(self.screen.picture(window), [])
            self.assertNotEqual(before, after)
            # Pixels that shared a colour still share one.
            self.assertEqual(len(set(zip(before, after))), len(set(before)))
            self.screen.key_in(window, "w")  # from wheel 16 to 15, which has the same colours
            self.finish(process)
            self.assertEqual(sum(self.screen.picture(window), []), before)

    def test_colors_come_from_a_file(self):
        self.write(".vexelmap", "".join(f"{n} {n // 2} 0\n" for n in range(239)))
        self.display()
        process, window = self.start("-c", "0", "-W", "32", "-H", "24")
        self.finish(process)
        # The first pixel has colour 33. The file begins with colour 17, so colour 33 is 16 lines below.
        self.assertEqual(self.screen.picture(window)[0][0], (16, 8, 0))
        self.screen.key_in(window, "Return")
        self.screen.key_in(window, "q")
        self.assertEqual(process.wait(PATIENCE), 0)
        with open(self.path(".vexelmap")) as file:
            lines = file.read().splitlines()
        self.assertEqual((len(lines), lines[0], lines[33]), (256, "0 0 0", "16 8 0"))

    def test_an_interrupted_picture_goes_on(self):
        self.display()
        # To continue this picture, the saved state needs more than six decimals.
        options = ["-W", "40", "-H", "30", "-S", "40000", "-a", "3.81234567891", "-w", "0.00000025",
                   "-b", "3.7", "-h", "0.00000025"]
        _, whole = self.picture(*options)
        process, window = self.start("-s", "state", *options)
        self.screen.key_in(window, "f")
        self.screen.key_in(window, "q")
        self.assertEqual(process.wait(PATIENCE), 0)
        with open(self.path("state"), "rb") as file:
            lines = file.read().split(b"\n", 14)
        self.assertEqual(lines[0], b"# width=40 height=30 ")
        self.assertTrue(lines[4].startswith(b"# run=1 point.x="), lines[4])
        self.assertEqual(lines[8], b"# mapindex=0 maxindex=64 ")
        self.write("wrong", b"\n".join([*lines[:8], b"# mapindex=5 maxindex=64 ", *lines[9:]]))
        result = run("vexel", "-i", "wrong", cwd=self.folder, env={**os.environ, "DISPLAY": ":no"})
        self.assertEqual((result.returncode, result.stderr), (255, b"wrong: not a saved state of vexel\n"))
        process, window = self.start("-i", "state")
        self.finish(process)
        self.assertEqual(self.screen.picture(window), whole)
        for key in "rR":
            self.screen.key_in(window, key)
            self.finish(process)
            self.assertEqual(self.screen.picture(window), whole)
        for key in "fq":
            self.screen.key_in(window, key)
        process.wait(PATIENCE)
        os.remove(self.path("picture"))
        os.symlink("elsewhere", self.path("picture"))
        self.assertEqual(self.picture("-i", "vexel.sav")[1], whole)  # nothing is left to compute
        self.assertTrue(os.path.exists(self.path("elsewhere")))

    def test_window_managers_leave_the_size_to_the_user(self):
        self.display()
        manager = WindowManager(self.screen)
        for options in ["-W", "900", "-H", "20", "-s", "state"], ["-i", "state"]:
            process = subprocess.Popen([program("vexel"), *options], cwd=self.folder,
                                       env={**os.environ, "DISPLAY": self.screen.name, "HOME": self.folder})
            self.addCleanup(process.wait)
            self.addCleanup(process.kill)
            window = manager.window("Vexel")
            manager.wait_until_idle(process)
            self.assertEqual(self.screen.attributes(window).width, 900)
            for key in "fq":
                self.screen.key_in(window, key)
            self.assertEqual(process.wait(PATIENCE), 0)
