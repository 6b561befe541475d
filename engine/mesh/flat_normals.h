#pragma once

// Vertices with the normals of faces, so that the edges between faces show.

struct Object3D;

// A vertex of several faces gets the normal of the last one.
void FlattenNormals(Object3D& object);
