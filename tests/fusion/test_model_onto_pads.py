"""3D models that come onto their footprint, in a simulated Fusion."""

import math
import unittest

import surroundings  # noqa: F401
from support import FusionTest

import adsk.fusion
import solids
import step_model
from model_onto_pads import stand_on_pads


def box(x1, y1, z1, x2, y2, z2, rounds=()):
    """In mm. A round edge is (x, y, z, radius, whether it is a whole circle)."""
    rounds = [([length / 10 for length in centre], (0, 0, 1), radius / 10, whole) for *centre, radius, whole in rounds]
    return solids.Body("Body", [one / 10 for one in (x1, y1, z1)], [one / 10 for one in (x2, y2, z2)], rounds)


def pads(places, size, kind="smd", drill=None):
    rows = [{"number": str(number), "at": list(at)} for number, at in enumerate(places, 1)]
    return [{**row, "type": kind, "sizeMm": size, "drillMm": drill, "rotation": 0.0} for row in rows]


def chip_with_leads(width, length, places, lead):
    """A flat body round the origin, and leads that reach from 0 to 0.2 mm."""
    x, y = lead[0] / 2, lead[1] / 2
    return [box(-width / 2, -length / 2, 0.1, width / 2, length / 2, 1.2)] + [
        box(at_x - x, at_y - y, 0, at_x + x, at_y + y, 0.2) for at_x, at_y in places
    ]


# Five pins in a row, the first at the origin; they reach 3 mm into the board and 8.5 mm above it.
HEADER = [box(-1.27, -11.43, 0, 1.27, 1.27, 2.5)] + [
    box(-0.32, -2.54 * pin - 0.32, -3, 0.32, -2.54 * pin + 0.32, 8.5) for pin in range(5)
]
HEADER_PADS = pads([(0, -2.54 * pin) for pin in range(5)], [1.7, 1.7], "thru")
CENTRED_PADS = pads([(0, 5.08 - 2.54 * pin) for pin in range(5)], [1.7, 1.7], "thru")

LEADS = [(side * 2.7, side * (1.27 * pin - 1.905)) for side in (-1, 1) for pin in range(4)]
SOIC_PADS = pads(LEADS, [1.5, 0.6])
CORNERS = [(x * 1.75, y * 2.25, 1.75, 0.2, True) for x in (-1, 1) for y in (-1, 1)]  # the rounded edges of the body


def soic(*marks, whole=True):
    body = box(-1.95, -2.45, 0.15, 1.95, 2.45, 1.75, [*CORNERS, *((x, y, 1.75, 0.3, whole) for x, y in marks)])
    return [body] + [box(x - 0.3, y - 0.2, 0, x + 0.3, y + 0.2, 0.8) for x, y in LEADS]


UP, ON_EDGE, ON_SIDE = (), ("X", 1), ("Y", -1)  # how the model's file has it


