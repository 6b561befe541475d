#pragma once

#include <cstdint>
#include <vector>

// A clear evening with the sun in the west, as a PNG file: all around, from straight up to straight
// down.
std::vector<uint8_t> PaintEveningSky();
