#include "engine/modeller/rigging/bone_set.h"

#include <gtest/gtest.h>

#include "engine/shapes/primitives.h"

namespace {

struct SetBone {
    Vec3 pivot;
    std::vector<int> children;
};

Skeleton MakeSet(const std::vector<SetBone>& given) {
    Skeleton bones;
    for (int i = 0; i < static_cast<int>(given.size()); i++) {
        Bone& bone = InitBone(bones, -1, i);
        bone.pivot = given[i].pivot;
        bone.children = given[i].children;
    }
    RebuildBoneParents(bones);
    return bones;
}

// With a vertex for each bone, which names it in its first and its last place.
Object3D MakeFollowers(const Skeleton& bones) {
    Object3D object;
    AllocateVerticesAndFaces(object, CountBones(bones), 0);
    for (int i = 0; i < CountBones(bones); i++) {
        SetPosition(object.vertices[i], bones.bones[i].pivot);
        object.vertices[i].bones = {static_cast<uint16_t>(i), 0, 0, static_cast<uint16_t>(i)};
        object.vertices[i].weights = {0.5f, 0, 0, 0.5f};
    }
    return object;
}

std::vector<int> LastBones(const Object3D& object) {
    std::vector<int> ids;
    for (const ObjectVertex& vertex : object.vertices) {
        EXPECT_EQ(vertex.bones[0], vertex.bones[3]);
        ids.push_back(vertex.bones[3]);
    }
    return ids;
}

std::vector<std::vector<int>> Children(const Skeleton& bones) {
    std::vector<std::vector<int>> children;
    for (const Bone& bone : bones.bones) {
        children.push_back(bone.children);
    }
    return children;
}

using Links = std::vector<std::vector<int>>;

} // namespace

// 0 - 1 - 2 - 3, 1 - 4; bone 5 hangs on nothing.
struct BoneSet : testing::Test {
    Skeleton bones = MakeSet({{{0, 0, 0}, {1}},
                              {{0, 1, 0}, {2, 4}},
                              {{0, 2, 0}, {3}},
                              {{0, 3, 0}, {}},
                              {{1, 1, 0}, {}},
                              {{9, 0, 0}, {}}});
    Object3D object = MakeFollowers(bones);
};

TEST_F(BoneSet, VerticesFollowEveryEdit) {
    struct Case {
        const char* name;
        void (*edit)(Object3D&, Skeleton&);
        std::vector<int> vertices;
        Links children;
    };
    for (const Case& c : {
             Case{"an end",
                  [](Object3D&o, Skeleton&b) { EXPECT_TRUE(RemoveLeafBone(o, b, 3)); },
                  {0, 1, 2, 2, 4, 3},
                  {{1}, {2, 4}, {}, {}, {}}},
             Case{"not an end",
                  [](Object3D&o, Skeleton&b) { EXPECT_FALSE(RemoveLeafBone(o, b, 2)); },
                  {0, 1, 2, 3, 4, 5},
                  {{1}, {2, 4}, {3}, {}, {}, {}}},
             Case{"all below",
                  [](Object3D&o, Skeleton&b) { CollapseBoneSubtree(o, b, 1); },
                  {0, 1, 1, 1, 1, 2},
                  {{1}, {}, {}}},
             Case{"out of a chain",
                  [](Object3D&o, Skeleton&b) { EXPECT_TRUE(RemoveBoneKeepChild(o, b, 2)); },
                  {0, 1, 1, 2, 3, 4},
                  {{1}, {2, 3}, {}, {}, {}}},
             Case{"merged son",
                  [](Object3D&o, Skeleton&b) { EXPECT_TRUE(MergeSonNode(o, b, 1, 2)); },
                  {0, 1, 1, 3, 2, 4},
                  {{1}, {2, 3}, {}, {}, {}}},
             Case{"new base",
                  [](Object3D&o, Skeleton&b) { MakeBaseBone(o, b, 2); },
                  {2, 1, 0, 3, 4, 5},
                  {{3, 1}, {4, 2}, {}, {}, {}, {}}},
         }) {
        SCOPED_TRACE(c.name);
        Skeleton edited = bones;
        Object3D mesh = MakeFollowers(bones);
        c.edit(mesh, edited);
        EXPECT_EQ(LastBones(mesh), c.vertices);
        EXPECT_EQ(Children(edited), c.children);
        EXPECT_EQ(edited.root, 0);
    }
}

