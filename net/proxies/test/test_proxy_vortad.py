import os
import resource
import signal
import socket
import struct
import subprocess
import tempfile
import unittest

import isolated
from collection import program, run
from isolated import needs_namespaces, wait_until

REMOTE = "192.0.2.77"


def setUpModule():
    isolated.enter()


def connect(port, source=""):
    return socket.create_connection((source or "127.0.0.1", port), 20, (source, 0))


def receive(connection, size):
    data = b""
    while len(data) < size:
        piece = connection.recv(size - len(data))
        if not piece:
            raise EOFError(data)
        data += piece
    return data


def frame(channel, data):
    return struct.pack(">ii", channel, len(data)) + data


def own_address():
    """An address of this machine that is not the loopback one, or none."""
    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as probe:
        try:
            probe.connect(("192.0.2.1", 9))
        except OSError:
            return None
        return probe.getsockname()[0]


class Proxy:
    def __init__(self, test, *options, address=REMOTE, **settings):
        self.process = subprocess.Popen([program("proxy_vortad"), "-f", *options], text=True,
                                        env={**os.environ, "REMOTE_ADDR": address},
                                        stdout=subprocess.PIPE, **settings)
        test.addCleanup(self.process.wait)
        test.addCleanup(self.process.kill)
        # The output ends with the one line, though the proxy goes on.
        output = self.process.stdout.read()
        self.process.stdout.close()
        self.nexus_port, self.client_port = map(int, output.split(" "))
        test.assertEqual(output, "%d %d\n" % (self.nexus_port, self.client_port))

    def descriptors(self):
        return len(os.listdir("/proc/%d/fd" % self.process.pid))


