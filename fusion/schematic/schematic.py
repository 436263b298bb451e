"""Reads and edits the schematic of the open electronics design.

handle(app, args, action) -> success, mutated, the schematic's name and revision, sheet, and what the action adds. The
modules imported here list their actions at their top. All take `expectDocument`; reads also `filePath`; what concerns
one sheet takes `sheet`; edits take `expectedRevision` and `dryRun`.

A Fusion schematic is one document with numbered sheets. Coordinates are in millimetres with y up.
"""

from open_design import Refused
from sch_batch import sch_batch
from sch_buses import BUS_EDITS
from sch_connections import CONNECTION_EDITS
from sch_design_reads import DESIGN_READS
from sch_edit import carry_out
from sch_labels import LABEL_EDITS
from sch_reading import pick_sheet, sch_snapshot, sfail
from sch_regions import REGION_EDITS
from sch_sheet import Sheet
from sch_sheet_reads import SHEET_READS
from sch_wires import WIRE_EDITS

EDITS = WIRE_EDITS | CONNECTION_EDITS | BUS_EDITS | LABEL_EDITS | REGION_EDITS


def handle(app, args, action):
    try:
        if action in EDITS:
            return carry_out(app, args, EDITS[action])
        if action == "sch_batch":
            return sch_batch(app, args, EDITS)
        return _read(app, args, action)
    except Refused as refused:
        return refused.answer


def _read(app, args, action):
    if action not in SHEET_READS and action not in DESIGN_READS:
        sfail("unknown_action", f"No schematic verb {action}")
    design = sch_snapshot(app, args)
    number = None
    if action in SHEET_READS:
        number, element = pick_sheet(design.sheets, args)
        found = SHEET_READS[action](design, Sheet(design, number, element), args)
    else:
        found = DESIGN_READS[action](design, args)
    return {
        "success": True,
        "mutated": False,
        **design.keys,
        "sheet": number,
        "sheetCount": len(design.sheets),
        **found,
    }
