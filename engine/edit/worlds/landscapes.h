#pragma once

#include <array>

#include "engine/edit/core/edit.h"
#include "engine/image/image_buffer.h"

struct LandscapeTextures {
    std::array<int, 3> textures = {}; // of low ground, of slopes and of mountains
    bool areGenerated = false;        // one picture of its own, in a free slot
};
// A new world object from a picture of heights, where a primitive would go. Long work.
Outcome GenerateLandscape(Edit& edit, const ImageBuffer& heights,
                          const LandscapeTextures& textures);
