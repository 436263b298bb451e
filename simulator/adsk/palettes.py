"""Palettes: windows inside Fusion that show a web page of an add-in."""

import json

from adsk.base import Base, Collection, session
from adsk.events import Event


class PaletteDockingStates:
    PaletteDockStateFloating, PaletteDockStateTop, PaletteDockStateBottom = range(3)
    PaletteDockStateLeft, PaletteDockStateRight = 3, 4


class Palette(Base):
    """No page really runs: what an add-in sends to it is written in the palette's window."""

    def __init__(self, id, name, url, visible, width, height):
        super().__init__(self)
        self.id = id
        self.name = name
        self.htmlFileURL = url
        self.width = width
        self.height = height
        self.dockingState = PaletteDockingStates.PaletteDockStateFloating
        self.incomingFromHTML = Event("incomingFromHTML", self)
        self.closed = Event("closed", self)
        self._texts = []
        self._window = None
        self._visible = False
        self.isVisible = visible

    @property
    def isVisible(self):
        return self._visible

    @isVisible.setter
    def isVisible(self, visible):
        if visible and not self._visible:
            self._window = session().windows.show_palette(self.name, self._texts, self.width, self.height)
        elif not visible and self._window:
            session().windows.close(self._window)
            self._window = None
        self._visible = visible

    def sendInfoToHTML(self, action, data):
        """Answers what the page's handler returns."""
        try:
            content = json.loads(data)
        except ValueError:
            content = data
        values = content.values() if isinstance(content, dict) else [content]
        self._texts = [str(value) for value in values if value not in (None, "")]
        if self._window:
            session().windows.change(self._window, texts=self._texts)
        return "OK"

    def deleteMe(self):
        self.isVisible = False
        return session().palettes.pop(self.id, None) is not None


class Palettes(Collection):
    def _items(self):
        return list(self._entity.palettes.values())

    def itemById(self, id):
        return self._entity.palettes.get(id)

    def add(
        self,
        id,
        name,
        htmlFileURL,
        isVisible,
        showCloseButton,
        isResizable,
        width=300,
        height=300,
        useNewWebBrowser=False,
    ):
        if id in self._entity.palettes:
            raise RuntimeError(f"3 : A palette with the id {id} exists already.")
        palette = self._entity.palettes[id] = Palette(id, name, htmlFileURL, isVisible, width, height)
        return palette
