"""Packets and saved files for the tests."""

import socket
import struct
import tempfile

from collection import run

HOST, PEER = "10.0.0.1", "10.0.0.2"
SOURCE, DESTINATION = bytes.fromhex("020000000001"), bytes.fromhex("020000000002")
ETHERNET = 1


def saved(frames, link_type=ETHERNET, lengths=None):
    """A saved file of frames. lengths are those on the wire, if more was sent than captured."""
    content = struct.pack("<IHHiIII", 0xa1b2c3d4, 2, 4, 0, 0, 262144, link_type)
    for number, frame in enumerate(frames):
        length = lengths[number] if lengths else len(frame)
        content += struct.pack("<IIII", number, 0, len(frame), length) + frame
    return content


def decode(frames, *options, link_type=ETHERNET, lengths=None, program="peekwire"):
    """Return what the program prints for the frames, as one string without time stamps."""
    with tempfile.NamedTemporaryFile() as file:
        file.write(saved(frames, link_type, lengths))
        file.flush()
        result = run(program, "-t", *options, "-r", file.name)
    if result.returncode or result.stderr:
        raise AssertionError(result)
    return result.stdout.decode()


def ethernet(type_or_length, payload, source=SOURCE, destination=DESTINATION):
    return destination + source + struct.pack(">H", type_or_length) + payload


def llc(payload):
    return ethernet(len(payload), payload)


def checksum(data):
    total = sum(struct.unpack(f">{len(data) // 2}H", data))
    while total > 0xffff:
        total = (total & 0xffff) + (total >> 16)
    return ~total & 0xffff


def ip(protocol, payload, source=HOST, destination=PEER, fragment=0, ttl=64, tos=0, options=b"",
       length=None, number=7):
    header_length = 20 + len(options)
    header = struct.pack(">BBHHHBBH4s4s", 0x40 | header_length // 4, tos,
                         header_length + len(payload) if length is None else length, number,
                         fragment, ttl, protocol, 0, socket.inet_aton(source),
                         socket.inet_aton(destination)) + options
    return header[:10] + struct.pack(">H", checksum(header)) + header[12:] + payload


def ip_frame(*arguments, **options):
    return ethernet(0x0800, ip(*arguments, **options))


def tcp(source_port, destination_port, sequence, acknowledgement, flags, data=b"", options=b"",
        window=512, urgent=0):
    return struct.pack(">HHIIBBHHH", source_port, destination_port, sequence, acknowledgement,
                       (5 + len(options) // 4) << 4, flags, window, 0, urgent) + options + data


def udp(source_port, destination_port, data, length=None):
    return struct.pack(">HHHH", source_port, destination_port,
                       8 + len(data) if length is None else length, 0) + data


def udp_frame(source_port, destination_port, data, **options):
    return ip_frame(17, udp(source_port, destination_port, data), **options)
