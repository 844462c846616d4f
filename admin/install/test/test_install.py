import os
import pty
import resource
import shutil
import signal
import stat
import subprocess
import unittest

from collection import FolderTest, program, run, wait_until

NOBODY = 65534
cannot_mount = subprocess.run(["unshare", "-rm", "true"], capture_output=True).returncode


class Install(FolderTest):
    def setUp(self):
        super().setUp()
        self.write("new", "new")

    def read(self, name):
        with open(self.path(name)) as file:
            return file.read()

    def mode(self, name):
        return stat.S_IMODE(os.stat(self.path(name)).st_mode)

    def install(self, *arguments, environment={}, **options):
        """Return the status, and standard error without the program's name."""
        own = {name: value for name, value in os.environ.items()
               if name not in ("VERSION_CONTROL", "SIMPLE_BACKUP_SUFFIX")}
        result = run("install", *arguments, cwd=self.folder, env={**own, **environment}, **options)
        name = program("install")
        return result.returncode, result.stderr.decode().replace(f"{name}: ", "").replace(name, "install")

    def test_modes_are_exact(self):
        for text, expected in [(None, 0o755), ("644", 0o644), ("7777", 0o7777), ("u=rwx,go=rx", 0o755),
                               ("a+X", 0), ("u=x,a+X", 0o111), ("u=rwx,g=rx,g=u", 0o770),
                               ("ug=rw-x", 0o660), ("u+rwx,o", 0o700), ("a=rw,o-w,g=o", 0o644),
                               ("ug+s,+t", 0o7000), ("=r", 0o444)]:
            with self.subTest(text):
                options = [] if text is None else ["-m", text]
                self.assertEqual(self.install(*options, "new", "file", umask=0o077), (0, ""))
                self.assertEqual(self.mode("file"), expected)
        # Changing the owner clears the set-user-ID bit, so the mode must be set after that.
        # -o accepts no number above 32767.
        user, group = os.geteuid(), os.getegid()
        owner = ["-o", str(user), "-g", str(group)] if max(user, group) <= 32767 else []
        self.assertEqual(self.install(*owner, "-m", "4755", "new", "file"), (0, ""))
        self.assertEqual(self.mode("file"), 0o4755)
        for text in ["10000", "u=ru", "u=ur", "8", "u=rwx;", "", ",", "u", "77777777777777777777777"]:
            self.assertEqual(self.install("-m", text, "new", "file"), (1, f"invalid mode `{text}'\n"))

    def test_backups(self):
        for arguments, environment, present, expected in [
                ([], {}, [], None),
                (["-b"], {}, ["f.~x~", "f.~3", "f.~~"], "f~"),
                (["-b"], {}, ["f.~1~", "f.~7~"], "f.~8~"),
                (["-b", "-V", "t"], {}, [], "f.~1~"),
                (["-b", "-V", "ex"], {"VERSION_CONTROL": "x"}, ["f.~1~"], "f.~2~"),
                (["-b"], {"VERSION_CONTROL": "never", "SIMPLE_BACKUP_SUFFIX": ".was"}, ["f.~1~"], "f.was"),
                (["-b", "--suffix=.orig"], {"SIMPLE_BACKUP_SUFFIX": ".was"}, [], "f.orig"),
                (["-b", "-S", ""], {}, [], "f~")]:
            with self.subTest(arguments=arguments, present=present):
                os.mkdir(self.path("d"))
                for name in ["f", *present]:
                    self.write(f"d/{name}", "old")
                self.assertEqual(self.install(*arguments, "new", "d/f", environment=environment), (0, ""))
                self.assertEqual(self.read("d/f"), "new")
                added = set(os.listdir(self.path("d"))) - {"f", *present}
                self.assertEqual(added, {expected} - {None})
                if expected:
                    self.assertEqual(self.read(f"d/{expected}"), "old")
                shutil.rmtree(self.path("d"))

    def test_a_failed_copy_changes_nothing(self):
        self.write("old", "old")
        # This file can be opened, but reading it fails.
        unreadable = "/proc/self/mem"
        self.assertEqual(self.install("-b", unreadable, "old"), (1, f"{unreadable}: Input/output error\n"))
        # A size limit simulates a disk that becomes full during the copy.
        result = self.install("-b", "new", "old", restore_signals=False,
                              preexec_fn=lambda: resource.setrlimit(resource.RLIMIT_FSIZE, (2, 2)))
        self.assertEqual(result, (1, "old: File too large\n"))
        self.assertEqual(self.read("old"), "old")
        self.assertEqual(sorted(os.listdir(self.folder)), ["new", "old"])

    def test_a_file_in_a_read_only_directory_is_overwritten(self):
        os.chmod(self.folder, 0o755)
        os.chmod(shutil.copy(program("install"), self.path("install")), 0o755)
        os.mkdir(self.path("closed"))
        self.write("closed/file", "a longer old text")
        user = {}
        if os.geteuid() == 0:
            os.chown(self.path("closed/file"), NOBODY, NOBODY)
            user = {"user": NOBODY, "group": NOBODY, "extra_groups": []}
        os.chmod(self.path("closed"), 0o555)
        self.addCleanup(os.chmod, self.path("closed"), 0o755)
        result = run(self.path("install"), "new", "closed/file", cwd=self.folder,
                     env={**os.environ, "TMPDIR": "/of/another/user"}, **user)
        self.assertEqual((result.returncode, result.stderr), (0, b""))
        self.assertEqual(self.read("closed/file"), "new")

    def test_directories(self):
        self.assertEqual(self.install("-d", "-m", "2750", "a/b//c/", "d"), (0, ""))
        for name in ["a", "a/b", "a/b/c", "d"]:
            self.assertEqual(self.mode(name), 0o2750, name)
        self.assertEqual(self.install("-d", "-m", "500", "a/b", "e/f"), (0, ""))
        self.assertEqual([self.mode(name) for name in ["a", "a/b", "e", "e/f"]],
                         [0o2750, 0o500, 0o500, 0o500])
        self.assertEqual(self.install("-d", "-m", "2775", "team/files/.", "group/more/.."), (0, ""))
        self.assertEqual([self.mode(name) for name in ["team", "team/files", "group", "group/more"]],
                         [0o2775] * 4)
        self.assertEqual(self.install("-d", "-m", "u=rwX,go=rX", "open"), (0, ""))
        self.assertEqual(self.mode("open"), 0o755)
        self.assertEqual(self.install("-d", "new/x", "", "g"),
                         (1, "`new' exists but is not a directory\n"
                             "cannot create directory `': No such file or directory\n"))
        self.assertEqual(self.mode("g"), 0o755)

    def test_several_sources(self):
        os.mkdir(self.path("d"))
        self.write("more", "more")
        self.assertEqual(self.install("new/", "none", "more", "d"), (1, "none: No such file or directory\n"))
        self.assertEqual((self.read("d/new"), self.read("d/more")), ("new", "more"))

    def test_a_program_can_be_run_while_it_is_replaced(self):
        path = self.path("d/new")
        os.mkdir(self.path("d"))
        self.install("new", "d")
        installations = [subprocess.Popen([program("install"), *options, "new", "d"], cwd=self.folder)
                         for options in ([], ["-b", "-V", "t"], ["-s"]) for _ in range(10)]
        while any(process.poll() is None for process in installations):
            self.assertEqual(stat.S_IMODE(os.stat(path).st_mode), 0o755)
        self.assertEqual(set(os.listdir(self.path("d"))),
                         {"new", *(f"new.~{n}~" for n in range(1, 11))})

    @unittest.skipUnless(os.geteuid() == 0, "needs root")
    def test_links_of_other_users_lead_only_to_their_own_directories(self):
        for name in ["home", "home/own", "system", "system/d"]:
            os.mkdir(self.path(name), 0o700)
        for name in ["home", "home/own"]:
            os.chown(self.path(name), NOBODY, NOBODY)
        for link, target in [("link", "../system"), ("site", "own"), ("mine", "../system")]:
            os.symlink(target, self.path(f"home/{link}"))
            os.lchown(self.path(f"home/{link}"), *[0 if link == "mine" else NOBODY] * 2)
        message = "cannot create directory `home/link': Too many levels of symbolic links\n"
        for path, expected in [("home/link", (1, message)), ("home/link/d", (1, message)),
                               ("home/site/d", (0, "")), ("home/mine/e", (0, ""))]:
            with self.subTest(path):
                self.assertEqual(self.install("-d", "-o", "nobody", path), expected)
        owners = {name: os.stat(self.path(name)).st_uid
                  for name in ["system", "system/d", "home/own/d", "system/e"]}
        self.assertEqual(owners, {"system": 0, "system/d": 0, "home/own/d": NOBODY, "system/e": NOBODY})

    @unittest.skipIf(cannot_mount, "nothing can be mounted here")
    def test_an_interrupted_copy_leaves_nothing(self):
        # Without /proc, the text is written to a temporary file with a name, as on disks without
        # O_TMPFILE.
        os.mkfifo(self.path("slow"))
        copy = subprocess.Popen(["unshare", "-rm", "sh", "-c", 'mount -t tmpfs none /proc; exec "$0" slow copy',
                                 program("install")], cwd=self.folder)
        with open(self.path("slow"), "w"):
            wait_until(lambda: len(os.listdir(self.folder)) == 3)
            copy.terminate()
            self.assertEqual(copy.wait(), -signal.SIGTERM)
        self.assertEqual(sorted(os.listdir(self.folder)), ["new", "slow"])

    @unittest.skipIf(cannot_mount, "nothing can be mounted here")
    def test_a_full_disk_changes_nothing(self):
        # A file that is a mount point can only be written in place.
        script = """mount -t tmpfs -o size=64k tmpfs disk && echo old >disk/f &&
head -c 40000 /dev/zero >disk/filler && mount --bind disk/f f && "$0" much f; cat f"""
        os.mkdir(self.path("disk"))
        self.write("f", "")
        self.write("much", "n" * 50000)
        result = subprocess.run(["unshare", "-rm", "sh", "-c", script, program("install")],
                                cwd=self.folder, capture_output=True)
        self.assertTrue(result.stderr.endswith(b": f: No space left on device\n"), result.stderr)
        self.assertEqual(result.stdout, b"old\n")

    def test_strip_works_on_a_copy(self):
        # Some versions of strip replace the file instead of changing it.
        self.write("strip", '#!/bin/sh\necho "$#" "$1" >arguments\n'
                            'echo stripped >"$1+"; mv "$1+" "$1"; exit 1\n')
        os.chmod(self.path("strip"), 0o755)
        os.mkdir(self.path("room"))
        environment = {"PATH": f"{self.folder}:{os.environ['PATH']}", "TMPDIR": self.path("room")}
        self.assertEqual(self.install("-s", "new", "copy", environment=environment), (0, ""))
        self.assertRegex(self.read("arguments"), rf"^1 {self.folder}/room/install\w{{6}}/copy\n$")
        self.assertEqual(self.read("copy"), "stripped\n")
        self.assertEqual(self.install("-s", "new", "other", environment={"PATH": "/none"}),
                         (1, "cannot run strip\n"))
        self.assertEqual(self.mode("other"), 0o755)

    @unittest.skipUnless(os.geteuid() == 0, "needs root")
    def test_owner_and_group(self):
        self.assertEqual(self.install("-o", "0x11", "-g", "010", "new", "file"), (0, ""))
        status = os.stat(self.path("file"))
        self.assertEqual((status.st_uid, status.st_gid), (17, 8))

    def test_refusals(self):
        usage = "Try `install --help' for more information.\n"
        os.mkdir(self.path("d"))
        for arguments, message in [
                (["-d", "-s", "x"], "the strip option may not be used when installing a directory\n"),
                (["new"], "too few arguments\n" + usage),
                (["-d"], "too few arguments\n" + usage),
                (["new", "new", "c"], usage),
                (["new", "./new"], "`new' and `./new' are the same file\n"),
                (["d", "x"], "`d' is a directory\n"),
                (["new", "/dev/null"], "`/dev/null' is not a regular file\n"),
                (["new", "none/x"], "none/x: No such file or directory\n"),
                (["-o", "40000", "new", "x"], "invalid user `40000'\n"),
                (["-g", "12x", "new", "x"], "invalid group `12x'\n"),
                (["-b", "-V", "n", "new", "x"], "ambiguous version control type `n'\n"),
                (["-b", "-V", "x", "new", "x"], "invalid version control type `x'\n")]:
            with self.subTest(arguments):
                self.assertEqual(self.install(*arguments), (1, message))
        self.assertEqual(sorted(os.listdir(self.folder)), ["d", "new"])

    def test_control_characters_are_escaped_on_terminals(self):
        terminal, errors = pty.openpty()
        subprocess.run([program("install"), "a\x1b]2;x\a", "b"], cwd=self.folder, stderr=errors)
        self.assertIn(b"install: a^[]2;x^G: No such file", os.read(terminal, 1000))
        os.close(errors)
        os.close(terminal)

    def test_version(self):
        self.assertEqual(run("install", "--version").stdout, b"install (Norvik filekit) 3.15\n")
