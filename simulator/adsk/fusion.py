"""adsk.fusion: designs."""

from adsk.bodies import BRepBodies, BRepBody, BRepEdge, BRepEdges, BRepFace, BRepFaces
from adsk.design import Component, Components, Design, DesignTypes, Occurrence, OccurrenceList, Occurrences, Snapshots
from adsk.exports import (
    C3MFExportOptions, ExportManager, FusionArchiveExportOptions, STEPExportOptions, STLExportOptions,
)
from adsk.features import ExtrudeFeature, ExtrudeFeatureInput, ExtrudeFeatures, FeatureOperations, Features
from adsk.rendering import LocalRenderFuture, LocalRenderStates, RenderAspectRatios, RenderManager, Rendering
from adsk.sketches import (
    ConstructionPlane, HorizontalAlignments, Profile, Profiles, Sketch, SketchCurves, SketchLines, SketchText,
    SketchTextInput, SketchTexts, Sketches, VerticalAlignments,
)
from adsk.timeline import (
    FeatureHealthStates, FusionUnitsManager, ModelParameter, Parameter, ParameterList, Timeline, TimelineObject,
    UserParameter, UserParameters,
)
