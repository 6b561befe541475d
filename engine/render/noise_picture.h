#pragma once

// The pixels of the texture NOISE. R is a random number, and G that of another place: effects
// interpolate in a space of three dimensions with one look at this table.

#include <cstdint>
#include <vector>

constexpr int noiseSize = 256;

std::vector<uint8_t> MakeNoisePicture(); // RGBA, the same each time

// Replaces each number so many times by another. Nothing happens for 0 or less.
void ShakeNoisePicture(std::vector<uint8_t>& pixels, int times);
