#pragma once

#include <cstdint>
#include <span>
#include <vector>

// A cube of n * n * n voxels, blurred over a radius of three. Outside it all is 0, so its sides get
// darker.
std::vector<uint8_t> SmoothVolume(int n, std::span<const uint8_t> voxels);
