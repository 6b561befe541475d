#include "engine/runtime/sculpting/edge_relaxation.h"

#include <cassert>

#include "engine/mesh/object3d.h"

std::vector<EdgeLengths> MeasureEdges(const Object3D& object) {
    std::vector<EdgeLengths> lengths;
    lengths.reserve(object.faces.size());
    for (const ObjectFace& face : object.faces) {
        const auto [a, b, c] = FaceCorners(object, face);
        lengths.push_back({Vec3Length(a - b), Vec3Length(b - c), Vec3Length(c - a)});
    }
    return lengths;
}

bool RelaxEdges(Object3D& object, std::span<const EdgeLengths> edgeRestLengths, float step) {
    assert(edgeRestLengths.size() == object.faces.size());
    bool hasMoved = false;
    for (int face = 0; face < FaceCount(object); face++) {
        for (int edge = 0; edge < 3; edge++) {
            ObjectVertex& first = object.vertices[Corner(object.faces[face], edge)];
            ObjectVertex& second = object.vertices[Corner(object.faces[face], (edge + 1) % 3)];
            const Vec3 a = Position(first), b = Position(second);
            const float length = Vec3Length(a - b), rest = edgeRestLengths[face][edge];
            if (length > rest && length > 0) {
                const Vec3 along = (a - b) * (1 / length);
                SetPosition(first, a - along * (step * (length - rest) / 2));
                SetPosition(second, Position(first) - along * rest);
                hasMoved |= Position(first) != a || Position(second) != b;
            }
        }
    }
    return hasMoved;
}
