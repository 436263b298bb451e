"""adsk.core: the names that add-ins import."""

import adsk.design  # noqa: F401, tells what the product of a 3D design can do
import adsk.electron  # noqa: F401, and those of an electronics design
from adsk.application import Application, User
from adsk.base import Base
from adsk.data import *
from adsk.documents import Document, Documents, DocumentTypes, Product, Products
from adsk.events import *
from adsk.geometry import *
from adsk.imports import ImportManager, STEPImportOptions
from adsk.interface import *
from adsk.palettes import Palette, PaletteDockingStates, Palettes
from adsk.preferences import DefaultModelingOrientations, GeneralPreferences, Preferences
from adsk.sketches import HorizontalAlignments, VerticalAlignments
from adsk.viewport import *
