"""Arguments that callers use are listed in the entry of their verb: the router ignores all others, or refuses them."""

import json
import re
import unittest
from pathlib import Path

TOP = Path(__file__).resolve().parents[2]
SOURCES = {"bridge": "cpp", "eda-checks": "cpp", "lbr": "cpp", "fusion/board": "py", "fusion/schematic": "py"}

READS_AS_FLAG = re.compile(r"""args_?(?:\["(\w+)"\]\.is_(?:true|false)|\.get\("(\w+)"\) is (?:not )?(?:True|False))""")

LEFT_OUT = {
    *("eventCallbackUrl", "onlyOnPads", "png", "svg"),  # which the program passes to steps of its own
    "avoidPours",  # true, or names of nets
    "allowRestart",  # which only the JSON value true allows
}


class ArgumentNames(unittest.TestCase):
    def setUp(self):
        files = (TOP / "catalog").glob("*.json")
        verbs = [verb for file in files for verb in json.loads(file.read_text()).get("verbs", [])]
        self.inputs = {verb["name"]: verb["input"] for verb in verbs}

    def test_each_verb_lists_its_own(self):
        used = json.loads(Path(__file__).with_name("arguments_of_verbs.json").read_text())
        for verb, names in used.items():
            with self.subTest(verb):
                self.assertEqual(set(names) - self.inputs[verb].keys(), set())

    def test_flags_are_marked(self):
        """Else "false" in quotes would be handed on as it is."""
        files = [file for folder, end in SOURCES.items() for file in (TOP / folder).rglob(f"*.{end}")]
        found = [pair for file in files for pair in READS_AS_FLAG.findall(file.read_text())]
        read = {name for pair in found for name in pair if name and not name.startswith("_")}
        listed = [argument for entry in self.inputs.values() for argument in entry.items()]
        marked = {name for name, about in listed if isinstance(about, dict)}
        self.assertEqual(read - LEFT_OUT - marked, set())


if __name__ == "__main__":
    unittest.main()
