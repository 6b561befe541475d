#include "engine/modeller/deforming/edge_weights.h"

#include <algorithm>
#include <cassert>
#include <map>

#include "engine/math/segments.h"
#include "engine/mesh/object3d.h"

namespace {

constexpr size_t mostBones = 128;

struct RimEdge {
    Vec3 start, along;
    Vec3 outwards; // of length 1, in the plane of the group's first face
};

std::vector<RimEdge> RimOfGroup(const Object3D& object, int group) {
    std::map<std::pair<int, int>, ObjectEdge> open;
    const ObjectFace* first = nullptr;
    for (const ObjectFace& face : object.faces) {
        for (int i = 0; i < 3 && face.tag == group; i++) {
            first = first != nullptr ? first : &face;
            const ObjectEdge edge = {Corner(face, i), Corner(face, (i + 1) % 3)};
            if (const auto [place, isNew] = open.emplace(std::minmax(edge.a, edge.b), edge);
                !isNew) {
                open.erase(place);
            }
        }
    }
    std::vector<RimEdge> rim;
    for (const auto& [ends, edge] : open) {
        const Vec3 start = Position(object.vertices[edge.a]);
        const Vec3 along = Position(object.vertices[edge.b]) - start;
        Vec3 outwards = Cross(first->normal, along);
        if (Vec3Normalize(outwards) > 0 && rim.size() + 1 < mostBones) {
            rim.push_back({start, along, outwards});
        }
    }
    return rim;
}

Mat4 FoldAround(const RimEdge& edge) {
    constexpr float foldDegrees = -125;
    const Vec3 middle = edge.start + edge.along * 0.5f;
    Vec3 axis = edge.along;
    Vec3Normalize(axis);
    Mat4 fold;
    Mat4TranslateVec(fold, -middle);
    Mat4RotateAxisDegrees(fold, axis, foldDegrees);
    Mat4TranslateVec(fold, middle);
    return fold;
}

// By the nearest edge, and by the next one if that is nearly as near.
void WeightVertex(ObjectVertex& vertex, const std::vector<RimEdge>& rim, float bendDistance) {
    constexpr float farthest = 100000, nearlyAsNear = 1.5f;
    std::array<std::pair<float, size_t>, 2> nearest;
    nearest.fill({farthest, rim.size()});
    for (size_t i = 0; i < rim.size(); i++) {
        const Vec3& start = rim[i].start;
        const float distance = DistanceToSegment(Position(vertex), start, start + rim[i].along);
        nearest[1] = std::min(nearest[1], {distance, i});
        std::ranges::sort(nearest);
    }
    vertex.weights = {1, 0, 0, 0};
    vertex.bones = {};
    float sum = 1;
    for (size_t used = 1; const auto& [distance, i] : nearest) {
        if (i == rim.size() || distance > nearlyAsNear * nearest[0].first) {
            break;
        }
        const float beyond = Vec3Dot(Position(vertex) - rim[i].start, rim[i].outwards);
        if (beyond > 0) {
            vertex.bones[used] = static_cast<uint16_t>(i + 1);
            vertex.weights[used] = beyond < bendDistance ? beyond / bendDistance : 1;
            sum += vertex.weights[used++];
        }
    }
    for (float& weight : vertex.weights) {
        weight /= sum;
    }
}

} // namespace

std::vector<Mat4> WeightFaceGroupOnEdges(Object3D& object, int group, float bendDistance) {
    return WeightOnEdgesOf(object, object, group, bendDistance);
}

std::vector<Mat4> WeightOnEdgesOf(Object3D& bent, const Object3D& surface, int group,
                                  float bendDistance) {
    const std::vector<RimEdge> rim = RimOfGroup(surface, group);
    for (ObjectVertex& vertex : bent.vertices) {
        WeightVertex(vertex, rim, bendDistance);
    }
    bent.changed = true;
    std::vector<Mat4> bones(1);
    for (const RimEdge& edge : rim) {
        bones.push_back(FoldAround(edge));
    }
    assert(bones.size() <= 128);
    return bones;
}
