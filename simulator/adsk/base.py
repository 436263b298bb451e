"""What every object of Fusion's Python interface can do."""

# Whose classes belong to adsk.fusion.
_FUSION_MODULES = ("bodies", "design", "exports", "features", "rendering", "sketches", "timeline")

_session = None


def session():
    return _session


def use_session(current):
    """Binds the interface to the running Fusion; called once, by Fusion's start."""
    global _session
    _session = current


def changed():
    """Something was done to the design in front."""
    _session.mark_modified(_session.active)


def member(attribute, settable=False):
    """A property that shows an attribute of the object's entity."""

    def put(self, value):
        setattr(self._entity, attribute, value)

    return property(lambda self: getattr(self._entity, attribute), put if settable else None)


class Base:
    """An object that stands for `entity`, something of the session. It can be compared, but is no key."""

    def __init__(self, entity):
        self._entity = entity

    def __eq__(self, other):
        return type(self) is type(other) and self._entity is other._entity

    @property
    def isValid(self):
        return True

    @property
    def objectType(self):
        return self.classType()

    @classmethod
    def classType(cls):
        module = cls.__module__.removeprefix("adsk.")
        package = "core"
        if module in _FUSION_MODULES:
            package = "fusion"
        elif module == "electron":
            package = "electron"
        return f"adsk::{package}::{cls.__name__}"

    @classmethod
    def cast(cls, thing):
        return thing if isinstance(thing, cls) else None


class Entity(Base):
    """Something of a design that can be found again."""

    entityToken = member("token")


class Collection(Base):
    """`count` and `item(index)`, and Python's own ways to walk a list."""

    def _items(self):
        """A fresh list of the interface's objects."""
        raise NotImplementedError

    @property
    def count(self):
        return len(self._items())

    def item(self, index):
        items = self._items()
        return items[index] if 0 <= index < len(items) else None

    def asArray(self):
        return self._items()

    def _find(self, key, value):
        """The first item whose `key` has that value, or None. Which itemBy... a collection has is its own matter."""
        return next((item for item in self if getattr(item, key) == value), None)

    def __len__(self):
        return self.count

    def __iter__(self):
        return iter(self._items())

    def __getitem__(self, index):
        return self._items()[index]


def wrap(kind, entity):
    """None stays None, as everywhere in Fusion's interface."""
    return None if entity is None else kind(entity)
