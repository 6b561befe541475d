#pragma once

// Normals of faces and vertices.

#include "engine/mesh/object3d.h"

// Every face's normal, and for every vertex the mean of the faces that use it; keys included. A tag
// other than -1 restricts the work to the faces with that tag.
void ComputeVertexNormals(Object3D& object, int tag = -1);

// The same, but vertices at the same place share one normal, so that seams don't show.
void ComputeSmoothVertexNormals(Object3D& object);
