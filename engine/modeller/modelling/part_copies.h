#pragma once

// Gives selected vertices and faces copies, or vertices of their own. Vertex keys come along, and
// the copies are what is selected afterwards.

#include <memory>

struct Object3D;

// ---- Vertices. False: none is selected, and nothing changes.

// Copies that no face uses.
bool DuplicateSelectedVertices(Object3D& object);
// Each face gets its own copy.
bool DispatchSelectedVertices(Object3D& object);
// Parts the object along the selected vertices. The faces on one side of the plane through them
// take the copies, and are selected. False also where no edge of a face is selected.
bool DoubleSelectedVertices(Object3D& object);

// ---- Faces. False: none is selected.

// The copies lie where the faces do.
bool DuplicateSelectedFaces(Object3D& object);
// Gives them backs: faces turned round on vertices of their own.
bool DoubleSelectedFaces(Object3D& object);
// Parts the faces whose corners are all selected from the others. False also if these are all.
bool DetachFullySelectedFaces(Object3D& object);

// ---- Others

// Takes out the faces with two or three open edges; false: there are none, or no others.
bool RemoveDanglingFaces(Object3D& object);

// New faces between the two rows of open edges whose ends are selected. Null: there aren't two. For
// rows that close see BridgeSelectedBorderLoops.
std::unique_ptr<Object3D> BridgeSelectedBorderChains(const Object3D& object);
