#pragma once

// Textures that belong to the program, not to a scene. Every table that the device draws from has
// them, at the same numbers.

#include <memory>

#include "engine/render/render_device.h"

// Between the bump maps of scenes (normalMapOffset) and what follows them (horizonMapOffset).
constexpr int firstProgramTexture = 896;
constexpr int endOfProgramTextures = 1120;

constexpr int discTexture = 1022;  // fades towards its edge
constexpr int whiteTexture = 1023; // for what has no texture

// Makes the two above in the current table if they are missing.
void EnsureBuiltInTextures(RenderDevice& device);

// The second table gets the program's textures of the first one.
void ShareProgramTextures(const TextureManager& from, TextureManager& to);
