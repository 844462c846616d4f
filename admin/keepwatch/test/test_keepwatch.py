"""Runs keepwatch on processes with known files."""

import os
import pwd
import re
import stat
import subprocess
import sys
import unittest

from collection import PATIENCE, program, run
from holders import Case, has_ipv6, keepwatch, without_mounts


class OneProcess(Case):
    def test_each_descriptor_is_decoded(self):
        pid = self.hold("""
import resource  # by default, a process can have only 1024 open files
most = resource.getrlimit(resource.RLIMIT_NOFILE)[1]
resource.setrlimit(resource.RLIMIT_NOFILE, (most, most))
kept = []  # closing a file would give up its locks
def at(number, file):
    kept.append(file)
    os.dup2(file if isinstance(file, int) else file.fileno(), number)
    return file
f = at(20, open("regular", "w+")); f.write("x" * 1234); f.flush(); fcntl.lockf(f, fcntl.LOCK_EX)
g = at(21, open("regular")); fcntl.lockf(at(22, open("part", "w")), fcntl.LOCK_EX, 1, 5)
at(23, os.open("regular", os.O_WRONLY | os.O_APPEND)); os.lseek(23, 7, 0)
r, w = os.pipe(); at(24, r); at(25, w)
at(26, open("/dev/null", "w"))
os.mkfifo("fifo"); at(27, os.open("fifo", os.O_RDWR))
s = at(28, socket.socket()); s.bind(("127.0.0.1", 0)); s.listen()
c = at(29, socket.create_connection(s.getsockname()))
""" + ("""
at(30, socket.socket(socket.AF_INET6, socket.SOCK_DGRAM)).bind(("::", 0))
at(31, socket.socket(socket.AF_INET6)).bind(("::1", 0))
at(38, l := socket.socket(socket.AF_INET6)).bind(("::1", 0)); l.listen()
at(39, socket.create_connection(l.getsockname()[:2]))
""" if has_ipv6() else "") + """
at(32, socket.socket())
at(33, socket.socket(socket.AF_UNIX)).bind("socket")
at(40, os.memfd_create("unnamed"))
at(34, socket.socket(socket.AF_NETLINK, socket.SOCK_RAW))
at(35, open("gone", "w")); os.unlink("gone")
at(36, open("/proc/meminfo"))
at(37, os.open("/proc/" + str(os.getppid()), os.O_RDONLY))
top = os.getcwd()
for _ in range(20):  # the kernel tells no paths of more than 4096 characters
    os.mkdir("d" * 250); os.chdir("d" * 250)
at(41, open("deep", "w")); os.chdir(top)
import ctypes  # a BPF map, if this user may create one: its fdinfo has a line "memlock:"
table = ctypes.CDLL(None).syscall(321, 0, (ctypes.c_uint * 32)(2, 4, 4, 1), 128)
if table >= 0: at(60, table)
at(1234, open("regular"))
os.dup2(20, 12345) if __import__("resource").getrlimit(7)[0] > 12345 else None
""")
        lines, result = keepwatch("-n", "-P", "-p", pid)
        self.assertEqual(result.stderr, b"")
        self.assertEqual(lines[0], "COMMAND     PID     USER   FD   TYPE       DEVICE   SIZE/OFF"
                                   "      INODE NAME")
        lines = [line[max(0, len(str(pid)) - 5):] for line in lines]  # a longer ID shifts the columns
        shown = {line[25:29].strip(): line for line in lines[1:]}
        inode = os.stat(self.path("regular")).st_ino
        device = os.stat(self.folder).st_dev
        where = f" {os.major(device):4},{os.minor(device):6}"
        port = shown["28"].rpartition(":")[2]
        expected = {
            "cwd": f"   VDIR {where} .* {os.stat(self.folder).st_ino} {self.folder}",
            "rtd": "   VDIR .* /",
            "20": f"uW VREG {where}       1234 {inode:10} {self.path('regular')}",
            "21": "r. VREG .*",
            "22": f"ww VREG .* {self.path('part')}",
            "26": "w  VCHR     1,     3        0t0 .* /dev/null",
            "27": f"u  FIFO {where}        0t0 .* {self.path('fifo')}",
            "28": rf"u  inet   0x\w{{8}}        0t0        TCP 127.0.0.1:{port}",
            "29": rf"u  inet   0x\w{{8}}        0t0        TCP 127.0.0.1:\d+->127.0.0.1:{port}",
            "32": "u  inet                     0t0        TCP no address",
            "40": "u  VREG .* ",
            "41": f"w  VREG {where}          0 .*",
            "33": r"u  unix .* \d+ socket",
            "34": "u  VCHR .* STR->netlink",
            "35": f"w  VREG {where}          0 .*[^e]",
            "36": "r  VREG .* /proc/meminfo",
            "37": rf"r  VDIR .* {os.getpid() + 64} /proc/{os.getpid():05}",
            "1234": f"r. VREG .* {self.path('regular')}",
        }
        if has_ipv6():
            expected |= {
                "30": r"u  inet   0x\w{8}        0t0        UDP \*:\d+",
                "31": "u  inet                     0t0        TCP no address",
                "38": r"u  inet   0x\w{8}        0t0        TCP \[::1\]:\d+",
                "39": r"u  inet   0x\w{8}        0t0        TCP \[::1\]:\d+->\[::1\]:\d+",
            }
        if "*345" in shown:
            expected["*345"] = "u[W ] VREG .*"
        if "60" in shown:
            expected["60"] = "u  VCHR .* STR->bpf-map"
        for descriptor, pattern in expected.items():
            with self.subTest(descriptor=descriptor):
                self.assertRegex(shown[descriptor][29:], f"^{pattern}$")

        # The ends of a pipe refer to each other.
        reader, writer = (re.search(r"FIFO   (0x\w+) .* PIPE->(0x\w+)$", shown[end]).groups()
                          for end in ("24", "25"))
        self.assertEqual(reader, writer[::-1])

        program_lines = [line for line in lines if " txt " in line]
        self.assertTrue(program_lines[0].endswith(os.path.realpath(f"/proc/{pid}/exe")))
        names = [line[75:] for line in program_lines]
        self.assertTrue(any("/libc." in name for name in names))
        self.assertEqual(len(names), len(set(names)))

        lines, _ = keepwatch("-o", "-a", "-p", pid, "-d", 23)
        self.assertRegex(lines[1], "23wW VREG .* 0t7 ")


