#include "engine/mesh/vertex_helpers.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"

void RecomputeObjectBounds(Object3D& object) {
    for (ObjectFace& face : object.faces) {
        face.tag = face.mark = 0;
    }
    const ObjectBounds bounds = VertexBounds(object);
    object.boxMin = bounds.min;
    object.boxMax = bounds.max;
    object.changed = true;
}

void ScaleVertexPositions(Object3D& object, float factor) {
    Mat4 scale;
    Mat4Scale(scale, factor, factor, factor);
    BakeMatricesIntoObject(object, scale, {});
}

void RemapVToCroppedTexture(Object3D& object, int texture, float firstRow, float rowCount) {
    if (!(rowCount > firstRow && rowCount > 0)) {
        return;
    }
    std::vector<float> before;
    for (const ObjectVertex& vertex : object.vertices) {
        before.push_back(vertex.v);
    }
    std::vector<bool> isDone(object.vertices.size());
    for (const ObjectFace& face : object.faces) {
        if (face.nt != texture) {
            continue;
        }
        // A texture repeats along v, and the face lies in one of the copies.
        const float copy = std::floor((before[face.n0] + before[face.n1] + before[face.n2]) / 3);
        for (const int vertex : {face.n0, face.n1, face.n2}) {
            if (!isDone[vertex]) {
                const float row = std::clamp(before[vertex] - copy, 0.0f, 1.0f) * rowCount;
                object.vertices[vertex].v = std::max(row - firstRow, 0.0f) / (rowCount - firstRow);
                isDone[vertex] = true;
            }
        }
    }
    object.changed = true;
}

float MaxVertexProjection(const Object3D& object, const Vec3& direction) {
    assert(!IsLeftAsleep(object));
    float largest = -1e6f;
    for (const ObjectVertex& vertex : object.vertices) {
        largest = std::max(largest, Vec3Dot(direction, vertex.calcPosition));
    }
    return largest;
}

float ShortestEdgeLength(const Object3D& object) {
    float shortest = 1e5f;
    for (const ObjectFace& face : object.faces) {
        const auto [a, b, c] = FaceCorners(object, face);
        for (const float length : {Vec3Length(b - a), Vec3Length(c - b), Vec3Length(a - c)}) {
            shortest = length > TINY_EPSILON ? std::min(shortest, length) : shortest;
        }
    }
    return shortest;
}
