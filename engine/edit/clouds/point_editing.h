#pragma once

// Operations on the points of the current world object: a cloud, or the vertices of a mesh. None of
// them works on a multiple selection.

#include "engine/edit/core/edit.h"

// ---- Normals

Outcome ResetCloudNormals(Edit& edit); // to (0, 0, 0)
// Long work, from the nearest points. They point out of the surface as it is seen.
Outcome EstimateCloudNormals(Edit& edit);
// Of the selected points, or of all when there are none.
Outcome InvertCloudNormals(Edit& edit);
// Long work. Turns normals that oppose those around them.
Outcome CorrectCloudNormals(Edit& edit);

// Compares normals with a surface that is made of the cloud.
struct CloudMeshing {
    int quality = 1;         // 1 or 2
    bool fromPoints = false; // triangles between them, instead of the surface of their volume
};
// Long work. Turns those that oppose it, and makes it again, four times.
Outcome CorrectNormalsByMeshing(Edit& edit, const CloudMeshing& meshing);

// ---- Selections. They add to what is selected; from then on vertices are.

// Points whose surroundings hold no more than so many, as strays do.
Outcome SelectSparsePoints(Edit& edit, int limit);
// Long work.
Outcome SelectOpposedNormals(Edit& edit);
Outcome SelectOpposedNormalsByMeshing(Edit& edit, const CloudMeshing& meshing);

// ---- Points

Outcome DeleteSelectedPoints(Edit& edit); // never all
// The first vertex stands there from now on, in the world's coordinates.
Outcome AddPointZero(Edit& edit, const Vec3& place);
