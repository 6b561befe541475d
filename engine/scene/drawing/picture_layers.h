#pragma once

// Which layers the parts of a picture lie in that are seen through each other.

#include <span>
#include <vector>

#include "engine/math/vectors.h"

// A rectangle around something, from -1 to 1 within the picture.
struct PicturePart {
    Vec2 lower, upper;
    bool dims = false; // one sees something through it
};

// Of parts that come from the nearest to the farthest. Each lies in the layer of the farthest part
// before it that it overlaps, or behind that one if it dims; the last layer takes all that lies
// farther.
std::vector<int> FindPictureLayers(std::span<const PicturePart> parts, int lastLayer);
