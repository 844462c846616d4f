import fcntl
import os
import re
import signal
import socket
import struct
import unittest
from concurrent.futures import ThreadPoolExecutor

import isolated
from collection import PATIENCE, run, wait_until
from isolated import REMOTE, STATE, connect
from namespaces import needs_namespaces

MASTER = STATE + "/proxy_vortad_master"


def setUpModule():
    isolated.enter()


def ask(request):
    """Return the master's reply to the bytes of a request."""
    with socket.socket(socket.AF_UNIX) as connection:
        connection.settimeout(PATIENCE)
        connection.connect(MASTER)
        connection.sendall(request)
        connection.shutdown(socket.SHUT_WR)
        reply = connection.recv(100)
        return struct.unpack("4i", reply) if reply else None


def request(code, pid=0, address=b""):
    return struct.pack("ii128s", code, pid, address)


@needs_namespaces
class RelayKeeper(unittest.TestCase):
    def setUp(self):
        isolated.fresh_directories()

    def launch(self, address, *options):
        """Run relay_keeper. Return (whether the proxy is new, its nexus port, its client port)."""
        result = run("relay_keeper", *options, env={"REMOTE_ADDR": address})
        self.assertEqual(result.returncode, 0)
        line = re.fullmatch(rb"newProxy=(yes|no) proxyPort=(\d+) vortaPort=(\d+)\n", result.stdout)
        self.assertTrue(line, result.stdout)
        return line[1] == b"yes", int(line[2]), int(line[3])

    def test_each_address_has_its_proxy(self):
        self.addCleanup(os.umask, os.umask(0))
        first = self.launch("192.0.2.1")
        self.assertTrue(first[0])
        # Any process that can open these files can block all runs of relay_keeper.
        for name in STATE + "/relay_keeper_lock", MASTER:
            self.assertEqual(os.stat(name).st_mode & 0o777, 0o600)
        self.assertEqual(self.launch("192.0.2.1"), (False, *first[1:]))
        # The first run is the master now. The next run asks it for a proxy.
        second = self.launch(REMOTE)
        self.assertTrue(second[0])
        self.assertNotEqual(second[1:], first[1:])

        with connect(second[1], REMOTE) as nexus, connect(second[2]) as client:
            client.sendall(b"x")
            self.assertEqual(nexus.recv(9, socket.MSG_WAITALL), b"\0\0\0\1\0\0\0\1x")
        wait_until(lambda: "... deleted.\n" in isolated.read("relay_keeper_log"))
        self.assertIn("shutdown", isolated.read("proxy_vortad_log" + REMOTE))
        self.assertTrue(self.launch(REMOTE)[0])
        self.assertEqual(self.launch("192.0.2.1"), (False, *first[1:]))

    def test_a_proxy_that_ends_without_notice(self):
        self.launch("192.0.2.1")
        first = self.launch(REMOTE)
        waiting = int(re.search(r"started proxy_vortad, pid (\d+)", isolated.read("relay_keeper_log"))[1])
        os.kill(waiting, signal.SIGKILL)
        connect(first[1], REMOTE).close()
        wait_until(lambda: "shutdown" in isolated.read("proxy_vortad_log" + REMOTE))
        second = self.launch(REMOTE)
        self.assertTrue(second[0])
        self.assertEqual(self.launch(REMOTE), (False, *second[1:]))

    def test_runs_at_the_same_moment(self):
        def all_wait():
            with open("/proc/locks") as locks:
                return locks.read().count("-> FLOCK") == 8

        with open(STATE + "/relay_keeper_lock", "w") as lock, ThreadPoolExecutor(8) as pool:
            fcntl.flock(lock, fcntl.LOCK_EX)
            launches = [pool.submit(self.launch, "192.0.2.1") for _ in range(8)]
            wait_until(all_wait)
            fcntl.flock(lock, fcntl.LOCK_UN)
            answers = [launch.result() for launch in launches]
        self.assertEqual(sorted(new for new, *_ in answers), [False] * 7 + [True])
        self.assertEqual(len({tuple(ports) for _, *ports in answers}), 1)

    def test_requests_to_the_master(self):
        self.launch("192.0.2.1")
        for code, status in (7, 1), (-1, 1), (2, 1), (4, 0):
            self.assertEqual(ask(request(code, 99999))[:2], (code, status))
        self.assertEqual(ask(request(1))[0], 1)
        self.assertIsNone(ask(b"cut short"))
        # The master keeps 127 characters of an address, because the last byte must be zero.
        code, status, *ports = ask(request(0, 0, b"a" * 128))
        self.assertEqual((code, status), (0, 2))
        self.assertEqual(self.launch("a" * 127), (False, *ports))
        self.assertEqual(run("relay_keeper", env={"REMOTE_ADDR": "a" * 128}).returncode, 7)
        os.remove(isolated.INSTALLED + "/proxy_vortad")
        result = run("relay_keeper", env={"REMOTE_ADDR": REMOTE})
        self.assertEqual((result.returncode, result.stdout), (7, b""))

    def test_next_master(self):
        self.launch("192.0.2.1")
        # relay_keeper may end before the master writes to the log.
        wait_until(lambda: "assuming" in isolated.read("relay_keeper_log"))
        master = re.search(r"pid (\d+) assuming", isolated.read("relay_keeper_log"))[1]
        os.kill(int(master), signal.SIGKILL)
        os.waitpid(int(master), 0)  # this test is process 1 of its namespace: it inherits orphans
        # The old socket file still exists. So the new master can't listen, and ends soon.
        self.assertTrue(self.launch("192.0.2.1")[0])
        wait_until(lambda: not os.path.exists(MASTER))
        third = self.launch("192.0.2.1")
        self.assertTrue(third[0])
        self.assertEqual(self.launch("192.0.2.1"), (False, *third[1:]))

    def test_options_reach_the_proxy(self):
        self.launch("192.0.2.1", "-dn")
        self.assertIn("\tbackground mode is 0\n\tmultiplexed mode is 0\n",
                      isolated.read("relay_keeper_log"))

    def test_failures(self):
        def no_log():
            os.mkdir(STATE + "/relay_keeper_log")

        def no_proxy():
            os.remove(isolated.INSTALLED + "/proxy_vortad")

        def endless_link():
            os.symlink(MASTER, MASTER)

        for prepare, environment, status, message in [
                (no_log, {}, 1, None),
                (lambda: None, {}, 2, "no remote address in environment (REMOTE_ADDR not set)\n"),
                (endless_link, {"REMOTE_ADDR": "a"}, 4, "error connecting to relay_keeper, errno "),
                (no_proxy, {"REMOTE_ADDR": "a"}, 6,
                 "relay_keeper failed to start proxy_vortad (master start).\n")]:
            with self.subTest(status):
                isolated.fresh_directories()
                prepare()
                result = run("relay_keeper", env=environment)
                self.assertEqual((result.returncode, result.stdout), (status, b""))
                if message:
                    self.assertIn(message, isolated.read("relay_keeper_log"))
                else:
                    self.assertEqual(result.stderr, b"no log file\n")
        # A master that could not start leaves no socket.
        self.assertFalse(os.path.exists(MASTER))
