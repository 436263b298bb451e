"""Reads and edits the schematic of the open electronics design.

handle(app, args, action) -> success, mutated, the schematic's name and revision, sheet, and what the action adds. The
modules imported here list their actions at their top. All take `expectDocument`; reads also `filePath`; what concerns
one sheet takes `sheet`; edits take `expectedRevision` and `dryRun`.

A Fusion schematic is one document with numbered sheets. Coordinates are in millimetres with y up.
"""

from contextlib import nullcontext

from argument_values import telling_ignored
from design_documents import half_to_change
from front_tab import bring_forward, in_front
from meant import handed_out, note_work, works_on
from open_design import asked_name
from open_documents import SCHEMATIC
from refusals import Refused
from rule_checks import erc_results
from sch_arguments import pick_sheet
from sch_batch import sch_batch
from sch_board_links import BOARD_LINKS
from sch_buses import BUS_EDITS
from sch_connections import CONNECTION_EDITS
from sch_design_edits import DESIGN_EDITS
from sch_design_reads import DESIGN_READS
from sch_engine import Edit, carry_out, refuse_file
from sch_label_edits import LABEL_EDITS
from sch_library_plan import PLAN_READS
from sch_part_edits import PART_EDITS
from sch_part_texts import PART_TEXT_EDITS
from sch_pin_pairs import PAIR_EDITS
from sch_placing import PLACING_EDITS
from sch_reading import sch_doc, sch_snapshot, sfail
from sch_regions import REGION_EDITS
from sch_sheet import Sheet
from sch_sheet_reads import SHEET_READS
from sch_spice import export_spice
from sch_swapping import SWAPPING_EDITS
from sch_views import sch_render, sch_zoom
from sch_wires import WIRE_EDITS
from verb_steps import used_document

EDITS = {
    **BUS_EDITS,
    **CONNECTION_EDITS,
    **DESIGN_EDITS,
    **LABEL_EDITS,
    **PAIR_EDITS,
    **PART_EDITS,
    **PART_TEXT_EDITS,
    **PLACING_EDITS,
    **REGION_EDITS,
    **SWAPPING_EDITS,
    **WIRE_EDITS,
}
VIEWS = {**BOARD_LINKS, "export_spice": export_spice, "sch_render": sch_render, "sch_zoom": sch_zoom}
SCHEMATIC_READS = DESIGN_READS | PLAN_READS


@telling_ignored
def handle(app, args, action):
    try:
        if args.get("filePath"):
            return _act(app, args, action)
        document = sch_doc(app, args)
        if action == "export_spice":
            handed_out(app, args, document)
        stays, changes = args.get("stay") is True, _changes(action, args)
        if stays or changes:
            half_to_change(app, used_document(app), SCHEMATIC)  # refuses another version's
        if stays:
            bring_forward(app, document)
            note_work(app, document)
        with works_on(app, document, asked_name(args)) if changes else nullcontext(), in_front(app, document):
            return _act(app, args, action)
    except Refused as refused:
        return refused.answer


def _act(app, args, action):
    if action in EDITS:
        if not _only_lists(action, args):
            refuse_file(args)
        return carry_out(Edit(app, args), EDITS[action])
    if action == "sch_batch":
        return sch_batch(app, args, EDITS)
    if action == "sch_batch_erc":  # the program asks for it before and after a batch
        return erc_results(app, sch_doc(app, args))
    if action in VIEWS:
        return VIEWS[action](app, args)
    return _read(app, args, action)


def _changes(action, args):
    if action == "sch_fix_connectivity":
        return args.get("dryRun") is False
    is_edit = action in ("sch_batch", "sch_batch_erc") or action in EDITS  # no check runs before a batch is refused
    return is_edit and not _only_lists(action, args) and args.get("dryRun") is not True


def _only_lists(action, args):
    return action == "variants" or (action == "doc_params" and not args.get("set"))


def _read(app, args, action):
    if action not in SHEET_READS and action not in SCHEMATIC_READS:
        sfail("unknown_action", f"No schematic verb {action}")
    design = sch_snapshot(app, args)
    number = None
    if action in SHEET_READS:
        number = pick_sheet(design.sheets, args)
        found = SHEET_READS[action](design, Sheet(design, number), args)
    else:
        found = SCHEMATIC_READS[action](design, args)
    return {
        "success": True,
        "mutated": False,
        **design.keys,
        "sheet": number,
        "sheetCount": len(design.sheets),
        **found,
    }
