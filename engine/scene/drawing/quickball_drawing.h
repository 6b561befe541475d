#pragma once

// Quickballs: spheres that melt into each other like drops, without a mesh. Each adds a soft spot
// to a picture of their density; where that is dense enough, its slope is the surface's normal.

#include <array>
#include <memory>
#include <vector>

#include "engine/math/vectors.h"

struct DrawingState;
struct SceneRecord;
struct VertexBuffer;

constexpr int maximumQuickballs = 65536;
constexpr int quickballTexture = 1030; // of the device: the spot of a ball

struct Quickball {
    Vec3 position;
    float radius = 0;
};

struct Quickballs {
    std::vector<Quickball> balls;
    Vec3 boxMin = {100000, 100000, 100000},
         boxMax = {-100000, -100000, -100000}; // of their centres
    // How far apart the slope is measured, how far it shifts the texture, and what effects of
    // scripts like.
    Vec3 setup = {0.0075f, 0.35f, 0};
    float brightness = 0.15f, addition = 1; // of each spot
    float scale = 1;                        // the density has so many times fewer pixels
    int spriteTexture = -1;                 // negative: quickballTexture
    bool drawsSilhouette = true;            // false: the density stays that of the last draw
    bool hiddenByObjects = false;           // also in the density
    std::shared_ptr<VertexBuffer> blackEffect, blackMorphEffect; // of these objects; or null
};

enum class QuickballLook : uint8_t { Solid, Smoke, Cloud };

// Made when they are missing.
struct QuickballEffects {
    std::array<std::shared_ptr<VertexBuffer>, 3> looks; // by QuickballLook
    std::shared_ptr<VertexBuffer> black, blackMorph;
};

struct QuickballDraw {
    int texture = 0;
    float alpha = 1;
    Vec3 light; // the way that it goes
    QuickballLook look = QuickballLook::Solid;
    std::shared_ptr<VertexBuffer> ownEffect; // of a script, in the place of the look's
};

// Into the current target, as the device sees it.
void DrawQuickballs(DrawingState& state, SceneRecord& scene, const Quickballs& quickballs,
                    QuickballEffects& effects, const QuickballDraw& draw);
