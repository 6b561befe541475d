#pragma once

// Shadows of light that shines down, towards +y.

#include <vector>

#include "engine/geometry/bsp_solid.h"

// Below an edge of an outline that runs from x to z, with the shadow to the right.
inline ElementGroup MakeShadowSide(const Vec3& from, const Vec3& to) {
    const Vec3 down = {0, 1, 0};
    return {{{from, from + down, to + down}, {from, to + down, to}}, Cross(to - from, down), from};
}

// Below a square of two units around the centre.
inline std::vector<ElementGroup> MakeShadowOfSquare(const Vec3& centre) {
    const std::array<Vec3, 4> corners = {centre + Vec3{-1, 0, -1}, centre + Vec3{1, 0, -1},
                                         centre + Vec3{1, 0, 1}, centre + Vec3{-1, 0, 1}};
    std::vector<ElementGroup> groups;
    for (int i = 0; i < 4; i++) {
        groups.push_back(MakeShadowSide(corners[i], corners[(i + 1) % 4]));
    }
    groups.push_back({{{corners[0], corners[1], corners[2]}, {corners[0], corners[2], corners[3]}},
                      {0, 1, 0},
                      centre});
    return groups;
}
