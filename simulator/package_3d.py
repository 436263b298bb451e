"""Fusion's generator of 3D packages: a design on a library's footprint, bound to it when the user saves."""

from xml.etree.ElementTree import SubElement

import board_in_3d
import solids
from documents import OpenDocument
from editor.command_line import CommandError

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
    footprint = solids.Component("Footprint")
    footprint.bodies += board_in_3d.body_of_package(package, height=0.0035)
    document.model.place(footprint)
    document.library_of_package = library
    document.modified = True
    session.add(document, beside=library)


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
            technologies = device.find("technologies")
            if technologies is not None:  # EAGLE wants them last.
                device.remove(technologies)
                device.append(technologies)