class Output(Case):
    def test_every_field(self):
        pid = self.hold('f = open("file", "w+"); f.write("text"); f.flush(); fcntl.lockf(f, fcntl.LOCK_EX)')
        file, user = os.stat(self.path("file")), pwd.getpwuid(os.getuid())
        device = os.major(file.st_dev) << 18 | os.minor(file.st_dev)
        for options, place in ([], "s4"), (["-o"], "o0t4"):
            self.assertEqual(keepwatch("-F", *options, "-a", "-p", pid, "-d", 3)[0], [
                f"p{pid}", f"g{os.getpgid(pid)}", f"R{os.getpid()}", "cpython3", f"u{user.pw_uid}",
                f"L{user.pw_name[:8]}", "f3", "au", "lW", "tVREG", f"D0x{device:x}", place, f"i{file.st_ino}",
                f"n{self.path('file')}"])

    def test_fields_with_nul_and_repeated(self):
        pid = self.hold('f = open("file", "w")')
        _, result = keepwatch("-F0pcfan", "-a", "-p", pid, "-d", 3)
        self.assertEqual(result.stdout, b"p%d\0cpython3\0\nf3\0aw\0n%s\0\n" %
                         (pid, self.path("file").encode()))

        repeated = subprocess.Popen([program("keepwatch"), "-D", "i", "-r", "1", "-Fpf", "-a", "-p",
                                     str(pid), "-d", "3"], stdout=subprocess.PIPE)
        self.addCleanup(repeated.wait)
        self.addCleanup(repeated.stdout.close)
        self.addCleanup(repeated.terminate)
        one_pass = [b"p%d\n" % pid, b"f3\n", b"m\n"]
        self.assertEqual([repeated.stdout.readline() for _ in range(6)], 2 * one_pass)

    def test_names_cannot_forge_lines(self):
        name = "x\np1\nf3\n\x1b[7m \x9b\u00e4 (deleted)"
        pid = self.hold(f"""
open("/proc/self/comm", "w").write("odd\\np2")
f = open({name!r}, "w")""")
        name = name.encode()
        selection = ("-a", "-p", str(pid), "-d", "3")
        _, fields = keepwatch("-Fpcfn", *selection)
        self.assertEqual(fields.stdout, b"p%d\ncodd^Jp2\nf3\nn%s/x^Jp1^Jf3^J^[[7m M-BM-^[\xc3\xa4 (deleted)\n" %
                         (pid, self.folder.encode()))
        _, listing = keepwatch(*selection)
        self.assertEqual((listing.stdout.count(b"\n"), listing.stdout.count(b"\x1b")), (2, 0))
        _, exact = keepwatch("-F0cn", *selection)
        self.assertIn(b"codd\np2\0", exact.stdout)
        self.assertIn(b"/" + name + b"\0", exact.stdout)

    def test_names_of_sockets_cannot_forge_other_sockets(self):
        victim = self.hold('s = socket.socket(socket.AF_UNIX); s.bind(os.path.abspath("real"))')
        number = os.stat(f"/proc/{victim}/fd/3").st_ino
        forger = self.hold(f"""
os.mkdir("x\\n0: 2 0 1 1 1 {number} ")
os.chdir("x\\n0: 2 0 1 1 1 {number} ")
name = os.path.relpath(os.getcwd(), os.path.dirname(os.getcwd()))
os.chdir("..")
kept = [socket.socket(socket.AF_UNIX) for _ in range(300)]
for i, one in enumerate(kept): one.bind(name + "/f" + str(i))""")
        self.assertEqual(keepwatch("-t", self.path("real"))[0], [str(victim)])
        self.assertIn(self.path("real"), keepwatch("-a", "-p", victim, "-U")[0][1])
        self.assertIn(f"x^J0: 2 0 1 1 1 {number} /f0", keepwatch("-a", "-p", forger, "-U", "-d", 3)[0][1])

    def test_failed_output_is_an_error(self):
        for repeated in [], ["-r", "1"]:
            with open("/dev/full", "w") as full:
                result = subprocess.run([program("keepwatch"), "-D", "i", *repeated, "-p", str(os.getpid())],
                                        stdout=full, stderr=subprocess.PIPE, timeout=PATIENCE)
            self.assertEqual(result.returncode, 1)
            self.assertIn(b"No space left on device", result.stderr)

    def test_help(self):
        help_text = run("keepwatch", "-h", "-k", "/x").stderr.decode().split("\n", 1)[1]
        self.assertEqual(help_text[:help_text.index("Anyone")], """\
 usage: [-?abChlnNoOPRstUvw] [-c c] [-d s] [-D D] [-F [f]] [-g [s]]
 [-i i] [-k k] [-m m] [-p s] [-r [t]] [-S [t]] [-u s] [-U] [--] [names]
  -? list help             -a AND selections (OR)     -b avoid kernel blocks
  -C no kernel name cache  -h list help               -i select Internet files
  -l list UID numbers      -n no host names           -N select NFS files
  -o list file offset      -O avoid overhead *RISKY*  -P no port names
  -R list paRent PID       -s list file size          -t terse listing
  -U select Unix socket    -v display version info    -w disable warnings
Defaults are enclosed in parentheses.  Separate individual items in a set (s)
by commas and separate ranges by dashes.
  -c c   list command c                 -D D  ?|i|b|r|u[path]
  -d s   select by FD set               -F [f] select fields (-F? for help)
  -g [s] select by process group ID set and print process group IDs
  -i i   select by Internet address: [proto][@host|addr][:svc_list|port_list]
  -k k   kernel symbol file (/x)
  -m m   kernel memory file (/dev/kmem)
  -p s   select by PID set              -r [t] repeat every t seconds (15)
  -S [t] t second stat timeout (15)     -u s   exclude(^)/select login/UID set
  names  select named files or files on named file systems
""")

    def test_mistakes_in_options(self):
        for arguments, message in {
            ("-a",): "no select options to AND via -a",
            ("-o", "-s"): "-o and -s are mutually exclusive",
            ("-F", "-t"): "-f and -t are mutually exclusive",
            ("-x",): "illegal option character: x",
            (b"-\xff",): "illegal option character: M-^?",
            ("-F", "pz"): "unknown field: z",
            ("-p", "12x"): "illegal process ID: 12x",
            ("-r", "0"): "illegal -r time: 0",
            ("-d", "3-3"): "-d FD range's low >= its high: 3-3",
            ("-u", "^0,0"): "UID 0 has been included and excluded",
            ("-u", "ninechars"): "illegal UID in ninechars",
            ("-i", "@0.0.0.0"): "unacceptable Internet address in @0.0.0.0",
            ("-i", "@1.2.3.300"): "unacceptable Internet address in @1.2.3.300",
            ("-i", ":"): "unacceptable port specification in :",
            ("-i", ":9-7"): "unacceptable port specification in :9-7",
            ("-i", "sctp"): "unknown protocol name (sctp) in sctp",
            ("-D", "i/x"): "unknown -D option: i/x",
            ("-k", "/dev/null"): "can't read kernel name list from /dev/null",
        }.items():
            with self.subTest(arguments=arguments):
                result = run("keepwatch", *arguments)
                self.assertEqual((result.returncode, result.stdout), (1, b""))
                self.assertEqual(without_mounts(result.stderr).decode().splitlines()[0], "keepwatch: " + message)

    def test_an_optional_value_can_be_left_out(self):
        pid = self.hold("")
        lines, result = keepwatch("-F", "-p", pid)
        self.assertEqual((result.returncode, lines[0]), (0, f"p{pid}"))
        self.assertIn("cpython3", lines)


