"""Makes random valid frames, and computes their samples by the standard's formulas, without a fast transform."""

import math
import os
import re
from operator import mul

FREQUENCIES = [44100, 48000, 32000]
STEREO, JOINT, DUAL, SINGLE = range(4)

_UP = [2 ** n - 1 for n in range(17)]

# A pair (WIDTH, STEPS) for each subband. Its allocation field has WIDTH bits. The value 0 means
# that the subband is silent; the value N means that its samples have STEPS[N - 1] steps.
_HIGH = ([(4, [3, *_UP[3:17]])] * 3 + [(4, [3, 5, 7, 9, *_UP[4:14], 65535])] * 8 +
         [(3, [3, 5, 7, 9, 15, 31, 65535])] * 12 + [(2, [3, 5, 65535])] * 7)
_LOW = [(4, [3, 5, 9, *_UP[4:16]])] * 2 + [(3, [3, 5, 9, 15, 31, 63, 127])] * 10
_ONE = [(4, _UP[2:16])] * 32


class Format:
    """A kind of frame."""

    def __init__(self, layer, mode, rate_index, frequency_index, extension=0, padding=0, protected=0, flags=0):
        self.layer, self.mode, self.protected = layer, mode, protected
        self.channels = 1 if mode == SINGLE else 2
        self.word = (0xFFF8 | 4 - layer << 1 | 1 - protected) << 16 | (
            rate_index << 12 | frequency_index << 10 | padding << 9 | mode << 6 | extension << 4 | flags << 2)
        hertz = FREQUENCIES[frequency_index]
        extra = padding if hertz == 44100 else 0
        if layer == 1:
            self.bytes = (12 * 32000 * rate_index // hertz + extra) * 4
            self.tables = _ONE
        else:
            kilobits = [0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384][rate_index]
            self.bytes = 144000 * kilobits // hertz + extra
            each = kilobits / self.channels
            self.tables = (_LOW[:12 if hertz == 32000 else 8] if each <= 48 else
                           _HIGH[:27 if hertz == 48000 or each <= 80 else 30])
        self.bound = extension * 4 + 4 if mode == JOINT else 32


def checksum(bits):
    register = 0xFFFF
    for bit in bits:
        register = register << 1 ^ (0x18005 if register >> 15 != int(bit) else 0)
        register &= 0xFFFF
    return register


def frame(kind, random, allocations=None, loudest=12):
    """Return one frame, and for each channel the 32 subband values of every sample time."""
    size, parts = (1, 1) if kind.layer == 1 else (3, 3)
    left = kind.bytes * 8 - 32 - 16 * kind.protected
    allocation = selection = factors = samples = ""
    coded = []

    # Reserve the bits of all allocation fields first: silent subbands have them too.
    units = [(band, channels) for band in range(len(kind.tables)) for channels in (
        [(0,)] if kind.channels == 1 else [(0,), (1,)] if band < kind.bound else [(0, 1)])]
    left -= sum(kind.tables[band][0] for band, _ in units)
    for unit, (band, channels) in enumerate(units):
        width, table = kind.tables[band]
        choice = allocations[unit] if allocations else random.randrange(len(table) + 1)
        steps = table[choice - 1] if choice else 0
        # With 3, 5 or 9 steps, three samples share a codeword.
        shared_width = {3: 5, 5: 7, 9: 10}.get(steps) if size == 3 else None
        need = (12 * (shared_width or size * steps.bit_length()) +
                len(channels) * (6 if size == 1 else 20))
        if not choice or need > left:
            allocation += format(0, "0%db" % width)
            continue
        left -= need
        allocation += format(choice, "0%db" % width)
        scales = []
        for _ in channels:
            pattern = random.choice(["abc", "aac", "aaa", "abb"]) if parts == 3 else "a"
            index = {part: random.randrange(loudest, 63) for part in sorted(set(pattern))}
            if parts == 3:
                selection += format(["abc", "aac", "aaa", "abb"].index(pattern), "02b")
            factors += "".join(format(i, "06b") for i in index.values())
            scales.append([2 ** (1 - index[part] / 3) for part in pattern])
        coded.append((band, steps, shared_width, channels, scales))

    values = [[[0.0] * 32 for _ in range(12 * size)] for _ in range(kind.channels)]
    for group in range(12):
        for band, steps, shared_width, channels, scales in coded:
            numbers = [random.randrange(steps) for _ in range(size)]
            if shared_width:
                codeword = sum(n * steps ** i for i, n in enumerate(numbers))
                samples += format(codeword, "0%db" % shared_width)
            else:
                samples += "".join(format(n, "0%db" % steps.bit_length()) for n in numbers)
            for channel, scale in zip(channels, scales):
                for i, n in enumerate(numbers):
                    values[channel][group * size + i][band] = (
                        (2 * n - steps + 1) / steps * scale[group * parts // 12])

    sensitive = allocation + selection
    bits = format(kind.word, "032b")
    if kind.protected:
        bits += format(checksum(bits[16:] + sensitive), "016b")
    bits += sensitive + factors + samples
    assert len(bits) <= kind.bytes * 8
    bits = bits.ljust(kind.bytes * 8, "1")
    return int(bits, 2).to_bytes(kind.bytes, "big"), values


def _window():
    path = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "window.inc")
    with open(path) as file:
        half = [int(n) / 65536 for n in re.findall(r"-?\d+", re.sub("//.*", "", file.read()))]
    return half + [half[i] if i % 64 == 0 else -half[i] for i in range(255, 0, -1)]


_MATRIX = [[math.cos((16 + i) * (2 * k + 1) * math.pi / 64) for k in range(32)] for i in range(64)]
_WINDOW = _window()


def synthesis(values):
    """Return the samples of one channel. The player clips those outside -1 to 1."""
    v = [0.0] * 1024
    result = []
    for inputs in values:
        v = [sum(map(mul, row, inputs)) for row in _MATRIX] + v[:960]
        u = [v[i // 64 * 128 + i % 64 + (64 if i % 64 >= 32 else 0)] for i in range(512)]
        w = list(map(mul, u, _WINDOW))
        result += [sum(w[j::32]) for j in range(32)]
    return result
