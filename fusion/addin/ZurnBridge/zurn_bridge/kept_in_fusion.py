"""What the add-in and the modules that are sent to it remember together.

Such a module brings copies of some of the add-in's files along. What a copy keeps at its own top level, the others
never see.
"""

import sys
import types


def kept_in_fusion(name, **first):
    """The one record of that name in this Fusion. `first` is what it holds when nobody has asked for it before."""
    package = sys.modules.setdefault("zurn_velquin", types.ModuleType("zurn_velquin"))
    kept = vars(package).setdefault(name, types.SimpleNamespace())
    vars(kept).update({**first, **vars(kept)})  # an earlier add-in in this Fusion may not have known all of it
    return kept
