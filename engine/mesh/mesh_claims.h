#pragma once

// What operations on meshes rely on, for their asserts.

#include <span>

#include "engine/mesh/object3d.h"

// The object is swapped out, and nobody has tried to wake it. Defined in object_swap.cpp.
bool IsLeftAsleep(const Object3D& object);

// It isn't left asleep, all corners are vertices, and keys and neighbour slots fit. Looks at every
// face.
bool IsSoundMesh(const Object3D& object);

// Every key has a place for each vertex.
bool HasWholeKeys(const Object3D& object);

// ---- Lists of numbers, such as vertices. All lie from 0 to count - 1 ...

bool AreBelow(std::span<const int> numbers, int count);
bool AreBelow(std::span<const std::array<int, 3>> triangles, int count);
bool AreBelowOrNone(std::span<const int> numbers, int count); // or are -1
bool AreDifferentAndBelow(std::span<const int> numbers, int count);
