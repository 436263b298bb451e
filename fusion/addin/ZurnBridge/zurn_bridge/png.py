"""Mirrors a PNG file: Fusion draws boards only as seen from above."""

import struct
import zlib

SIGNATURE = b"\x89PNG\r\n\x1a\n"
CHANNELS = {0: 1, 2: 3, 3: 1, 4: 2, 6: 4}  # by colour type


def mirror(path):
    with open(path, "rb") as file:
        chunks = read_chunks(file.read())
    width, height, depth, colour, _, _, interlaced = struct.unpack(">IIBBBBB", dict(chunks)[b"IHDR"])
    if depth != 8 or interlaced:
        raise ValueError("can't mirror this kind of PNG")
    pixel = CHANNELS[colour]
    packed = zlib.decompress(b"".join(data for kind, data in chunks if kind == b"IDAT"))
    mirrored = b"".join(b"\0" + backwards(line, pixel) for line in lines(packed, width * pixel, height, pixel))
    with open(path, "wb") as file:
        file.write(SIGNATURE)
        for kind, data in chunks:
            if kind not in (b"IDAT", b"IEND"):
                write_chunk(file, kind, data)
        write_chunk(file, b"IDAT", zlib.compress(mirrored))
        write_chunk(file, b"IEND", b"")


def read_chunks(data):
    chunks, at = [], len(SIGNATURE)
    while at < len(data):
        length, kind = struct.unpack(">I4s", data[at:at + 8])
        chunks.append((kind, data[at + 8:at + 8 + length]))
        at += length + 12
    return chunks


def write_chunk(file, kind, data):
    file.write(struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data)))


def backwards(line, pixel):
    """The line's pixels from the last to the first. `pixel` is the number of bytes that one has."""
    result = bytearray(len(line))
    for channel in range(pixel):
        result[channel::pixel] = line[channel::pixel][::-1]
    return result


def lines(packed, length, height, pixel):
    """The lines' bytes, with the filter undone that PNG applies to each of them."""
    above = bytearray(length)
    for row in range(height):
        start = row * (length + 1)
        line = bytearray(packed[start + 1:start + 1 + length])
        undo_filter(packed[start], line, above, pixel)
        yield line
        above = line


def undo_filter(kind, line, above, pixel):
    if kind == 1:
        for at in range(pixel, len(line)):
            line[at] = (line[at] + line[at - pixel]) & 255
    elif kind == 2:
        for at, up in enumerate(above):
            line[at] = (line[at] + up) & 255
    elif kind == 3:
        for at, up in enumerate(above):
            left = line[at - pixel] if at >= pixel else 0
            line[at] = (line[at] + (left + up) // 2) & 255
    elif kind == 4:
        for at, up in enumerate(above):
            left, corner = (line[at - pixel], above[at - pixel]) if at >= pixel else (0, 0)
            line[at] = (line[at] + nearest(left, up, corner)) & 255


def nearest(left, up, corner):
    """Paeth's predictor."""
    guess = left + up - corner
    return min((abs(guess - left), 0, left), (abs(guess - up), 1, up), (abs(guess - corner), 2, corner))[2]
