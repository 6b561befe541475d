#include "engine/animation/bones_from_mesh.h"

#include <gtest/gtest.h>

#include "engine/animation/tests/limb_fixtures.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/object_swap.h"
#include "engine/shapes/primitives.h"

namespace {

// The bone of the vertex that lies farthest in this direction.
int BoneAtTip(const Object3D& object, const Vec3& direction) {
    const auto tip = std::ranges::max_element(object.vertices, {}, [&](const ObjectVertex& vertex) {
        return Vec3Dot(Position(vertex), direction);
    });
    return tip->bones[0];
}

// Of radius 0.5, from the origin upwards, with a point in the middle of each end.
Object3D MakeClosedTube(int rings, int sides, float distance) {
    Object3D tube;
    for (int i = 0; i < rings * sides; i++) {
        const float angle = 6.2831853f * static_cast<float>(i % sides) / static_cast<float>(sides);
        const float y = -distance * static_cast<float>(i / sides);
        SetPosition(tube.vertices.emplace_back(),
                    {0.5f * std::cos(angle), y, 0.5f * std::sin(angle)});
    }
    SetPosition(tube.vertices.emplace_back(), {0, 0, 0});
    SetPosition(tube.vertices.emplace_back(), {0, -distance * static_cast<float>(rings - 1), 0});
    for (int i = 0; i < rings * sides; i++) {
        const int next = i % sides == sides - 1 ? i + 1 - sides : i + 1;
        if (i < (rings - 1) * sides) {
            AppendFace(tube, i, next, i + sides);
            AppendFace(tube, next, next + sides, i + sides);
        } else {
            AppendFace(tube, i, next, rings * sides + 1);
        }
        if (i < sides) {
            AppendFace(tube, next, i, rings * sides);
        }
    }
    return tube;
}

void ExpectOneBoneForEachVertex(const Object3D& object, const Skeleton& bones) {
    for (const ObjectVertex& vertex : object.vertices) {
        ASSERT_LT(vertex.bones[0], CountBones(bones));
        ASSERT_EQ(vertex.weights, (std::array<float, 4>{1}));
    }
    for (const ObjectFace& face : object.faces) {
        ASSERT_EQ(face.mark, 0);
    }
}

} // namespace

TEST(SpikeBallBones, OneForEachSpike) {
    const std::vector<Vec3> directions = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}};
    Object3D ball;
    CreateSphereMeshClosed(ball, 1, 32);
    for (const Vec3& direction : directions) {
        AddLimb(ball, MakeLimb(direction * 0.5f, direction * 4, 0.3f, 24));
    }
    Object3D eye; // isn't connected with the rest
    CreateBoxMesh(eye, 0.1f, 0.1f, 0.1f);
    for (ObjectVertex& vertex : eye.vertices) {
        vertex.x += 4.4f;
    }
    MergeObjectInto(ball, &eye);

    for (const int mode : {1, 2}) {
        SelectFaces(ball, [](const Vec3& p) { return Vec3Length(p) < 2.4f; });
        Skeleton bones;
        EXPECT_EQ(BuildSpikeBallBones(ball, bones, mode), BoneGrowth::Complete);
        ExpectOneBoneForEachVertex(ball, bones);
        ASSERT_EQ(bones.bones[0].children.size(), directions.size());
        for (const Vec3& direction : directions) {
            const Bone& bone = bones.bones[BoneAtTip(ball, direction)];
            EXPECT_GT(Vec3Dot(bone.pivot, direction), 1);
            EXPECT_EQ(bone.parent == 0, mode == 1);
        }
        EXPECT_EQ(BoneAtTip(ball, {1, 0, 0}), ball.vertices.back().bones[0]);
    }
}

