#pragma once

// Vertices with the normals of faces, so that the edges between faces show.

#include "engine/mesh/object3d.h"

// A vertex of several faces gets the normal of the last one.
void FlattenNormals(Object3D& object);
