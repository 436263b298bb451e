"""Lists what is placed in the open electronics design.

handle(app, {entity, fields, limit, documentName or expectDocument (else the design in front)}) -> items, total
  entity "Instance": the symbols on the schematic's sheets; "Element": the parts on the board
  fields: which of name, value, x, y, xMm and yMm (the same), rotation, library, package and, for the schematic,
    product, sheet, gate, mirrored, for the board, side; all when absent. Millimetres and degrees.
"""

from argument_values import whole_number_in
from board_geometry import Placement
from eagle_copy import eagle_copy
from eagle_form import parse
from open_design import asked_design, told
from refusals import Refused
from sch_library import Lib

ENTITIES = {"instance": "schematic", "element": "board"}


def handle(app, args, action):
    try:
        kind = ENTITIES.get(str(args.get("entity")).lower())
        if not kind:
            raise Refused("bad_args", "entity is Instance (schematic) or Element (board)")
        limit = 1000 if args.get("limit") is None else whole_number_in(args["limit"])
        if limit is None:
            raise Refused("bad_args", f"limit is a whole number, not {args['limit']}")
        fields = args.get("fields")
        if fields and not (isinstance(fields, list) and all(isinstance(field, str) for field in fields)):
            raise Refused("bad_args", 'fields is a list of texts, such as ["name", "value"]')
        documents = asked_design(app, args)
        if kind not in documents:
            raise Refused(f"no_{kind}", f"The design has no {kind} open")
        drawing = parse(eagle_copy(app, documents[kind])).find("drawing")
    except Refused as refused:
        return refused.answer
    rows = list(instances(drawing) if kind == "schematic" else elements(drawing))
    unknown = [field for field in fields or [] if rows and field not in rows[0]]
    if unknown:
        error = f"The parts have no {', '.join(unknown)}: fields are {', '.join(rows[0])}"
        return Refused("bad_args", error).answer
    if fields:
        fields = list(dict.fromkeys([*fields, *(f"{field}Mm" for field in fields if field in ("x", "y"))]))
    items = [{field: row.get(field) for field in fields} if fields else row for row in rows[: max(limit, 0)]]
    return {"success": True, **told(documents[kind]), "items": items, "total": len(rows)}


def instances(drawing):
    lib = Lib(drawing.find("schematic"))
    for number, sheet in enumerate(drawing.findall("schematic/sheets/sheet"), 1):
        for instance in sheet.findall("instances/instance"):
            part = lib.parts[instance.get("part")]
            yield {
                **placement(instance),
                "name": part.get("name"),
                "value": lib.label(part),
                "library": part.get("library"),
                "package": lib.package(part),
                "product": lib.product_name(part),
                "sheet": number,
                "gate": instance.get("gate"),
                "mirrored": "M" in instance.get("rot", ""),
            }


def elements(drawing):
    for element in drawing.findall("board/elements/element"):
        yield {
            **placement(element),
            "name": element.get("name"),
            "value": element.get("value", ""),
            "library": element.get("library"),
            "package": element.get("package"),
            "side": "bottom" if "M" in element.get("rot", "") else "top",
        }


def placement(placed):
    place = Placement.of(placed)
    # The schematic's edits take x and y in mil: a row that is passed on to them has to tell its unit.
    return {"x": place.x, "y": place.y, "xMm": place.x, "yMm": place.y, "rotation": place.degrees}
