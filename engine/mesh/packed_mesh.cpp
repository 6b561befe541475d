#include "engine/mesh/packed_mesh.h"

#include <algorithm>
#include <limits>

#include "engine/mesh/object3d.h"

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
    ParallelFor(count, parallelGrain, [&](int begin, int end) {
        PositionBox box = empty;
        for (int i = begin; i < end; i++) {
            box = WidenBox(box, {positions[i], positions[i]});
        }
        boxes[begin / parallelGrain] = box;
    });
    PositionBox whole = empty;
    for (const PositionBox& box : boxes) {
        whole = WidenBox(whole, box);
    }
    return whole;
}

PositionBox WidenBox(const PositionBox& a, const PositionBox& b) {
    return {{std::min(a.min.x, b.min.x), std::min(a.min.y, b.min.y), std::min(a.min.z, b.min.z)},
            {std::max(a.max.x, b.max.x), std::max(a.max.y, b.max.y), std::max(a.max.z, b.max.z)}};
}

float Vec3::*LongestAxis(const PositionBox& box) {
    const Vec3 extent = box.max - box.min;
    const float longest = std::max({extent.x, extent.y, extent.z});
    return extent.x == longest ? &Vec3::x : extent.y == longest ? &Vec3::y : &Vec3::z;
}