class DeviceCache(Case):
    def test_the_file_is_written_checked_and_repaired(self):
        cache = self.path("cache")

        def run_listing(mode):
            return run("keepwatch", "-D", mode + cache, "-p", str(os.getpid()))

        def contents():
            with open(cache, "rb") as file:
                return file.read()

        self.assertIn(b"created device cache file", run_listing("u").stderr)
        good = contents()
        form = (r"(?s)\A3 sections\ndevice section: \d+\n.*[0-9a-f]+ \d+ /dev/null\n"
                r".*block device section: \d+\n.*clone section: 0\nCRC section: [0-9a-f]+\n\Z")
        self.assertRegex(good.decode(), form)
        self.assertEqual(without_mounts(run_listing("r").stderr), b"")

        def spoil(change):
            def write():
                with open(cache, "wb") as file:
                    file.write(change)
                os.chmod(cache, 0o600)
            return write

        def replace_by_link():
            os.rename(cache, cache + "2")
            os.symlink(cache + "2", cache)

        for name, harm, complaint in [
            ("modes", lambda: os.chmod(cache, 0o644), b"doesn't have 0600 modes"),
            ("empty", spoil(b""), b"is empty"),
            ("more", spoil(good + b"\n"), b"data follows CRC section"),
            ("path", spoil(good.replace(b"/dev/null", b"/dev/nulx")), b"bad CRC section"),
            ("number", spoil(good.replace(b" /dev/null", b"x /dev/null")), b"bad inode #"),
            ("end", spoil(b"".join(good.splitlines(True)[:4])), b"can't read device"),
            ("link", replace_by_link, b"can't open"),
        ]:
            with self.subTest(harm=name):
                harm()
                self.assertIn(complaint, run_listing("r").stderr)
                self.assertIn(complaint, run_listing("u").stderr)
                # The new cache may list other terminals than before, so only its form is checked.
                self.assertRegex(contents().decode(), form)
                self.assertNotIn(complaint, run_listing("r").stderr)
                status = os.lstat(cache)
                self.assertEqual(status.st_mode, stat.S_IFREG | 0o600)


    def test_no_other_file_is_replaced(self):
        with open(self.path("NOTES"), "w") as notes:
            notes.write("3 sections are written.\n")
        os.symlink("/dev/null", self.path("none"))
        os.mkfifo(self.path("pipe"))
        before = {name: os.lstat(self.path(name)).st_ino for name in ["NOTES", "none", "pipe"]}
        held = open("/dev/null")  # a file that each listing must show
        self.addCleanup(held.close)
        for name in before:
            for mode in "ub":
                with self.subTest(mode + name):
                    result = run("keepwatch", "-D", mode + self.path(name), "-p", str(os.getpid()))
                    self.assertIn(f"{self.path(name)} is not a device cache file".encode(), result.stderr)
                    self.assertIn(b"/dev/null", result.stdout)
        self.assertEqual({name: os.lstat(self.path(name)).st_ino for name in before}, before)
        self.assertEqual(set(os.listdir(self.folder)), set(before))


