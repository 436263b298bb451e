"""What is typed into Fusion's electronics editors: their command language, in millimetres."""

from open_design import Refused


def quoted(text):
    """One word of a command, whatever it holds."""
    text = str(text)
    if any(ord(letter) < 32 for letter in text):  # a line break would start a new command
        raise Refused("bad_args", f"{text!r} has a line break or another control character, which no command can take")
    return "'" + text.replace("'", "''") + "'"


def at_point(point):
    return f"({point[0]:.4f}mm {point[1]:.4f}mm)"


def at_points(points):
    return " ".join(map(at_point, points))


def confirmed(answer, command):
    """The command with "YES" or "NO" to what Fusion asks. SET CONFIRM only holds for its own line."""
    return f"SET CONFIRM {answer}; {command}; SET CONFIRM OFF;"


def straight(command):
    """A command that draws lines, without the corners that Fusion else puts into slanted ones."""
    return f"SET WIRE_BEND 2; {command}; SET WIRE_BEND 0"


def type_line(app, line):
    return app.executeTextCommand(f"Electron.run {line}")
