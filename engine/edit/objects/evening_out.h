#pragma once
// Evens out the current object, outside a multiple selection.
#include "engine/edit/core/edit.h"

// What fits or smooths terrains refuses closed bodies: their undersides would rise, too.
constexpr std::string_view noTerrainMessage =
    "You can only apply this operation to a terrain, which has open edges all round.";

// Pulls the vertices at the border of a terrain, or of its selected faces, towards the mean height
// around them and across the border, so that copies fit side by side.
Outcome MakeBordersFitAverage(Edit& edit);

// Pulls a terrain, or its selected faces, towards the mean height around each vertex.
Outcome SmoothVerticalMesh(Edit& edit);

// Vertices that nearly stand at one place come to stand there, and stay apart.
Outcome MakeFitToCloseVertices(Edit& edit);

// Of the workbench.
struct MergeSettings {
    float mergeDistance = 1;
};
// Faces with two edges shorter than the mergeDistance fall together, unless they lie at a border.
Outcome CollapseSmallFaces(Edit& edit);
