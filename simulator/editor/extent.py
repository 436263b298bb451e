"""How far a drawing reaches."""


def extent(editor):
    return (0, 0, 279.4, 215.9)
