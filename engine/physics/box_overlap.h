#pragma once

// Where two oriented boxes touch, by the separating axis theorem.

#include <array>

#include "engine/math/vectors.h"

struct WorldBox {
    Vec3 centre;
    std::array<Vec3, 3> axes;
    std::array<float, 3> halfSize;
};

// The corners of the area in which they touch. A box that rests on another needs all of them, also
// those where only their edges cross: on fewer it would tip over.
struct BoxOverlap {
    struct Point {
        Vec3 place;
        float depth = 0;
    };
    Vec3 normal;     // the shortest way for the first box out of the second
    float depth = 0; // and its length
    std::array<Point, 8> points;
    int pointCount = 0;
};

// Whether their surfaces cross; a box that lies wholly inside the other meets nothing.
// `overlap` may be null.
bool FindBoxOverlap(const WorldBox& a, const WorldBox& b, BoxOverlap* overlap);