// From a ring around the trunk up to the fork, then one branch or several in each limb.
TEST(TrunkBones, FollowTheTrunkAndItsBranches) {
    Object3D tree = MakeLimb({0, 0, 0}, {0, -6, 0}, 0.55f, 40);
    AddLimb(tree, MakeLimb({0, -5.8f, 0}, {2.5f, -8.5f, 0.3f}, 0.35f, 28));
    AddLimb(tree, MakeLimb({0, -5.9f, 0}, {-2.2f, -8.8f, -0.4f}, 0.35f, 28));
    int before = 0;
    for (const int mode : {1, 3}) {
        SelectFaces(tree, [](const Vec3& p) { return p.y < -1.1f && p.y > -1.9f; });
        Skeleton bones;
        EXPECT_EQ(BuildTrunkBones(tree, bones, mode), BoneGrowth::Complete);
        ExpectOneBoneForEachVertex(tree, bones);
        EXPECT_GT(CountBones(bones), before);
        before = CountBones(bones);

        const int right = BoneAtTip(tree, {1, -0.1f, 0}), left = BoneAtTip(tree, {-1, -0.1f, 0});
        EXPECT_NE(right, left);
        EXPECT_GT(bones.bones[right].pivot.x, 0.2f);
        EXPECT_LT(bones.bones[left].pivot.x, -0.2f);
        EXPECT_EQ(BoneAtTip(tree, {0, 1, 0}), 0);
        int fork = bones.root;
        while (bones.bones[fork].children.size() == 1) {
            fork = bones.bones[fork].children[0];
        }
        EXPECT_EQ(bones.bones[fork].children.size(), 2);
        EXPECT_LT(bones.bones[fork].pivot.y, -5);
    }
}

// Where the trunk ends, the last bone isn't made again and again.
TEST(TrunkBones, EndWithTheTrunk) {
    for (const float distance : {0.5f, 0.2f}) {
        for (const int mode : {1, 4}) {
            SCOPED_TRACE(testing::Message() << distance << " " << mode);
            Object3D tube = MakeClosedTube(24, 10, distance);
            SelectFaces(tube, [](const Vec3& p) { return p.y == 0; });
            Skeleton bones;
            EXPECT_EQ(BuildTrunkBones(tube, bones, mode), BoneGrowth::Complete);
            for (int i = 1; i < CountBones(bones); i++) {
                const Bone& bone = bones.bones[i];
                EXPECT_LT(bone.pivot.y, bones.bones[bone.parent].pivot.y - 0.1f) << i;
            }
            EXPECT_LT(bones.bones.back().pivot.y, -23 * distance + 0.5f);
        }
    }
}

TEST(TrunkBones, WholeBodyGrowsToBothEnds) {
    Object3D snake = MakeLimb({-6, 0, 0}, {6, 1, 0}, 0.5f, 60);
    SelectFaces(snake, [](const Vec3& p) { return std::abs(p.x) < 0.5f; });
    Skeleton bones;
    EXPECT_EQ(BuildTrunkBones(snake, bones, 32), BoneGrowth::Complete);
    ExpectOneBoneForEachVertex(snake, bones);
    EXPECT_EQ(bones.bones[0].children.size(), 2);
    for (const float side : {-1.0f, 1.0f}) {
        EXPECT_GT(bones.bones[BoneAtTip(snake, {side, 0, 0})].pivot.x * side, 3);
    }
}

TEST(TrunkBones, EndWhereTheTreeIsFull) {
    Object3D worm = MakeClosedTube(2000, 16, 0.2f);
    SelectFaces(worm, [](const Vec3& p) { return p.y < -1 && p.y > -2; });
    Skeleton bones;
    EXPECT_EQ(BuildTrunkBones(worm, bones, 1), BoneGrowth::LimitReached);
    EXPECT_EQ(CountBones(bones), maximumGrownBones);
    ExpectOneBoneForEachVertex(worm, bones);
}

TEST(BonesFromMesh, ChangeNothingWithoutResult) {
    Object3D ball;
    CreateSphereMeshClosed(ball, 1, 8);
    ball.vertices[0].bones = {7, 7, 7, 7};
    Skeleton bones;
    InitBone(bones, -1, 0);
    EXPECT_EQ(BuildSpikeBallBones(ball, bones, 1), BoneGrowth::NoFaceSelected);
    EXPECT_EQ(BuildTrunkBones(ball, bones, 1), BoneGrowth::NoFaceSelected);
    SelectFaces(ball, [](const Vec3& p) { return p.z < 0; });
    JobControl control;
    control.cancelled = true;
    EXPECT_EQ(BuildSpikeBallBones(ball, bones, 1, &control), BoneGrowth::Cancelled);
    EXPECT_EQ(BuildTrunkBones(ball, bones, 32, &control), BoneGrowth::Cancelled);
    EXPECT_EQ(ball.vertices[0].bones[0], 7);
    EXPECT_EQ(bones.root, -1);
}

