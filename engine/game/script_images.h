#pragma once

// The pictures that a game keeps beside its textures, to read pixels from or fill textures with.

#include <array>

#include "engine/image/image_buffer.h"

// A run share.
struct ScriptImages {
    std::array<ImageBuffer, 64> scriptImages; // one without pixels is free
};
