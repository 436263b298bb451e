"""Fusion's own ray tracer. Its pictures are those of the viewport, but they take their time."""

import contextlib
import threading
from pathlib import Path

from adsk.base import Base, session

import clock
import scene

_SECONDS_PER_QUALITY = 0.2


class RenderAspectRatios:
    LandscapeRenderAspectRatio, PortraitRenderAspectRatio, SquareRenderAspectRatio, CustomRenderAspectRatio = range(4)


class LocalRenderStates:
    QueuedLocalRenderState, ProcessingLocalRenderState, FinishedLocalRenderState, FailedLocalRenderState = range(4)


class RenderManager(Base):
    @property
    def rendering(self):
        return Rendering(self._entity)


def _setting(name, default):
    def get(self):
        return self._entity.render_settings.get(name, default)

    def put(self, value):
        self._entity.render_settings[name] = value

    return property(get, put)


class Rendering(Base):
    """The settings are those of the design."""

    aspectRatio = _setting("aspectRatio", RenderAspectRatios.LandscapeRenderAspectRatio)
    resolutionWidth = _setting("resolutionWidth", 1024)
    resolutionHeight = _setting("resolutionHeight", 768)
    isBackgroundTransparent = _setting("isBackgroundTransparent", False)
    renderQuality = _setting("renderQuality", 75)

    def startLocalRender(self, filename, camera=None):
        if not 25 <= self.renderQuality <= 100:
            raise RuntimeError("3 : The render quality is 25 to 100.")
        if not all(108 <= side <= 4000 for side in (self.resolutionWidth, self.resolutionHeight)):
            raise RuntimeError("3 : The width and the height of a render are 108 to 4000 pixels.")
        state = camera.state() if camera else self._entity.camera
        picture = scene.draw(self._entity.model, state, self.resolutionWidth, self.resolutionHeight)
        data = picture.png(self.isBackgroundTransparent)
        return LocalRenderFuture(filename, data, self.renderQuality * _SECONDS_PER_QUALITY)


class LocalRenderFuture(Base):
    """Renders queue, and none can be cancelled.

    A guess: Fusion finishes a picture on its main thread, so not while a script keeps that thread to itself.
    """

    def __init__(self, filename, data, seconds):
        super().__init__(self)
        self.renderState = LocalRenderStates.QueuedLocalRenderState
        self._filename, self._data, self._seconds = filename, data, seconds
        self._session = session()
        self._session.renders.append(self)
        if len(self._session.renders) == 1:
            self._start()

    def _start(self):
        self.renderState = LocalRenderStates.ProcessingLocalRenderState
        timer = threading.Timer(clock.real(self._seconds), self._session.main_thread.post, [self._finish])
        timer.daemon = True
        timer.start()

    def _finish(self):
        self.renderState = LocalRenderStates.FailedLocalRenderState
        if not self._session.renders_fail:
            with contextlib.suppress(OSError):
                Path(self._filename).write_bytes(self._data)
                self.renderState = LocalRenderStates.FinishedLocalRenderState
        queue = self._session.renders
        queue.remove(self)
        if queue:
            queue[0]._start()