TEST_F(BoneSet, UnusedEndsGo) {
    for (ObjectVertex& vertex : object.vertices) {
        vertex.bones = {2, 2, 2, 0};
        vertex.weights = {1, 0, 0, 0};
    }
    RemoveUnusedBones(object, bones);
    EXPECT_EQ(Children(bones), (Links{{1}, {2}, {}}));
    EXPECT_EQ(object.vertices[0].bones[0], 2);
}

TEST_F(BoneSet, RingsEnd) {
    bones.bones[3].children = {1};
    EXPECT_EQ(CollectBoneAncestors(bones, 3), (std::vector{3, 2, 1}));
    EXPECT_LE(CountSingleChildChain(bones, 2), CountBones(bones));
    EXPECT_EQ(UnlinkedBones(bones), std::vector{5});
}

TEST(BoneSetChains, JointsAreSplitAndReduced) {
    Skeleton bones = MakeSet({{{0, 0, 0}, {1}}, {{3, 0, 0}, {2}}, {{6, 0, 0}, {}}});
    ASSERT_TRUE(SplitBoneJoints(bones));
    ASSERT_EQ(CountBones(bones), 4);
    EXPECT_NEAR(bones.bones[1].pivot.x, 4, 1e-5f);
    EXPECT_NEAR(bones.bones[3].pivot.x, 2, 1e-5f);
    EXPECT_EQ(Children(bones), (Links{{3}, {2}, {}, {1}}));

    Object3D object = MakeFollowers(bones);
    EXPECT_FALSE(RemoveShortStraightBone(object, bones, shortBone));
    EXPECT_TRUE(RemoveShortStraightBone(object, bones, 0.4f));
    EXPECT_EQ(CountBones(bones), 3);
}

TEST(BoneSetParts, SubtreeBecomesAnObject) {
    // A long bar: the far half follows bone 2.
    Object3D bar;
    CreateGridMesh(bar, 100, 2, 100);
    Skeleton bones =
        MakeSet({{{-50, 0, 0}, {1}}, {{-20, 0, 0}, {2}}, {{20, 0, 0}, {3}}, {{50, 0, 0}, {}}});
    for (ObjectVertex& vertex : bar.vertices) {
        vertex.bones = {static_cast<uint16_t>(vertex.x > 20 ? 2 : 1), 0, 0, 0};
        vertex.weights = {1};
    }
    EditKeyPose(bones, 3, 1).translation = {0, 7, 0};
    SeparatedBones separated;
    EXPECT_EQ(SeparateBoneSubtree(bar, bones, 0, separated), BoneSeparation::IsRoot);
    ASSERT_EQ(SeparateBoneSubtree(bar, bones, 2, separated), BoneSeparation::Done);
    EXPECT_EQ(separated.part->name, "SEPARATE");
    EXPECT_EQ(FaceCount(*separated.part) + FaceCount(*separated.rest), FaceCount(bar));
    EXPECT_EQ(Children(separated.partBones), (Links{{1}, {}}));
    EXPECT_EQ(Children(separated.restBones), (Links{{1}, {}}));
    EXPECT_EQ(KeyPose(separated.partBones, 3, 0).translation.y, 7);
    for (const Object3D* half : {separated.part.get(), separated.rest.get()}) {
        for (const ObjectVertex& vertex : half->vertices) {
            EXPECT_LT(vertex.bones[0], 2);
        }
    }
}
