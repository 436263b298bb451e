"""adsk.core: the names that add-ins import."""

from adsk.application import Application, User
from adsk.base import Base
from adsk.data import *
from adsk.documents import Document, Documents, DocumentTypes, Product, Products
from adsk.events import *
from adsk.interface import *
from adsk.palettes import Palette, PaletteDockingStates, Palettes
