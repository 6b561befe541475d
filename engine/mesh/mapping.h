#pragma once

// Changes the vertices' map coordinates: those of the marked faces, or all when no face is marked.
// The tags of the faces and vertices that took part are left set (other than 0).

#include "engine/mesh/object3d.h"

void MapInvertU(Object3D& object); // u becomes 1 - u
void MapInvertV(Object3D& object);
