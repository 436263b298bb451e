"""Fusion's user interface as an add-in sees it: message boxes, palettes, events."""

from support import FusionTest, adsk


class Interface(FusionTest):
    def test_a_message_box_answers_the_button(self):
        ui = self.app.userInterface
        types = adsk.core.MessageBoxButtonTypes
        cases = [
            (types.YesNoCancelButtonType, "Yes", adsk.core.DialogResults.DialogYes),
            (types.OKCancelButtonType, "OK", adsk.core.DialogResults.DialogOK),
            (types.YesNoButtonType, "No", adsk.core.DialogResults.DialogNo),
        ]
        for buttons, pressed, result in cases:
            self.desk.answers = [pressed]
            self.assertEqual(ui.messageBox("Go on?", "Title", buttons), result)

    def test_a_palette_shows_what_is_sent_to_it(self):
        palettes = self.app.userInterface.palettes
        palette = palettes.add("p", "Progress", "page.html", False, True, True)
        palette.sendInfoToHTML("show", '{"title": "Working", "percent": 40, "note": null}')
        self.assertIsNone(self.desk.palette)
        palette.isVisible = True
        self.assertEqual(self.desk.palette, ["Working", "40"])
        with self.assertRaises(RuntimeError):
            palettes.add("p", "Again", "page.html", False, True, True)
        palettes.itemById("p").deleteMe()
        self.assertIsNone(palettes.itemById("p"))
        self.assertIsNone(self.desk.palette)

    def test_an_invisible_document_is_listed_but_has_no_tab(self):
        front = self.app.activeDocument
        hidden = self.app.documents.add(adsk.core.DocumentTypes.FusionDesignDocumentType, False)
        self.assertEqual([document.isVisible for document in self.app.documents], [True, False])
        self.assertEqual(self.app.activeDocument, front)
        front.close(False)
        self.assertNotIn(self.app.activeDocument, (front, hidden))

    def test_select_ends_the_command_that_the_user_is_in(self):
        ui = self.app.userInterface
        self.session.active_command = "SketchCreate"
        self.assertEqual(ui.activeCommand, "SketchCreate")
        ui.commandDefinitions.itemById("SelectCommand").execute()
        self.assertEqual(ui.activeCommand, "SelectCommand")

    def test_preferences_are_those_on_disk(self):
        orientations = adsk.core.DefaultModelingOrientations
        self.app.preferences.generalPreferences.defaultModelingOrientation = orientations.YUpModelingOrientation
        [options] = self.home.glob("roaming/Autodesk/Neutron Platform/Options/*/NGlobalOptions.xml")
        self.assertRegex(options.read_text(), 'sceneUpOptionId .*Value="0"')

    def test_an_event_reaches_its_handlers_on_the_main_thread_only(self):
        heard = []

        class Handler(adsk.core.CustomEventHandler):
            def notify(self, args):
                heard.append(args.additionalInfo)

        handler = Handler()
        event = self.app.registerCustomEvent("mine")
        self.assertIsNone(self.app.registerCustomEvent("mine"))
        event.add(handler)
        self.assertTrue(self.app.fireCustomEvent("mine", "1"))
        self.assertEqual(heard, [])
        self.session.main_thread.run_pending()
        event.remove(handler)
        self.app.fireCustomEvent("mine", "2")
        self.session.main_thread.run_pending()
        self.assertEqual(heard, ["1"])
        self.app.unregisterCustomEvent("mine")
        self.assertFalse(self.app.fireCustomEvent("mine", "3"))


if __name__ == "__main__":
    import unittest

    unittest.main()
