#pragma once

// The ground of the island: its shape, its painted picture, and that of the water around it.

#include <memory>
#include <span>

#include "engine/math/vectors.h"

struct Object3D;
struct SceneRecord;

constexpr float islandSide = 64; // of the square that the pictures cover, around the origin

// Above the water, whose surface is y = 0; up is -y.
float LandHeight(float x, float z);
Vec3 OnLand(float x, float z, float above = 0);

// Ready to be a world object outside.
std::unique_ptr<Object3D> MakeLand();
// The part of it where grass grows.
std::unique_ptr<Object3D> MakeMeadow();

// The soft shade below a thing.
struct Shade {
    float x, z, radius;
};
[[nodiscard]] bool PaintLand(SceneRecord& scene, int slot, std::span<const Shade> shades);
// Shallow and with foam at the shore.
[[nodiscard]] bool PaintWater(SceneRecord& scene, int slot);
