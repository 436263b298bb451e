"""Loads a library file into the open design.

Fusion's USE takes some files without an error, and its ADD then finds nothing in them: files with a byte-order mark,
with single quotes around attributes, or with several elements on a line. Those are rewritten first.
"""

import os
import re
import xml.etree.ElementTree as ElementTree

from editor_commands import quoted, type_line
from host_files import move_over, written_once

MARKUP = re.compile(
    r"""<!--.*?-->|<!\[CDATA\[.*?\]\]>|<[^<>"']*(?:"[^"]*"[^<>"']*|'[^']*'[^<>"']*)*>""", re.DOTALL
)


def use_library(app, path, removed=None):
    """Loads the file, rewritten in place when Fusion needs that; True when it was.

    It says the same then, but for 3D entries that nothing in the library uses: `removed` gets their names, and the file
    with them stays as a copy beside it. Raises RuntimeError for a file that may not be written.
    """
    with open(path, "rb") as file:
        data = file.read()
    rewrite = lbr_needs_rewrite(data)
    if rewrite:
        removed = [] if removed is None else removed
        rewritten = normalize_lbr(data, removed)
        if not same_content(data, rewritten):
            name = os.path.basename(path)
            raise RuntimeError(f"rewriting {name} for Fusion would change more than its formatting")
        if removed:
            written_once(f"{path}.bak", data)
        replace_file(path, rewritten)
    path = path.replace("\\", "/")
    type_line(app, f"USE {quoted(path)};")
    return rewrite


def lbr_needs_rewrite(data):
    """Whether Fusion's ADD would miss what is in the file; `data` is its bytes."""
    return normalize_lbr(data) != data


def normalize_lbr(data, removed=None):
    """The file in UTF-8 with double quotes, each element on a line of its own, and no 3D entry that nothing uses."""
    dead = dead_models(ElementTree.fromstring(data))
    if removed is not None:
        removed += [model.get("name") for model in dead.values()]
    text = decoded(data)
    written = []
    end = 0  # of the tag before
    model = -1  # the position of the last 3D entry
    is_dropped = False
    for markup in MARKUP.finditer(text):
        between, tag = text[end:markup.start()], markup[0]
        end = markup.end()
        if re.match(r"<package3d[\s/>]", tag):  # not <package3dinstance>
            model += 1
            is_dropped = model in dead
        if not is_dropped:
            begins_element = tag[1] not in "/!?"
            if begins_element and written and not between.strip() and "\n" not in between:
                between = "\n"
            written += [between, with_double_quotes(tag)]
        if tag.startswith("</package3d"):
            is_dropped = False
    return ("".join(written) + text[end:]).encode()


def decoded(data):
    """The file's text without a byte-order mark, and with a declaration that says UTF-8."""
    declared = re.match(rb"""<\?xml[^>]*encoding=["']([\w.-]+)""", data)
    if not declared or declared[1].lower() == b"utf-8":
        return data.decode("utf-8-sig")
    return data.decode(declared[1].decode()).replace(declared[1].decode(), "utf-8", 1)


def with_double_quotes(tag):
    def quoted(match):
        return match[0] if match[1] is None else '"' + match[1].replace('"', "&quot;") + '"'

    return tag if "'" not in tag or tag.startswith("<!") else re.sub(r"""\"[^"]*"|'([^']*)'""", quoted, tag)


def dead_models(root):
    """{position: element} of the 3D entries whose footprints are all missing and that no device uses."""
    packages = {package.get("name") for package in root.iter("package")}
    used = {instance.get("package3d_urn") for instance in root.iter("package3dinstance")} - {None}
    dead = {}
    for position, model in enumerate(root.iter("package3d")):
        footprints = {instance.get("name") for instance in model.iter("packageinstance")}
        if footprints and not footprints & packages and not {model.get("urn"), model.get("wip_urn")} & used:
            dead[position] = model
    return dead


def same_content(data, rewritten):
    before = ElementTree.fromstring(data)
    dead = list(dead_models(before).values())
    return content(before, dead) == content(ElementTree.fromstring(rewritten), [])


def content(element, without):
    """All that the element says, but for some of its descendants. Blanks between elements say nothing."""
    text = element.text or ""
    children = [(content(child, without), (child.tail or "").strip()) for child in element if child not in without]
    return element.tag, element.attrib, text if text.strip() else "", children


def replace_file(path, data):
    temporary = path + ".zurn-tmp"
    try:
        if not os.access(path, os.W_OK):
            raise PermissionError(f"{path} is read-only")
        with open(temporary, "wb") as file:
            file.write(data)
            file.flush()
            os.fsync(file.fileno())
        move_over(temporary, path)
    except OSError as error:
        if os.path.isfile(temporary):
            os.remove(temporary)
        raise RuntimeError(f"library_not_writable: {error}") from None
