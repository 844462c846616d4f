import fcntl
import os
import pty
import select
import signal
import socket
import struct
import subprocess
import tempfile
import termios
import unittest

import namespaces
from collection import PATIENCE, program, run, wait_until
from packets import saved, udp_frame


def setUpModule():
    namespaces.enter()


@namespaces.needs_namespaces
class LiveCapture(unittest.TestCase):
    LINE = b"10.0.0.1.5000 > 10.0.0.2.6000: udp 3\n"

    def setUp(self):
        namespaces.set_address("lo", "127.0.0.1")

    def capture(self, *arguments, **settings):
        """Start the program, and send it one packet."""
        process = subprocess.Popen([program("peekwire"), "-nt", *arguments], stdout=subprocess.PIPE,
                                   stderr=subprocess.PIPE, **settings)
        self.addCleanup(process.communicate)
        self.addCleanup(process.kill)
        self.assertEqual(process.stderr.readline(), b"peekwire: listening on lo\n")
        self.send()
        return process

    def send(self, count=1):
        with socket.socket(socket.AF_PACKET, socket.SOCK_RAW) as link:
            link.bind(("lo", 0))
            for _ in range(count):
                link.send(udp_frame(5000, 6000, b"abc"))

    def test_devices(self):
        """Without -i, the program takes the first device whose packets it can print. Devices need no address."""
        for address, options in ("127.0.0.1", []), ("0.0.0.0", ["-i", "lo"]):
            namespaces.set_address("lo", address)
            output, errors = self.capture("-c", "1", *options).communicate(timeout=PATIENCE)
            self.assertEqual((output, errors), (self.LINE, b""))

    def test_interruption_reports_statistics(self):
        # As under nohup, SIGHUP is ignored from the start, so it must not end the program.
        process = self.capture("-l", preexec_fn=lambda: signal.signal(signal.SIGHUP, signal.SIG_IGN))
        process.send_signal(signal.SIGHUP)
        self.assertEqual(process.stdout.readline(), self.LINE)
        process.send_signal(signal.SIGINT)
        _, errors = process.communicate(timeout=PATIENCE)
        self.assertEqual(process.returncode, 0)
        self.assertRegex(errors, rb"\A\n\d+ packets received by filter\n\d+ packets dropped by kernel\n\Z")

    def test_interruption_loses_no_packet(self):
        with tempfile.NamedTemporaryFile() as file:
            process = self.capture("-w", file.name)
            process.send_signal(signal.SIGINT)
            process.communicate(timeout=PATIENCE)
            self.assertEqual(run("peekwire", "-nt", "-r", file.name).stdout, self.LINE)
        process = self.capture()
        process.stdout.close()  # as when Ctrl-C also ends the program that reads the output
        process.send_signal(signal.SIGINT)
        self.assertIn(b"received by filter", process.stderr.read())

    @unittest.skipUnless(os.access("/dev/net/tun", os.R_OK | os.W_OK), "needs the right to make network devices")
    def test_packets_before_a_device_disappears(self):
        with tempfile.NamedTemporaryFile() as file:
            with open("/dev/net/tun", "r+b", buffering=0) as device:  # closing this file removes the device
                set_kind, ethernet_without_header = 0x400454ca, 0x1002
                fcntl.ioctl(device, set_kind, struct.pack("16sH14x", b"short0", ethernet_without_header))
                namespaces.set_up("short0")
                process = subprocess.Popen([program("peekwire"), "-i", "short0", "-w", file.name, "udp"],
                                           stderr=subprocess.PIPE)
                self.addCleanup(process.communicate)
                self.addCleanup(process.kill)
                self.assertEqual(process.stderr.readline(), b"peekwire: listening on short0\n")
                device.write(udp_frame(5000, 6000, b"abc"))
            self.assertIn(b"disappeared", process.communicate(timeout=PATIENCE)[1])
            self.assertEqual((process.returncode, run("peekwire", "-nt", "-r", file.name).stdout), (1, self.LINE))

    def test_interruptions_end_it_on_a_stopped_terminal(self):
        terminal, errors = pty.openpty()
        process = subprocess.Popen([program("peekwire"), "-i", "lo"], stderr=errors)
        self.addCleanup(process.wait)
        self.addCleanup(process.kill)
        self.assertIn(b"listening", os.read(terminal, 1000))
        termios.tcflow(errors, termios.TCOOFF)

        def has_ended():
            process.send_signal(signal.SIGINT)
            return process.poll() is not None
        wait_until(has_ended)
        os.close(errors)
        os.close(terminal)

    def test_saved_packets_line_by_line(self):
        process = self.capture("-l", "-w", "-")
        self.assertTrue(select.select([process.stdout], [], [], PATIENCE)[0])

    def test_interruption_ends_name_lookups(self):
        with tempfile.NamedTemporaryFile() as file, namespaces.SilentNameServer() as server:
            file.write(saved([udp_frame(5000, 6000, b"abc")]))
            file.flush()
            process = subprocess.Popen([program("peekwire"), "-t", "-r", file.name], stdout=subprocess.PIPE)
            server.settimeout(PATIENCE)
            server.recv(1)
            process.send_signal(signal.SIGINT)
            self.assertEqual(process.communicate(timeout=PATIENCE)[0], self.LINE)
            server.setblocking(False)
            self.assertRaises(BlockingIOError, server.recv, 1)  # no other query was sent

    def test_a_full_disk_ends_it(self):
        for interrupted in False, True:
            process = self.capture("-w", "/dev/full")
            self.send(100)
            if interrupted:
                process.send_signal(signal.SIGINT)
            _, errors = process.communicate(timeout=PATIENCE)
            self.assertEqual((process.returncode, errors), (1, b"peekwire: can't write '/dev/full'\n"))


if __name__ == "__main__":
    unittest.main()
