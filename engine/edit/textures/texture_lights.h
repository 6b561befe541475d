#pragma once

#include "engine/edit/core/edit.h"

// The scene's light goes into the textures of exterior and fixed objects: their colours are
// multiplied by the daylight, and at least the ambient light. Afterwards the scene has a neutral
// light.
struct LightColours {
    Vec4 ambient;
    Vec3 daylight;
};
Outcome FinetuneTextures(Edit& edit, const LightColours& light);