class MountedFileSystems(Case):
    """Runs in a namespace of its own, where any user may mount."""

    def run_inside(self, script):
        result = subprocess.run(["unshare", "-rm", "sh", "-ec", script, program("keepwatch"),
                                 sys.executable], cwd=self.folder, capture_output=True)
        if b"unshare failed" in result.stderr:
            self.skipTest("no right to mount a file system")
        self.assertEqual(without_mounts(result.stderr), b"")
        return without_mounts(result.stdout).decode().splitlines()

    def test_everything_that_keeps_a_file_system_busy(self):
        self.write("hold.py", """
import os, socket, subprocess, sys
file = open("usb/file", "w")
sock = socket.socket(socket.AF_UNIX)
sock.bind(os.path.abspath("usb/socket"))
for folder, name in [(".", "usb"), (".", "./usb/"), (".", "device"), (".", "link"),
                     ("usb", "."), ("/", os.path.abspath("usb"))]:
    subprocess.run([sys.argv[1], "-D", "i", "-a", "-p", str(os.getpid()), "-Ffn", name], cwd=folder)
""")
        lines = self.run_inside("""
mkdir usb; : >device; ln -s device link
mount -t tmpfs "$PWD/link" usb
"$1" hold.py "$0\"""")
        name = f"n{self.folder}/usb ({self.folder}/link)"
        self.assertEqual(lines[1:5], ["f3", name, "f4", name])
        self.assertEqual(lines, lines[:5] * 6)

    def test_a_directory_that_is_mounted_elsewhere_too(self):
        lines = self.run_inside("""
mkdir data mount other; : >device; : >file
mount -t tmpfs "$PWD/device" data; mkdir -p data/project/deep data/other; : >data/project/deep/file
mount --bind data/project mount; mount --bind data/project other
mount --bind data/project/deep/file file
exec 3<mount/deep/file 4<data/project/deep/file 5<mount 6<data/project 7<other 8<file
"$0" -D i -a -p $$ -Ffn mount
"$0" -D i -a -p $$ -d 8 -Fn
exec 4<&- 6<&-; umount data
"$0" -D i -a -p $$ -Ff device""")
        name = f"n{self.folder}/mount ({self.folder}/device)"
        self.assertEqual(lines[1:], ["f3", name, "f5", name, lines[0], f"n{self.folder}/file",
                                     lines[0], "f3", "f5", "f7", "f8"])

    def test_long_names_below_dev(self):
        lines = self.run_inside("""
mount -t tmpfs none /dev/shm
long=$(printf %0200d 0); mkdir -p /dev/shm/$long/$long/$long
"$0" -D i -a -p $$ -d 0 -Fn 2>&1 </dev/null""")
        self.assertEqual(lines, ["keepwatch: /dev entry name too long: " + "0" * 200, lines[1], "n/dev/null"])

    def test_users_without_a_name_are_shown_as_numbers(self):
        lines = self.run_inside("""
exec unshare --map-user=4123456789 sh -c '"$0" -w -D i -a -u 4123456789 -p $$ -d cwd -Fu' "$0\"""")
        self.assertEqual(lines[1], "u4123456789")

    def test_an_overlay_of_two_file_systems(self):
        lines = self.run_inside("""
mkdir lower fresh all; : >lower/file
mount -t tmpfs none fresh; mkdir fresh/upper fresh/work
mount -t overlay -o lowerdir=lower,upperdir=fresh/upper,workdir=fresh/work none all 2>&- || exit 0
echo mounted
exec 5<all/file
"$0" -D i -a -p $$ -Ff all""")
        if not lines:
            self.skipTest("no right to mount an overlay")
        self.assertEqual(lines[2:], ["f5"])

    def test_a_root_that_is_not_a_mount_point(self):
        folders = " ".join(name for name in ["usr", "lib", "lib64", "proc", "dev"]
                           if os.path.isdir("/" + name))
        lines = self.run_inside(f"""
mkdir root; cp "$0" root/keepwatch
for name in {folders}; do mkdir root/$name; mount --rbind /$name root/$name; done
: >root/file
/usr/sbin/chroot root /usr/bin/sh -c '
exec 5</file 6</proc/$$; /keepwatch -D i -a -p $PPID,$$ -d 5,6 -Fn'
exit  # this shell stays, and sees the same mounts from another root""")
        self.assertEqual(lines[1:], ["n/file", f"n/proc/{int(lines[0][1:]):05}"])


