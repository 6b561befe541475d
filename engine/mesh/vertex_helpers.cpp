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

void DropBones(ObjectVertex& vertex, const Vec4& colour) {
    vertex.bones = {};
    SetVertexColour(vertex, colour);
}

void BindToMean(ObjectVertex& vertex, std::span<const ObjectVertex* const> others,
                std::span<const float> shares) {
    constexpr size_t mostOthers = 3, bonesOfEach = 4;
    assert(!others.empty() && others.size() <= mostOthers && others.size() == shares.size());
    const std::array<uint16_t, bonesOfEach> bones = others[0]->bones;
    if (std::ranges::all_of(others, [&](const auto* other) { return other->bones == bones; })) {
        std::array<float, bonesOfEach> weights = {};
        for (size_t i = 0; i < others.size(); i++) {
            for (size_t j = 0; j < bonesOfEach; j++) {
                weights[j] += others[i]->weights[j] * shares[i];
            }
        }
        vertex.bones = bones;
        vertex.weights = weights;
        return;
    }
    std::array<BoneWeight, mostOthers * bonesOfEach> weights;
    size_t count = 0;
    for (size_t i = 0; i < others.size(); i++) {
        const ObjectVertex& other = *others[i];
        const float sum = std::accumulate(other.weights.begin(), other.weights.end(), 0.0f);
        for (size_t j = 0; j < bonesOfEach; j++) {
            const float weight = sum > 0 ? other.weights[j] / sum : (j == 0 ? 1.0f : 0.0f);
            const auto last = weights.begin() + count;
            const auto same = std::find_if(weights.begin(), last, [&](const BoneWeight& known) {
                return known.bone == other.bones[j];
            });
            count += same == last ? 1 : 0;
            *same = {other.bones[j], (same == last ? 0 : same->weight) + weight * shares[i]};
        }
    }
    BindVertex(vertex, {weights.data(), count}, bones[0]);
}

void BindBetween(ObjectVertex& vertex, const ObjectVertex& a, const ObjectVertex& b) {
    BindToMean(vertex, std::array{&a, &b}, std::array{0.5f, 0.5f});
}

int AddVertexBetween(Object3D& object, int from, int to, float along) {
    const auto blend = [along](const auto& a, const auto& b) { return a + (b - a) * along; };
    const ObjectVertex a = object.vertices[from], b = object.vertices[to];
    ObjectVertex vertex = along < 0.5f ? a : b;
    SetPosition(vertex, blend(Position(a), Position(b)));
    vertex.calcPosition = blend(a.calcPosition, b.calcPosition);
    vertex.u = blend(a.u, b.u);
    vertex.v = blend(a.v, b.v);
    BindToMean(vertex, std::array{&a, &b}, std::array{1 - along, along});
    vertex.tag = vertex.keyFlag = 0;
    object.vertices.push_back(vertex);
    for (VertexKey& key : object.keys) {
        const KeyVertex keyA = key.vertices[from], keyB = key.vertices[to];
        key.vertices.push_back(
            {blend(keyA.position, keyB.position), blend(keyA.normal, keyB.normal)});
    }
    return VertexCount(object) - 1;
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
