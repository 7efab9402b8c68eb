#!/usr/bin/env python3
"""Writes flakeNormalDistMap.png beside this file: a random normal for each flake of measured paint.

Red and green hold x and y from -1 to 1, blue holds z from 0 to 1. Flakes settle nearly flat.
"""
import math
import pathlib
import random
import struct
import zlib

SIDE = 64
SLOPE = 0.25  # standard deviation, about 14 degrees


def normal():
    x, y = random.gauss(0, SLOPE), random.gauss(0, SLOPE)
    z = 1 / math.hypot(x, y, 1)
    return bytes(round(255 * v) for v in ((x * z + 1) / 2, (y * z + 1) / 2, z))


def chunk(kind, data):
    return struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data))


random.seed(1)
rows = b"".join(b"\0" + b"".join(normal() for _ in range(SIDE)) for _ in range(SIDE))
pathlib.Path(__file__).with_name("flakeNormalDistMap.png").write_bytes(
    b"\x89PNG\r\n\x1a\n"
    + chunk(b"IHDR", struct.pack(">IIBBBBB", SIDE, SIDE, 8, 2, 0, 0, 0))
    + chunk(b"IDAT", zlib.compress(rows, 9))
    + chunk(b"IEND", b""))
