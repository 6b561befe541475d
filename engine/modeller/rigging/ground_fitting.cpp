#include "engine/modeller/rigging/ground_fitting.h"

#include <algorithm>
#include <cassert>
#include <limits>
#include <optional>

#include "engine/animation/animation_claims.h"
#include "engine/animation/bone_pose.h"
#include "engine/animation/inverse_kinematics.h"
#include "engine/animation/posed_vertices.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/transforms.h"

namespace {

struct PosedPart {
    Vec3 middle;
    float lowest = std::numeric_limits<float>::lowest();
};

// In the world.
std::optional<PosedPart> FindPart(const Object3D& mesh, Skeleton& tree, int bone) {
    assert(IsSoundMesh(mesh) && IsSoundSkeleton(tree));
    if (FindBoneById(tree, bone) == nullptr || bone == tree.root) {
        return std::nullopt;
    }
    ComputeRestPose(tree);
    const Mat4 placement = StandingPlacement(mesh);
    PosedPart part;
    float count = 0;
    for (const ObjectVertex& vertex : mesh.vertices) {
        if (vertex.bones[0] == bone || (vertex.bones[1] == bone && vertex.weights[1] > 0)) {
            const Vec3 place = Transformed(
                Transformed(Position(vertex), BlendedBoneMatrix(vertex, tree.boneMatrices)),
                placement);
            part.middle += place;
            part.lowest = std::max(part.lowest, place.y);
            count++;
        }
    }
    part.middle *= count > 0 ? 1 / count : 0;
    return count > 0 ? std::optional(part) : std::nullopt;
}

// A way down in the world, as the object's own space has it.
Vec3 DownInObject(const Object3D& mesh, float length) {
    Mat4 turn, back;
    Mat4RotateEulerDegreesVec(turn, StandingRotation(mesh));
    Mat4Inverse(back, turn);
    return Transformed({0, length, 0}, back);
}

} // namespace

float GroundHeightAt(const FittingGround& ground, const Vec3& point) {
    if (ground.faces == nullptr || ground.faces->vertices.empty()) {
        return ground.height;
    }
    const auto [high, low] =
        std::ranges::minmax(ground.faces->vertices, {},
                            [](const ObjectVertex& vertex) { return vertex.calcPosition.y; });
    const Vec3 from = {point.x, high.calcPosition.y - 1, point.z};
    const Vec3 to = {point.x, low.calcPosition.y + 1, point.z};
    float height = low.calcPosition.y;
    for (const ObjectFace& face : ground.faces->faces) {
        if (const std::optional<RayHit> hit = RayHitsFace(*ground.faces, from, to, face)) {
            height = std::min(height, hit->point.y);
        }
    }
    return height;
}

std::optional<GroundProbe> PullToGround(const Object3D& mesh, Skeleton& tree, int bone,
                                        const FittingGround& ground) {
    constexpr int mostSteps = 400;
    constexpr float pullOfCall = 8; // see SolveInverseKinematics
    std::optional<PosedPart> part = FindPart(mesh, tree, bone);
    if (!part) {
        return std::nullopt;
    }
    const GroundProbe probe = {part->middle, GroundHeightAt(ground, part->middle)};
    const float step = 0.005f * ObjectRadius(mesh);
    for (int i = 0; i < mostSteps && probe.groundHeight - part->middle.y > step; i++) {
        const float before = part->middle.y;
        const Vec3 way = DownInObject(mesh, step / pullOfCall);
        SolveInverseKinematics(tree, bone, way.x, way.y, way.z);
        part = FindPart(mesh, tree, bone);
        if (!(part->middle.y > before)) {
            break; // the limb is stretched
        }
    }
    return probe;
}

std::optional<GroundProbe> FitToGround(const Object3D& mesh, Skeleton& tree, int bone,
                                       const FittingGround& ground) {
    const std::optional<PosedPart> part = FindPart(mesh, tree, bone);
    if (!part) {
        return std::nullopt;
    }
    const GroundProbe probe = {part->middle, GroundHeightAt(ground, part->middle)};
    tree.bones[tree.root].translation += DownInObject(mesh, probe.groundHeight - part->lowest);
    return probe;
}
