import os
import signal
import socket
import subprocess
import tempfile
import time
import unittest

from collection import PATIENCE, FolderTest, program, run
from packets import HOST, decode, ethernet, ip_frame, saved, tcp, udp, udp_frame

USAGE = (b"Version 3.0.4\nUsage: peekwire [-deflnOpqtvx] [-c count] [-i interface]\n"
         b"\t\t[-r filename] [-w filename] [expr]\n")
FRAMES = [udp_frame(5000, port, b"abc") for port in (6000, 7000, 6000)]


class SavedFiles(FolderTest):
    def setUp(self):
        super().setUp()
        self.file = self.write("packets", saved(FRAMES))

    def ports(self, *arguments):
        result = run("peekwire", "-nt", "-r", self.file, *arguments)
        self.assertEqual((result.returncode, result.stderr), (0, b""))
        return [int(line.split(b": ")[0].split(b".")[-1]) for line in result.stdout.splitlines()]

    def test_filter_and_count(self):
        expression = self.write("filter", b"udp port\n7000")
        for arguments, ports in [([], [6000, 7000, 6000]), (["-c", "2"], [6000, 7000]),
                                 (["udp", "port", "7000"], [7000]), (["-F", expression], [7000]),
                                 (["-O", "port", "6000"], [6000, 6000])]:
            self.assertEqual(self.ports(*arguments), ports)
        result = run("peekwire", "-nt", "-r", self.file, "-F", "/dev/stdin", input=b"udp port 7000")
        self.assertEqual(result.stdout, b"10.0.0.1.5000 > 10.0.0.2.7000: udp 3\n")

    def test_raw_packets_are_written_and_read_back(self):
        copy = os.path.join(self.folder, "copy")
        result = run("peekwire", "-r", self.file, "-w", copy, "port", "7000")
        self.assertEqual((result.returncode, result.stdout, result.stderr), (0, b"", b""))
        self.file = copy
        self.assertEqual(self.ports(), [7000])
        os.link(copy, self.path("link"))
        result = run("peekwire", "-r", copy, "-w", "link", cwd=self.folder)
        self.assertEqual((result.returncode, result.stderr),
                         (1, b"peekwire: can't write 'link' while reading it\n"))
        self.assertEqual(self.ports(), [7000])
        result = run("peekwire", "-r", self.file, "-w", "/dev/full")
        self.assertEqual((result.returncode, result.stderr), (1, b"peekwire: can't write '/dev/full'\n"))

    def test_time_stamps(self):
        content = bytearray(saved(FRAMES[:1]))

        def write(microseconds):
            content[24:32] = (3725).to_bytes(4, "little") + microseconds.to_bytes(4, "little")
            return self.write("one", content)

        # Some versions of the library read the first number as a negative one.
        for damaged, stamps in [(4000000000, [b"01:02:05.00 ", b"01:02:05.99 "]), (1500000, [b"01:02:05.99 "])]:
            result = run("peekwire", "-n", "-r", write(damaged), env={"TZ": "UTC0"})
            self.assertIn(result.stdout.partition(HOST.encode())[0], stamps)
        path = write(990000)
        for options, zone, stamp in [
                ("-n", "UTC0", b"01:02:05.99 "), ("-ntt", "UTC0", b"3725.99 "), ("-nt", "UTC0", b""),
                ("-n", "AAA2", b"23:02:05.99 "), ("-n", "AAA-2BBB,0/0,J365/25", b"04:02:05.99 "),
                ("-n", "AAA-2BBB,1/0,364/0", b"03:02:05.99 ")]:  # summer time begins a day later
            result = run("peekwire", options, "-r", path, env={"TZ": zone})
            self.assertEqual(result.stdout.partition(HOST.encode())[0], stamp)
        result = run("peekwire", "-ntt", "-r", self.file)  # its packets are a second apart
        self.assertEqual([line[:5] for line in result.stdout.splitlines()], [b"0.00 ", b"1.00 ", b"2.00 "])

    def test_filter_dumps(self):
        for level, output in [("-d", b"(000) ret      #262144\n"),
                              ("-dd", b"{ 0x6, 0, 0, 0x00040000 },\n"), ("-ddd", b"1\n6 0 0 262144\n")]:
            self.assertEqual(run("peekwire", level, "-r", self.file).stdout, output)

    def test_failures(self):
        odd_link = self.write("link", saved([], link_type=105))
        slip = self.write("slip", saved(FRAMES, link_type=8))
        cut = self.write("cut", saved(FRAMES)[:-1])
        for arguments, status, message in [
                (["-Y"], 255, USAGE), (["-c"], 255, USAGE),
                (["-s", "64k", "-r", self.file], 1, b"peekwire: `64k' is not a whole number\n"),
                (["-T", "foo"], 1, b"peekwire: unknown packet type `foo'\n"),
                (["-f", "-r", self.file], 1, b"peekwire: -f and -r options are incompatible\n"),
                (["-r", self.file, "-F", "/no/such"], 1, b"peekwire: can't open '/no/such'\n"),
                (["-r", odd_link], 1, b"peekwire: unknown data link type 0x69\n"),
                (["-r", slip], 1, b"peekwire: not configured for slip\n"), (["-r", "/no/such"], 1, None),
                (["-r", self.file, "no such filter"], 1, None),
                (["-r", cut], 1, None)]:
            result = run("peekwire", *arguments)
            self.assertEqual(result.returncode, status, arguments)
            if message:
                self.assertEqual(result.stderr, message)
            else:
                self.assertRegex(result.stderr, rb"\Apeekwire: .+\n\Z")

    def test_signals_end_it_while_output_is_blocked(self):
        header, packets = saved([]), saved(FRAMES)[24:]
        path = self.write("many", header + packets * 5000)
        for number, options in (signal.SIGTERM, ["-n"]), (signal.SIGINT, ["-n"]), (signal.SIGINT, ["-w", "-"]):
            process = subprocess.Popen([program("peekwire"), *options, "-r", path], stdout=subprocess.PIPE)
            self.addCleanup(process.communicate)
            self.addCleanup(process.kill)
            process.stdout.read(1)
            time.sleep(0.1)  # until the pipe is full
            process.send_signal(number)
            self.assertEqual(process.wait(PATIENCE), 0)

    def test_failed_output_is_an_error(self):
        with open("/dev/full", "wb") as full:
            result = subprocess.run([program("peekwire"), "-r", self.file], stdout=full,
                                    stderr=subprocess.PIPE)
        self.assertEqual(result.returncode, 1)
        self.assertIn(b"can't write standard output", result.stderr)


class Names(unittest.TestCase):
    def test_names_from_the_system_s_databases(self):
        http, syslog = socket.getservbyport(80, "tcp"), socket.getservbyport(514, "udp")
        local = socket.gethostbyaddr("127.0.0.1")[0]
        frames = [ip_frame(6, tcp(80, 60000, 1, 0, 2), "127.0.0.1", "0.0.0.0"),
                  ip_frame(17, udp(514, 60000, b""), "127.0.0.1", "255.255.255.255"),
                  ethernet(0x9000, b"", destination=b"\xff" * 6)]
        self.assertEqual(decode(frames).splitlines(), [
            f"{local}.{http} > 0.0.0.0.60000: S 1:1(0) win 512",
            f"{local}.{syslog} > 255.255.255.255.60000: udp 0",
            "2:0:0:0:0:1 Broadcast loopback 14: "])
        self.assertEqual(decode(frames, "-n").splitlines(), [
            "127.0.0.1.80 > 0.0.0.0.60000: S 1:1(0) win 512",
            "127.0.0.1.514 > 255.255.255.255.60000: udp 0",
            "2:0:0:0:0:1 ff:ff:ff:ff:ff:ff 9000 14: "])


if __name__ == "__main__":
    unittest.main()
