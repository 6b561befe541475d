#pragma once

// Which faces touch which.

#include "engine/mesh/object3d.h"

// Sets each face's neighbour slots to the faces that share the two vertices of an edge, whatever
// their direction; the lowest number wins. -1: open.
void BuildFaceNeighbours(Object3D& object);
