#pragma once

// Moves map coordinates between vertices and the corners of faces: operations on welded vertices
// keep them in the corners meanwhile.

#include "engine/mesh/object3d.h"

void CopyVertexMapsToFaces(Object3D& object);

// Gives the vertices the map coordinates of the corners. Where the corners at a vertex differ, each
// one that does not have the coordinates of the first gets a vertex of its own.
void SplitVerticesByFaceMaps(Object3D& object);
