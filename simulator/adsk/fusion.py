"""adsk.fusion: designs."""

from adsk.bodies import *
from adsk.design import *
from adsk.exports import *
from adsk.features import *
from adsk.rendering import *
from adsk.sketches import *
from adsk.timeline import *
