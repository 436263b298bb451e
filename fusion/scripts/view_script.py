"""Camera moves in the active design. The program puts a move, which leaves its answer in `out`, near the end."""

import math

import adsk.core
import adsk.fusion


class No3dDesign(RuntimeError):
    pass


app = adsk.core.Application.get()
d = adsk.fusion.Design.cast(app.activeProduct)
if d is None:
    raise No3dDesign("The active document is not a 3D design")
vp = app.activeViewport


def cam():
    """A copy: changes count when it is put back."""
    return vp.camera


def put(c, smooth=True):
    c.isSmoothTransition = smooth
    vp.camera = c
    vp.refresh()


def orient(o, fit=True):
    c = cam()
    c.viewOrientation = o
    c.isFitView = fit
    put(c)


def turn(c, deg, axis):
    """Turns the eye about the target. The up vector stays, so later orbits keep their axis."""
    m = adsk.core.Matrix3D.create()
    m.setToRotation(math.radians(deg), axis, c.target)
    eye = c.eye.copy()
    eye.transformBy(m)
    c.eye = eye
    c.isFitView = False
    put(c)


def orbit(deg):
    c = cam()
    turn(c, deg, c.upVector)


def tilt(deg):
    c = cam()
    right = c.target.vectorTo(c.eye).crossProduct(c.upVector)
    right.normalize()
    turn(c, deg, right)


def shift(c, offset):
    """Moves eye and target together."""
    eye, target = c.eye.copy(), c.target.copy()
    eye.translateBy(offset)
    target.translateBy(offset)
    c.eye, c.target = eye, target
    c.isFitView = False
    put(c)


def focus(x, y, z):
    c = cam()
    shift(c, c.target.vectorTo(adsk.core.Point3D.create(x, y, z)))


def zoom(f):
    c = cam()
    c.viewExtents = c.viewExtents * f
    c.isFitView = False
    put(c)


def pan(dx, dy):
    """In thousandths of the view's extent."""
    c = cam()
    s = c.viewExtents * 0.001
    shift(c, adsk.core.Vector3D.create(dx * s, dy * s, 0))


out = {"ok": True}
# THE MOVE
result = out
