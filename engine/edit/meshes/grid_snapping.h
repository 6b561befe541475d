#pragma once

// Draws the vertices of a mesh onto a grid, so that its open edges meet.

struct Object3D;

// The grid is as fine as the edges are on average along their shortest way. Each vertex of an open
// edge meets the nearest one. The faces that turned over, doubled or lost an edge are selected.
// Sorts the mesh. False: all edges run along an axis.
bool SnapMeshToEdgeGrid(Object3D& object);
