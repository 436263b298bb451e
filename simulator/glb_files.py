"""GLB files: the binary form of glTF 2.0."""

import json
import struct

_FLOAT, _VERTICES = 5126, 34962
_CM_PER_METRE = 100


def of(model):
    """All that is shown, as one mesh. A GLB measures in metres, and has y upwards."""
    corners = [corner for triangle in model.triangles() for corner in triangle]
    points = b"".join(struct.pack("<3f", *(value / _CM_PER_METRE for value in (x, z, -y))) for x, y, z in corners)
    sides = list(zip(*struct.iter_unpack("<3f", points)))
    limits = {"min": list(map(min, sides)), "max": list(map(max, sides))}
    content = {
        "asset": {"version": "2.0"},
        "scene": 0,
        "scenes": [{"nodes": [0]}],
        "nodes": [{"mesh": 0}],
        "meshes": [{"primitives": [{"attributes": {"POSITION": 0}}]}],
        "accessors": [{"bufferView": 0, "componentType": _FLOAT, "type": "VEC3", "count": len(corners), **limits}],
        "bufferViews": [{"buffer": 0, "byteLength": len(points), "target": _VERTICES}],
        "buffers": [{"byteLength": len(points)}],
    }
    text = json.dumps(content).encode()
    text += b" " * (-len(text) % 4)
    chunks = b"".join(struct.pack("<I4s", len(data), kind) + data for kind, data in [(b"JSON", text), (b"BIN", points)])
    return struct.pack("<4sII", b"glTF", 2, 12 + len(chunks)) + chunks
