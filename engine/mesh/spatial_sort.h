#pragma once

// Reorders meshes into 512 slices along the longest axis of their box, so that what lies close
// together in space stands close together in the arrays.

#include "engine/mesh/packed_mesh.h"

struct Object3D;

// Sorts faces, vertices and keys, and returns the size of the largest slice: vertices at one place
// then stand less than that far apart. Objects below 256 vertices, and those whose faces' centres
// lie in one plane across the axis, stay as they are: the result is their number of vertices.
// Leaves each face's centre on the axis in faceRadius. Neighbour slots have to be built anew.
int SortVerticesAlongLongestAxis(Object3D& object);

// The same, but returns a window for faces: how far apart those stand whose corners share a place.
int SortMeshAlongLongestAxis(Object3D& object);

// The order that the first of them gives, for those who leave the object as it is.
struct AxisOrder {
    PackedArray<int> faces, vertices; // old numbers in their new order; empty: all stay
    PackedArray<int> slices;          // where each of them starts among the vertices, and the end
    PackedArray<float> faceCentres;   // of the faces on the axis, in their old order
    int window = 0;
};
AxisOrder FindOrderAlongLongestAxis(const Object3D& object);
