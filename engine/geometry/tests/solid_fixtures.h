#pragma once

// Shapes in the world and what booleans must keep of them.

#include <array>
#include <cmath>
#include <cstdlib>
#include <map>
#include <memory>
#include <utility>

#include "engine/mesh/mesh_merger.h"
#include "engine/shapes/primitives.h"

// Outward, with sides that share no vertices.
inline Object3D MakeBoxBetween(const Vec3& from, const Vec3& to) {
    Object3D box;
    const Vec3 size = to - from;
    CreateBoxMesh(box, size.x, size.y, size.z);
    for (ObjectVertex& vertex : box.vertices) {
        SetPosition(vertex, Position(vertex) + (from + to) * 0.5f);
    }
    return box;
}

struct SolidMeasure {
    double volume = 0; // negative: the normals point inward
    double area = 0;
    int openEdges = 0; // edges that are run through more often one way than the other

    bool IsClosed() const { return openEdges == 0; }
};

// Of the calculated positions; vertices count as one when theirs are exactly equal.
inline SolidMeasure MeasureSolid(const Object3D& object) {
    SolidMeasure measure;
    std::map<std::array<float, 3>, int> places;
    std::map<std::pair<int, int>, int> edges;
    for (const ObjectFace& face : object.faces) {
        const std::array<Vec3, 3> corners = FaceCalcCorners(object, face);
        std::array<int, 3> at;
        for (int i = 0; i < 3; i++) {
            const Vec3& p = corners[i];
            at[i] =
                places.try_emplace({p.x, p.y, p.z}, static_cast<int>(places.size())).first->second;
        }
        for (int i = 0; i < 3; i++) {
            const int from = at[i], to = at[(i + 1) % 3];
            if (from != to) {
                edges[{std::min(from, to), std::max(from, to)}] += from < to ? 1 : -1;
            }
        }
        const Vec3 normal = Cross(corners[2] - corners[0], corners[1] - corners[0]);
        measure.area += Vec3Length(normal) / 2;
        measure.volume += Vec3Dot(corners[0], normal) / 6;
    }
    for (const auto& [edge, balance] : edges) {
        measure.openEdges += balance != 0 ? 1 : 0;
    }
    return measure;
}

// Either part may be null.
inline Object3D JoinInWorld(const Object3D* a, const Object3D* b) {
    MeshMerger merger;
    for (const Object3D* part : {a, b}) {
        if (part != nullptr) {
            MeshMergerAddObjectWorld(merger, *part);
        }
    }
    Object3D joined = std::move(*MeshMergerToObject(merger));
    for (ObjectVertex& vertex : joined.vertices) {
        vertex.calcPosition = Position(vertex);
    }
    return joined;
}
