#pragma once

// Moves vertices along their normals, as height maps do.

#include <optional>
#include <span>

#include "engine/math/vectors.h"

struct Object3D;

// The way of a vertex by which all faces around it rise by 1 along their normals, or nearly so
// where they are many: the corner of a box goes farther than its sides. Nothing: the normals cancel
// out.
std::optional<Vec3> RiseAlongAll(std::span<const Vec3> normals);

// A height for each vertex; those without one stay, but go along with others at their place, so
// that seams and hard edges don't open. Each face that meets there rises by the height: a box gets
// larger and stays one. Where the normals cancel out, as those of cards with two sides, each vertex
// goes its own way. All keys change alike.
void MoveAlongNormals(Object3D& object, std::span<const std::optional<float>> heights);
