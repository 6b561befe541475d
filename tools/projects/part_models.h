#pragma once

// Models put together from boxes, cylinders, cones, balls and rocks, and the pictures that cover
// them: for the projects that ship with the program.

#include <memory>
#include <string>
#include <vector>

#include "engine/math/vectors.h"

struct Object3D;
struct SceneRecord;

enum class Shape { Box, Cylinder, Cone, Ball, Rock };

// Up is -y. The place is the middle; the ground lies at 0. Turned about z, then x, then y.
struct Part {
    Shape shape;
    Vec3 size, place;
    int texture;
    Vec3 turn = {};
    int sides = 16;
};

// The faces look outward, and each has vertices of its own.
std::unique_ptr<Object3D> BuildModel(const std::string& name, const std::vector<Part>& parts);

// Light and dark tones, and how much longer than wide the grain is.
struct MaterialLook {
    Vec3 light, dark;
    int grainX, grainY;
};

// Soft noise whose edges meet. False: there is no memory for it.
[[nodiscard]] bool AddMaterialPicture(SceneRecord& scene, int slot, const MaterialLook& look);
