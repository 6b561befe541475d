#pragma once

// Prepares the copy of an object that stands for it in collision tests.

#include <memory>

struct CollisionCellGrid;
struct Object3D;

// Puts the object in the world and gives each face the radius of the sphere around its middle (in
// faceRadius), its box (CollisionBox) and its share of the edges (OwnsEdge): an edge belongs to the
// first of the faces that run along it one way. Overwrites the faces' maps and neighbours.
void ComputeFaceBoundingSpheres(Object3D& object);

// Divides the object's box into at most 4 cells along each axis, n along the longest, and notes the
// cell of each vertex (group) and face. The sphere of a cell holds its vertices and the halves of
// their edges, so that a plane through an edge meets the sphere at one of its ends.
std::unique_ptr<CollisionCellGrid> BuildCollisionCells(Object3D& object, int n);
