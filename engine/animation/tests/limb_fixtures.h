#pragma once

#include <algorithm>
#include <cmath>

#include "engine/geometry/boolean_operations.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/object_merge.h"
#include "engine/shapes/spheres.h"

// A closed tube with round ends between two points, of n rings and segments.
inline Object3D MakeLimb(const Vec3& from, const Vec3& to, float radius, int n) {
    Object3D limb;
    CreateSphereMeshClosed(limb, 1, n);
    Vec3 along = to - from;
    const float length = 1 / Vec3Normalize(along);
    Vec3 side = Cross(std::abs(along.y) < 0.9f ? Vec3{0, 1, 0} : Vec3{1, 0, 0}, along);
    Vec3Normalize(side);
    const Vec3 up = Cross(along, side);
    for (ObjectVertex& vertex : limb.vertices) {
        // The rings lie at equal distances, not at equal angles.
        const float fraction = std::acos(std::clamp(vertex.z, -1.0f, 1.0f)) / 3.1415927f;
        const float place = fraction * (length + 2 * radius) - radius;
        const float beyond = std::max({0.0f, -place, place - length});
        const float width = std::sqrt(std::max(0.0f, radius * radius - beyond * beyond));
        const float scale = width / std::max(std::hypot(vertex.x, vertex.y), 1e-6f);
        SetPosition(vertex,
                    from + along * place - side * (vertex.x * scale) + up * (vertex.y * scale));
    }
    return limb;
}

inline void AddLimb(Object3D& body, const Object3D& limb) {
    FacePartitionTree tree;
    const BooleanPiece rest = BooleanMergeObjects(tree, body, limb, 2, 1, 1, false);
    const BooleanPiece added = BooleanMergeObjects(tree, limb, body, 2, 1, -1, false);
    DuplicateObjectInto(*rest.object, body);
    MergeObjectInto(body, added.object.get());
}

// Marks the faces whose corners all pass the test.
template <typename Test>
void SelectFaces(Object3D& object, Test test) {
    for (ObjectFace& face : object.faces) {
        face.mark = std::ranges::all_of(FaceCorners(object, face), test) ? 1 : 0;
    }
}
