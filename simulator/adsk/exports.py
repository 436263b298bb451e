"""A 3D design as files for others."""

import struct

from adsk.base import Base

import matrices
import solids
import step_files


class _Options(Base):
    def __init__(self, filename, geometry=None):
        super().__init__(self)
        self.filename = filename
        self.geometry = geometry


class STEPExportOptions(_Options):
    pass


class STLExportOptions(_Options):
    pass


class ExportManager(Base):
    def createSTEPExportOptions(self, filename, geometry=None):
        return STEPExportOptions(filename, geometry)

    def createSTLExportOptions(self, geometry, filename=""):
        return STLExportOptions(filename, geometry)

    def execute(self, exportOptions):
        """False when the file can't be written."""
        component = exportOptions.geometry._entity if exportOptions.geometry else self._entity.model
        writer = {STEPExportOptions: step_files.write, STLExportOptions: _write_stl}[type(exportOptions)]
        try:
            writer(exportOptions.filename, component)
        except OSError:
            return False
        return True


def _write_stl(path, component):
    """Binary: two triangles for each side of every box that is shown."""
    triangles = []
    for body, matrix, shown in component.walk():
        if shown:
            corners = [[10 * value for value in matrices.apply(matrix, corner)] for corner in body.corners()]
            for a, b, c, d in solids.BOX_FACES:
                triangles += [(corners[a], corners[b], corners[c]), (corners[a], corners[c], corners[d])]
    with open(path, "wb") as file:
        file.write(b"\0" * 80 + struct.pack("<I", len(triangles)))
        for triangle in triangles:
            file.write(struct.pack("<12fH", 0, 0, 0, *(value for corner in triangle for value in corner), 0))
