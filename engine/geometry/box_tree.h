#pragma once

// Finds the faces, or other items, whose boxes meet a box. Built in a few milliseconds for one
// operation; FaceTree takes ten times as long and is quicker for many rays.

#include <algorithm>
#include <array>
#include <span>
#include <vector>

#include "engine/geometry/surface.h"

inline void WidenBounds(PositionBox& bounds, const PositionBox& other) {
    bounds.min = {std::min(bounds.min.x, other.min.x), std::min(bounds.min.y, other.min.y),
                  std::min(bounds.min.z, other.min.z)};
    bounds.max = {std::max(bounds.max.x, other.max.x), std::max(bounds.max.y, other.max.y),
                  std::max(bounds.max.z, other.max.z)};
}
inline PositionBox BoundsOfFace(const Surface& surface, int face) {
    const auto [a, b, c] = surface.faces[face];
    const Vec3 &p = surface.positions[a], &q = surface.positions[b], &r = surface.positions[c];
    return {{std::min(std::min(p.x, q.x), r.x), std::min(std::min(p.y, q.y), r.y),
             std::min(std::min(p.z, q.z), r.z)},
            {std::max(std::max(p.x, q.x), r.x), std::max(std::max(p.y, q.y), r.y),
             std::max(std::max(p.z, q.z), r.z)}};
}

inline PositionBox WidenedBox(const PositionBox& box, float margin) {
    const Vec3 room = {margin, margin, margin};
    return {box.min - room, box.max + room};
}

// A bounding volume hierarchy over faces in Morton order: boxes around every eight of them, around
// every eight of these, and so on.
struct BoxTree {
    static constexpr int width = 8;

    PackedArray<int> faces;
    std::vector<PackedArray<PositionBox>> levels; // the first: of the faces themselves
};

// Items whose box ends before it begins are left out.
BoxTree BuildBoxTree(std::span<const PositionBox> boxes);
BoxTree BuildBoxTree(const Surface& surface);

// Calls use(face, itsBox) for each face whose box meets the bounds, in an order that depends only
// on the tree.
template <typename Use>
void ForEachBoxInBounds(const BoxTree& tree, const PositionBox& bounds, Use use) {
    struct Waiting {
        int level, box;
    };
    std::array<Waiting, 128> stack; // eight for each level, of which there are at most eleven
    int stackSize = 0;
    if (!tree.levels.empty()) {
        stack[stackSize++] = {static_cast<int>(tree.levels.size()), 0};
    }
    while (stackSize > 0) {
        const auto [parentLevel, parent] = stack[--stackSize];
        const int level = parentLevel - 1;
        const PackedArray<PositionBox>& boxes = tree.levels[level];
        const int begin = parent * BoxTree::width;
        const int end = std::min(begin + BoxTree::width, static_cast<int>(boxes.size()));
        for (int box = end - 1; box >= begin; box--) {
            if (!BoxesOverlap(boxes[box].min, boxes[box].max, bounds.min, bounds.max)) {
                continue;
            }
            if (level == 0) {
                use(tree.faces[box], boxes[box]);
            } else {
                stack[stackSize++] = {level, box};
            }
        }
    }
}

// The same with use(face).
template <typename Use>
void ForEachFaceInBounds(const BoxTree& tree, const PositionBox& bounds, Use use) {
    ForEachBoxInBounds(tree, bounds, [&use](int face, const PositionBox&) { use(face); });
}
