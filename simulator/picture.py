"""Draws pictures and writes them as PNG files."""

import base64
import functools
import math
import struct
import zlib
from pathlib import Path

GLYPH_WIDTH, GLYPH_HEIGHT = 5, 7
_FIRST, _LAST = 32, 126  # The font has the printable ASCII characters.
_TYPOGRAPHIC = str.maketrans("‘’“”–—…", "''\"\"--.")


class Canvas:
    """A picture of at most 256 colours, each given as (red, green, blue). What lies outside is cut off."""

    def __init__(self, width, height, background=(255, 255, 255)):
        self.width = max(int(width), 1)
        self.height = max(int(height), 1)
        self._colours = {}
        self._pixels = bytearray([self._index(background)]) * (self.width * self.height)

    def box(self, left, top, width, height, colour):
        """A filled rectangle."""
        left, right = max(int(left), 0), min(int(left + width), self.width)
        if right <= left:
            return
        row = bytes([self._index(colour)]) * (right - left)
        for y in range(max(int(top), 0), min(int(top + height), self.height)):
            start = y * self.width + left
            self._pixels[start:start + len(row)] = row

    def frame(self, left, top, width, height, colour):
        """The outline of a rectangle, one pixel wide."""
        self.box(left, top, width, 1, colour)
        self.box(left, top + height - 1, width, 1, colour)
        self.box(left, top, 1, height, colour)
        self.box(left + width - 1, top, 1, height, colour)

    def line(self, x1, y1, x2, y2, colour, width=1):
        steps = int(max(abs(x2 - x1), abs(y2 - y1), 1))
        across = _steps_inside(x1, x2, steps, -width, self.width + width)
        down = _steps_inside(y1, y2, steps, -width, self.height + width)
        for step in range(max(across.start, down.start), min(across.stop, down.stop)):
            x = x1 + (x2 - x1) * step / steps
            y = y1 + (y2 - y1) * step / steps
            self.box(x - (width - 1) / 2, y - (width - 1) / 2, width, width, colour)

    def text(self, left, top, text, colour=(0, 0, 0), scale=1):
        """One line of text; a character that the font lacks shows as "?"."""
        for number, character in enumerate(text.translate(_TYPOGRAPHIC)):
            x = left + number * (GLYPH_WIDTH + 1) * scale
            if x >= self.width:
                return
            for column, row in _glyph(character):
                self.box(x + column * scale, top + row * scale, scale, scale, colour)

    def disc(self, x, y, radius, colour):
        """A filled circle."""
        for row in range(max(math.ceil(y - radius), 0), min(math.floor(y + radius) + 1, self.height)):
            half = math.sqrt(max(radius * radius - (row - y) ** 2, 0))
            self.box(round(x - half), row, max(round(2 * half), 1), 1, colour)

    def polygon(self, points, colour):
        """A filled area without dents."""
        low, high = min(y for _, y in points), max(y for _, y in points)
        for row in range(max(math.ceil(low), 0), min(math.floor(high), self.height - 1) + 1):
            crossings = [
                x1 + (row - y1) * (x2 - x1) / (y2 - y1)
                for (x1, y1), (x2, y2) in zip(points, points[1:] + points[:1])
                if min(y1, y2) <= row <= max(y1, y2) and y1 != y2
            ]
            if crossings:
                self.box(round(min(crossings)), row, round(max(crossings)) - round(min(crossings)), 1, colour)

    def area(self, rings, colour):
        """What lies inside an odd number of these rings."""
        rows = {}
        for ring in rings:
            for (x1, y1), (x2, y2) in zip(ring, ring[1:] + ring[:1]):
                for row in range(max(math.ceil(min(y1, y2)), 0), min(math.ceil(max(y1, y2)), self.height)):
                    rows.setdefault(row, []).append(round(x1 + (row - y1) * (x2 - x1) / (y2 - y1)))
        for row, crossings in rows.items():
            crossings.sort()
            for left, right in zip(crossings[::2], crossings[1::2]):
                self.box(left, row, right - left, 1, colour)

    def turned_text(self, x, y, text, height, angle, colour):
        """One line of text with its middle at (x, y), that many pixels high, turned counter-clockwise by degrees."""
        dot = height / GLYPH_HEIGHT
        across = math.cos(math.radians(angle)) * dot, -math.sin(math.radians(angle)) * dot
        down = -across[1], across[0]
        left = -(len(text) * (GLYPH_WIDTH + 1) - 1) / 2
        for number, character in enumerate(text.translate(_TYPOGRAPHIC)):
            for column, row in _glyph(character):
                right, low = left + number * (GLYPH_WIDTH + 1) + column, row - GLYPH_HEIGHT / 2
                place = [start + right * a + low * d for start, a, d in zip((x, y), across, down)]
                self.box(*place, dot + 1, dot + 1, colour)

    def shade_background(self, top, bottom, bands=32):
        """Wherever nothing is drawn, one colour goes over into the other."""
        for band in range(bands):
            colour = [round(a + (b - a) * band / (bands - 1)) for a, b in zip(top, bottom)]
            start, end = (self.height * row // bands * self.width for row in (band, band + 1))
            self._pixels[start:end] = self._pixels[start:end].replace(b"\0", bytes([self._index(colour)]))

    def paste(self, other, left, top):
        """Draws another canvas onto this one."""
        indexes = bytes(self._index(colour) for colour in other._colours).ljust(256, b"\0")
        pixels = other._pixels.translate(indexes)
        skipped = max(-left, 0)
        count = min(other.width - skipped, self.width - max(left, 0))
        if count <= 0:
            return
        for y in range(max(-top, 0), min(other.height, self.height - top)):
            source = y * other.width + skipped
            target = (top + y) * self.width + max(left, 0)
            self._pixels[target:target + count] = pixels[source:source + count]

    def scaled(self, factor):
        """A copy of another size."""
        copy = Canvas(self.width * factor, self.height * factor)
        copy._colours = dict(self._colours)
        columns = [int(x / factor) for x in range(copy.width)]
        for y in range(copy.height):
            start = int(y / factor) * self.width
            row = self._pixels[start:start + self.width]
            copy._pixels[y * copy.width:(y + 1) * copy.width] = bytes(map(row.__getitem__, columns))
        return copy

    def png(self, transparent=False):
        """The picture as the bytes of a PNG file, eight bits for each of red, green and blue.

        With `transparent` there is an alpha channel besides, and nothing where only the background is.
        """
        channels = [bytes(values).ljust(256, b"\0") for values in zip(*self._colours)]
        if transparent:
            channels.append(b"\0".ljust(256, b"\xff"))  # The background is the first colour.
        depth = len(channels)
        samples = bytearray(depth * len(self._pixels))
        for number, values in enumerate(channels):
            samples[number::depth] = self._pixels.translate(values)
        stride = depth * self.width
        rows = b"".join(b"\0" + samples[y * stride:(y + 1) * stride] for y in range(self.height))
        header = struct.pack(">IIBBBBB", self.width, self.height, 8, 6 if transparent else 2, 0, 0, 0)
        chunks = [(b"IHDR", header), (b"IDAT", zlib.compress(rows, 1)), (b"IEND", b"")]
        return b"\x89PNG\r\n\x1a\n" + b"".join(_chunk(kind, data) for kind, data in chunks)

    def pack(self):
        """The canvas as a JSON object, for unpack() in another process."""
        pixels = base64.b64encode(zlib.compress(self._pixels, 1)).decode()
        return {"width": self.width, "height": self.height, "colours": list(self._colours), "pixels": pixels}

    @staticmethod
    def unpack(packed):
        canvas = Canvas(packed["width"], packed["height"])
        canvas._colours = {tuple(colour): index for index, colour in enumerate(packed["colours"])}
        canvas._pixels = bytearray(zlib.decompress(base64.b64decode(packed["pixels"])))
        return canvas

    def _index(self, colour):
        if len(self._colours) < 256:
            return self._colours.setdefault(tuple(colour), len(self._colours))
        nearest = min(self._colours, key=lambda known: sum((a - b) ** 2 for a, b in zip(known, colour)))
        return self._colours[nearest]


def text_width(text, scale=1):
    return len(text) * (GLYPH_WIDTH + 1) * scale


def _steps_inside(start, end, steps, low, high):
    """Those of a line's steps that fall between two limits: close up, most of a line lies outside the picture."""
    if start == end:
        return range(steps + 1 if low <= start <= high else 0)
    first, last = sorted(steps * (limit - start) / (end - start) for limit in (low, high))
    return range(max(math.floor(first), 0), min(math.ceil(last), steps) + 1)


def _chunk(kind, data):
    return struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data))


@functools.cache
def _glyph(character):
    """The set pixels of a character, as (column, row)."""
    return _font()[ord(character) - _FIRST if _FIRST <= ord(character) <= _LAST else ord("?") - _FIRST]


@functools.cache
def _font():
    """font.txt draws the characters in the order of their codes, in bands of seven lines."""
    glyphs = []
    for band in Path(__file__).with_name("font.txt").read_text("ascii").split("\n\n"):
        for glyph in zip(*(line.split() for line in band.splitlines())):
            glyphs.append([(x, y) for y, row in enumerate(glyph) for x, dot in enumerate(row) if dot == "#"])
    return glyphs
