#pragma once

// Texts in the font of the windows, for those who draw them with the GPU.

#include "platform/ui/rgba_picture.h"

#include <string_view>

// One line, white with the letters' coverage as alpha, this many pixels high and as wide as the
// text. A text wider than the limit is cut and ends in dots. Empty texts give an empty picture.
RgbaPicture MakeTextPicture(std::string_view text, int height, int maximumWidth);
