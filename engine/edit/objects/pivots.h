#pragma once
// Gives objects another origin or no rotation, while their shapes stay where they are in the world.

#include "engine/edit/core/edit.h"

struct SceneRecord;

enum class Centre {
    Mean,          // of the vertices
    Box,           // the middle of their box
    HorizontalBox, // the same at the height that the origin has
    BoxBottom,
    BoxTop
};

// Of all vertices of the objects, in the world; nothing: they have none.
std::optional<Vec3> CommonCentre(SceneRecord& scene, const std::vector<ObjectRef>& objects,
                                 Centre centre);

enum class Pivot {
    Apply,         // the mean vertex; objects with keys or a skeleton keep their position
    ApplyRotation, // the position stays
    Origin,        // of the world; asks first if details would get lost there
    Ground,        // the lowest vertex's height; the rotation stays
    Top,
    // In their modes, of the selected vertices; from the menu the last two also of the selected
    // faces. Keywords take all vertices for the last two.
    Center,
    Bound,
    BoundHorizontal
};

// Of each target. Keywords leave the selected faces of objects that they centre.
Outcome SetPivots(Edit& edit, Pivot pivot, bool fromMenu = false);

// All marked objects get the same origin: their centre, or the position of the current one.
Outcome SetSamePivot(Edit& edit, Centre centre, bool atCurrent = false);

// The selected vertices' middle becomes the origin of the current object. Unless it stays in place,
// the shape moves there.
Outcome RecenterOnVertices(Edit& edit, bool staysInPlace);

// The targets are turned into the axes of their own boxes, the longest along x.
Outcome ReorientToPrincipalAxes(Edit& edit);
