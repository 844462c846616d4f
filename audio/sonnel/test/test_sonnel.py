import array
import random
import unittest

import mpeg_audio
from collection import run
from mpeg_audio import DUAL, JOINT, SINGLE, STEREO, Format, frame, synthesis

CRC_WARNING = b"WARNING: frame contains wrong crc checksum! (throwing frame away)\n"


def stream(kind, frames=2, seed=1, **details):
    """Return the bytes of some frames, and the samples of each channel."""
    source = random.Random(seed)
    made = [frame(kind, source, **details) for _ in range(frames)]
    channels = [synthesis([time for _, values in made for time in values[channel]])
                for channel in range(kind.channels)]
    return b"".join(data for data, _ in made), channels


class Sonnel(unittest.TestCase):
    def play(self, data, *options, status=0, errors=b""):
        result = run("sonnel", "-s", *options, "-", input=data)
        self.assertEqual((result.returncode, result.stderr), (status, errors))
        return array.array("h", result.stdout)

    def check(self, pcm, channels, scale=32768):
        for number, channel in enumerate(channels):
            wanted = [max(-32768, min(32767, int(x * scale))) for x in channel]
            played = pcm[number::len(channels)]
            self.assertEqual(len(played), len(wanted))
            self.assertTrue(any(wanted))
            differences = [abs(a - b) for a, b in zip(played, wanted)]
            self.assertLessEqual(max(differences), 1)
            self.assertLess(sum(differences), len(wanted) / 50)

    def test_every_kind_of_frame(self):
        for case in [(1, STEREO, 12, 0, 0, 1), (1, JOINT, 6, 1, 1, 1), (1, JOINT, 9, 2, 3, 0, 1),
                     (1, DUAL, 14, 1), (1, SINGLE, 7, 2, 0, 0, 1), (1, SINGLE, 14, 0),
                     (2, STEREO, 10, 1, 0, 1), (2, STEREO, 4, 0, 0, 1), (2, STEREO, 14, 0, 0, 0, 1),
                     (2, JOINT, 4, 0, 3), (2, JOINT, 4, 2, 1, 0, 1), (2, JOINT, 8, 0, 2),
                     (2, DUAL, 12, 2, 0, 0, 1), (2, SINGLE, 2, 2), (2, SINGLE, 3, 1),
                     (2, SINGLE, 10, 0, 0, 1, 1)]:
            with self.subTest(case):
                data, channels = stream(Format(*case))
                self.check(self.play(data), channels)

    def test_channels_and_scale(self):
        for case in (2, STEREO, 10, 0), (2, JOINT, 10, 0), (1, JOINT, 10, 0):
            data, (left, right) = stream(Format(*case))
            with self.subTest(case):
                self.check(self.play(data, "-l"), [left])
                self.check(self.play(data, "-right"), [right])
                self.check(self.play(data, "-f", "1000.5"), [left, right], 1000.5)
        data, channels = stream(Format(2, SINGLE, 10, 0))
        self.check(self.play(data, "-r"), channels)

    def test_frame_used_to_its_last_bit(self):
        kind = Format(1, SINGLE, 1, 1)
        data, channels = stream(kind, allocations=[2, 3] + [0] * 30)
        self.check(self.play(data), channels)
        # Give each sample of the first subband one bit more. Then the frame is too short.
        damaged = bytearray(data)
        damaged[4] = 0x33
        self.play(damaged, status=1, errors=b"Ibitstream::get_bits(): no more bits in buffer!\n")

    def test_damaged_allocation_costs_one_frame(self):
        for layer in 1, 2:
            kind = Format(layer, STEREO, 10, 0, 0, 0, 1)
            source = random.Random(layer)
            frames = [frame(kind, source, [2] * 64) for _ in range(3)]
            data = bytearray(b"".join(data for data, _ in frames))
            data[kind.bytes + 7] ^= 0x10
            kept = [synthesis(frames[0][1][channel] + frames[2][1][channel]) for channel in (0, 1)]
            with self.subTest(layer):
                self.check(self.play(data, errors=CRC_WARNING), kept)

    def test_illegal_allocation_is_silent(self):
        data, _ = stream(Format(1, SINGLE, 10, 0), 1, allocations=[0] * 32)
        warning = b"WARNING: stream contains an illegal allocation!\n"
        pcm = self.play(data[:4] + b"\xf0" + data[5:], errors=warning)
        self.assertEqual(pcm, array.array("h", [0] * 384))

    def test_clipping(self):
        data, channels = stream(Format(1, STEREO, 14, 0), loudest=0)
        largest = max(abs(x) for channel in channels for x in channel)
        result = run("sonnel", "-s", "-c", "-", input=data)
        self.check(array.array("h", result.stdout), channels)
        count = sum(not -32769 < x * 32768 < 32768 for channel in channels for x in channel)
        self.assertEqual(result.stderr.decode(),
                         "%d range violations have occured!\nIf you notice these violations,\n"
                         "please use the -f option with the value %d\n"
                         "or a greater value up to 32768 and try again.\n"
                         % (count, 32768 / largest))
        # This scale makes the values too large for any integer.
        loud = run("sonnel", "-s", "-f", "1e30", "-", input=data).stdout
        self.assertLessEqual(set(array.array("h", loud)), {-32768, 0, 32767})
        self.play(stream(Format(1, STEREO, 14, 0), loudest=20)[0], "-c")

    def test_verbose(self):
        first, _ = stream(Format(2, JOINT, 8, 0, flags=1), 99)
        second, _ = stream(Format(1, STEREO, 8, 0), 3)
        self.play(first + second, "-vs", errors=(
            b"- is a layer II joint stereo MPEG audio stream without checksums.\n"
            b"The sample frequency is 44.1 kHz at a bitrate of 128 kbit/s.\n"
            b"This stream is an original and is not copyright protected.\n"
            b"switching to layer I.\nend of stream, playtime: 0:02.61\n"))

    def test_end_of_the_stream(self):
        data, channels = stream(Format(2, STEREO, 10, 1))
        self.check(self.play(data + data[:100]), channels)
        message = b"invalid syncword 0x54414700 found at fileoffset %d\n"
        self.check(self.play(data + b"TAG\0", errors=message % len(data)), channels)
        self.play(b"TAG\0", status=1, errors=message % 0 + b"no header found!\n")
        self.play(b"\xff\xfd", status=1, errors=b"no header found!\n")

        for other, message in [
                (Format(2, STEREO, 10, 0),
                 b"sorry, can't switch the sample frequency in the middle of the stream!\n"),
                (Format(2, SINGLE, 10, 1),
                 b"illegal switch from single channel to stereo or vice versa!\n")]:
            more, _ = stream(other, 1)
            self.check(self.play(data + more, status=1, errors=message), channels)

    def test_refused_headers(self):
        illegal = (b"illegal combination of mode and bitrate in a layer II stream:\n"
                   b"  mode: %s\n  bitrate: %s\n")
        for word, message in [
                ("fff99000", b"unknown layer identifier found!\n"),
                ("fffb9000", b"Sorry, Layer III not implemented!\n"),
                ("fffdf000", b"unknown bitrate index found!\n"),
                ("fffd0000", b"free format not yet implemented!\n"),
                ("fffd9c00", b"unknown sample frequency!\n"),
                ("fffdb0c0", illegal % (b"single channel", b"224 kbit/s")),
                ("fffd1040", illegal % (b"joint stereo", b"32 kbis/s")),
                ("fffd5080", illegal % (b"dual channel", b"80 kbit/s"))]:
            with self.subTest(word):
                self.play(bytes.fromhex(word), status=1, errors=message)

    def test_arguments(self):
        for arguments in [], ["-help"], ["-x", "a"], ["a", "-h"], ["a", "b"], ["-", "-"], ["-s"]:
            with self.subTest(arguments):
                result = run("sonnel", *arguments)
                self.assertEqual((result.returncode, result.stdout), (0, b""))
                self.assertIn(b" [-v] [-s] [-l] [-r] [-c] [-f ushort] filename\n"
                              b"  filename   filename of a MPEG audio stream or - for stdin\n"
                              b"  -v         verbose mode\n", result.stderr)
                self.assertIn(b"\n  -f ushort  use this scalefactor instead of the default value "
                              b"32768\n\n", result.stderr)
        for arguments, message in [
                (["a", "-f"], b"please specify a new scalefactor after the -f option!\n"),
                (["-f", "0,5", "a"], b"please specify a new scalefactor after the -f option!\n"),
                (["/no/such"], b"can't open file \"/no/such\" for reading!\n"),
                (["/"], b"read: Is a directory\n")]:
            with self.subTest(arguments):
                result = run("sonnel", *arguments)
                self.assertEqual((result.returncode, result.stderr), (1, message))
