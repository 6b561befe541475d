#pragma once

// A body's box in the world, and its corners.

#include <array>

#include "engine/mesh/prop.h"
#include "engine/physics/box_overlap.h"

// The margin makes it larger on all sides.
inline WorldBox PlaceBox(const Prop& prop, const BoundingTreeNode& node, float margin) {
    WorldBox box;
    box.centre = Transformed(node.centre, prop.collisionMatrix);
    for (int i = 0; i < 3; i++) {
        box.axes[i] = Transformed(node.axes[i], prop.rotationMatrix);
        box.halfSize[i] = node.maxExtent[i] + margin;
    }
    return box;
}

// Signs along the box's axes: 0 (-,+,+), 1 (+,+,+), 2 (+,-,+), 3 (-,-,+), and 4 to 7 the same at
// the other end of the third axis. The margin makes the box larger on all sides.
inline std::array<Vec3, 8> BoxCorners(const BoundingTreeNode& box, float margin,
                                      const Mat4& matrix) {
    const Vec3 x = box.axes[0] * (box.maxExtent[0] + margin);
    const Vec3 y = box.axes[1] * (box.maxExtent[1] + margin);
    const Vec3 z = box.axes[2] * (box.maxExtent[2] + margin);
    std::array<Vec3, 8> corners;
    for (int i = 0; i < 8; i++) {
        const bool right = i % 4 == 1 || i % 4 == 2;
        const Vec3 offset = (right ? x : -x) + (i % 4 < 2 ? y : -y) + (i < 4 ? z : -z);
        corners[i] = Transformed(box.centre + offset, matrix);
    }
    return corners;
}

// Between corners.
struct BoxEdge {
    int from = 0, to = 0;
};
constexpr std::array<BoxEdge, 12> boxEdges = {{{0, 1},
                                               {1, 2},
                                               {2, 3},
                                               {3, 0},
                                               {4, 5},
                                               {5, 6},
                                               {6, 7},
                                               {7, 4},
                                               {0, 4},
                                               {1, 5},
                                               {2, 6},
                                               {3, 7}}};
