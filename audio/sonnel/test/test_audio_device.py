import os
import random
import tempfile
import unittest

from collection import BIN, run
from mpeg_audio import SINGLE, STEREO, Format, frame

# LD_PRELOAD accepts no path with a blank, so the program runs in the library's folder.
LIBRARIES = os.path.join(os.path.dirname(BIN), "unit-tests")
NO_SOUND = {"ALSA_CONFIG_PATH": "/dev/null"}


class AudioDevice(unittest.TestCase):
    def play(self, data, **environment):
        return run("sonnel", "-", input=data, cwd=LIBRARIES, env={
            **os.environ, "LD_PRELOAD": "./fake-dsp.so", "ASAN_OPTIONS": "verify_asan_link_order=0",
            **environment})

    def test_dsp(self):
        for kind, stereo, rate in [(Format(2, STEREO, 10, 1), 1, 48000),
                                   (Format(1, SINGLE, 10, 2), 0, 32000)]:
            data = frame(kind, random.Random(1))[0]
            with self.subTest(rate), tempfile.NamedTemporaryFile() as device:
                result = self.play(data, DSP_FILE=device.name, DSP_REQUESTS="1")
                self.assertEqual((result.returncode, result.stderr.decode()), (
                    0, "0xc0045005 16\n0xc0045003 %d\n0xc0045002 %d\n" % (stereo, rate)))
                self.assertEqual(device.read(), run("sonnel", "-s", "-", input=data).stdout)

    def test_sound_server(self):
        data = frame(Format(2, STEREO, 10, 0), random.Random(1))[0]
        with tempfile.TemporaryDirectory() as place:
            with open(place + "/alsa.conf", "w") as file:
                file.write('pcm.nowhere { type null }\n'
                           'pcm.default { type file slave.pcm nowhere format raw file "%s/pcm" }\n'
                           % place)
            result = self.play(data, DSP_ERROR="2", ALSA_CONFIG_PATH=file.name)
            self.assertEqual((result.returncode, result.stderr), (0, b""))
            with open(place + "/pcm", "rb") as file:
                self.assertEqual(file.read(), run("sonnel", "-s", "-", input=data).stdout)

    def test_failures(self):
        data = frame(Format(2, STEREO, 10, 0), random.Random(1))[0]
        for environment, message in [
                ({"DSP_ERROR": "16"}, b"Sorry, the audio device is busy!\n"),
                ({"DSP_ERROR": "2", "ALSA_BUSY": "1"}, b"Sorry, the audio device is busy!\n"),
                ({"DSP_ERROR": "13"}, b"can't open /dev/dsp for writing: Permission denied\n"),
                ({"DSP_ERROR": "2", **NO_SOUND},
                 b"can't open /dev/dsp for writing: No such file or directory\n"),
                ({"DSP_FILE": "/dev/null"},
                 b"configuration of /dev/dsp failed: Inappropriate ioctl for device\n"),
                ({"DSP_FILE": "/dev/full", "DSP_REQUESTS": "1"},
                 b"write to /dev/dsp failed: No space left on device\n")]:
            with self.subTest(message):
                result = self.play(data, **environment)
                self.assertEqual(result.returncode, 1)
                self.assertTrue(result.stderr.endswith(message), result.stderr)
                if "DSP_REQUESTS" not in environment:
                    self.assertEqual(result.stderr, message)
