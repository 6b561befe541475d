#include "engine/animation/posed_vertices.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/animation/animation_claims.h"
#include "engine/animation/bone_pose.h"
#include "engine/animation/skeleton_tools.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"

namespace {

Vec3 Turned(const Vec3& direction, const Mat4& matrix) {
    Mat4 turn;
    return Transformed(direction, Mat4RotationPart(matrix, turn));
}

// Calls take(vertex, blended) for each vertex.
template <typename Take>
void BlendKeys(Object3D& object, int key1, int key2, float t, Take take) {
    assert(HasWholeKeys(object));
    const std::vector<KeyVertex>&a = object.keys[key1].vertices, &b = object.keys[key2].vertices;
    const size_t count = std::min({object.vertices.size(), a.size(), b.size()});
    for (size_t i = 0; i < count; i++) {
        take(object.vertices[i], KeyVertex{a[i].position + (b[i].position - a[i].position) * t,
                                           a[i].normal + (b[i].normal - a[i].normal) * t});
    }
}

// As those of bones that hide a part, or turn it halfway round: there is no way back.
bool IsFlat(const Mat4& matrix) {
    constexpr float leastVolume = 1e-3f; // of the cube over the longest side
    float longest = 0;
    for (const int row : {0, 4, 8}) {
        longest = std::max(longest, Vec3Length({matrix[row], matrix[row + 1], matrix[row + 2]}));
    }
    return !(std::abs(Mat4Determinant3x3(matrix)) > leastVolume * longest * longest * longest);
}

// Puts each vertex, in all keys, to move(place, matrix of its bones in the current pose).
template <typename Move>
void MoveByBones(Object3D& object, Skeleton& skeleton, Move move) {
    assert(HasWholeKeys(object) && IsSoundSkeleton(skeleton));
    ComputeRestPose(skeleton);
    for (int i = 0; i < VertexCount(object); i++) {
        ObjectVertex& vertex = object.vertices[i];
        const Mat4 matrix = BlendedBoneMatrix(vertex, skeleton.boneMatrices);
        SetPosition(vertex, move(Position(vertex), matrix));
        for (VertexKey& key : object.keys) {
            key.vertices[i].position = move(key.vertices[i].position, matrix);
        }
    }
}

} // namespace

Mat4 BlendedBoneMatrix(const ObjectVertex& vertex, std::span<const Mat4> matrices) {
    if (matrices.empty()) {
        return {};
    }
    const auto matrixOf = [&](size_t slot) -> const Mat4& {
        return matrices[vertex.bones[slot] < matrices.size() ? vertex.bones[slot] : 0];
    };
    float sum = 0;
    for (const float weight : vertex.weights) {
        sum += weight > 0 ? weight : 0;
    }
    if (!(sum > 0) || vertex.weights[0] == sum) {
        return matrixOf(0);
    }
    Mat4 blended;
    std::ranges::fill(blended.m, 0.0f);
    for (size_t slot = 0; slot < vertex.weights.size(); slot++) {
        if (vertex.weights[slot] > 0) {
            const Mat4& matrix = matrixOf(slot);
            const float share = vertex.weights[slot] / sum;
            for (int i = 0; i < 16; i++) {
                blended[i] += matrix[i] * share;
            }
        }
    }
    return blended;
}

void MoveIntoPose(Object3D& object, Skeleton& skeleton) {
    MoveByBones(object, skeleton, Transformed);
}

void MoveOutOfPose(Object3D& object, Skeleton& skeleton) {
    MoveByBones(object, skeleton, [](const Vec3& place, const Mat4& matrix) {
        return PlaceAtRest(place, matrix, place);
    });
}

void FixPose(Object3D& object, Skeleton& skeleton) {
    MoveIntoPose(object, skeleton);
    ComputeVertexNormals(object);
    ApplyPoseAsRest(skeleton);
    object.changed = true;
}

