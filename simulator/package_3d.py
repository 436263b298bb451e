"""Fusion's generator of 3D packages: a design on a library's footprint, bound to it when the user saves."""

from xml.etree.ElementTree import SubElement

import board_in_3d
from documents import OpenDocument
from editor.command_line import CommandError
from editor.shapes import shapes_of_package

WORKSPACE_ID = "Package3DEnvironment"

_COPPER, _SILK = (200, 140, 60), (190, 190, 190)
_COPPER_CM = 0.0035
_SAVE_BUTTON = "QTApplication.QTFrameWindow.standardActions.SaveButton"


def create(session):
    """Opens the generator on the first package of the library in front."""
    library = session.active
    if library.product_type != "ElectronLibraryProductType":
        raise CommandError("Please run the command in library document")
    package = library.drawing.content.find("packages/package")
    if package is None:
        raise CommandError("The library has no footprint")
    document = OpenDocument(package.get("name"), "DesignProductType")
    document.model.footprint = [_flat(shape) for shape in shapes_of_package(package)]
    document.fit_view()
    document.workspace_id = WORKSPACE_ID
    document.library_of_package = library
    document.modified = True
    session.add(document, beside=library)


def _flat(shape):
    """Pads and lines are sketches: a package without a model has no body."""
    box = board_in_3d.box_over(shape.corners(), -_COPPER_CM, 0)
    box.colour = _COPPER if shape.layer in (1, 16, 17) else _SILK
    return box


def finish(session):
    """Asks whether to save the 3D package. Fusion goes on working meanwhile."""
    document = session.active
    if document.library_of_package is None:
        return
    controls = [{"name": "Save", "role": "Button", "automationId": _SAVE_BUTTON}, {"name": "Cancel", "role": "Button"}]

    def on_input(kind, detail):
        if kind not in ("click", "close"):
            return
        session.windows.close_dialog(dialog)
        if detail == "Save":
            session.main_thread.post(lambda: _save(session, document))

    dialog = session.windows.open_dialog("Save", controls, (560, 240), on_input)


def _save(session, document):
    library = document.library_of_package
    session.save_as(document, document.name, session.active_project)
    library.editor.apply(lambda: _bind(library.drawing.content, document.name, document.cloud_file.id))
    document.library_of_package = None
    document.workspace_id = None
    session.activate(library)


def _bind(library, package, urn):
    packages3d = library.find("packages3d")
    if packages3d is None:
        packages3d = SubElement(library, "packages3d")
        library.remove(packages3d)
        library.insert(list(library).index(library.find("packages")) + 1, packages3d)
    for old in [old for old in packages3d if old.get("name") == package]:
        packages3d.remove(old)
    bound = SubElement(packages3d, "package3d", name=package, urn="", wip_urn=urn, locally_modified="yes", type="model")
    SubElement(SubElement(bound, "packageinstances"), "packageinstance", name=package)
    for device in library.iterfind("devicesets/deviceset/devices/device"):
        if device.get("package") == package:
            for old in device.findall("package3dinstances"):
                device.remove(old)
            instances = SubElement(device, "package3dinstances")
            SubElement(instances, "package3dinstance", package3d_urn=urn)
            for attributes in device.findall("att_values") + device.findall("att_sets"):  # They stand last.
                device.remove(attributes)
                device.append(attributes)
