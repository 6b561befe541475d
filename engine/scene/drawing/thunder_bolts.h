#pragma once

// Lightning: jagged ribbons that face the eye, and have another shape in each frame.

#include <memory>
#include <span>
#include <vector>

#include "engine/math/vectors.h"

struct RenderDevice;
struct TextureManager;
struct VertexBuffer;

struct ThunderBolt {
    Vec3 a, b;
    float alpha = 1;
    int texture = 0;
    std::shared_ptr<TextureManager> textures; // that the number belongs to; null: the device's own
    int randomPosition = 0;                   // where the next shape begins in the random table
};

constexpr int thunderPoints = 14;

// From one end to the other. Moves the position on, round a table of 1,024 numbers.
std::array<Vec3, thunderPoints> BuildLightningPath(const Vec3& a, const Vec3& b,
                                                   int& randomPosition);

// Adds their light to the picture. The buffer is made when it is missing.
void DrawThunderBolts(RenderDevice& device, std::shared_ptr<VertexBuffer>& buffer,
                      std::span<ThunderBolt> bolts);
