"""adsk.fusion: designs."""

from adsk.bodies import *
from adsk.design import *
from adsk.exports import ExportManager, STEPExportOptions, STLExportOptions
from adsk.rendering import *
