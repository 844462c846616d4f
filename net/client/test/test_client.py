import os
import socket
import struct
import threading
import unittest

from collection import PATIENCE, run

URL = "http://example.org/a?b=c"
REPLY = b"HTTP/1.0 404 Not Found\r\n\r\n" + bytes(range(256)) * 1000


class Cache:
    """Serves one request: keeps it, and sends the reply or resets the connection."""

    def __init__(self, address=("127.0.0.1", 0), reset=False):
        self.listener = socket.create_server(address)
        self.listener.settimeout(PATIENCE)
        self.port = str(self.listener.getsockname()[1])
        self.reset = reset
        self.request = b""
        self.thread = threading.Thread(target=self.serve, daemon=True)

    def __enter__(self):
        self.thread.start()
        return self

    def __exit__(self, *_):
        self.thread.join()
        self.listener.close()

    def serve(self):
        connection = self.listener.accept()[0]
        with connection:
            while not self.request.endswith(b"\r\n\r\n"):
                self.request += connection.recv(4096)
            if self.reset:
                connection.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
            else:
                connection.sendall(REPLY)


class Client(unittest.TestCase):
    def test_requests(self):
        get = "GET " + URL + " HTTP/1.0\r\n"
        trace = "TRACE " + URL + " HTTP/1.0\r\nAccept: */*\r\n"
        since = "Accept: */*\r\nIf-Modified-Since: %s GMT\r\n"
        for options, request in [
                ("", get + "Accept: */*\r\n"),
                ("-i 0", get + "Accept: */*\r\n"),
                ("-a -r", get + "Pragma: no-cache\r\n"),
                ("-t 3", trace + "Max-Forwards: 3\r\n"),
                ("-m HEAD -t 0", trace + "Max-Forwards: 0\r\n"),
                ("-t 2 -m HEAD", "HEAD " + URL + " HTTP/1.0\r\nAccept: */*\r\nMax-Forwards: 2\r\n"),
                ("-i 1", get + since % "Thu, 01 Jan 1970 00:00:01"),
                ("-i 4102444800", get + since % "Fri, 01 Jan 2100 00:00:00")]:
            with self.subTest(options), Cache() as cache:
                result = run("client", "-h", "127.0.0.1", "-p", cache.port, *options.split(), URL,
                             env={**os.environ, "TZ": "AAA-5"})
                self.assertEqual((result.returncode, result.stdout, result.stderr), (0, REPLY, b""))
            self.assertEqual(cache.request.decode(), request + "\r\n")

    def test_silent_mode_reads_the_whole_reply(self):
        with Cache() as cache:
            result = run("client", "-s", "-h", "127.0.0.1", "-p", cache.port, URL)
        self.assertEqual((result.returncode, result.stdout, result.stderr), (0, b"", b""))

    def test_a_closed_output_is_an_error(self):
        with Cache() as cache:
            result = run("client", "-h", "127.0.0.1", "-p", cache.port, URL,
                         preexec_fn=lambda: os.close(1))
        self.assertEqual((result.returncode, result.stderr),
                         (1, b"client: ERROR: standard output: Bad file descriptor\n"))

    def test_invalid_ports_mean_3128(self):
        # Each run of this test has its own loopback address, so port 3128 is free there.
        pid = os.getpid()
        host = "127.%d.%d.%d" % (pid >> 14, pid >> 7 & 127, (pid & 127) + 1)
        for port in "0", "-5", "word":
            with self.subTest(port), Cache((host, 3128)):
                self.assertEqual(run("client", "-h", host, "-p", port, URL).stdout, REPLY)

    def test_usage(self):
        for arguments in ([], ["-s"], [URL, "-s"], ["-x", URL], ["-?", URL], ["-m", "HEAD"], [URL, "-m", "HEAD"],
                          [URL, URL]):
            with self.subTest(arguments):
                result = run("client", *arguments)
                self.assertEqual(result.returncode, 1)
                self.assertIn(b" [-ars] [-i IMS] [-h host] [-p port] [-m method] [-t count] url\n"
                              b"Options:\n    -a         Do NOT include Accept: header.\n",
                              result.stderr)
                self.assertIn(b"\n    -p port    Port number of cache.  Default is 3128.\n",
                              result.stderr)

    def test_failures(self):
        with socket.socket() as unused:
            unused.bind(("127.0.0.1", 0))
            port = str(unused.getsockname()[1])
            for arguments, message in [
                    (["-h", "127.0.0.1", "-p", port, URL],
                     "Cannot connect to 127.0.0.1:" + port + ": Connection refused"),
                    # Some name servers have an address for every valid name.
                    (["-h", "no such host", URL], "Cannot connect to no such host:3128: Host unknown."),
                    (["-h", "h" * 1024, URL], "The host name is longer than 1023 characters."),
                    (["-p", "65537", URL], "The port is above 65535."),
                    (["-i", "2026-12-24", URL], "`2026-12-24' is not a whole number."),
                    (["-i", "9" * 30, URL], "The If-Modified-Since time is out of range."),
                    (["u" * 999], "The request is longer than 1023 characters; "
                                  "use a shorter URL or method.")]:
                with self.subTest(message):
                    result = run("client", *arguments)
                    self.assertEqual((result.returncode, result.stderr.decode()),
                                     (1, "client: ERROR: " + message + "\n"))
            # The rest of this message is different on machines that can't look up localhost.
            self.assertIn(b"connect to localhost:" + port.encode(),
                          run("client", "-p", port, URL).stderr)

    def test_a_broken_reply_is_an_error(self):
        with Cache(reset=True) as cache:
            result = run("client", "-h", "127.0.0.1", "-p", cache.port, URL)
        self.assertEqual((result.returncode, result.stderr),
                         (1, b"client: ERROR: read: Connection reset by peer\n"))
