#pragma once

// Fixed noise for the shapes and pictures of the island, and their colours: 0 to 255.

#include <cstdint>

#include "engine/math/vectors.h"

// From 0 to 1 between the two values, with soft ends.
float Smooth(float from, float to, float value);

// From 0 to 1.
float SoftNoise(float x, float z);
// Large and small spots together, from 0 to 1.
float Spots(float x, float z);

// The first colour for 0, the second for 1.
Vec3 Mix(const Vec3& a, const Vec3& b, float part);
// Writes 4 bytes.
void PaintPixel(uint8_t* pixel, const Vec3& colour);
