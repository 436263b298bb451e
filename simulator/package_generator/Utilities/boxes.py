"""What the simulated packages are made of."""

import solids


def add_box(design, name, low, high):
    if not all(a < b for a, b in zip(low, high)):
        raise RuntimeError(f"3 : The parameters leave no room for {name}.")
    design.rootComponent._entity.bodies.append(solids.Body(name, low, high))
