#include "engine/modeller/rigging/limb_bones.h"

#include <gtest/gtest.h>

#include "engine/animation/skeleton_templates.h"
#include "engine/modeller/rigging/biped_names.h"
#include "engine/modeller/rigging/bone_set.h"
#include "engine/shapes/spheres.h"

namespace {

// A ball drawn out along an axis.
Object3D MakeLimb(const Vec3& factors, int segments) {
    Object3D limb;
    CreateSphereMeshClosed(limb, 1, segments);
    for (ObjectVertex& vertex : limb.vertices) {
        SetPosition(vertex, {vertex.x * factors.x, vertex.y * factors.y, vertex.z * factors.z});
    }
    BindAllVertices(limb, 0);
    return limb;
}

} // namespace

TEST(LimbBones, StandInsideTheLimb) {
    struct Case {
        Vec3 factors;
        int segments; // a limb may have few faces
    };
    for (const auto& [factors, segments] : {Case{{1, 8, 1}, 4}, {{8, 1, 1}, 4}, {{8, 1, 1}, 24}}) {
        for (const LimbShape shape : {LimbShape::TwoJoints, LimbShape::HipShoulder,
                                      LimbShape::FourJoints, LimbShape::ArmOrLeg}) {
            SCOPED_TRACE(static_cast<int>(shape));
            SCOPED_TRACE(factors.x);
            Object3D limb = MakeLimb(factors, segments);
            Skeleton bones;
            InitBone(bones, -1, 0).pivot = factors * -1;
            LimbPart part = WholeMesh(limb);
            part.parent = 0;
            ASSERT_TRUE(AddLimbBones(limb, bones, part, shape));
            EXPECT_TRUE(UnlinkedBones(bones).empty());
            EXPECT_EQ(bones.bones[0].children, std::vector{1});
            for (size_t i = 1; i < bones.bones.size(); i++) {
                const Vec3& pivot = bones.bones[i].pivot;
                EXPECT_LT(std::abs(pivot.x), factors.x * 1.3f);
                EXPECT_LT(std::abs(pivot.y), factors.y * 1.3f);
                EXPECT_LT(std::abs(pivot.z), 0.7f);
                EXPECT_GT(Vec3Length(pivot - bones.bones[i - 1].pivot), 0.5f);
            }
        }
    }
    Object3D nothing;
    Skeleton bones;
    EXPECT_FALSE(AddLimbBones(nothing, bones, WholeMesh(nothing), LimbShape::ArmOrLeg));
}

TEST(BipedNames, LimbsOfTheTemplate) {
    struct Case {
        LeftSide left;
        float size;
    };
    for (const auto [left, size] : {Case{LeftSide::Positive, 1}, Case{LeftSide::Negative, 1},
                                    Case{LeftSide::Positive, 0.001f}}) {
        SCOPED_TRACE(size);
        Skeleton figure;
        BuildBipedTemplate(figure);
        for (Bone& bone : figure.bones) {
            bone.pivot = bone.pivot * size;
        }
        Object3D mesh;
        AllocateVerticesAndFaces(mesh, CountBones(figure), 0);
        for (int i = 0; i < CountBones(figure); i++) {
            SetPosition(mesh.vertices[i], figure.bones[i].pivot);
        }
        const int hand = FindBoneByName(figure, figure.root, "L_hand");
        ResetNodeNames(figure);
        EXPECT_EQ(figure.bones[3].name, "node3");
        for (const char* name : {"thumb", "finger"}) { // names of other bones stay
            const int finger = CountBones(figure);
            Bone& bone = InitBone(figure, hand, finger);
            bone.name = name;
            bone.pivot = figure.bones[hand].pivot;
            AddChildBone(figure.bones[hand], finger);
        }
        ASSERT_EQ(NameBipedNodes(mesh, figure, left), BipedNaming::Done);
        for (const char* name : {"basin", "torso", "head", "L_shoulder", "L_elbow", "L_hand",
                                 "R_hand", "L_hip", "L_knee", "L_foot", "R_foot"}) {
            const int bone = FindBoneByName(figure, figure.root, name);
            ASSERT_GE(bone, 0) << name;
            const bool isRight = name[0] == 'R' && left == LeftSide::Positive;
            const bool isTurnedLeft = name[0] == 'L' && left == LeftSide::Negative;
            EXPECT_EQ(figure.bones[bone].pivot.x < 0, isRight || isTurnedLeft) << name;
        }
        EXPECT_EQ(figure.bones.back().name, "finger");
    }
}

// A spine whose root is the chest, as some files have it.
TEST(BipedNames, BasinBecomesTheRoot) {
    Skeleton figure;
    Object3D mesh;
    struct Joint {
        Vec3 pivot;
        int parent;
    };
    for (const Joint& joint :
         {Joint{{0, -6, 0}, -1}, Joint{{0, 0, 0}, 0}, Joint{{0, -8, 0}, 0}, Joint{{2, -7, 0}, 0},
          Joint{{4, -5, 0}, 3}, Joint{{6, -3, 0}, 4}, Joint{{-2, -7, 0}, 0}, Joint{{-4, -5, 0}, 6},
          Joint{{-6, -3, 0}, 7}, Joint{{1, 1, 0}, 1}, Joint{{1, 4, 0}, 9}, Joint{{1, 8, 0}, 10},
          Joint{{-1, 1, 0}, 1}, Joint{{-1, 4, 0}, 12}, Joint{{-1, 8, 0}, 13}}) {
        const int id = CountBones(figure);
        InitBone(figure, joint.parent, id).pivot = joint.pivot;
        if (joint.parent >= 0) {
            AddChildBone(figure.bones[joint.parent], id);
        }
        mesh.vertices.emplace_back();
        SetPosition(mesh.vertices.back(), joint.pivot);
        mesh.vertices.back().bones.fill(static_cast<uint16_t>(id));
    }
    figure.root = 0;
    ASSERT_EQ(NameBipedNodes(mesh, figure, LeftSide::Positive), BipedNaming::Rerooted);
    EXPECT_EQ(figure.bones[figure.root].name, "basin");
    for (const ObjectVertex& vertex : mesh.vertices) {
        EXPECT_EQ(figure.bones[vertex.bones[3]].pivot, Position(vertex));
    }
    EXPECT_EQ(CollectSkeletonBones(figure, figure.root).size(), figure.bones.size());
    EXPECT_EQ(figure.bones[FindBoneByName(figure, figure.root, "R_hand")].pivot.x, -6);
}
