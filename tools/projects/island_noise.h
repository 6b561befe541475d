#pragma once

// Fixed noise for the shapes and pictures of the island.

// From 0 to 1 between the two values, with soft ends.
float Smooth(float from, float to, float value);

// From 0 to 1.
float SoftNoise(float x, float z);
// Large and small spots together, from 0 to 1.
float Spots(float x, float z);
