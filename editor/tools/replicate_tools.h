#pragma once

// Two tools of the panel "Modes": "Pigne" and "Bosse" make a dent or a thorn in the current object,
// once, and "Segment Pose" puts the replicate on the way between two clicked points.

#include "editor/tools/mouse_tools.h"

bool IsPullingThorns(const MousePass& pass);
PassGoes ApplyThornClick(MousePass& pass);

bool IsPosingSegments(const MousePass& pass);
PassGoes ApplySegmentClick(MousePass& pass);
// In every frame, after the view: where the next click acts, and where the second one of a segment
// would put the replicate.
void DrawReplicateTools(EditorProgram& program);
