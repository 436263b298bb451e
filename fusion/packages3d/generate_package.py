"""Makes a package's body with Fusion's own package generator, marks it, and exports it as a STEP file.

handle(app, args, action) -> type, bodies [{name, vol}], etched, stepPath, manifest, manifestPath, epgDir, doc
  type          a module of the generator
  params        its parameters, lengths in cm; `warnings` names those that the module doesn't seem to know
  etch          the marking; etchStyle "engraved" cuts it in, any other raises it by etchDepthCm
  etchHeightMm  the height of its letters; without it they fill the body
  outputStep    where the STEP file goes; its manifest lies beside it

The new design stays open in Fusion. Lengths are in cm, as in Fusion.
"""

import contextlib
import glob
import importlib
import json
import os
import sys
import types

import adsk.core
import adsk.fusion

from output_files import written_whole
from package_marking import mark

_ADDIN = ("Autodesk", "webdeploy", "production", "*", "Api", "InternalAddins", "ElectronicsPackageGenerator")
_REFRESH = (
    "To re-mark (e.g. add a variant on line 2): call fusion_generate_package again with the SAME type+paramsCm "
    "(unitsCm:true) and the new multi-line etch text (join lines with a newline). The generator is deterministic, so "
    "geometry and placement reproduce exactly; this manifest carries the boxes/height the last run chose "
    "for comparison."
)


def handle(app, args, action):
    if min(args["etchDepthCm"], args["etchHeightMm"] or 0) < 0:
        return {"success": False, "errorCode": "bad_args", "error": "etchDepthMm and etchHeightMm are lengths above 0"}
    generator = _find_generator()
    with _importable(generator):
        return _make(app, args, generator)


def _make(app, args, generator):
    family = importlib.import_module(f"ElectronicsPackageGenerator.Scripts3d.{args['type']}")
    warnings = _warnings(family, args)
    document = app.documents.add(adsk.core.DocumentTypes.FusionDesignDocumentType)
    try:
        made = {**_generate(app, document, args, family), "epgDir": generator, "doc": document.name}
        marking = made["manifest"]["marking"]
        if marking and not marking["fits"]:
            warnings.append("Even in its smallest letters the marking is too large for the body's top: shorten `etch`.")
        return {**made, "warnings": warnings} if warnings else made
    except Exception:
        document.close(False)  # Half a package is of no use to the user.
        raise


def _find_generator():
    """The newest, when several builds of Fusion lie there."""
    roots = [os.environ.get(name) for name in ("ProgramFiles", "ProgramFiles(x86)", "ProgramW6432", "LOCALAPPDATA")]
    found = [folder for root in roots if root for folder in glob.glob(os.path.join(glob.escape(root), *_ADDIN))]
    if not found:
        raise RuntimeError("EPG_NOT_FOUND: ElectronicsPackageGenerator not present in this Fusion install")
    return max(found, key=os.path.getmtime)


@contextlib.contextmanager
def _importable(generator):
    """For the length of the block: Fusion's Python is shared, and an add-in of Fusion's loads its own modules."""
    folder, package = os.path.split(generator)
    before = set(sys.modules)
    sys.path.insert(0, folder)
    try:
        yield
    finally:
        sys.path.remove(folder)
        for name in set(sys.modules) - before:
            if name.split(".")[0] == package:
                del sys.modules[name]


def _warnings(family, args):
    """The generator ignores parameters that it doesn't know, and takes its own sizes."""
    try:
        known = _words_of(family)
    except Exception:  # its code can't be read back
        return []
    return [
        f"The family {args['type']} seems to have no parameter {name}: what is missing takes the generator's default. "
        "Small and capital letters differ, as in soic {A, A1, b, D, E, E1, e, L, DPins}."
        for name in args["params"]
        if name not in known
    ]


def _words_of(family):
    """All names and texts in the code of a family, and of the generator's modules that it uses.

    The generator lists no parameters, but what its code never mentions it can't read.
    """
    package = family.__name__.split(".")[0] + "."
    words, modules = set(), [family]
    for module in modules:  # the list grows meanwhile
        _add_words(module.__spec__.loader.get_code(module.__name__), words)
        for value in vars(module).values():
            used = value if isinstance(value, types.ModuleType) else sys.modules.get(getattr(value, "__module__", None))
            if used and used.__name__.startswith(package) and used not in modules:
                modules.append(used)
    return words


def _add_words(constant, words):
    if isinstance(constant, str):
        words.add(constant)
    elif isinstance(constant, (tuple, frozenset)):
        for part in constant:
            _add_words(part, words)
    elif isinstance(constant, types.CodeType):
        words.update(constant.co_names, constant.co_varnames)
        _add_words(constant.co_consts, words)


def _generate(app, document, args, family):
    design = adsk.fusion.Design.cast(document.products.item(0))
    family.runWithInput(args["params"], design)
    bodies = [{"name": body.name, "vol": round(body.volume, 6)} for body in design.rootComponent.bRepBodies]
    marking = mark(app, design, args) if args["etch"] else None
    step = args["outputStep"] or None
    if step:
        _export(design, step)
    manifest = _manifest(args, bodies, marking)
    manifest_path = f"{step}.manifest.json" if step else None
    if manifest_path:
        with written_whole(manifest_path) as written, open(written, "w", encoding="utf-8") as file:
            json.dump(manifest, file, indent=2)
    _look_from_above(app)
    return {
        "type": args["type"],
        "bodies": bodies,
        "etched": args["etch"] or None,
        "stepPath": step,
        "manifest": manifest,
        "manifestPath": manifest_path,
    }


def _export(design, path):
    manager = design.exportManager
    try:
        with written_whole(path) as written:
            manager.execute(manager.createSTEPExportOptions(written))
    except FileNotFoundError:
        raise RuntimeError(f"Fusion did not write the STEP file {path}") from None


def _manifest(args, bodies, marking):
    text = args["etch"]
    if marking:
        marking = {"text": text, "style": args["etchStyle"], "depthMm": args["etchDepthCm"] * 10, **marking}
    again = {"type": args["type"], "unitsCm": True, "params": "paramsCm from this file"}
    return {
        "schema": "zurn-fusion-generate-package/1",
        "bridgeVersion": args["bridgeVersion"],
        "type": args["type"],
        "paramsCm": args["params"],
        "paramsNote": "paramsCm are EPG-native cm (mm inputs were /10)",
        "marking": marking,
        "bodies": bodies,
        "outputs": {"step": args["outputStep"] or None},
        "refresh": {"howTo": _REFRESH, "example": {**again, "etch": f"{text or 'MPN'}\nVARIANT"}},
    }


def _look_from_above(app):
    view = app.activeViewport
    camera = view.camera
    camera.isSmoothTransition = False
    camera.target = adsk.core.Point3D.create(0, 0, 0)
    camera.eye = adsk.core.Point3D.create(0.25, -0.35, 0.45)
    camera.upVector = adsk.core.Vector3D.create(0, 0, 1)
    camera.isFitView = True
    view.camera = camera
    view.refresh()