class HungFileSystem(Case):
    def test_a_call_ends_at_the_time_limit(self):
        # A file system whose server never answers, visible only to this test.
        code = f"""
import ctypes, os, subprocess, sys, time
libc = ctypes.CDLL(None)
if libc.unshare(0x20000) or libc.mount(b"none", b"/", None, 0x44000, None):
    sys.exit(9)
try:
    server = os.open("/dev/fuse", os.O_RDWR)
except OSError:
    sys.exit(9)
options = f"fd={{server}},rootmode=40000,user_id=0,group_id=0".encode()
if libc.mount(b"server", {os.fsencode(self.folder)!r}, b"fuse", 0, options):
    sys.exit(9)
start = time.monotonic()
result = subprocess.run([{program("keepwatch")!r}, "-D", "i", "-S", "2", "-p", str(os.getpid())],
                        capture_output=True, stdin=subprocess.DEVNULL)
print(time.monotonic() - start, result.returncode, result.stderr.decode(), result.stdout.decode())
"""
        result = subprocess.run([sys.executable, "-c", code], capture_output=True, text=True)
        if result.returncode == 9:
            self.skipTest("no right to mount a file system")
        seconds, status, text = result.stdout.split(" ", 2)
        self.assertGreater(float(seconds), 1.9)
        self.assertLess(float(seconds), 30)  # without the time limit, keepwatch never ends
        self.assertEqual(status, "0")
        self.assertIn("can't stat() fuse file system " + self.folder, text)
        self.assertIn("/dev/fuse", text)


if __name__ == "__main__":
    unittest.main()
