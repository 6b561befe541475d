#pragma once

// A height field of clouds from a fixed random sequence: the same numbers give the same clouds.

#include <cstdint>
#include <vector>

struct Object3D;

constexpr int maximumCloudSide = 1024;

struct CloudOptions {
    int width = 64, height = 64; // points along x and z
    int low = 70, high = 130;    // the heights that are kept, as a ridge between both
    int seed = 666;
    bool isRepeatable = false; // copies fit side by side
    bool isFramed = true;      // low and high count
};

// A height from 0 to 255 for each point, row by row.
std::vector<uint8_t> CloudHeights(const CloudOptions& options);

// A square of its own for each cell that isn't flat, around the middle of its box. Nothing rises
// anywhere, or a side isn't from 2 to maximumCloudSide: no face.
void CreateCloudMesh(Object3D& object, const CloudOptions& options);
