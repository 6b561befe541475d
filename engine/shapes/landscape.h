#pragma once

// A landscape from a map of heights: rain carves valleys into the map, and flat land gets larger
// triangles than rugged one.

#include <array>
#include <cstdint>
#include <vector>

struct Object3D;

constexpr int maximumLandscapeSide = 2048; // pixels of the map

struct LandscapeOptions {
    int width = 0, height = 0;    // of the map
    std::vector<uint8_t> heights; // row by row
    // Of low ground, of slopes and of mountains; with colours of its own the first one covers all.
    std::array<int, 3> textures = {};
    bool hasColours = false;
};

struct LandscapeColours {
    std::vector<uint8_t> rgba;
    int width = 0, height = 0;
};

// Around the middle of the map, half a unit for each pixel. The map takes the shape that rain gave
// to it. No map, or one that is too large: no face.
void CreateLandscapeMesh(Object3D& object, LandscapeOptions& options);
// Grass, earth, rocks and snow as a picture for the whole landscape, by its heights and slopes.
LandscapeColours PaintLandscape(const LandscapeOptions& options);