TEST(FitQuadrupedSkeleton, TakesTheObjectsSize) {
    Object3D object;
    std::unique_ptr<Skeleton> skeleton;
    EXPECT_FALSE(FitQuadrupedSkeleton(object, skeleton));
    CreateBoxMesh(object, 2, 3, 4);
    object.x = 5;
    ASSERT_GT(SwapObjectOut(object), 0); // sleeping objects too
    ASSERT_TRUE(FitQuadrupedSkeleton(object, skeleton));
    const PivotExtents extents = ComputePivotExtents(*skeleton, skeleton->root);
    const Vec3 size = extents.largest - extents.smallest;
    EXPECT_NEAR(size.x, 1.9f, 1e-4f);
    EXPECT_NEAR(size.y, 2.85f, 1e-4f);
    EXPECT_NEAR(size.z, 3.8f, 1e-4f);
    EXPECT_EQ(skeleton->origin, Vec3(5, 0, 0));
    const Skeleton* const before = skeleton.get();
    EXPECT_FALSE(FitQuadrupedSkeleton(object, skeleton));
    EXPECT_EQ(skeleton.get(), before);
}

TEST(FitQuadrupedSkeleton, StandsInTheObject) {
    for (const Vec3& size : {Vec3{2, 3, 8}, Vec3{8, 3, 2}}) {
        for (const Vec3& origin : {Vec3{}, Vec3{5, -20, 9}}) {
            SCOPED_TRACE(size.x);
            SCOPED_TRACE(origin.x);
            Object3D object;
            CreateBoxMesh(object, size.x, size.y, size.z);
            for (ObjectVertex& vertex : object.vertices) {
                SetPosition(vertex, Position(vertex) + origin);
            }
            std::unique_ptr<Skeleton> skeleton;
            ASSERT_TRUE(FitQuadrupedSkeleton(object, skeleton));
            for (const Bone& bone : skeleton->bones) {
                const Vec3 place = bone.pivot - origin;
                EXPECT_LT(std::abs(place.x), size.x / 2 + 0.01f) << bone.name;
                EXPECT_LT(std::abs(place.y), size.y / 2) << bone.name;
                EXPECT_LT(std::abs(place.z), size.z / 2 + 0.01f) << bone.name;
            }
            constexpr int frontFoot = 4, hindFoot = 14; // of one side
            const Vec3 along = skeleton->bones[frontFoot].pivot - skeleton->bones[hindFoot].pivot;
            EXPECT_EQ(std::abs(along.x) > std::abs(along.z), size.x > size.z);
        }
    }
}

// Whatever side is the wide one, wherever the origin is, and however the arms are held.
TEST(FitBipedSkeleton, StandsInTheObject) {
    for (const Vec3& size : {Vec3{10, 20, 2}, Vec3{2, 20, 10}, Vec3{20, 20, 2}}) {
        for (const float origin : {0.0f, -10.0f}) {
            SCOPED_TRACE(size.x);
            SCOPED_TRACE(origin);
            Object3D object;
            CreateBoxMesh(object, size.x, size.y, size.z);
            for (ObjectVertex& vertex : object.vertices) {
                vertex.y += origin;
            }
            std::unique_ptr<Skeleton> skeleton;
            ASSERT_TRUE(FitBipedSkeleton(object, skeleton));
            for (const Bone& bone : skeleton->bones) {
                EXPECT_LT(std::abs(bone.pivot.x), size.x / 2) << bone.name;
                EXPECT_LT(std::abs(bone.pivot.y - origin), size.y / 2) << bone.name;
                EXPECT_LT(std::abs(bone.pivot.z), size.z / 2) << bone.name;
            }
            const auto place = [&](const char* name) {
                return skeleton->bones[FindBoneByName(*skeleton, skeleton->root, name)].pivot;
            };
            const bool isLevel = size.x == size.y;
            EXPECT_NEAR(place("L_hand").y - place("L_shoulder").y, isLevel ? 0 : 5, 1);
            EXPECT_FALSE(FitBipedSkeleton(object, skeleton));
        }
    }
}
