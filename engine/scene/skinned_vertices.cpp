#include "engine/scene/skinned_vertices.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/animation/bone_pose.h"
#include "engine/animation/posed_vertices.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/transforms.h"
#include "engine/render/batch_2d.h"
#include "engine/render/device_matrices.h"
#include "engine/render/render_device.h"
#include "engine/scene/scene_record.h"

namespace {

// ---- Binding

constexpr std::array<float, 3> nearestWeights = {0.6f, 0.3f, 0.1f};

struct BonePivot {
    uint16_t bone = 0;
    Vec3 place;
};

// Of equally near bones the first one counts.
void BindVertex(ObjectVertex& vertex, std::span<const BonePivot> pivots) {
    vertex.bones = {};
    vertex.weights = {};
    std::array<float, 3> distances;
    size_t count = 0;
    for (const BonePivot& pivot : pivots) {
        const float distance = Vec3LengthSquared(pivot.place - Position(vertex));
        size_t rank = count;
        while (rank > 0 && distance < distances[rank - 1]) {
            rank--;
        }
        if (rank == distances.size()) {
            continue;
        }
        count = std::min(count + 1, distances.size());
        for (size_t i = count - 1; i > rank; i--) {
            distances[i] = distances[i - 1];
            vertex.bones[i] = vertex.bones[i - 1];
        }
        distances[rank] = distance;
        vertex.bones[rank] = pivot.bone;
    }
    std::copy_n(nearestWeights.begin(), count, vertex.weights.begin());
    for (size_t missing = count; missing < nearestWeights.size(); missing++) {
        vertex.weights[0] += nearestWeights[missing];
    }
}

// ---- Shapes

std::vector<Vec3> CollectVerticesOf(const Object3D& object, int bone) {
    std::vector<Vec3> positions;
    for (const ObjectVertex& vertex : object.vertices) {
        if (vertex.bones[0] == bone || vertex.bones[1] == bone) {
            positions.push_back(vertex.calcPosition);
        }
    }
    return positions;
}

// Only vertices in the child's half widen it: those around the joint belong to the parent, too.
void FitCapsule(Bone& bone, const Vec3& joint, const Vec3& childJoint,
                std::span<const Vec3> positions, float scale) {
    float radius = 0;
    for (const Vec3& p : positions) {
        if (Vec3LengthSquared(p - joint) > Vec3LengthSquared(p - childJoint)) {
            const Vec3 foot = ProjectPointOnBoneSegment(joint, childJoint, p).foot;
            radius = std::max(radius, Vec3Length(foot - p));
        }
    }
    bone.shapeAxis = childJoint - joint;
    bone.shapeLength = Vec3NormalizeReturnLength(bone.shapeAxis);
    bone.shapeExtents.fill(radius * scale);
}

void FitBox(Bone& bone, const Vec3& joint, std::span<const Vec3> positions) {
    Vec3 half;
    for (const Vec3& p : positions) {
        half.x = std::max(half.x, std::abs(p.x - joint.x));
        half.y = std::max(half.y, std::abs(p.y - joint.y));
        half.z = std::max(half.z, std::abs(p.z - joint.z));
    }
    bone.shapeAxis = {0, 1, 0};
    bone.shapeLength = half.y;
    bone.shapeExtents = {half.x, half.z, half.x, half.z};
}

// ---- Markers

// A circle that faces the viewer, in the space of the device's world matrix.
void DrawSphereMarker(RenderDevice& device, const Vec3& centre, float radius) {
    constexpr int segments = 16;
    Mat4 view;
    Mat4Multiply(view, device.worldMatrix, device.viewMatrix);
    Vec3 right = {view[0], view[4], view[8]};
    Vec3 up = {view[1], view[5], view[9]};
    Vec3Normalize(right);
    Vec3Normalize(up);
    const auto pointAt = [&](int segment) {
        const float angle = 2 * std::numbers::pi_v<float> * static_cast<float>(segment) / segments;
        return centre + (right * std::cos(angle) + up * std::sin(angle)) * radius;
    };
    for (int i = 0; i < segments; i++) {
        DrawLine3DProjected(device, pointAt(i), pointAt(i + 1), 1, 1, 0);
    }
}

} // namespace

void BindVerticesToNearestBones(Object3D& object, const Skeleton& skeleton) {
    std::vector<int> bones = CollectSkeletonBones(skeleton, skeleton.root);
    if (bones.empty()) {
        return;
    }
    std::ranges::sort(bones);
    std::vector<BonePivot> pivots;
    for (const int bone : bones) {
        pivots.push_back({static_cast<uint16_t>(bone), skeleton.bones[bone].pivot});
    }
    ParallelFor(VertexCount(object), 1024, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            BindVertex(object.vertices[i], pivots);
        }
    });
    object.changed = true;
}

Skeleton* BendingSkeleton(const SceneRecord& scene, ObjectRef object) {
    Skeleton* skeleton = object.added ? nullptr : scene.worldSkeletons[object.index].get();
    return skeleton != nullptr && skeleton->skinned == 1 ? skeleton : nullptr;
}

void PoseFigure(const SceneRecord& scene, ObjectRef object) {
    Skeleton* skeleton = BendingSkeleton(scene, object);
    if (skeleton != nullptr && skeleton->poseCursor < 0) {
        ComputeRestPose(*skeleton);
    }
}

