"""Sets the default modelling orientation: handle(app, {modelingOrientation: "zup" or "yup"}) -> what it is then."""

import adsk.core


def handle(app, args, action):
    names = {
        "zup": adsk.core.DefaultModelingOrientations.ZUpModelingOrientation,
        "yup": adsk.core.DefaultModelingOrientations.YUpModelingOrientation,
    }
    general = app.preferences.generalPreferences
    wanted = names[args["modelingOrientation"]]
    mutated = general.defaultModelingOrientation != wanted
    general.defaultModelingOrientation = wanted
    if general.defaultModelingOrientation != wanted:
        return {"success": False, "errorCode": "readback_mismatch", "error": "Fusion did not take the orientation."}
    return {"success": True, "mutated": mutated, "modelingOrientation": args["modelingOrientation"]}
