import os
import re
import resource
import signal
import socket
import struct
import subprocess
import tempfile
import time
import unittest
from concurrent.futures import ThreadPoolExecutor

import isolated
from collection import PATIENCE, program, run, wait_until
from isolated import HERE, REMOTE, STRANGER, connect
from namespaces import SilentNameServer, needs_namespaces

REUSE_DELAY = 0.3  # seconds until the channel of a client that has left can be reused


def setUpModule():
    isolated.enter()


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


def is_probed(port):
    """Whether the kernel has a keep-alive timer (kind 2) for a connection to this port."""
    with open("/proc/net/tcp") as table:
        return re.search(rf": \w+:{port:04X} \S+ 01 \S+ 02:", table.read())


class Proxy:
    def __init__(self, test, *options, address=REMOTE, **settings):
        self.process = subprocess.Popen([program("proxy_vortad"), "-f", *options], text=True,
                                        env={**os.environ, "REMOTE_ADDR": address},
                                        stdout=subprocess.PIPE, **settings)
        test.addCleanup(self.process.wait)
        test.addCleanup(self.process.kill)
        # The output ends after one line, although the proxy keeps running.
        output = self.process.stdout.read()
        self.process.stdout.close()
        self.nexus_port, self.client_port = map(int, output.split(" "))
        test.assertEqual(output, "%d %d\n" % (self.nexus_port, self.client_port))

    def join_nexus(self, source=REMOTE):
        return connect(self.nexus_port, source)

    def descriptors(self):
        return len(os.listdir("/proc/%d/fd" % self.process.pid))


