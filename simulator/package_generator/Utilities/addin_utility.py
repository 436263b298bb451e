"""Colours for bodies."""


def apply_rgb_appearance(app, design, body, red, green, blue, name):
    body._entity.colour = (red, green, blue)
