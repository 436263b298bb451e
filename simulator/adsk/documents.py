"""Documents and the products in them."""

from adsk.base import Base, Collection, member, session, wrap
from adsk.data import NAME_TAKEN, DataFile, UploadingDataFile


class DocumentTypes:
    FusionDesignDocumentType = 0


class Product(Base):
    """What a document holds; here each has exactly one. `_entity` is the open document."""

    kinds = {}  # the classes for products that can do more, by their type

    productType = member("product_type")

    @staticmethod
    def of(document):
        return wrap(Product.kinds.get(document and document.product_type, Product), document)

    @property
    def parentDocument(self):
        return Document(self._entity)


class Products(Collection):
    def _items(self):
        return [Product.of(self._entity)]

    def itemByProductType(self, productType):
        return self._find("productType", productType)


class Document(Base):
    isModified = member("modified")
    isVisible = member("visible")

    def __getattribute__(self, name):
        """Of a closed document, only isValid can be asked."""
        if name[0] != "_" and name != "isValid" and not self.isValid:
            raise RuntimeError("3 : object is invalid")
        return super().__getattribute__(name)

    @property
    def isValid(self):
        return self._entity in session().documents

    @property
    def name(self):
        """A saved one's ends in its version."""
        return self._entity.title().rstrip("*")

    @name.setter
    def name(self, name):
        if self.isSaved:
            raise RuntimeError("3 : The name of a saved document is that of its file.")
        self._entity.name = name
        session().show_title()

    @property
    def isActive(self):
        return self._entity is session().active

    @property
    def isSaved(self):
        return self._entity.cloud_file is not None

    @property
    def products(self):
        return Products(self._entity)

    @property
    def dataFile(self):
        """The version that is open. Raises when the document was never saved."""
        if not self.isSaved:
            raise RuntimeError("3 : The document has no data file.")
        is_new = self._entity.version == 1 and self._entity.is_uploading()
        return (UploadingDataFile if is_new else DataFile)(self._entity.cloud_file, self._entity.version)

    def activate(self):
        session().activate(self._entity)
        return True

    def save(self, description):
        session().save(self._entity, description)
        return True

    def saveAs(self, name, dataFolder, description, tag):
        """Raises for a 3D design whose name is taken in that folder."""
        document, folder = self._entity, dataFolder._entity
        if document.model and folder.file(name, document.extension) and not document.is_file(name, folder):
            raise RuntimeError(NAME_TAKEN)
        session().save_as(document, name, folder, description)
        return True

    def close(self, saveChanges):
        """With `saveChanges` the user is asked about changes, as when he closes the document; else they are lost."""
        if saveChanges:
            return session().close_as_user(self._entity)
        session().close(self._entity)
        return True


class Documents(Collection):
    def _items(self):
        return [Document(document) for document in self._entity.documents]

    def add(self, documentType, visible=True, options=None):
        return wrap(Document, self._entity.new_design(visible))

    def open(self, dataFile, visible=True):
        return Document(self._entity.open_cloud_file(dataFile._entity, visible))
