"""adsk.core.Preferences: the options of Fusion that a script can reach."""

from adsk.base import Base


class DefaultModelingOrientations:
    YUpModelingOrientation, ZUpModelingOrientation = 0, 1


class UserLanguages:
    """The numbers are a guess."""

    EnglishLanguage, GermanLanguage, FrenchLanguage, JapaneseLanguage = range(4)


class GeneralPreferences(Base):
    """`_entity` are the options on disk, which the Preferences dialog changes as well."""

    @property
    def defaultModelingOrientation(self):
        return int(self._entity.read()["sceneUpOptionId"])

    @defaultModelingOrientation.setter
    def defaultModelingOrientation(self, orientation):
        self._entity.write(self._entity.read() | {"sceneUpOptionId": str(orientation)})

    @property
    def userLanguage(self):
        return getattr(UserLanguages, self._entity.read()["userLanguage"])


class Preferences(Base):
    @property
    def generalPreferences(self):
        return GeneralPreferences(self._entity)
