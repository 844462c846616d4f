"""orbitra as its users see it: options, windows, keys, picture files."""

import os
import subprocess
import time
import unittest

from collection import PATIENCE, FolderTest, program, run
from virtual_display import VirtualDisplay, WindowManager, read_picture


CHOOSER = "Select  Highlighted  Setup  with  Right  Mouse  Button  or  Space  Bar"


class Options(unittest.TestCase):
    def test_refused(self):
        for arguments, status, beginning in (
                (["-u"], 1, b"orbitra [-Vpuvciy][-W#]"),
                (["-T", "25"], 1, b"orbitra [-"),
                (["-Q", "1"], 1, b"orbitra [-"),
                (["-Q", "0", "1", ",", "5"], 1, b"orbitra [-"),
                (["-delay"], 1, b"orbitra [-"),
                (["-N", "10"], 255, b"An argument of -N 10 indicates to set the minimumcolor index to 10\n")):
            result = run("orbitra", *arguments)
            self.assertEqual((result.returncode, result.stdout[:len(beginning)]), (status, beginning), arguments)

    def test_without_a_display(self):
        result = run("orbitra", "-T", "10", env={**os.environ, "DISPLAY": ":no"})
        self.assertEqual((result.returncode, result.stderr), (1, b'orbitra: cannot open the display ":no"\n'))


