#pragma once

// Whether a mesh has still the same shape.

#include <cstdint>

struct Object3D;

// Of the vertices with their maps, and of the corners of the faces.
uint64_t HashShape(const Object3D& mesh);
