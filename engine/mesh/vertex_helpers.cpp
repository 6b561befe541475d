#include "engine/mesh/vertex_helpers.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <numeric>

#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"

void BindVertex(ObjectVertex& vertex, std::span<BoneWeight> weights, int boneIfNone) {
    const auto end = std::partition(weights.begin(), weights.end(), [](const BoneWeight& w) {
        return w.weight > 0 && std::isfinite(w.weight);
    });
    std::sort(weights.begin(), end, [](const BoneWeight& a, const BoneWeight& b) {
        return a.weight != b.weight ? a.weight > b.weight : a.bone < b.bone;
    });
    vertex.bones = {static_cast<uint16_t>(boneIfNone), 0, 0, 0};
    vertex.weights = {1, 0, 0, 0};
    const size_t count = std::min<size_t>(end - weights.begin(), vertex.bones.size());
    float sum = 0;
    for (size_t i = 0; i < count; i++) {
        sum += weights[i].weight;
    }
    for (size_t i = 0; i < count; i++) {
        vertex.bones[i] = static_cast<uint16_t>(weights[i].bone);
        vertex.weights[i] = weights[i].weight / sum;
    }
}

void BindBetween(ObjectVertex& vertex, const ObjectVertex& a, const ObjectVertex& b) {
    if (a.bones == b.bones) {
        vertex.bones = a.bones;
        for (size_t i = 0; i < a.weights.size(); i++) {
            vertex.weights[i] = (a.weights[i] + b.weights[i]) * 0.5f;
        }
        return;
    }
    std::array<BoneWeight, 8> weights;
    size_t count = 0;
    for (const ObjectVertex* end : {&a, &b}) {
        const float sum = std::accumulate(end->weights.begin(), end->weights.end(), 0.0f);
        for (size_t i = 0; i < end->weights.size(); i++) {
            const float weight = sum > 0 ? end->weights[i] / sum : (i == 0 ? 1.0f : 0.0f);
            const auto last = weights.begin() + count;
            const auto same = std::find_if(weights.begin(), last, [&](const BoneWeight& other) {
                return other.bone == end->bones[i];
            });
            count += same == last ? 1 : 0;
            *same = {end->bones[i], (same == last ? 0 : same->weight) + weight};
        }
    }
    BindVertex(vertex, {weights.data(), count}, a.bones[0]);
}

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
