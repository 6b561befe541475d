#pragma once

// Where a corner of one face lies within the edge of another, the two don't quite meet: rounding
// leaves gaps that the background shines through.

struct Object3D;

// Divides such edges at these corners, with the maps that the faces have there. Vertex keys must
// have been dropped.
void DivideEdgesAtCorners(Object3D& object);
