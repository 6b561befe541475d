#pragma once

// Draws petals, each as a picture that faces the eye: by quads that are made anew for each draw, or
// by a buffer that is made once, for many that rest.
//
// The device has the view, the target, and the states of depth and blending that the system's kind
// needs. The world matrix is the identity afterwards.

#include <functional>
#include <memory>

#include "engine/runtime/particles/petals.h"

struct RenderDevice;
struct VertexBuffer;

struct PetalView {
    Vec3 eye;
    float farDistance = 10000; // beyond it, along x, z or the view, petals aren't drawn
    float renderScale = 1;     // of the whole picture of the petals, about its middle
    float sizeScale = 1;
    std::shared_ptr<VertexBuffer> effect = nullptr; // in the place of the usual one
    // Called before the quads, with an effect. True: it gets their places and sizes in the world,
    // too. It may change the system.
    std::function<bool()> prepareEffect = nullptr;
};

void DrawPetalQuads(RenderDevice& device, const PetalSystem& system, const PetalView& view);

// ---- Resting petals

struct PetalCards {
    std::shared_ptr<VertexBuffer> buffer;
    bool areUpright = false; // some are, and all are drawn without half transparent pixels
};

// Sorts the system's petals by their textures. No buffer: it has none, or there is no memory.
PetalCards MakePetalCards(RenderDevice& device, PetalSystem& system);

// The effect is made when it is missing, and serves all cards of a device.
void DrawPetalCards(RenderDevice& device, std::shared_ptr<VertexBuffer>& effect,
                    const PetalSystem& system, const PetalCards& cards);
