#pragma once

// Draws the forms of plants, in the daylight and the light of one lamp.

#include <array>
#include <memory>

#include "engine/scene/vegetation_object.h"

struct RenderDevice;

// Of wood and of leaves, still and in the wind. Each is compiled when it is first needed.
struct VegetationEffects {
    std::array<std::unique_ptr<VertexBuffer>, 4> buffers;
};

struct VegetationLight {
    Vec3 direction; // of the rays
    Vec3 ambient = {0.2f, 0.2f, 0.2f};
    Vec3 color = {1, 1, 1};

    Vec3 lamp, lampColor;
    float lampPower = 0; // at a distance of 1
    float lampRange = 1; // it fades from 0.7 of it on
};

// The device's world matrix puts the plant in its place.
void DrawVegetation(RenderDevice& device, VegetationEffects& effects, const VegetationObject& plant,
                    const VegetationLight& light);
