"""Autodesk's sign-in page in the browser of a user who is signed in at Google.

No script runs here. The program's scripts are calls of a function, "(...)(LABEL)": with a label they press what bears
it, without one they describe the page.
"""

import json

from desktop.browser import Page

PATH = "/as/authorize"
ACCOUNT = "alex@example.com"

# Step -> (address, what can be pressed there, and the step to which that leads)
_STEPS = {
    "method": (None, {"Continue with Google": "account", "Continue with Apple": "method", "Next": "password"}),
    "account": ("https://accounts.google.com/chooser", {ACCOUNT: "signed in"}),
    "password": (None, {}),
    "signed in": (None, {"Open Product": "done"}),
    "done": (None, {}),
}
_CONTROLS = [
    {"name": "Address and search bar", "role": "Edit", "value": "signin.autodesk.com/as/authorize"},
    {"name": "Email", "role": "Edit", "automationId": "userName"},
    {"name": "Next", "role": "Button"},
]


class SigninPage(Page):
    def __init__(self, url, hand_over):
        """`hand_over` is called when the user's login goes back to Fusion."""
        super().__init__(url, "Sign in - Autodesk", controls=_CONTROLS)
        self._hand_over = hand_over
        self._step = "method"

    def evaluate(self, expression):
        _, call, argument = expression.rpartition(")(")
        if not call:
            return json.dumps({"u": self._address, "b": self._text})
        argument = argument.removesuffix(")")
        return {"clicked": self.press(json.loads(argument))} if argument else self._description()

    def press(self, text):
        for label, step in self._buttons.items():
            if text.lower() in label.lower():
                self._step = step
                if step == "done":
                    self._hand_over()
                return True
        return False

    @property
    def _address(self):
        return _STEPS[self._step][0] or self.url

    @property
    def _buttons(self):
        return _STEPS[self._step][1]

    @property
    def _text(self):
        return "You're signed in" if self._step in ("signed in", "done") else "Sign in"

    def _description(self):
        prefix = "continue with "
        labels = [label.lower() for label in self._buttons]
        return {
            "url": self._address,
            "title": self.title,
            "methods": [label.removeprefix(prefix) for label in labels if label.startswith(prefix)],
            "accounts": [label for label in labels if "@" in label],
            "hasPassword": self._step == "password",
            "hasEmail": self._step == "method",
            "openProduct": "open product" in labels,
            "signedIn": self._text != "Sign in",
        }
