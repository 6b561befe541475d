#pragma once

// Pictures that hold four views of an object, one in each quarter.

#include <string>
#include <string_view>

#include "engine/image/image_buffer.h"

std::string QuarterName(int number); // "imgN.png"

// Half the width and half the height of an RGBA picture, from this pixel on, under that name in the
// folder. False: it doesn't lie within the picture, or it could not be written.
[[nodiscard]] bool SaveImageQuarter(const ImageBuffer& picture, int x0, int y0,
                                    std::string_view folder, int number);
