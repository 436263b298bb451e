"""Mirrored PNG files."""

import struct
import tempfile
import unittest
import zlib

import surroundings  # noqa: F401
from zurn_bridge import png


class MirrorPng(unittest.TestCase):
    def filtered(self, kind, line, above, pixel):
        """A line as PNG writers store it."""
        stored = [kind]
        for at, value in enumerate(line):
            left, up = line[at - pixel] if at >= pixel else 0, above[at]
            corner = above[at - pixel] if at >= pixel else 0
            distances = {left: abs(up - corner), up: abs(left - corner), corner: abs(left + up - 2 * corner)}
            paeth = next(one for one in (left, up, corner) if distances[one] == min(distances.values()))
            stored.append((value - [0, left, up, (left + up) // 2, paeth][kind]) % 256)
        return bytes(stored)

    def test_every_line_is_turned_whatever_its_filter(self):
        width, pixel = 5, 3
        rows = [bytes((row * 71 + at * at * 13) % 256 for at in range(width * pixel)) for row in range(6)]
        above = [bytes(width * pixel), *rows]
        packed = b"".join(self.filtered(row % 5, rows[row], above[row], pixel) for row in range(6))
        with tempfile.TemporaryDirectory() as folder:
            path = f"{folder}/a.png"
            with open(path, "wb") as file:
                file.write(png.SIGNATURE)
                png.write_chunk(file, b"IHDR", struct.pack(">IIBBBBB", width, 6, 8, 2, 0, 0, 0))
                png.write_chunk(file, b"IDAT", zlib.compress(packed))
                png.write_chunk(file, b"IEND", b"")
            png.mirror(path)
            with open(path, "rb") as file:
                chunks = dict(png.read_chunks(file.read()))
        turned = [b"".join(row[at:at + pixel] for at in range(width * pixel - pixel, -1, -pixel)) for row in rows]
        self.assertEqual(zlib.decompress(chunks[b"IDAT"]), b"".join(b"\0" + row for row in turned))


if __name__ == "__main__":
    unittest.main()