void ApplySkeletonPoseToObject(Object3D& object, Skeleton& skeleton) {
    const Mat4 placement = StandingPlacement(object);
    ComputeBoneMatrices(skeleton, placement, skeleton.root);
    if (skeleton.boneMatrices.empty()) {
        TransformObjectByMatrices(object, placement, placement);
        return;
    }
    ApplyBoneMatrices(object, skeleton.boneMatrices);
}

void ApplyBoneMatrices(Object3D& object, std::span<const Mat4> matrices) {
    ParallelFor(VertexCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            ObjectVertex& vertex = object.vertices[i];
            const Mat4 matrix = BlendedBoneMatrix(vertex, matrices);
            vertex.calcPosition = Transformed(Position(vertex), matrix);
            vertex.calcNormal = Transformed(vertex.normal, matrix) - TranslationOf(matrix);
            Vec3Normalize(vertex.calcNormal);
        }
    });
    ComputeFaceCalcNormals(object);
    object.rayCache = nullptr;
}

std::vector<Mat4> PoseInWorld(const SceneRecord& scene, ObjectRef object) {
    const Skeleton* skeleton = BendingSkeleton(scene, object);
    if (skeleton == nullptr) {
        return {};
    }
    Skeleton posed = *skeleton;
    ComputeBoneMatrices(posed, StandingPlacement(ObjectOf(scene, object)), posed.root);
    return std::move(posed.boneMatrices);
}

Mat4 WithoutPose(const Object3D& object, const ObjectVertex& vertex, std::span<const Mat4> pose) {
    Mat4 matrix;
    if (!pose.empty()) {
        Mat4 unposed;
        Mat4Inverse(unposed, BlendedBoneMatrix(vertex, pose));
        Mat4Multiply(matrix, unposed, StandingPlacement(object));
    }
    return matrix;
}

void FitBoneShapesToVertices(Skeleton& skeleton, const Mat4& worldMatrix, Object3D& object,
                             float scale) {
    TransformObjectVertices(object);
    const std::vector<int> bones = CollectSkeletonBones(skeleton, skeleton.root);
    const auto jointOf = [&](int bone) {
        return Transformed(Transformed(skeleton.bones[bone].pivot, skeleton.boneMatrices[bone]),
                           worldMatrix);
    };
    ParallelFor(static_cast<int>(bones.size()), 1, [&](int i, int) {
        Bone& bone = skeleton.bones[bones[i]];
        const std::vector<Vec3> positions = CollectVerticesOf(object, bones[i]);
        if (bone.children.size() == 1) {
            FitCapsule(bone, jointOf(bones[i]), jointOf(bone.children[0]), positions, scale);
        } else {
            FitBox(bone, jointOf(bones[i]), positions);
        }
    });
}

BoneProjection ProjectPointOnBoneSegment(const Vec3& a, const Vec3& b, const Vec3& point) {
    const Vec3 way = b - a;
    const float lengthSquared = Vec3LengthSquared(way);
    if (lengthSquared == 0) {
        return {a, false};
    }
    const float fraction = Vec3Dot(way, point - a) / lengthSquared;
    return {a + way * fraction, fraction >= 0 && fraction < 1};
}

std::vector<BoneMarker> MakeBoneMarkers(Skeleton& skeleton, int bone,
                                        const BoneMarkerOptions& options) {
    if (options.fromPose) {
        skeleton.boneMatrices = skeleton.presetMatrices;
    } else {
        ComputeRestPose(skeleton);
    }
    std::vector<BoneMarker> markers;
    WalkBones(skeleton, bone, [&](int number, int) {
        const Bone& parent = skeleton.bones[number];
        const Mat4& matrix = skeleton.boneMatrices[number];
        const Vec3 start = Transformed(parent.pivot, matrix);
        const auto addPoint = [&](const Vec3& place) {
            markers.push_back({place, place, number, -1, 1});
        };
        for (const int child : parent.children) {
            const Vec3 end = Transformed(skeleton.bones[child].pivot, matrix);
            markers.push_back(
                {start, end, number, child, static_cast<float>(parent.children.size())});
            if (options.tips && skeleton.bones[child].children.empty()) {
                addPoint(end);
            }
        }
        if (parent.children.empty()) {
            addPoint(start);
        }
    });
    return markers;
}

void BuildBoneMarkers(SceneEditing& scene, Skeleton& skeleton, int bone,
                      const BoneMarkerOptions& options) {
    scene.boneMarkers = MakeBoneMarkers(skeleton, bone, options);
}

void DrawBoneMarkers(SceneRecord& scene, Skeleton& skeleton, const Mat4& matrix) {
    BuildBoneMarkers(scene, skeleton, skeleton.root);
    if (scene.device == nullptr) {
        return;
    }
    RenderDevice& device = *scene.device;
    const Mat4 worldMatrix = device.worldMatrix;
    SetWorldMatrix(device, matrix);
    for (const BoneMarker& marker : scene.boneMarkers) {
        DrawSphereMarker(device, marker.start, scene.boneMarkerSize / 2);
    }
    SetWorldMatrix(device, worldMatrix);
}
