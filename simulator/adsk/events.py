"""Events and their handlers: an add-in subclasses a handler, and Fusion calls its notify()."""

import traceback

from adsk.base import Base


class EventHandler(Base):
    def __init__(self):
        super().__init__(self)

    def notify(self, args):
        raise NotImplementedError("an event handler has its own notify()")


class CustomEventHandler(EventHandler):
    pass


class HTMLEventHandler(EventHandler):
    pass


class Event(Base):
    def __init__(self, name, sender=None):
        super().__init__(self)
        self.name = name
        self.sender = sender
        self._handlers = []

    def add(self, handler):
        if not isinstance(handler, EventHandler):
            raise TypeError(f"in method '{type(self).__name__}_add', argument 2 is no event handler")
        self._handlers.append(handler)
        return True

    def remove(self, handler):
        if handler not in self._handlers:
            return False
        self._handlers.remove(handler)
        return True

    def fire(self, args):
        """Called by the simulator only. A handler that raises doesn't keep the others from being told."""
        args.firingEvent = self
        for handler in list(self._handlers):
            try:
                handler.notify(args)
            except Exception:
                traceback.print_exc()


class CustomEvent(Event):
    @property
    def eventId(self):
        return self.name


class EventArgs(Base):
    """What a handler is told; the members depend on the event."""

    def __init__(self, **members):
        super().__init__(self)
        self.firingEvent = None
        self.__dict__.update(members)


class CustomEventArgs(EventArgs):
    pass


class DocumentEventArgs(EventArgs):
    pass


class HTMLEventArgs(EventArgs):
    """`returnData` goes back to the page that sent the message."""

    def __init__(self, **members):
        super().__init__(returnData="", **members)
