#include "engine/runtime/physics/skeleton_physics.h"

#include <gtest/gtest.h>

#include "engine/math/matrix_n.h"

namespace {

constexpr int key = 0, stateKey = 1;

// Bone i hangs on the bone of this list; -1: the root.
Skeleton MakeTree(const std::vector<int>& parents) {
    Skeleton skeleton;
    skeleton.root = 0;
    for (int id = 0; id < std::ssize(parents); id++) {
        Bone& bone = InitBone(skeleton, parents[id], id);
        const auto n = static_cast<float>(id);
        bone.pivot = {std::sin(n * 2), n * 0.5f, std::cos(n * 3)};
        if (parents[id] >= 0) {
            AddChildBone(skeleton.bones[parents[id]], id);
        }
        BonePose& state = EditKeyPose(skeleton, stateKey, id);
        state.euler = {std::sin(n), 0.2f, std::cos(n)};
        state.translation = {0.1f * n, -0.3f, 0.2f};
        QuatFromEulerDegrees(state.orientation, 20 * n, 10, -15 * n);
    }
    return skeleton;
}

// The speeds of all bones as one system of equations, with a multiplier for each rule.
MatrixN SolveAtOnce(const Skeleton& skeleton, const SkeletonStep& step) {
    const int bones = CountBones(skeleton), size = 6 * bones + 4 * (bones - 1);
    MatrixN a, b;
    MatrixNResize(a, size, size);
    MatrixNResize(b, size, 1);
    int row = 6 * bones;
    for (int id = 0; id < bones; id++) {
        const BonePose& state = KeyPose(skeleton, stateKey, id);
        const Vec3 turn = id == 0 ? step.move : state.euler;
        const Vec3 move = id == 0 ? step.gravity : state.translation + step.gravity;
        const std::array wanted = {turn.x, turn.y, turn.z, move.x, move.y, move.z};
        for (int i = 0; i < 6; i++) {
            a(6 * id + i, 6 * id + i) = i < 3 ? step.momentum : step.velocity;
            b(6 * id + i, 0) = wanted[i];
        }
        Mat4 rotation;
        Mat4FromQuat(state.orientation, rotation);
        for (const int child : skeleton.bones[id].children) {
            const Vec3 arm = Transformed(skeleton.bones[child].pivot, rotation) -
                             Transformed(skeleton.bones[id].pivot, rotation);
            MatrixN ofParent, ofChild;
            JointPointAxisRows(ofParent, arm, 1);
            JointPointAxisRows(ofChild, {}, -1);
            MatrixNSetBlock(a, row, 6 * id, ofParent);
            MatrixNSetBlock(a, row, 6 * child, ofChild);
            MatrixNSetBlock(a, 6 * id, row, MatrixNTransposed(ofParent));
            MatrixNSetBlock(a, 6 * child, row, MatrixNTransposed(ofChild));
            row += 4;
        }
    }
    return *MatrixNSolve(a, b);
}

TEST(SkeletonPhysics, AgreesWithOneSystemOfEquations) {
    for (const std::vector<int>& parents :
         {std::vector{-1}, std::vector{-1, 0, 1, 2, 3}, std::vector{-1, 0, 0, 1, 2, 2, 5}}) {
        Skeleton skeleton = MakeTree(parents);
        const SkeletonStep step = {.move = {0.5f, 1, -0.3f},
                                   .base = static_cast<int>(SkeletonBase::AsPosed),
                                   .momentum = 0.7f,
                                   .velocity = 1.3f};
        const MatrixN speeds = SolveAtOnce(skeleton, step);
        SolveBonesTreePhysics(skeleton, key, stateKey, step);
        for (int id = 0; id < CountBones(skeleton); id++) {
            if (skeleton.bones[id].children.size() > 1) {
                continue; // they keep their keys
            }
            SCOPED_TRACE(testing::Message() << "bone " << id << " of " << parents.size());
            const BonePose& state = KeyPose(skeleton, stateKey, id);
            EXPECT_NEAR(state.euler.x, speeds(6 * id, 0), 1e-3);
            EXPECT_NEAR(state.euler.z, speeds(6 * id + 2, 0), 1e-3);
            EXPECT_NEAR(state.translation.x, speeds(6 * id + 3, 0), 1e-3);
            EXPECT_NEAR(state.translation.y, speeds(6 * id + 4, 0), 1e-3);
        }
    }
}

// Equal pivots leave no way to turn about.
TEST(SkeletonPhysics, ComesThroughAnything) {
    Skeleton skeleton = MakeTree({-1, 0, 1, 2});
    skeleton.bones[2].pivot = skeleton.bones[1].pivot;
    SolveBonesTreePhysics(skeleton, key, stateKey, {});
    SolveBonesTreePhysics(skeleton, key, stateKey, {.momentum = 0, .velocity = 0});
    SolveBonesTreePhysics(skeleton, key, stateKey, {.time = NAN});
    EXPECT_GT(QuatLength(KeyPose(skeleton, key, 3).orientation), 0.99f);
}

} // namespace