class Standing(FusionTest):
    def report(self, bodies, footprint):
        return stand_on_pads(self.place(bodies), footprint)

    def place(self, bodies):
        root = solids.Component("part")
        root.bodies = bodies
        placed = adsk.fusion.Design.cast(self.app.activeProduct).rootComponent
        placed._entity.place(root)
        return placed.occurrences.item(placed.occurrences.count - 1)

    def stand(self, bodies, footprint, lying=UP):
        """The reports, and the model's box in mm."""
        model = self.place(bodies)
        if lying:
            step_model.turn(model, getattr(step_model, lying[0]), lying[1] * math.pi / 2)
        report = stand_on_pads(model, footprint)
        found = model.boundingBox
        corners = [*found.minPoint.asArray(), *found.maxPoint.asArray()]
        return report["standing"]["status"], report["pin1"], [round(length * 10, 3) + 0.0 for length in corners]

    def test_only_the_pins_say_how_a_model_stands(self):
        upright = [-1.27, -11.43, -3, 1.27, 1.27, 8.5]
        centred = [-1.27, -6.35, -3, 1.27, 6.35, 8.5]
        on_board = [-3, -2.45, 0, 3, 2.45, 1.75]
        turned_pads = pads([(-y, x) for x, y in LEADS], [0.6, 1.5])
        one_more = [*SOIC_PADS, *pads([(9, 9)], [1, 1])]
        chip = [box(-0.8, -0.4, 0, 0.8, 0.4, 0.45)]
        chip_pads = pads([(-0.75, 0), (0.75, 0)], [0.9, 0.95])
        # Its plastic lies on the board, too, and reaches beyond the pads on one side.
        socket = [box(2, -1, 0, 10, 3.5, 2), box(1.5, 0.5, 0, 2.5, 2.5, 1), box(9.5, 0.5, 0, 10.5, 2.5, 1)]
        socket += [box(x - 0.1, 3.5, 0, x + 0.1, 4.5, 0.2) for x in (4.5, 5.5, 6.5, 7.5)]
        socket_pads = pads([(-1.5, 1), (-0.5, 1), (0.5, 1), (1.5, 1)], [0.6, 1.6])
        socket_pads += pads([(-4, -1.5), (4, -1.5)], [1.2, 2.2])
        cases = [
            ("a socket, drawn elsewhere", socket, socket_pads, UP, "moved", [-4.5, -4, 0, 4.5, 1.5, 2]),
            ("a header is flat, and right", HEADER, HEADER_PADS, UP, "stands", upright),
            ("a header that lies on its side", HEADER, HEADER_PADS, ON_EDGE, "turned", upright),
            ("pin 1 is not the footprint's origin", HEADER, CENTRED_PADS, UP, "moved", centred),
            ("a chip with leads", soic(), SOIC_PADS, UP, "stands", on_board),
            ("on its long edge", soic(), SOIC_PADS, ON_EDGE, "turned", on_board),
            ("on its leads' tips", soic(), SOIC_PADS, ON_SIDE, "turned", on_board),
            ("on a footprint that is turned", soic(), turned_pads, UP, "turned", [-2.45, -3, 0, 2.45, 3, 1.75]),
            ("a resistor", chip, chip_pads, UP, "stands", [-0.8, -0.4, 0, 0.8, 0.4, 0.45]),
            ("a pad that the model hasn't got", soic(), one_more, ON_EDGE, "unclear", [-3, -1.75, -2.45, 3, 0, 2.45]),
            ("no known pads", HEADER, [], ON_EDGE, "unclear", [-1.27, -8.5, -11.43, 1.27, 3, 1.27]),
        ]
        for name, bodies, footprint, lying, status, corners in cases:
            with self.subTest(name):
                found, _, at = self.stand(bodies, footprint, lying)
                self.assertEqual((found, at), (status, corners))

    def test_the_best_way_wins_and_a_body_of_another_size_is_refused(self):
        """What a model becomes when it is laid on a footprint: its status, its size, and whether that was guessed."""
        crystal = [box(-1.6, -1.25, 0.05, 1.6, 1.25, 0.8)]
        crystal += [box(x - 0.5, y - 0.4, 0, x + 0.5, y + 0.4, 0.05) for x in (-1.1, 1.1) for y in (-0.85, 0.85)]
        crystal_pads = pads([(-1.1, -0.85), (1.1, -0.85), (1.1, 0.85), (-1.1, 0.85)], [1.4, 1.2])
        turned_pads = pads([(-0.85, -1.1), (0.85, -1.1), (0.85, 1.1), (-0.85, 1.1)], [1.2, 1.4])
        small_pads = pads([(x, y) for x in (-1.4, 1.4) for y in (-0.5, 0.5)] + [(0, 0)], [0.5, 0.3])
        chip = [box(-0.8, -0.4, 0, 0.8, 0.4, 0.45)]
        aside = [box(7.2, 7.6, 3, 8.8, 8.4, 3.45)]
        more_leads = [*soic(), *(box(x - 0.3, y - 0.2, 0, x + 0.3, y + 0.2, 0.8) for x, y in
                                 [(side * 2.7, y) for side in (-1, 1) for y in (-5.7, -4.4, -3.2, 3.2, 4.4, 5.7)])]
        cases = [
            ("four pads, as drawn", crystal, crystal_pads, "stands", [3.2, 2.5, 0.8]),
            ("four pads that are nearly square, a quarter turn off", crystal, turned_pads, "turned", [2.5, 3.2, 0.8]),
            ("a body of 81 mm over pads of 3 mm", [box(-40, -40, 0, 41, 41, 9)], small_pads, "misfit", [81, 81, 9]),
            ("a body that can't reach its pads", chip, SOIC_PADS, "misfit", [1.6, 0.8, 0.45]),
            ("a chip with more leads than pads", more_leads, SOIC_PADS, "unclear", [6, 11.8, 1.75]),
            ("aside of its place and above it", soic(), pads([(x + 8, y) for x, y in LEADS], [1.5, 0.6]), "moved",
             [6, 4.9, 1.75]),
            ("a chip without contacts, far away", aside, pads([(-0.75, 0), (0.75, 0)], [0.9, 0.95]), "unclear",
             [1.6, 0.8, 0.45]),
        ]
        for name, bodies, footprint, status, size in cases:
            with self.subTest(name):
                found, _, corners = self.stand(bodies, footprint)
                self.assertEqual((found, [round(corners[at + 3] - corners[at], 3) for at in range(3)]), (status, size))

    def test_leads_that_look_alike_have_a_pad_and_a_hole_each(self):
        def rows(x, pitch, count):
            return [(side * x, (at - (count - 1) / 2) * pitch) for side in (-1, 1) for at in range(count)]

        drilled = pads([(x * 2.29, y * 1.98) for x in range(5) for y in range(3)], [1.6, 1.6], "thru", 1.0)
        other_rows = [box(x * 2.29 - 0.15, y * 2.54 - 0.71, -3, x * 2.29 + 0.15, y * 2.54 - 0.41, 5)
                      for x in range(5) for y in range(3)]
        module = [*chip_with_leads(16, 18, rows(8, 1.27, 14), [1, 0.8]), box(-8, -9, 0, 8, 16, 1)]
        row = [pad["at"] for pad in HEADER_PADS]
        ends = [box(x - 0.05, -0.1, 0, x + 0.05, 0.1, 0.13) for x in (-0.15, 0.15)]
        smallest = [box(-0.1, -0.1, 0.01, 0.1, 0.1, 0.13), *ends]
        cases = [
            ("30 leads on their pads", chip_with_leads(6, 9.7, rows(3.7, 0.65, 15), [0.6, 0.2]),
             pads(rows(3.7, 0.65, 15), [1.5, 0.45]), "stands"),
            ("44 leads of a finer pitch", chip_with_leads(6, 11, rows(3.7, 0.5, 22), [0.6, 0.2]),
             pads(rows(3.7, 0.65, 15), [1.5, 0.45]), "unclear"),
            ("8 leads on pads of half their pitch", chip_with_leads(3.9, 4.9, rows(2.7, 1.27, 4), [0.6, 0.42]),
             pads(rows(2.7, 0.635, 4), [1.55, 0.6]), "unclear"),
            ("all leads beside the pads, and the body on them", chip_with_leads(10, 10, rows(5.6, 0.5, 16), [0.8, 0.2]),
             pads(rows(4.2, 0.65, 9), [1.5, 0.4]), "unclear"),
            ("a module that reaches far beyond its leads", module, pads(rows(8, 1.27, 14), [1.6, 0.9]), "stands"),
            ("pins that touch copper, and no hole", other_rows, drilled, "unclear"),
            ("pins for holes, on flat pads", HEADER, pads(row, [1.7, 1.7]), "unclear"),
            ("pins of 0.64 mm, and holes of 0.3 mm", HEADER, pads(row, [1.7, 1.7], "thru", 0.3), "unclear"),
            ("0.13 mm high", smallest, pads([(-0.25, 0), (0.25, 0)], [0.4, 0.3]), "stands"),
        ]
        for name, bodies, footprint, status in cases:
            with self.subTest(name):
                self.assertEqual(self.report(bodies, footprint)["standing"]["status"], status)

    def test_vias_in_a_pad_take_no_leads(self):
        thermal = pads([(0, 0)], [3, 3])
        vias = pads([(x, y) for x in (-1, 1) for y in (-1, 1)], [0.5, 0.5], "thru", 0.3)
        sunk = [box(-1.95, -2.45, -0.4, 1.95, 2.45, 0.5), box(-1.4, -1.4, -0.45, 1.4, 1.4, -0.25)]
        sunk += [box(x - 0.3, y - 0.2, -0.45, x + 0.3, y + 0.2, -0.25) for x, y in LEADS]
        for footprint in ([*SOIC_PADS, *thermal], [*SOIC_PADS, *thermal, *vias]):
            standing = self.report(sunk, footprint)["standing"]
            self.assertEqual(standing, {"status": "moved"})
        holes = pads([pad["at"] for pad in HEADER_PADS], [1.6, 1.6], "thru", 1)
        self.assertEqual(self.report(HEADER, [*holes, *pads([pad["at"] for pad in holes], [1.8, 1.8])])["standing"],
                         {"status": "stands"}, "holes for its leads, with flat pads round them")

    def test_says_when_it_has_guessed(self):
        def small(*marks):
            body = box(-0.5, -0.5, 0.01, 0.5, 0.5, 0.4, [(x, y, 0.4, 0.08, True) for x, y in marks])
            contacts = [box(x - 0.1, y - 0.1, 0, x + 0.1, y + 0.1, 0.1) for x in (-0.35, 0.35) for y in (-0.35, 0.35)]
            return [body, box(0.3, -0.5, 0.4, 0.5, 0.5, 0.6), *contacts]

        corners = pads([(-0.35, 0.35), (-0.35, -0.35), (0.35, -0.35), (0.35, 0.35)], [0.3, 0.3])
        body, _, *contacts = small()
        plain, bumps = [body, *contacts], [box(x - 0.1, -x - 0.1, 0.4, x + 0.1, 0.1 - x, 0.5) for x in (-0.3, 0.3)]
        steps = [box(-1.9, -2.4, 1.75, 0, 2.4, 2.5), box(0, -2.4, 1.75, 1.9, 2.4, 2)]
        cases = [
            ("nothing tells pin 1", small(), corners, True),
            ("a mark on a body of 0.4 mm3", small((-0.3, 0.3)), corners, False),
            ("bumps at both ends of a diagonal", [*plain, *bumps], corners, True),
            ("a square body without bumps", plain, corners, False),
            ("whichever way it stands, it looks the same", soic(), SOIC_PADS, False),
            ("one half is higher", [*soic(), *steps], SOIC_PADS, True),
        ]
        for name, bodies, footprint, guessed in cases:
            with self.subTest(name):
                self.assertEqual("guessed" in self.report(bodies, footprint)["standing"], guessed)

    def test_a_dimple_is_the_mark_and_a_rounded_edge_is_not(self):
        cases = [
            ("rounded edges alone", [], "no_mark_on_chip", 0),
            ("at pad 1", [(-1.4, 1.9)], "aligned", 0),
            ("at the corner across", [(1.4, -1.9)], "rotated", 180),
            ("at the corner beside it, where the leads allow no quarter turn", [(-1.4, -1.9)], "aligned", 0),
            ("one in each of two corners", [(-1.4, 1.9), (1.4, -1.9)], "no_mark_on_chip", 0),
            ("a corner of a body that is narrower at its top", [(1.4, -1.9)], "no_mark_on_chip", 0, False),
            ("written as two arcs", [(1.4, -1.9)] * 2, "rotated", 180, False),
        ]
        for name, marks, status, degrees, *whole in cases:
            with self.subTest(name):
                _, pin1, _ = self.stand(soic(*marks, whole=not whole), SOIC_PADS)
                self.assertEqual((pin1["status"], pin1["rotatedDeg"]), (status, degrees))


if __name__ == "__main__":
    unittest.main()