@needs_namespaces
class ProxyVortad(unittest.TestCase):
    def setUp(self):
        isolated.fresh_directories()

    def log(self, address=REMOTE):
        return isolated.read("proxy_vortad_log" + address)

    def join(self, proxy, nexus, expected_channel):
        """A new client, whose first byte has come out of the nexus."""
        client = connect(proxy.client_port)
        self.addCleanup(client.close)
        client.sendall(b"x")
        self.assertEqual(receive(nexus, 9), frame(expected_channel, b"x"))
        return client

    def test_clients_share_the_nexus(self):
        proxy = Proxy(self)
        with connect(proxy.nexus_port) as nexus:
            clients = [self.join(proxy, nexus, channel) for channel in (1, 2, 3)]
            with connect(proxy.nexus_port) as second:
                self.assertEqual(second.recv(1), b"")

            long = bytes(range(250)) * 10
            nexus.sendall(frame(0, b"control") + frame(9, b"nobody") + frame(2, b"") +
                          frame(-1, b"") + struct.pack(">ii", 2, -5) + frame(2, long))
            self.assertEqual(receive(clients[1], 2500), long)
            clients[0].sendall(long[:1024])
            self.assertEqual(receive(nexus, 1032), frame(1, long[:1024]))

            for leaving in 1, 0:
                count = proxy.descriptors()
                clients[leaving].close()
                wait_until(lambda: proxy.descriptors() < count)
            for channel in 2, 1, 4:
                clients.append(self.join(proxy, nexus, channel))
        self.assertEqual(proxy.process.wait(20), 0)
        self.assertEqual(clients[2].recv(1), b"")
        lines = self.log().splitlines()
        self.assertEqual((lines[0], lines[-1]),
                         ("------------ proxy_vortad startup --------------",
                          "------------ proxy_vortad shutdown --------------"))

    def test_client_that_vanishes_in_a_write_ends_only_itself(self):
        proxy = Proxy(self)
        with connect(proxy.nexus_port) as nexus:
            vanishing, other = [self.join(proxy, nexus, channel) for channel in (1, 2)]
            vanishing.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
            nexus.settimeout(0.2)
            with self.assertRaises(TimeoutError):
                while True:
                    nexus.sendall(frame(1, bytes(1 << 20)))
            vanishing.close()
            nexus.settimeout(20)
            other.sendall(b"still here")
            self.assertEqual(receive(nexus, 18), frame(2, b"still here"))

    def test_more_clients_than_descriptors(self):
        hard = resource.getrlimit(resource.RLIMIT_NOFILE)[1]
        resource.setrlimit(resource.RLIMIT_NOFILE, (hard, hard))
        for limit, wanted in (1200, 1030), (20, 30):
            with self.subTest(limit):
                if wanted + 50 > hard > 0:
                    self.skipTest("the limit on open files is too low")
                proxy = Proxy(self, preexec_fn=lambda: resource.setrlimit(
                    resource.RLIMIT_NOFILE, (limit, limit)))
                with connect(proxy.nexus_port) as nexus:
                    first = self.join(proxy, nexus, 1)
                    others = []
                    for _ in range(wanted):
                        others.append(connect(proxy.client_port))
                        first.sendall(b"still here")
                        self.assertEqual(receive(nexus, 18), frame(1, b"still here"))
                    self.assertEqual(others[-1].recv(1), b"")
                    # A place that gets free can be taken.
                    count = proxy.descriptors()
                    others[0].close()
                    wait_until(lambda: proxy.descriptors() < count)
                    self.join(proxy, nexus, 2)
                    for client in others:
                        client.close()

    def test_peers_from_elsewhere(self):
        own = own_address()
        if not own:
            self.skipTest("this machine has only the loopback address")
        with tempfile.NamedTemporaryFile("w") as hosts:
            hosts.write("127.0.0.1 localhost\n%s here.example\n" % own)
            hosts.flush()
            subprocess.run(["mount", "--bind", hosts.name, "/etc/hosts"], check=True)
            self.addCleanup(subprocess.run, ["umount", "/etc/hosts"])
            for address, admitted in [(own, True), ("::ffff:" + own, True), ("a name", True),
                                      ("", True), (REMOTE, False)]:
                with self.subTest(address):
                    proxy = Proxy(self, address=address)
                    with connect(proxy.nexus_port, own) as nexus:
                        if not admitted:
                            self.assertEqual(nexus.recv(1), b"")
                            nexus = connect(proxy.nexus_port)
                        self.join(proxy, nexus, 1)
                        with socket.socket() as stranger:
                            stranger.bind((own, 0))
                            stranger.connect(("127.0.0.1", proxy.client_port))
                            self.assertEqual(stranger.recv(1), b"")
                        nexus.close()

    def test_background(self):
        result = run("proxy_vortad", "-f", "-b", env={"REMOTE_ADDR": REMOTE})
        self.assertEqual(result.returncode, 0)
        nexus_port, client_port = map(int, result.stdout.split())
        with connect(nexus_port) as nexus, connect(client_port) as client:
            client.sendall(b"x")
            self.assertEqual(receive(nexus, 9), frame(1, b"x"))
        wait_until(lambda: "shutdown" in self.log())
        self.assertIn("DEBUG: exiting in parent\n", self.log())

    def test_debug_lines(self):
        with tempfile.TemporaryFile() as errors:
            proxy = Proxy(self, "-dn", stderr=errors)
            errors.seek(0)
            self.assertEqual(errors.read(), b"DEBUG: args are: ProxyArgs are:\n\tdebugging is 1\n"
                             b"\tbackground mode is 0\n\tmultiplexed mode is 0\n")
        with connect(proxy.nexus_port) as nexus:
            self.join(proxy, nexus, 1)
            nexus.sendall(frame(7, b"nobody"))
        self.assertEqual(proxy.process.wait(20), 0)
        for line in ["DEBUG: client is " + REMOTE,
                     "mux: delivering 1 bytes from vorta to jvortad on channel 1",
                     "mux: jvortad has 6 bytes for vorta on channel7 but there's no vorta"]:
            self.assertIn(line + "\n", self.log())

    def test_no_nexus_in_time(self):
        proxy = Proxy(self)
        last = "Starting to accept socket connections\n"
        wait_until(lambda: self.log().endswith(last))
        # The deadline of 300 seconds is an alarm.
        proxy.process.send_signal(signal.SIGALRM)
        self.assertEqual(proxy.process.wait(20), 1)
        self.assertTrue(self.log().endswith(last))

    def test_failures(self):
        os.mkdir(isolated.STATE + "/proxy_vortad_log")
        for environment, message in [({}, b"proxy_vortad: no remote address\n"),
                                     ({"REMOTE_ADDR": "/../other"}, b"proxy_vortad: no log file\n"),
                                     ({"REMOTE_ADDR": "1" * 2000}, b"proxy_vortad: no log file\n")]:
            with self.subTest(environment):
                result = run("proxy_vortad", env=environment)
                self.assertEqual((result.returncode, result.stdout, result.stderr),
                                 (1, b"", message))
