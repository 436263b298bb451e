"""The viewport and its camera."""

import math
from pathlib import Path

from adsk.base import Base, member
from adsk.geometry import Point3D, Vector3D

import scene


class ViewOrientations:
    ArbitraryViewOrientation, BackViewOrientation, BottomViewOrientation, FrontViewOrientation = range(4)
    IsoBottomLeftViewOrientation, IsoBottomRightViewOrientation = 4, 5
    IsoTopLeftViewOrientation, IsoTopRightViewOrientation = 6, 7
    LeftViewOrientation, RightViewOrientation, TopViewOrientation = 8, 9, 10


# Where the eye is, seen from what it looks at, and which way is up. Fusion's front looks along y.
_EYES = {
    ViewOrientations.BackViewOrientation: ((0, 1, 0), (0, 0, 1)),
    ViewOrientations.BottomViewOrientation: ((0, 0, -1), (0, 1, 0)),
    ViewOrientations.FrontViewOrientation: ((0, -1, 0), (0, 0, 1)),
    ViewOrientations.IsoBottomLeftViewOrientation: ((-1, -1, -1), (0, 0, 1)),
    ViewOrientations.IsoBottomRightViewOrientation: ((1, -1, -1), (0, 0, 1)),
    ViewOrientations.IsoTopLeftViewOrientation: ((-1, -1, 1), (0, 0, 1)),
    ViewOrientations.IsoTopRightViewOrientation: ((1, -1, 1), (0, 0, 1)),
    ViewOrientations.LeftViewOrientation: ((-1, 0, 0), (0, 0, 1)),
    ViewOrientations.RightViewOrientation: ((1, 0, 0), (0, 0, 1)),
    ViewOrientations.TopViewOrientation: ((0, 0, 1), (0, 1, 0)),
}


class CameraTypes:
    OrthographicCameraType, PerspectiveCameraType, PerspectiveWithOrthoFacesCameraType = range(3)


class VisualStyles:
    ShadedVisualStyle, ShadedWithHiddenEdgesVisualStyle, ShadedWithVisibleEdgesOnlyVisualStyle = range(3)
    WireframeVisualStyle, WireframeWithHiddenEdgesVisualStyle, WireframeWithVisibleEdgesOnlyVisualStyle = 3, 4, 5


class Camera(Base):
    """A copy of the viewport's camera: changes count when it is given back."""

    def __init__(self, state):
        super().__init__(self)
        self.eye, self.target = Point3D(*state.eye), Point3D(*state.target)
        self.upVector = Vector3D(*state.up)
        self.viewExtents = state.extents
        self.cameraType = CameraTypes.OrthographicCameraType
        self.perspectiveAngle = math.radians(22)
        self.isFitView = False
        self.isSmoothTransition = True
        self._orientation = ViewOrientations.ArbitraryViewOrientation

    def state(self):
        eye, target, up = (part.asArray() for part in (self.eye, self.target, self.upVector))
        return scene.CameraState(eye, target, up, self.viewExtents)

    @property
    def viewOrientation(self):
        return self._orientation

    @viewOrientation.setter
    def viewOrientation(self, orientation):
        """Moves the eye round the target, without coming closer."""
        self._orientation = orientation
        if orientation in _EYES:
            distance = self.eye.distanceTo(self.target)
            towards, up = _EYES[orientation]
            direction = Vector3D(*towards)
            direction.scaleBy(distance / direction.length)
            self.eye = self.target.copy()
            self.eye.translateBy(direction)
            self.upVector = Vector3D(*up)


class SaveImageFileOptions(Base):
    def __init__(self, filename):
        super().__init__(self)
        self.filename = filename
        self.width = self.height = 0  # those of the viewport
        self.isAntiAliased = True
        self.isBackgroundTransparent = False

    @classmethod
    def create(cls, filename):
        return cls(filename)


class Viewport(Base):
    width, height = 1280, 800

    visualStyle = member("visual_style", settable=True)

    @property
    def camera(self):
        return Camera(self._entity.active.camera)

    @camera.setter
    def camera(self, camera):
        self._entity.active.camera = camera.state()
        if camera.isFitView:
            self.fit()

    def fit(self):
        self._entity.active.fit_view()
        return True

    def goHome(self, transition=True):
        self._entity.active.camera = scene.CameraState()
        return self.fit()

    def refresh(self):
        return True

    def saveAsImageFile(self, filename, width, height):
        options = SaveImageFileOptions(filename)
        options.width, options.height = width, height
        return self.saveAsImageFileWithOptions(options)

    def saveAsImageFileWithOptions(self, options):
        """False when the file can't be written."""
        picture = self._entity.draw(options.width or self.width, options.height or self.height)
        try:
            Path(options.filename).write_bytes(picture.png(options.isBackgroundTransparent))
        except OSError:
            return False
        return True
