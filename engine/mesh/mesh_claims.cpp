#include "engine/mesh/mesh_claims.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/mesh/mesh_repair.h"

bool IsSoundMesh(const Object3D& object) {
    return !IsLeftAsleep(object) && AllCornersExist(object) && HasWholeKeys(object) &&
           (!object.hasNeighbours || std::ranges::all_of(object.faces, [&](const ObjectFace& face) {
               return AreBelowOrNone(face.neighbour, FaceCount(object));
           }));
}

bool HasWholeKeys(const Object3D& object) {
    return std::ranges::all_of(object.keys, [&](const VertexKey& key) {
        return key.vertices.size() == object.vertices.size();
    });
}

bool AreBelow(std::span<const int> numbers, int count) {
    return std::ranges::all_of(numbers, [count](int n) { return n >= 0 && n < count; });
}

bool AreBelow(std::span<const std::array<int, 3>> triangles, int count) {
    return std::ranges::all_of(triangles,
                               [count](const auto& corners) { return AreBelow(corners, count); });
}

bool AreBelowOrNone(std::span<const int> numbers, int count) {
    return std::ranges::all_of(numbers, [count](int n) { return n >= -1 && n < count; });
}

bool AreDifferentAndBelow(std::span<const int> numbers, int count) {
    std::vector<char> isThere(count);
    return AreBelow(numbers, count) &&
           std::ranges::all_of(numbers, [&](int n) { return std::exchange(isThere[n], 1) == 0; });
}
