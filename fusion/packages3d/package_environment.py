"""Work in Fusion's generator of 3D packages, which has opened on a footprint.

handle(app, args, action), with `document`: the documentId of the generator's design. It comes forward for each action,
as the user may have gone to a design of his own.
  fit     shows the whole design
  attach  modelPath, orient, pads of the footprint, layersOff
          -> dims_mm, standing, layersError?, bodies, layersHidden; only standing for a model that can't belong there
  finish  -> finished; Fusion then asks whether to save
  mint    as attach, and: placement {translation, rotation} or None, name, nameAtOnce (not only when it is saved),
          task, workFolder, projectName, folderPath, defaultProjectId
          -> bodies, layersHidden, standing, pin1, placement
          once saved: path (the file's id), dims, savedTo?, renamedTo?, document (its name now)
          else: err, errorCode?, projErr?, projErr2?, createErr?; only standing and pin1 as for attach
  report  -> what mint has answered for that document, for a program that didn't wait so long; {} when it hasn't
"""

import contextlib

import adsk.fusion

import package_saving
import step_model
from front_tab import bring_forward
from kept_in_fusion import kept_in_fusion
from model_onto_pads import stand_on_pads
from open_documents import identified
from pin1_mark import find_mark

_reports = kept_in_fusion("package_reports", by_document={}).by_document


def handle(app, args, action):
    if action == "report":
        return _reports.get(args["document"], {})
    document = identified(app, args["document"])
    if not document:
        raise RuntimeError("the 3D package was closed before it was done")
    bring_forward(app, document)
    return {"fit": fit, "attach": attach, "finish": finish, "mint": mint}[action](app, args, document)


def fit(app, args, document):
    with contextlib.suppress(Exception):  # It is only for the picture.
        app.activeViewport.fit()
    return {}


def attach(app, args, document):
    design = _design(document)
    model = step_model.import_model(app, design, args["modelPath"])
    size, standing = step_model.extents(model), None
    if args["orient"]:
        standing = stand_on_pads(model, args["pads"])["standing"]
        if standing["status"] == "misfit":
            return {"standing": standing}
        step_model.keep_position(design)
    hidden = step_model.hide_layers(model, args["layersOff"])
    return {"dims_mm": step_model.in_mm(size), "standing": standing, **hidden}


def finish(app, args, document):
    command = app.userInterface.commandDefinitions.itemById("Package3DStop")
    return {"finished": bool(command and command.execute())}


def mint(app, args, document):
    design = _design(document)
    if args["nameAtOnce"]:
        # The footprint's name may as well be one of the user's documents'.
        with contextlib.suppress(Exception):
            document.name = args["name"]
    chip = step_model.import_model(app, design, args["modelPath"])
    size = step_model.extents(chip)
    position = _position(chip, args)
    standing = position["standing"]
    if standing and standing["status"] == "misfit":
        _reports[args["document"]] = position
        return position
    step_model.keep_position(design)
    fit(app, args, document)
    report = {**step_model.hide_layers(chip, args["layersOff"]), **position}
    try:
        package_saving.save(document, args["name"], package_saving.destination(app, args, report), report)
        report["path"] = package_saving.wait_for_cloud_id(document)
        report.update(dims=step_model.in_mm(size), document=document.name)
    except Exception as error:
        report["err"] = str(error)[:80]
    _reports[args["document"]] = report
    return report


def _design(document):
    design = adsk.fusion.Design.cast(document.products.item(0))
    if not design:
        raise RuntimeError(f"'{document.name}' is no 3D package")
    return design


def _position(chip, args):
    """By the maker's own transform, else by pins and pin-1 mark, else not at all -> standing, pin1, placement"""
    if placement := args["placement"]:
        placed = step_model.place(chip, placement["translation"], placement["rotation"])
        return {"standing": None, "pin1": _unturned(chip, "skipped_explicit_placement"), "placement": placed}
    if not args["orient"]:
        return {"standing": None, "pin1": _unturned(chip, "skipped_orient_false"), "placement": None}
    return {**stand_on_pads(chip, args["pads"]), "placement": None}


def _unturned(chip, status):
    mark = find_mark(chip)
    return {"pad1_mm": None, "mark_mm": step_model.in_mm(mark) if mark else None, "rotatedDeg": 0, "status": status}
