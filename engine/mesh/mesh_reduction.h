#pragma once

// Tidies meshes that were cut: fewer faces and vertices, and the same shape.

#include <memory>

struct JobControl;
struct Object3D;

// Numbers the connected parts from 1 in the faces' index, and clears their tags.
void LabelConnectedFaceGroups(Object3D& object);

// Merges close vertices and flat regions, again and again while that saves faces. Cancelled, it
// leaves some that could go.
std::unique_ptr<Object3D> ReduceObjectUntilStable(const Object3D& object,
                                                  const JobControl* control = nullptr);

// Merges vertices that are this close, in space and on the map, and whose faces have the same tag.
// Those of different tags only move together. Faces that lose a corner go; the others lose their
// marks and the maps of their corners.
std::unique_ptr<Object3D> WeldVerticesWithinGroups(const Object3D& object, float distance,
                                                   float mapDistance);

// Both, with the groups that LabelConnectedFaceGroups has numbered: edges between them stay hard.
std::unique_ptr<Object3D> ReduceAndWeldObject(const Object3D& object,
                                              const JobControl* control = nullptr);
