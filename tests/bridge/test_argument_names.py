"""What handlers read of a verb's arguments stands in the catalogue: the router refuses all others.

A name that is listed for another verb only isn't found here; then that verb's own tests are refused.
"""

import json
import re
import unittest
from pathlib import Path

TOP = Path(__file__).resolve().parents[2]
SOURCES = {"bridge": "cpp", "eda-checks": "cpp", "lbr": "cpp", "fusion/board": "py", "fusion/schematic": "py"}

NAMES = r'(?:"\w+"(?:, )?)+'
READS = {
    "cpp": re.compile(rf'(?<![\w.])(?:\w+\.)?args_?(?:\[|, )("\w+"|\{{{NAMES}\}})'),
    "py": re.compile(rf'(?<![\w.])(?:\w+\.)?args(?:\.get\(|\[|, )({NAMES})'),
}
READS_AS_FLAG = re.compile(r"""args_?(?:\["(\w+)"\]\.is_(?:true|false)|\.get\("(\w+)"\) is (?:not )?(?:True|False))""")

LEFT_OUT = {
    *("drawingSheet", "eventCallbackUrl", "keep", "png"),  # which the program passes to steps of its own
    *("f3dUrn", "scale", "svg", "waitSeconds"),  # of verbs that no entry promises
    *("caller", "documentId"),  # which any verb may get, and any on a document
    "avoidPours",  # true, or names of nets
    "allowRestart",  # which only the JSON value true allows
    *("document", "list", "schematic"),  # no arguments: they stand behind `args` in other calls
}


class ArgumentNames(unittest.TestCase):
    def setUp(self):
        files = (TOP / "catalog").glob("*.json")
        verbs = [verb for file in files for verb in json.loads(file.read_text()).get("verbs", [])]
        self.listed = [pair for verb in verbs for pair in verb["input"].items()]
        self.code = {end: self.text_of(end) for end in READS}

    @staticmethod
    def text_of(end):
        folders = [folder for folder, its_end in SOURCES.items() if its_end == end]
        return "\n".join(file.read_text() for folder in folders for file in sorted((TOP / folder).rglob(f"*.{end}")))

    @staticmethod
    def of_callers(names):
        return {name for name in names - LEFT_OUT if not name.startswith("_")}

    def test_all_are_listed(self):
        found = [names for end, code in self.code.items() for names in READS[end].findall(code)]
        read = {name for names in found for name in re.findall(r"\w+", names)}
        self.assertGreater(len(read), 300)
        self.assertEqual(self.of_callers(read) - dict(self.listed).keys(), set())

    def test_flags_are_marked(self):
        """Else "false" in quotes would be handed on as it is."""
        read = {name for code in self.code.values() for pair in READS_AS_FLAG.findall(code) for name in pair if name}
        marked = {name for name, text in self.listed if text.startswith(("true", "false", "the same as"))}
        self.assertEqual(self.of_callers(read) - marked, set())


if __name__ == "__main__":
    unittest.main()