class OnDisplay(FolderTest):
    def setUp(self):
        super().setUp()
        self.saved = self.path("orbitra.out")

    def display(self, screen="1000x800x24"):
        self.screen = VirtualDisplay(screen)
        self.addCleanup(self.screen.close)
        return {**os.environ, "DISPLAY": self.screen.name, "HOME": self.folder}

    def start(self, *arguments):
        self.start_on(self.display(), *arguments)

    def start_on(self, environment, *arguments):
        self.program = subprocess.Popen([program("orbitra"), *arguments], cwd=self.folder, env=environment,
                                        stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        self.addCleanup(self.program.wait)
        self.addCleanup(self.program.kill)

    def save(self, window, key="F"):
        """Once the program has nothing to do, press a key that saves a picture, and read the file."""
        self.screen.wait_for(lambda: self.screen.is_idle(self.program), "idle program")
        if os.path.exists(self.saved):
            os.remove(self.saved)
        self.screen.key_in(window, key)
        self.screen.wait_for(lambda: os.path.exists(self.saved), "saved picture")
        self.screen.wait_for(lambda: self.screen.is_idle(self.program), "idle program")
        return read_picture(self.saved)

    def assertShown(self, window, picture):
        self.screen.XRaiseWindow(self.screen.display, window)

        def shown():
            rows = self.screen.picture(window)  # only the part that is on the screen
            return len(rows) > 20 and rows == [row[:len(rows[0])] for row in picture[:len(rows)]]
        self.screen.wait_for(shown, "such picture in the window")

    def test_settings(self):
        environment = self.display()
        for arguments, lines in (
                (["-T", "3", "-x", "-2", ",", "-1", "-W", "30", ",", "40", "-n", "7", "-8", "0"],
                 ["Width=30  Height=390  numcolors=256  settle=256  dwell=7",
                  "min_x=-2.000000  x_range=1.000000  max_x=-1.000000"]),
                (["-T", "11", "-w", "0.1"],  # the plane of parameters A and B
                 ["Width=490  Height=390  numcolors=256  settle=256  dwell=256",
                  "min_x=1.400000  x_range=0.100000  max_x=1.500000",
                  "min_y=0.320000  y_range=0.280000  max_y=0.600000"])):
            result = run("orbitra", "-v", *arguments, env=environment)
            self.assertEqual(result.stdout.decode().splitlines()[:len(lines)], lines)
            self.assertEqual(result.returncode, 0)

    def test_saved_pictures_are_the_same_on_all_displays(self):
        # The map z * z - 1. Points whose orbits don't escape get colours of the colour wheel.
        options = ["-0", "-T", "14", "-8", "0", "-A", "-1", "-B", "0.0000001", "-W", "24", "-H", "16", "-9", "4",
                   "-o", self.saved]
        pictures = []
        for depth in (8, 16, 24):
            self.assertEqual(run("orbitra", *options, env=self.display(f"800x600x{depth}")).returncode, 0)
            pictures.append(read_picture(self.saved))
        self.assertTrue(pictures[0] == pictures[1] == pictures[2])
        comments, rows = pictures[0]
        self.assertEqual(len(comments), 18)
        self.assertEqual(comments[3], "# params[0]=-1.000000 params[1]=0.000000")
        self.assertEqual(comments[15], "# Map name = Julia-Mandelbrot mapindex=14")
        # The orbit of -1 has period two. The orbit of the corner escapes at once.
        self.assertNotEqual(rows[8][4], rows[15][0])
        self.assertEqual(rows[8][4], rows[8][20])
        self.assertEqual(rows[15][0], (0, 5, 255))  # the second colour of the ramp

    def test_attractors_and_critical_points(self):
        # This map squares complex numbers: 0 attracts the points inside the unit circle, and is
        # critical.
        result = run("orbitra", "-0", "-T", "14", "-8", "0", "-A", "0", "-B", "0", "-W", "24", "-H", "16", "-V",
                     "-P", "1", env=self.display())
        self.assertEqual(result.stdout.decode().splitlines(), [
            "Adding pair #1 ((0.000000, 0.000000), (0.000000, 0.000000))",
            "Adding pair #2 ((1.000000, 0.000000), (1.000000, 0.000000))"])
        self.assertEqual(result.stderr, b"Found a fixed point at (0.000000, 0.000000)\n")
        # If standard output is closed, the X connection must not take its place and get the printed text.
        result = run("orbitra", "-0", "-T", "8", "-8", "0", "-W", "24", "-H", "16", "-V",
                     env={**os.environ, "DISPLAY": self.screen.name}, preexec_fn=lambda: os.close(1))
        self.assertEqual((result.returncode, result.stderr), (0, b""))
        # A point near a known attractor, on either side of it, is not added as another attractor.
        result = run("orbitra", "-0", "-T", "10", "-8", "0", "-W", "24", "-H", "16", "-V",
                     env={**os.environ, "DISPLAY": self.screen.name})
        self.assertEqual(result.stdout.count(b"Adding pair"), 12)

    def test_orbits_start_at_the_given_point_until_one_does_not_escape(self):
        # Each orbit must start at (50, 50), so all escape. From points near 0, some would not.
        options = ["-0", "-T", "14", "-8", "3", "-X", "50", "-Y", "50", "-W", "24", "-H", "16", "-S", "4", "-n", "4"]
        self.assertEqual(run("orbitra", *options, "-o", self.saved, env=self.display()).returncode, 0)
        self.assertEqual(len(set(sum(read_picture(self.saved)[1], []))), 1)

    def test_hits_of_the_origin_are_drawn_over_critical_points(self):
        # Kind 8 draws the points whose orbits hit a critical point. Then it draws those whose orbits hit the origin, in
        # another colour. Here, the origin is the only critical point, so these are the same points, and only the second
        # colour remains. Kind 6 draws the same points in the first colour, and kind 3 in the second.
        pictures = []
        for kind in "6", "3", "8":
            self.start(*"-T 14 -8 0 -A 0 -B 0 -p -x -.01 -y -.01 -w .02 -h .02 -W 24 -H 16 -S 4 -n 4".split(),
                       "-P", kind)
            window = self.screen.window("Pre-Critical Curves")
            self.screen.wait_for(lambda: self.screen.is_idle(self.program), "finished picture")
            pictures.append(self.screen.picture(window))
        first_color, second_color, both = pictures
        self.assertEqual(both, second_color)
        self.assertNotEqual(both, first_color)

    def test_zoom_keys_and_colors(self):
        self.start("-T", "14", "-8", "0", "-9", "4", "-W", "60", "-H", "40")
        window = self.screen.window("Basins of Attraction")
        self.screen.drag_in(window, (15, 10), (45, 30))
        comments, whole = self.save(window)
        self.assertEqual(comments[1], "# min_x=-0.750000  a_rng=1.500000  max_x=0.750000")
        self.assertShown(window, whole)
        # While the right button is down, the pointer's coordinates are drawn over the picture.
        before, (left, top) = self.screen.picture(window), self.screen.place(window)
        self.screen.point(left + 15, top + 30)
        self.screen.press(3)
        self.screen.point(left + 45, top + 30)
        self.screen.wait_for(lambda: self.screen.picture(window) != before, "coordinates")
        self.screen.press(3, 0)
        self.assertShown(window, whole)
        seen = [whole]
        # The last two keys move the visible part to the left and up. The others change the colours.
        for keys in ("w", "W", "W", "E", "nR", "5", "8"):
            for key in keys:
                self.screen.key_in(window, key)
            comments, picture = self.save(window)
            self.assertShown(window, picture)
            seen.append(picture)
        self.assertEqual(seen[2], whole)  # W undoes w
        self.assertEqual(comments[1], "# min_x=-1.500000  a_rng=1.500000  max_x=0.000000")
        self.screen.key_in(window, "9")
        comments, part = self.save(window)
        self.assertEqual(comments[1:3], ["# min_x=-1.125000  a_rng=0.750000  max_x=-0.375000",
                                         "# min_y=0.375000  b_rng=0.750000  max_y=1.125000"])
        self.assertEqual([row[::2] for row in part[1::2]], [row[15:45] for row in picture[10:30]])
        self.screen.XMoveResizeWindow(self.screen.display, window, 0, 0, 50, 70)
        self.screen.wait_for(lambda: len(self.save(window)[1]) == 70, "larger picture")
        self.screen.key_in(window, "q")
        self.assertEqual(self.program.wait(PATIENCE), 0)

    def test_from_the_title_page_to_a_map(self):
        self.start()
        self.screen.key_in(self.screen.window("Introducing"), "space")
        chooser = self.screen.window(CHOOSER)
        self.screen.key_in(chooser, "7")
        self.screen.key_in(chooser, "space")
        window = self.screen.window("Lyapunov Exponents")
        # Some desktops maximize the chooser's window, and then ignore a smaller size.
        self.assertNotEqual(self.screen.titles()["Bifurcation Diagrams"], chooser)
        for key in "Fq":  # saves the unfinished picture
            self.screen.key_in(window, key)
        self.assertEqual(self.program.wait(PATIENCE), 0)
        comments, rows = read_picture(self.saved)
        self.assertEqual((len(rows[0]), len(rows)), (490, 390))
        self.assertEqual(comments[15], "# Map name = Dorband Double Logistic mapindex=9")
        self.assertEqual(comments[1], "# min_x=0.000000  a_rng=1.000000  max_x=1.000000")
        # The scenes on the title page have not changed the map's settings.
        self.assertEqual(comments[0], "# settle=256  dwell=256 delta=0.001000 cdelta=0.050000")

    def test_the_title_page_fits_into_a_smaller_window(self):
        self.start()
        page = self.screen.window("Introducing")
        self.screen.XMoveResizeWindow(self.screen.display, page, 0, 0, 600, 400)
        # The scene is farther to the right, so only a text can be here.
        self.screen.wait_for(lambda: len({color for row in self.screen.picture(page)[300:400] for color in row[:200]}) > 1,
                             "text at the bottom")

    def test_there_is_always_a_window(self):
        orbits_only = ["-T", "10", "-8", "1"]
        for arguments, keys in (
                ([*orbits_only, "-p"], []),
                (orbits_only, [("Bifurcation Diagrams", "b", "Control_L"), ("Color Index", "P"),
                               ("Color Index", "b", "Control_L")]),
                (orbits_only, [("Bifurcation Diagrams", "P"), ("Bifurcation Diagrams", "I"), ("Parameter Values", "I")]),
                (orbits_only, [("Bifurcation Diagrams", "P"), ("Bifurcation Diagrams", "S"), (CHOOSER, "space")]),
                ([], [("Introducing", "space"), *[(CHOOSER, key) for key in ("a", "e", "e", "space")]])):
            with self.subTest(arguments=arguments, keys=keys):
                self.start(*arguments)
                for title, *key in keys:
                    self.screen.key_in(self.screen.window(title), *key)
                self.screen.window("Bifurcation Diagrams")
                self.screen.wait_for(lambda: self.screen.titles().keys() == {"Bifurcation Diagrams"}, "single window")

    def test_the_help_can_be_seen_on_small_screens(self):
        self.start_on(self.display("640x480x24"), "-T", "14", "-W", "64", "-H", "64")
        self.screen.key_in(self.screen.window("Lyapunov Exponents"), "h")
        window = self.screen.window("Help")
        self.assertLessEqual(self.screen.place(window)[0] + self.screen.attributes(window).width, 640)

    def test_each_main_window_keeps_its_picture(self):
        self.start("-T", "24", "-W", "60", "-H", "40", "-p")
        exponents = self.screen.window("Lyapunov Exponents")
        _, first = self.save(exponents)
        self.screen.key_in(exponents, "l")
        basins = self.screen.window("Basins of Attraction")
        _, second = self.save(basins)
        self.assertNotEqual(first, second)
        for shown in False, True:
            self.screen.key_in(basins, "b")
            self.screen.wait_for(lambda: ("Lyapunov Exponents" in self.screen.titles()) == shown, "such window")
        self.assertShown(exponents, first)
        self.assertShown(basins, second)
        self.screen.key_in(basins, "m")  # from the last map to the first one
        self.assertEqual(self.save(basins)[0][15], "# Map name = Gaertner mapindex=0")

    def test_window_managers_that_refuse_sizes(self):
        environment = self.display()
        manager = WindowManager(self.screen)
        self.start_on(environment, *"-T 14 -8 0 -9 4 -S 4 -n 4 -W 1100 -H 20 -P 3".split())
        basins, curves = [manager.window(title) for title in ("Basins of Attraction", "Pre-Critical Curves")]
        manager.wait_until_idle(self.program)
        # Both windows have the size of the main picture. Resizing the curves must not resize the
        # basins.
        self.screen.XMoveResizeWindow(self.screen.display, curves, 0, 0, 60, 30)
        manager.wait_until_idle(self.program)
        rows = self.save(basins)[1]
        self.assertEqual((len(rows[0]), len(rows)), (1100, 20))

    def test_the_title_page_answers_while_colors_cycle(self):
        def cycles():
            """Whether colours cycle. Cycling wakes the program up less often than drawing a scene does."""
            def naps():
                with open(f"/proc/{self.program.pid}/status") as file:
                    return int(file.read().split("nonvoluntary_ctxt_switches")[0].split()[-1])
            before = naps()
            time.sleep(0.3)
            return self.screen.is_idle(self.program) and naps() - before < 3

        kept = self.write("kept", "the user's")
        self.start("-delay", "1000", "-o", kept)
        page = self.screen.window("Introducing")
        self.screen.key_in(page, "p")  # this scene or a later one ends with cycling colours
        self.screen.wait_for(cycles, "cycling colours")
        self.screen.key_in(page, "q")
        self.assertEqual(self.program.wait(PATIENCE), 0)
        self.assertEqual(os.path.getsize(kept), 10)  # no scene has been saved there

    def test_a_picture_that_cannot_be_saved(self):
        self.start("-T", "10", "-W", "20", "-H", "20", "-o", "missing/picture")
        self.assertEqual(self.program.wait(PATIENCE), 255)
