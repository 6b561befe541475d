#pragma once

// Environments from one picture of the six sides of a cube, laid out as a cross: three squares wide
// and four high, or four wide and three high.

#include <array>

#include "engine/edit/core/edit.h"
#include "engine/image/image_buffer.h"

// The squares become textures behind the last used one, and a box shows them.
Outcome LoadProbeTextures(Edit& edit, const std::string& path);
// One texture with all directions: the longitude runs to the right, the latitude down.
Outcome LoadProbeTextureAsCylindrical(Edit& edit, const std::string& path);

// The squares in the order of probeSides. Nothing: the picture is no cross.
std::optional<std::array<ImageBuffer, 6>> CutProbeCross(ImageBuffer picture);
ImageBuffer UnrollProbe(const std::array<ImageBuffer, 6>& sides, int width, int height);
