#pragma once

// Where the map of a smooth surface begins anew, it has several vertices at one place, with one
// normal. Edits that compute the normals anew do so for each vertex by itself, and a hard edge
// would show there.

#include "engine/mesh/packed_mesh.h"

struct Object3D;

// What has to be known of a mesh before an edit.
struct FormerSurface {
    PackedArray<Vec3> positions, normals; // of its vertices
    int faceCount = 0;
};
FormerSurface RememberSurface(const Object3D& object);

// Like ComputeVertexNormals, for an object whose vertices have moved: vertices at one place that
// have one normal still get one again.
void ComputeNormalsKeepingSeams(Object3D& object);

// After the edit: vertices at one place that had one normal get one again, also in the keys. All
// others keep what they have, so that edges stay edges.
void KeepSeamsSmooth(Object3D& object, const FormerSurface& former);
