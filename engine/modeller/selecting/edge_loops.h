#pragma once

// Closed rows of edges, such as the rings of a cylinder.

#include <vector>

struct Object3D;

// Of the loops through a vertex, by their planes in the world.
enum class LoopPlane {
    Level,  // the most level one
    Upright // the most upright one, unless all are nearly level
};

// Adds the vertices of the loop through this vertex to the selection; false: no row of edges comes
// back. Seams don't end it. Takes the calculated positions and normals.
bool SelectEdgeLoop(Object3D& object, int vertex, LoopPlane plane);
