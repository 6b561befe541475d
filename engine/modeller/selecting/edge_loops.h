#pragma once

// Closed rows of edges, such as the rings of a cylinder.

#include <vector>

struct Object3D;

enum class LoopStart {
    Flat, // along the edge that stays most nearly at one height in the world
    Steep // along the one that rises or falls most
};

// Adds the vertices of the loop through this vertex to the selection; false: the row doesn't come
// back. Seams don't end it. Takes the calculated positions and normals.
bool SelectEdgeLoop(Object3D& object, int vertex, LoopStart start);