@needs_namespaces
class ProxyVortad(unittest.TestCase):
    def setUp(self):
        isolated.fresh_directories()

    def log(self, address=REMOTE):
        return isolated.read("proxy_vortad_log" + address)

    def join(self, proxy, nexus, expected_channel):
        """Return a new client, after its first byte has arrived at the nexus."""
        client = connect(proxy.client_port)
        self.addCleanup(client.close)
        client.sendall(b"x")
        self.assertEqual(receive(nexus, 9), frame(expected_channel, b"x"))
        return client

    def test_clients_share_the_nexus(self):
        proxy = Proxy(self)
        with proxy.join_nexus() as nexus:
            clients = [self.join(proxy, nexus, channel) for channel in (1, 2, 3)]
            with proxy.join_nexus() as second:
                self.assertEqual(second.recv(1), b"")
            wait_until(lambda: is_probed(proxy.nexus_port))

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
            time.sleep(REUSE_DELAY)
            for channel in 2, 1, 4:
                clients.append(self.join(proxy, nexus, channel))
        self.assertEqual(proxy.process.wait(PATIENCE), 0)
        self.assertEqual(clients[2].recv(1), b"")
        lines = self.log().splitlines()
        self.assertEqual((lines[0], lines[-1]),
                         ("------------ proxy_vortad startup --------------",
                          "------------ proxy_vortad shutdown --------------"))

    def test_late_answers_do_not_reach_the_next_client(self):
        proxy = Proxy(self)
        channels = set()
        with proxy.join_nexus() as nexus:
            for _ in range(5):
                with connect(proxy.client_port) as client:
                    client.sendall(b"x")
                    channels.add(receive(nexus, 9)[:4])
                    count = proxy.descriptors()
                wait_until(lambda: proxy.descriptors() < count)
        self.assertGreater(len(channels), 1)

    def test_a_channel_is_not_reused_while_answers_arrive(self):
        proxy = Proxy(self)
        with proxy.join_nexus() as nexus:
            leaving, count = self.join(proxy, nexus, 1), proxy.descriptors()
            leaving.close()
            wait_until(lambda: proxy.descriptors() < count)
            answer = frame(1, b"late answer")
            nexus.sendall(answer[:-1])
            time.sleep(REUSE_DELAY)
            with connect(proxy.client_port) as client:
                nexus.sendall(answer[-1:])
                client.sendall(b"x")
                self.assertEqual(receive(nexus, 9), frame(2, b"x"))

    def test_a_channel_is_not_reused_before_its_requests_have_arrived(self):
        proxy = Proxy(self)
        with proxy.join_nexus() as nexus:
            nexus.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 1 << 16)
            leaving, count = self.join(proxy, nexus, 1), proxy.descriptors()
            leaving.sendall(bytes(400_000))  # more than can arrive before the nexus reads
            leaving.close()
            wait_until(lambda: proxy.descriptors() < count)
            time.sleep(REUSE_DELAY)
            with connect(proxy.client_port) as client:
                nexus.sendall(frame(1, b"old") + frame(2, b"new"))
                self.assertEqual(receive(client, 3), b"new")

    def test_a_client_that_vanishes_does_not_affect_others(self):
        proxy = Proxy(self)
        with proxy.join_nexus() as nexus:
            vanishing, other = [self.join(proxy, nexus, channel) for channel in (1, 2)]
            vanishing.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
            nexus.settimeout(0.2)
            with self.assertRaises(TimeoutError):
                while True:
                    nexus.sendall(frame(1, bytes(1 << 20)))
            vanishing.close()
            nexus.settimeout(PATIENCE)
            other.sendall(b"still here")
            self.assertEqual(receive(nexus, 18), frame(2, b"still here"))

    def test_a_client_that_does_not_read_blocks_no_other_and_loses_nothing(self):
        proxy = Proxy(self)
        data = os.urandom(8 << 20)
        with proxy.join_nexus() as nexus:
            busy, other = [self.join(proxy, nexus, channel) for channel in (1, 2)]
            nexus.sendall(frame(1, data) + frame(2, b"now"))
            self.assertEqual(receive(other, 3), b"now")
        # The proxy ends although a client is slow.
        self.assertEqual(proxy.process.wait(5), 0)
        self.assertEqual(other.recv(1), b"")
        self.assertEqual(receive(busy, len(data)), data)

    def test_more_clients_than_descriptors(self):
        hard = resource.getrlimit(resource.RLIMIT_NOFILE)[1]
        resource.setrlimit(resource.RLIMIT_NOFILE, (hard, hard))
        for limit, wanted in (1200, 1030), (20, 30):
            with self.subTest(limit):
                if wanted + 50 > hard > 0:
                    self.skipTest("the limit on open files is too low")
                proxy = Proxy(self, preexec_fn=lambda: resource.setrlimit(
                    resource.RLIMIT_NOFILE, (limit, limit)))
                with proxy.join_nexus() as nexus:
                    first = self.join(proxy, nexus, 1)
                    others = []
                    for _ in range(wanted):
                        others.append(connect(proxy.client_port))
                        first.sendall(b"still here")
                        self.assertEqual(receive(nexus, 18), frame(1, b"still here"))
                    self.assertEqual(others[-1].recv(1), b"")
                    # A new client can use a freed descriptor.
                    count = proxy.descriptors()
                    others[0].close()
                    wait_until(lambda: proxy.descriptors() < count)
                    time.sleep(REUSE_DELAY)
                    self.join(proxy, nexus, 2)
                    for client in others:
                        client.close()

    def test_much_data_both_ways_at_once(self):
        def answer_each_frame(nexus):
            while True:
                header = receive(nexus, 8)
                nexus.sendall(header + receive(nexus, struct.unpack(">ii", header)[1]))

        proxy = Proxy(self)
        with ThreadPoolExecutor(50) as pool, proxy.join_nexus() as nexus:
            clients = [self.join(proxy, nexus, channel) for channel in range(1, 21)]
            pool.submit(answer_each_frame, nexus)
            data = os.urandom(1 << 20)
            for client in clients:
                pool.submit(client.sendall, data)
            for answer in [pool.submit(receive, client, len(data)) for client in clients]:
                self.assertEqual(answer.result(), data)
            nexus.shutdown(socket.SHUT_RDWR)

    def test_only_the_remote_client_becomes_the_nexus(self):
        for address, source, admitted in [
                (REMOTE, REMOTE, True), ("::ffff:" + REMOTE, REMOTE, True), (REMOTE, HERE, False),
                (REMOTE, "127.0.0.1", False), ("::ffff:" + REMOTE, STRANGER, False),
                # Through a tunnel, connections come from this machine.
                (HERE, "127.0.0.1", True), ("127.0.0.1", "127.0.0.1", True), (HERE, REMOTE, False),
                ("a name", HERE, True), ("", "127.0.0.1", True)]:
            with self.subTest(address=address, source=source):
                proxy = Proxy(self, address=address)
                with proxy.join_nexus(source) as nexus:
                    if admitted:
                        self.join(proxy, nexus, 1)
                    else:
                        self.assertEqual(nexus.recv(1), b"")

    def test_refused_hosts_are_not_looked_up(self):
        with SilentNameServer() as name_server:
            name_server.setblocking(False)
            proxy = Proxy(self)
            with proxy.join_nexus(STRANGER) as stranger:
                self.assertEqual(stranger.recv(1), b"")
            with proxy.join_nexus() as nexus:
                self.join(proxy, nexus, 1)
                for port in proxy.nexus_port, proxy.client_port:
                    with connect(port, STRANGER) as stranger:
                        self.assertEqual(stranger.recv(1), b"")
            with self.assertRaises(BlockingIOError):
                name_server.recv(1)

    def test_background(self):
        result = run("proxy_vortad", "-f", "-b", env={"REMOTE_ADDR": REMOTE})
        self.assertEqual(result.returncode, 0)
        nexus_port, client_port = map(int, result.stdout.split())
        with connect(nexus_port, REMOTE) as nexus, connect(client_port) as client:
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
        with proxy.join_nexus() as nexus:
            self.join(proxy, nexus, 1)
            nexus.sendall(frame(7, b"nobody"))
        self.assertEqual(proxy.process.wait(PATIENCE), 0)
        for line in ["DEBUG: client is " + REMOTE,
                     "mux: delivering 1 bytes from vorta to jvortad on channel 1",
                     "mux: jvortad has 6 bytes for vorta on channel7 but there's no vorta"]:
            self.assertIn(line + "\n", self.log())

    def test_the_time_limit_for_the_nexus(self):
        proxy = Proxy(self)
        last = "Starting to accept socket connections\n"
        wait_until(lambda: self.log().endswith(last))
        # The system sends this signal after 300 seconds.
        proxy.process.send_signal(signal.SIGALRM)
        self.assertEqual(proxy.process.wait(PATIENCE), 1)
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
