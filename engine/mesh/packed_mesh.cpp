#include "engine/mesh/packed_mesh.h"

#include <algorithm>
#include <limits>

PackedArray<Vec3> PackPositions(const Object3D& object) {
    PackedArray<Vec3> positions(object.vertices.size());
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            positions[i] = Position(object.vertices[i]);
        }
    });
    return positions;
}

PackedArray<FaceVertices> PackFaceVertices(const Object3D& object) {
    PackedArray<FaceVertices> faceVertices(object.faces.size());
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const ObjectFace& face = object.faces[i];
            faceVertices[i] = {face.n0, face.n1, face.n2};
        }
    });
    return faceVertices;
}

PositionBox FindPositionBox(std::span<const Vec3> positions) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    constexpr PositionBox empty = {{infinity, infinity, infinity},
                                   {-infinity, -infinity, -infinity}};
    const int count = static_cast<int>(positions.size());
    std::vector<PositionBox> boxes(count / parallelGrain + 1, empty);
    const auto widen = [](PositionBox& box, const Vec3& min, const Vec3& max) {
        box.min = {std::min(box.min.x, min.x), std::min(box.min.y, min.y),
                   std::min(box.min.z, min.z)};
        box.max = {std::max(box.max.x, max.x), std::max(box.max.y, max.y),
                   std::max(box.max.z, max.z)};
    };
    ParallelFor(count, parallelGrain, [&](int begin, int end) {
        PositionBox box = empty;
        for (int i = begin; i < end; i++) {
            widen(box, positions[i], positions[i]);
        }
        boxes[begin / parallelGrain] = box;
    });
    PositionBox whole = empty;
    for (const PositionBox& box : boxes) {
        widen(whole, box.min, box.max);
    }
    return whole;
}
