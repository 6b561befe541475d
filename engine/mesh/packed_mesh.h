#pragma once

// Packed copies of what loops over large meshes read, and grouping by number in linear time.

#include <array>
#include <span>
#include <vector>

#include "engine/mesh/object3d.h"

// Elements that one thread takes at a time; smaller meshes stay on the calling thread.
constexpr int parallelGrain = 16384;

using FaceVertices = std::array<int, 3>;

std::vector<Vec3> PackPositions(const Object3D& object);
std::vector<FaceVertices> PackFaceVertices(const Object3D& object);

// Items by group: those of group g stand from first[g] to first[g + 1], in increasing order.
struct ItemGroups {
    std::vector<int> first;
    std::vector<int> items;

    std::span<const int> operator[](int group) const {
        return {items.data() + first[group], items.data() + first[group + 1]};
    }
};

// Groups outside 0 to groupCount - 1 leave an item out.
ItemGroups GroupItems(std::span<const int> groupOfItem, int groupCount);
