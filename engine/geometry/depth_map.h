#pragma once
// Square maps of depths, row by row, that triangles are drawn into and tested against.

#include <cstdint>
#include <span>
#include <vector>

#include "engine/math/vectors.h"

struct Object3D;

enum class DepthMode {
    KeepSmaller, // these two draw, and give true
    KeepLarger,
    IsAllHidden,  // a cell hides what has a larger depth
    IsPartlySeen, // more than 3 % of it
    IsSeenAtAll,
    IsMostlyHidden // more than 90 % of it
};

// x and y are cells, z is the depth. A triangle whose turning sense has the sign of cullSign is
// left out, and gives true; 0: none is.
bool RasterizeTriangleDepth(Vec3 a, Vec3 b, Vec3 c, std::span<float> map, int size, DepthMode mode,
                            float cullSign);

// The mean around a cell, in which nearer cells count for more. The map repeats beyond its borders.
// The radius is from 1 to the size.
float GridRadialAverageWrapped(std::span<const float> map, int size, int x, int y, int radius);
// The same, but what lies beyond the borders doesn't count, and far cells count for more.
float GridRadialAverageClamped(std::span<const float> map, int size, int x, int y, int radius);

// The object from above, as the heights of a bump map: row by row from the least z, 255 where it is
// highest, 0 where it is lowest or there is nothing.
std::vector<uint8_t> RenderObjectHeightMap(const Object3D& object, int width, int height);
