#pragma once

// Takes out of a mesh what no operation can work with. Keys follow their vertices, and tags, marks
// and selections stay.

#include <vector>

struct Object3D;

// Every corner of a face is one of the vertices.
bool AllCornersExist(const Object3D& object);

// A position, map coordinate, place or rotation is no number (NaN). Infinities are numbers.
bool HasInvalidGeometry(const Object3D& object);
// Vertices at such positions go with their faces; all other such values become 0. False: there was
// nothing to repair.
bool RemoveInvalidGeometry(Object3D& object);
// The same, but only if the object's place or rotation is no number, which is quick to see.
bool RepairInvalidObject(Object3D& object);

// Those with a negative corner, and the vertices that no other face uses.
void RemoveFacesWithMissingVertices(Object3D& object);
// Keeps these vertices, in this order, and the faces that lose no corner.
void KeepVertices(Object3D& object, const std::vector<int>& kept);
// Those that no face uses. A cloud of points, which has no faces, keeps all.
void RemoveUnusedVertices(Object3D& object);

// Moves each map coordinate of a vertex that lies outside 0 to 1 into this range, by whole numbers.
void ClampMappingCoordinates(Object3D& object);
