"""Shows which verbs mix up two designs of one name: behind each of a test's designs another one is open.

With ZURN_SIM_COMPANY=N in the environment, every design that a test opens gets such a namesake: changed, never saved,
and from another folder. The user goes to it after the first N steps of a verb, and back after N more. It is his own
work, so nobody may change, save or close it, nor order its board. Whoever does is written into COMPANY_FILE, and the
test fails, even if all else went as it should.

The file also tells when the program refused to choose between the two: a test that fails after that counts as skipped.
"""

import os
from collections import Counter
from pathlib import Path
from xml.etree.ElementTree import Element

import solids
from documents import OpenDocument
from editor.drawing import Drawing

COMPANY_FILE = "company.txt"  # in the user's local application data
_HARM = {"changed", "saved", "closed"}


class Company:
    """Without ZURN_SIM_COMPANY it does nothing."""

    def __init__(self, session):
        self._session = session
        self._steps_there = int(os.environ.get("ZURN_SIM_COMPANY") or 0)
        self._steps = Counter()  # how many steps each verb has made, by the id that the program gives its run
        self._step = ""  # the add-in command that runs
        self._left = None  # what was in front when the verb began
        if self._steps_there:
            session.listeners.append(self._hear)

    # What the user does

    def before_step(self, command, turn):
        """On any thread, before the add-in hears of a command. `turn` tells to which run of a verb it belongs."""
        if self._steps_there and self._session.started:
            self._session.main_thread.post(lambda: self._come_between(command, turn))

    def _come_between(self, command, turn):
        self._step = command
        steps = self._steps[turn["id"]] if turn else 0
        if turn:
            self._steps[turn["id"]] += 1
        if steps in (0, 2 * self._steps_there):
            self.come_back()
        if steps == 0:
            self._left = self._session.active
        self._open_namesakes()
        if steps == self._steps_there:
            self._go_to_namesake()

    def come_back(self):
        """To the tab in which the verb has found the user."""
        front = self._session.active
        tabs = [tab for tab in self._session.tabs() if not tab.is_namesake]
        own = [tab for tab in tabs if tab is self._left or tab.name == front.name]
        if front.is_namesake and own:  # the verb may have closed that tab
            own.sort(key=lambda tab: (tab is self._left, tab.product_type == front.product_type))
            self._session.activate(own[-1])

    def _go_to_namesake(self):
        front = self._session.active
        namesakes = [one for one in self._namesakes() if one.name == front.name]
        if namesakes and not front.is_namesake:
            self._session.activate(max(namesakes, key=lambda one: one.product_type == front.product_type))

    def _open_namesakes(self):
        front = self._session.active
        known = {(one.name, one.product_type) for one in self._namesakes()}
        for document in self._session.tabs():
            if _is_design(document) and (document.name, document.product_type) not in known:
                known.add((document.name, document.product_type))
                self._open_namesake(document)
        if self._session.active is not front:
            self._session.activate(front)

    def _open_namesake(self, document):
        drawing = document.drawing and Drawing(document.drawing.text().encode())
        namesake = OpenDocument(document.name, document.product_type, drawing)
        namesake.is_namesake = namesake.modified = True
        namesake.opened_from = Path("/another folder")
        if drawing:
            for part in (*drawing.content.iterfind("parts/part"), *drawing.content.iterfind("elements/element")):
                part.set("value", "another")
            drawing.content.insert(0, Element("description"))
        else:
            namesake.model.bodies.append(solids.Body("Another", (0, 0, 0), (1, 1, 1)))
        self._session.add(namesake)
        if drawing:
            self._watch_orders(namesake)

    def _namesakes(self):
        return [document for document in self._session.documents if document.is_namesake]

    # What others do

    def _watch_orders(self, namesake):
        run = namesake.editor.run

        def watched(line):
            if {"CAM", "MANUFACTURING"} & set(line.upper().split()):
                self._hear("ordered", namesake)
            return run(line)

        namesake.editor.run = watched

    def _hear(self, event, document):
        if document.is_namesake and event in _HARM | {"ordered"}:
            self._note(f"{self._step} {event} another {document.name} ({document.product_type})")

    def hear_answer(self, data):
        """What the add-in answers, or a part of it."""
        if self._steps_there and (b"ambiguous_document" in data or b"document_not_named" in data):
            self._note("refused")

    def _note(self, line):
        with Path(os.environ["LOCALAPPDATA"], COMPANY_FILE).open("a", encoding="utf-8") as file:
            file.write(line + "\n")


def _is_design(document):
    """One that somebody has opened or named: not Fusion's own empty one, nor the view that it makes of another."""
    if document.is_namesake or document.board or document.library_of_package:
        return False
    return bool(document.drawing or document.model) and not document.name.startswith("Untitled")
