"""The design as a SPICE netlist, written by the editor's own exporter.

  export_spice   outputPath -> path, dialect, elements, unmapped, analyses, includes, sizeBytes
"""

import re

from front_tab import in_front
from open_design import told
from sch_files import export_file
from sch_reading import sch_doc


def export_spice(app, args):
    document = sch_doc(app, args)
    path = args["outputPath"]
    with in_front(app, document):
        problem = f"Fusion did not write the netlist {path}"
        export_file(app, "EXPORT SPICENETLIST {}", path, "export_failed", problem)
    with open(path, encoding="utf-8", errors="replace") as file:
        text = file.read()
    lines = [line.strip() for line in text.splitlines()]
    # A part without a mapping stands there as a remark, its name after a "_".
    unmapped = sorted({line.split()[0][1:] for line in lines if line.startswith("_")})
    return {
        "success": True,
        "mutated": False,
        **told(document),
        "path": path,
        "dialect": "ngspice",
        "elements": sum(line[:1] not in ("", "*", ".", "+", "_") for line in lines),
        "unmapped": unmapped,
        "analyses": [line for line in lines if re.match(r"\.(op|dc|ac|tran|noise|tf|pz|sens)\b", line, re.I)],
        "includes": [line for line in lines if re.match(r"\.(include|lib|model|subckt)\b", line, re.I)],
        "sizeBytes": len(text.encode("utf-8")),
        "_hint": "EAGLE writes parts with no SPICE mapping as comments starting with _ (unmapped): give them a model "
        "(Fusion's ngspice-simulation library, or MAPTOMODEL) before fusion_simulate."
        if unmapped
        else "Every part has a SPICE mapping: fusion_simulate runs it with Fusion's bundled ngspice.",
    }
