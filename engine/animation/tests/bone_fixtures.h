#pragma once

#include <vector>

#include "engine/animation/skeleton.h"

// Bones 0 to count - 1, with these children; the root is 0.
inline Skeleton MakeTree(const std::vector<std::vector<int>>& children) {
    Skeleton skeleton;
    for (int i = 0; i < static_cast<int>(children.size()); i++) {
        InitBone(skeleton, -1, i);
    }
    for (int i = 0; i < static_cast<int>(children.size()); i++) {
        for (const int child : children[i]) {
            AddChildBone(skeleton.bones[i], child);
            skeleton.bones[child].parent = i;
        }
    }
    skeleton.root = 0;
    return skeleton;
}