void EnterPose(Object3D& object, Skeleton& skeleton) {
    assert(HasWholeKeys(object) && IsSoundSkeleton(skeleton));
    ComputeRestPose(skeleton);
    VertexKey& rest = object.keys.emplace_back();
    for (ObjectVertex& vertex : object.vertices) {
        rest.vertices.push_back({Position(vertex), vertex.normal});
        const Mat4 matrix = BlendedBoneMatrix(vertex, skeleton.boneMatrices);
        if (!IsFlat(matrix)) { // else the edit would clean away what is hidden
            SetPosition(vertex, Transformed(Position(vertex), matrix));
        }
    }
    ComputeVertexNormals(object);
}

void LeavePose(Object3D& object, Skeleton& skeleton) {
    assert(!object.keys.empty() && HasWholeKeys(object) && IsSoundSkeleton(skeleton));
    ComputeRestPose(skeleton);
    const VertexKey rest = std::move(object.keys.back());
    object.keys.pop_back();
    for (int i = 0; i < VertexCount(object); i++) {
        ObjectVertex& vertex = object.vertices[i];
        const Vec3& before = rest.vertices[i].position;
        const Vec3 place =
            PlaceAtRest(Position(vertex), BlendedBoneMatrix(vertex, skeleton.boneMatrices), before);
        SetPosition(vertex, place);
        for (VertexKey& key : object.keys) {
            key.vertices[i].position += place - before;
        }
    }
    ComputeVertexNormals(object);
}

Vec3 PlaceAtRest(const Vec3& seen, const Mat4& bones, const Vec3& near) {
    const Vec3 move = seen - Transformed(near, bones);
    if (move == Vec3() || IsFlat(bones)) {
        return near;
    }
    Mat4 back, turn;
    Mat4Inverse(back, Mat4RotationPart(bones, turn));
    return near + Transformed(move, back);
}

Mat4 FirstBoneMatrix(const Skeleton& skeleton, const ObjectVertex& vertex) {
    const std::vector<Mat4>& matrices = skeleton.boneMatrices;
    return matrices.empty() ? Mat4()
                            : matrices[vertex.bones[0] < matrices.size() ? vertex.bones[0] : 0];
}

void CalculateSkinnedVertices(Object3D& object, const Skeleton& skeleton, const Mat4& placement) {
    assert(!IsLeftAsleep(object) && IsSoundSkeleton(skeleton));
    for (ObjectVertex& vertex : object.vertices) {
        const Mat4 bone = FirstBoneMatrix(skeleton, vertex);
        vertex.calcPosition = Transformed(Transformed(Position(vertex), bone), placement);
        vertex.calcNormal = Turned(Turned(vertex.normal, bone), placement);
    }
    object.rayCache = nullptr;
}

void CalculateMorphedVertices(Object3D& object, int key1, int key2, float t,
                              const Mat4& placement) {
    BlendKeys(object, key1, key2, t, [&](ObjectVertex& vertex, const KeyVertex& blended) {
        vertex.calcPosition = Transformed(blended.position, placement);
        vertex.calcNormal = Turned(blended.normal, placement);
    });
    object.rayCache = nullptr;
}

void MorphVertexPositions(Object3D& object, int key1, int key2, float t) {
    BlendKeys(object, key1, key2, t, [](ObjectVertex& vertex, const KeyVertex& blended) {
        SetPosition(vertex, blended.position);
    });
    object.changed = true;
}

void MorphShadedVertices(Object3D& object, int key1, int key2, float t, float brightest) {
    constexpr Vec3 towardsLight = {1, 0.3f, 0.5f};
    constexpr float darkest = 0.3f;
    BlendKeys(object, key1, key2, t, [&](ObjectVertex& vertex, const KeyVertex& blended) {
        SetPosition(vertex, blended.position);
        vertex.normal = blended.normal;
        Vec3Normalize(vertex.normal);
        const float shade =
            std::clamp(Vec3Dot(vertex.calcNormal, towardsLight), darkest, brightest);
        vertex.weights = {shade, shade, shade, 1};
    });
    object.changed = true;
}
