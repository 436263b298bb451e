"""A 3D design as files for others."""

import struct
import zipfile
from pathlib import Path

from adsk.base import Base

import solids
import step_files

_3MF_TYPES = """<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">
<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
<Default Extension="model" ContentType="application/vnd.ms-package.3dmanufacturing-3dmodel+xml"/></Types>"""
_3MF_RELATIONS = """<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">
<Relationship Id="model" Target="/3D/3dmodel.model"
 Type="http://schemas.microsoft.com/3dmanufacturing/2013/01/3dmodel"/>
</Relationships>"""
_3MF_MODEL = """<model unit="centimeter" xmlns="http://schemas.microsoft.com/3dmanufacturing/core/2015/02"><resources>
<object id="1" type="model"><mesh><vertices>{}</vertices><triangles>{}</triangles></mesh></object>
</resources><build><item objectid="1"/></build></model>"""


class _Options(Base):
    def __init__(self, filename, geometry=None):
        super().__init__(self)
        self.filename = filename
        self.geometry = geometry


class STEPExportOptions(_Options):
    pass


class _MeshOptions(_Options):
    """A guess: as in Fusion's dialog, a mesh goes to the program for 3D printing unless that is switched off."""

    sendToPrintUtility = True


class STLExportOptions(_MeshOptions):
    pass


class C3MFExportOptions(_MeshOptions):
    pass


class FusionArchiveExportOptions(_Options):
    pass


class ExportManager(Base):
    def createC3MFExportOptions(self, geometry, filename=""):
        return C3MFExportOptions(filename, geometry)

    def createFusionArchiveExportOptions(self, filename, geometry=None):
        return FusionArchiveExportOptions(filename, geometry)

    def createSTEPExportOptions(self, filename, geometry=None):
        return STEPExportOptions(filename, geometry)

    def createSTLExportOptions(self, geometry, filename=""):
        return STLExportOptions(filename, geometry)

    def execute(self, exportOptions):
        """False when the file can't be written."""
        if getattr(exportOptions, "sendToPrintUtility", False):
            return True
        component = exportOptions.geometry._entity if exportOptions.geometry else self._entity.model
        try:
            _WRITERS[type(exportOptions)](exportOptions.filename, component)
        except OSError:
            return False
        return True


def _write_stl(path, component):
    triangles = list(component.triangles())
    with open(path, "wb") as file:
        file.write(b"\0" * 80 + struct.pack("<I", len(triangles)))
        for triangle in triangles:
            file.write(struct.pack("<12fH", 0, 0, 0, *(10 * value for corner in triangle for value in corner), 0))


def _write_3mf(path, component):
    triangles = list(component.triangles())
    numbers = {corner: number for number, corner in enumerate({corner for one in triangles for corner in one})}
    vertices = "".join('<vertex x="{}" y="{}" z="{}"/>'.format(*corner) for corner in numbers)
    faces = "".join('<triangle v1="{}" v2="{}" v3="{}"/>'.format(*map(numbers.get, one)) for one in triangles)
    with zipfile.ZipFile(path, "w", zipfile.ZIP_DEFLATED) as archive:
        archive.writestr("[Content_Types].xml", _3MF_TYPES)
        archive.writestr("_rels/.rels", _3MF_RELATIONS)
        archive.writestr("3D/3dmodel.model", _3MF_MODEL.format(vertices, faces))


_WRITERS = {
    C3MFExportOptions: _write_3mf,
    FusionArchiveExportOptions: lambda path, component: Path(path).write_bytes(solids.save(component)),
    STEPExportOptions: step_files.write,
    STLExportOptions: _write_stl,
}
