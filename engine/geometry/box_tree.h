#pragma once

// Finds the faces, or other items, whose boxes meet a box. Built in a few milliseconds for one
// operation; FaceTree takes ten times as long and is quicker for many rays.

#include <algorithm>
#include <array>
#include <span>
#include <vector>

#include "engine/geometry/surface.h"

// The box around one that is there and another.
void WidenBounds(PositionBox& bounds, const PositionBox& other);
PositionBox BoundsOfFace(const Surface& surface, int face);

// Faces in an order that keeps close ones together, then boxes around every eight of them, around
// every eight of these, and so on.
struct BoxTree {
    static constexpr int width = 8;

    PackedArray<int> faces;
    std::vector<PackedArray<PositionBox>> levels; // the first: of the faces themselves
};

// Items whose box ends before it begins are left out.
BoxTree BuildBoxTree(std::span<const PositionBox> boxes);
BoxTree BuildBoxTree(const Surface& surface);

// Calls found(face) for each face whose box meets the bounds, in an order that depends only on the
// tree, until it returns true.
template <typename Found>
void FindFaceInBounds(const BoxTree& tree, const PositionBox& bounds, Found found) {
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
            if (level > 0) {
                stack[stackSize++] = {level, box};
            } else if (found(tree.faces[box])) {
                return;
            }
        }
    }
}

template <typename Use>
void ForEachFaceInBounds(const BoxTree& tree, const PositionBox& bounds, Use use) {
    FindFaceInBounds(tree, bounds, [&](int face) {
        use(face);
        return false;
    });
}

inline bool AnyFaceInBounds(const BoxTree& tree, const PositionBox& bounds) {
    bool any = false;
    FindFaceInBounds(tree, bounds, [&](int) { return any = true; });
    return any;
}
