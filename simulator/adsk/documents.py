"""Documents and the products in them."""

from adsk.base import Base, Collection, session, wrap


class Product(Base):
    """The content of a document; here each document has exactly one."""

    @property
    def productType(self):
        return self._entity.product_type

    @property
    def parentDocument(self):
        return Document(self._entity)


class Products(Collection):
    def _items(self):
        return [Product(self._entity)]

    def itemByProductType(self, productType):
        return next((product for product in self if product.productType == productType), None)


class Document(Base):
    @property
    def isValid(self):
        return self._entity in session().documents

    @property
    def name(self):
        return self._entity.name

    @property
    def isActive(self):
        return self._entity is session().active

    @property
    def isModified(self):
        return self._entity.modified

    @property
    def isSaved(self):
        return self._entity.cloud_file is not None

    @property
    def isVisible(self):
        return True

    @property
    def products(self):
        return Products(self._entity)

    def activate(self):
        session().activate(self._entity)
        return True

    def close(self, saveChanges):
        return session().close(self._entity, saveChanges)


class Documents(Collection):
    def _items(self):
        return [Document(document) for document in self._entity.documents]

    def add(self, documentType, visible=True, options=None):
        return wrap(Document, self._entity.new_design())
