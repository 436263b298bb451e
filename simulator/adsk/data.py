"""adsk.core.Data: the hubs, projects, folders and files of the user's cloud."""

from adsk.base import Base, Collection, member, session, wrap

NAME_TAKEN = "3 : CB_NAE: Another object with the same name already exists in this container"


class _Placed(Base):
    """A hub, a project or a folder."""

    id = member("id")
    name = member("name")

    def __eq__(self, other):
        return type(self) is type(other) and self._entity == other._entity


class DataHub(_Placed):
    @property
    def dataProjects(self):
        return DataProjects(self._entity)


class DataProject(_Placed):
    @property
    def rootFolder(self):
        return DataFolder(self._entity)


class DataFolder(_Placed):
    """A project's root folder is the project itself on disk."""

    id = member("folder_id")

    @property
    def isRoot(self):
        return self._entity.depth() == 2

    @property
    def parentFolder(self):
        return None if self.isRoot else DataFolder(self._entity.parent)

    @property
    def parentProject(self):
        return DataProject(_project_of(self._entity))

    @property
    def dataFiles(self):
        return DataFiles(self._entity)

    @property
    def dataFolders(self):
        return DataFolders(self._entity)


class DataFile(Base):
    """A file at one of its versions: the latest, or the one that `number` tells."""

    id = member("id")
    name = member("name")
    fileExtension = member("extension")
    latestVersionNumber = member("version")

    def __init__(self, entity, number=None):
        super().__init__(entity)
        self._number = number or entity.version

    def __eq__(self, other):
        return isinstance(other, DataFile) and (self.id, self._number) == (other.id, other._number)

    @property
    def versionId(self):
        return self._entity.version_id(self._number)

    @property
    def description(self):
        return self._entity.record()["versions"][self._number - 1]["description"]

    @property
    def versionNumber(self):
        return self._number

    @property
    def versions(self):
        return DataFileVersions(self._entity)

    @property
    def dateCreated(self):
        return int(self._entity.record()["versions"][0]["at"])

    @property
    def dateModified(self):
        return int(self._entity.record()["versions"][self._number - 1]["at"])

    @property
    def parentFolder(self):
        return DataFolder(self._entity.parent)

    @property
    def parentProject(self):
        return DataProject(_project_of(self._entity.parent))

    @property
    def isComplete(self):
        return True

    def deleteMe(self):
        """Raises when the file is open, as Fusion does."""
        if any(document.cloud_file == self._entity for document in session().documents):
            raise RuntimeError("3 : The file is in use and can't be deleted.")
        self._entity.remove()
        return True


class UploadingDataFile(DataFile):
    """A file that is on its way up is known by the path of its copy on this machine."""

    @property
    def id(self):
        return session().local_copy(self._entity).as_posix()

    @property
    def isComplete(self):
        return False


class DataFileVersions(Collection):
    """The latest version first."""

    def _items(self):
        return [DataFile(self._entity, number) for number in range(self._entity.version, 0, -1)]


class DataFiles(Collection):
    def _items(self):
        return [DataFile(file) for file in self._entity.files()]


class _Places(Collection):
    kind = None

    def _items(self):
        return [self.kind(place) for place in self._entity.places()]

    def itemById(self, id):
        return self._find("id", id)


class DataFolders(_Places):
    kind = DataFolder

    def itemByName(self, name):
        return self._find("name", name)

    def add(self, name):
        """Raises when the name is taken, as Fusion does."""
        session().reach_cloud()
        if any(folder.name.casefold() == name.casefold() for folder in self):
            raise RuntimeError(NAME_TAKEN)
        return DataFolder(self._entity.make(name))


class DataProjects(_Places):
    kind = DataProject

    def add(self, name, purpose="", contributors=""):
        return DataProject(self._entity.make(name))


class DataHubs(_Places):
    kind = DataHub


class Data(Base):
    """The cloud as the data panel shows it: one hub and one project are active."""

    @property
    def dataHubs(self):
        return DataHubs(self._entity.reach_cloud())

    @property
    def activeHub(self):
        return DataHub(self._entity.active_project.parent)

    @property
    def dataProjects(self):
        """Those of the active hub."""
        return self.activeHub.dataProjects

    @property
    def activeProject(self):
        return DataProject(self._entity.active_project)

    @activeProject.setter
    def activeProject(self, project):
        self._entity.active_project = project._entity

    @property
    def activeFolder(self):
        return DataFolder(self._entity.active_project)

    def findFileById(self, id):
        """None when there is no such file."""
        return wrap(DataFile, self._entity.reach_cloud().find_file(id))


def _project_of(place):
    while place.depth() > 2:
        place = place.parent
    return place
