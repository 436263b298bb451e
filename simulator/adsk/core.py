"""adsk.core: the names that add-ins import."""

import adsk.design  # tells what the product of a 3D design can do
import adsk.electron  # and those of an electronics design
from adsk.application import Application
from adsk.base import Base
from adsk.data import (
    Data, DataFile, DataFileVersions, DataFiles, DataFolder, DataFolders, DataHub, DataHubs, DataProject, DataProjects,
)
from adsk.documents import Document, Documents, DocumentTypes, Product, Products
from adsk.events import (
    CustomEvent, CustomEventArgs, CustomEventHandler, DocumentEventArgs, Event, EventArgs, EventHandler, HTMLEventArgs,
    HTMLEventHandler,
)
from adsk.geometry import (
    Arc3D, BoundingBox3D, Circle3D, Curve3DTypes, Line3D, Matrix3D, MeasureManager, OrientedBoundingBox3D, Plane,
    Point3D, ValueInput, Vector3D,
)
from adsk.imports import ImportManager, STEPImportOptions
from adsk.interface import (
    CommandDefinition, CommandDefinitions, DialogResults, MessageBoxButtonTypes, UserInterface, Workspace, Workspaces,
)
from adsk.palettes import Palette, PaletteDockingStates, Palettes
from adsk.preferences import DefaultModelingOrientations, GeneralPreferences, Preferences, UserLanguages
from adsk.sketches import HorizontalAlignments, VerticalAlignments
from adsk.viewport import Camera, CameraTypes, SaveImageFileOptions, ViewOrientations, Viewport, VisualStyles
