#pragma once

struct Object3D;

// Marks the face, and spreads over neighbours with the mark 0 whose normals are less than a right
// angle from that of the reference face.
void FloodMarkFacingSide(Object3D& object, int face, int reference, int mark);
