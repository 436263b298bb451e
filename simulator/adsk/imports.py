"""Models from files."""

from adsk.base import Base, changed, session
from adsk.documents import Document


class ImportOptions(Base):
    def __init__(self, filename):
        super().__init__(self)
        self.filename = filename
        self.isViewFit = True


class STEPImportOptions(ImportOptions):
    pass


class ImportManager(Base):
    """Its imports raise RuntimeError for a file that Fusion can't read."""

    def createSTEPImportOptions(self, filename):
        return STEPImportOptions(filename)

    def createFusionArchiveImportOptions(self, filename):
        return ImportOptions(filename)

    # The simulated Fusion finds no solid in these.
    createIGESImportOptions = createSATImportOptions = createSMTImportOptions = createFusionArchiveImportOptions

    def importToTarget(self, importOptions, target):
        """Into a component."""
        target._entity.place(session().read_model(importOptions.filename))
        changed()
        if importOptions.isViewFit:
            session().active.fit_view()
        return True

    def importToNewDocument(self, importOptions):
        return Document(session().open_model(importOptions.filename))
