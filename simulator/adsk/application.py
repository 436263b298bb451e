"""adsk.core.Application."""

import threading

from adsk.base import Base, member, session, wrap
from adsk.data import Data
from adsk.documents import Document, Documents, Product
from adsk.events import CustomEvent, CustomEventArgs, DocumentEventArgs, Event
from adsk.geometry import MeasureManager
from adsk.imports import ImportManager
from adsk.interface import UserInterface
from adsk.preferences import Preferences
from adsk.viewport import Viewport

import textcommands


class Application(Base):
    _only = None

    version = member("version")
    isOffLine = member("offline", settable=True)

    def __init__(self, entity):
        super().__init__(entity)
        self._custom_events = {}
        self.startupCompleted = Event("startupCompleted", self)
        self.documentOpened = Event("documentOpened", self)
        self.documentActivated = Event("documentActivated", self)
        self.documentSaved = Event("documentSaved", self)
        self.documentClosed = Event("documentClosed", self)
        entity.listeners.append(self._tell_of_document)

    def __getattribute__(self, name):
        """Fusion may crash when another thread does more than to fire a custom event."""
        if name != "fireCustomEvent" and name[0] != "_" and threading.current_thread() is not threading.main_thread():
            raise RuntimeError(f"3 : {name} is for Fusion's main thread only")
        return super().__getattribute__(name)

    @staticmethod
    def get():
        if Application._only is None or Application._only._entity is not session():
            Application._only = wrap(Application, session())
        return Application._only

    @property
    def hasActiveJobs(self):
        return self._entity.has_jobs()

    @property
    def userInterface(self):
        return UserInterface.of(self._entity)

    @property
    def data(self):
        return Data(self._entity)

    @property
    def documents(self):
        return Documents(self._entity)

    @property
    def activeDocument(self):
        return wrap(Document, self._entity.active)

    @property
    def activeProduct(self):
        return Product.of(self._entity.active)

    @property
    def activeViewport(self):
        return Viewport(self._entity)

    @property
    def importManager(self):
        return ImportManager(self._entity)

    @property
    def preferences(self):
        return Preferences(self._entity.options)

    @property
    def measureManager(self):
        return MeasureManager(self._entity)

    @property
    def userName(self):
        return self._entity.user.user_name if self._entity.user else ""

    @property
    def userId(self):
        return self._entity.user.user_id if self._entity.user else ""

    def executeTextCommand(self, command):
        """What the command prints. Raises RuntimeError for a command that fails or that Fusion doesn't know."""
        try:
            return textcommands.run(self._entity, command)
        except textcommands.CommandError as error:
            raise RuntimeError(f"3 : {error}") from None

    def log(self, message, level=0, type=1):
        self._entity.app_log.write(message)
        return True

    def registerCustomEvent(self, eventId):
        """None when an event of that name is already there."""
        if eventId in self._custom_events:
            return None
        event = self._custom_events[eventId] = CustomEvent(eventId, self)
        return event

    def unregisterCustomEvent(self, eventId):
        return self._custom_events.pop(eventId, None) is not None

    def fireCustomEvent(self, eventId, additionalInfo=""):
        """May be called from any thread; the handlers run on the main thread, when it is free."""
        if eventId not in self._custom_events:
            return False

        def tell():
            event = self._custom_events.get(eventId)
            if event:
                event.fire(CustomEventArgs(additionalInfo=additionalInfo))

        self._entity.main_thread.post(tell)
        return True

    def _tell_of_document(self, event, document):
        events = {
            "opened": self.documentOpened,
            "activated": self.documentActivated,
            "saved": self.documentSaved,
            "closed": self.documentClosed,
        }
        if event in events:
            events[event].fire(DocumentEventArgs(document=Document(document)))
