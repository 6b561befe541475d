#include <gtest/gtest.h>

#include <random>
#include <set>

#include "engine/animation/bone_pose.h"
#include "engine/animation/posed_vertices.h"
#include "engine/animation/tests/bone_fixtures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/modeller/rigging/bone_weights.h"
#include "engine/modeller/rigging/cloth_keys.h"
#include "engine/modeller/rigging/face_group_bones.h"
#include "engine/modeller/rigging/morph_bones.h"
#include "engine/modeller/rigging/near_points.h"
#include "engine/modeller/rigging/node_patterns.h"
#include "engine/modeller/rigging/temporary_nodes.h"
#include "engine/shapes/primitives.h"

namespace {

Object3D MakeBoxAt(float x) {
    Object3D box;
    CreateBoxMeshShared(box, 1, 1, 1);
    for (ObjectVertex& vertex : box.vertices) {
        vertex.x += x;
        vertex.weights = {1};
    }
    return box;
}

std::unique_ptr<Skeleton> Nodes(const std::vector<std::vector<int>>& children) {
    return std::make_unique<Skeleton>(MakeTree(children));
}

} // namespace

TEST(NearPoints, FindTheSameAsALookAtAll) {
    std::mt19937 random(5);
    std::uniform_real_distribution<float> any(-1, 1);
    std::vector<Vec3> places(300);
    for (Vec3& place : places) {
        place = {any(random), 3 * any(random), any(random)};
    }
    const NearPoints points(places);
    for (int i = 0; i < 100; i++) {
        const Vec3 wanted = {any(random), 3 * any(random), any(random)};
        const auto distance = [&](const Vec3& place) { return Vec3LengthSquared(place - wanted); };
        const auto nearest = std::ranges::min_element(places, {}, distance);
        EXPECT_EQ(points.FindNearest(wanted), nearest - places.begin());
        size_t found = 0;
        points.ForEachWithin(wanted, 0.5f, [&](int) { found++; });
        EXPECT_EQ(found, std::ranges::count_if(places,
                                               [&](const Vec3& p) { return distance(p) < 0.25f; }));
    }
}

TEST(TemporaryNodes, VerticesOfADeletedNodeFollowItsParent) {
    struct Case {
        const char* name;
        int deleted;
        std::vector<int> boneOfVertex; // that followed 0 to 4
        std::vector<std::vector<int>> children;
    };
    // 0 - 1 - (2 - 3, 4)
    for (const Case& c : {
             Case{"in the middle", 1, {0, 0, 1, 2, 3}, {{1, 3}, {2}, {}, {}}},
             Case{"an end", 4, {0, 1, 2, 3, 1}, {{1}, {2}, {3}, {}}},
             Case{"the root", 0, {0, 0, 1, 2, 3}, {{1, 3}, {2}, {}, {}}},
         }) {
        SCOPED_TRACE(c.name);
        std::unique_ptr<Skeleton> nodes = Nodes({{1}, {2, 4}, {3}, {}, {}});
        Object3D object = MakeBoxAt(0);
        for (uint16_t i = 0; i < 5; i++) {
            object.vertices[i].bones = {0, 0, 0, i};
        }
        ASSERT_TRUE(DeleteNode(object, nodes, c.deleted));
        for (int i = 0; i < 5; i++) {
            EXPECT_EQ(object.vertices[i].bones[3], c.boneOfVertex[i]) << i;
        }
        ASSERT_EQ(nodes->bones.size(), 4u);
        for (int i = 0; i < 4; i++) {
            std::vector<int> children = nodes->bones[i].children;
            std::ranges::sort(children);
            EXPECT_EQ(children, c.children[i]) << i;
        }
        while (nodes != nullptr) {
            ASSERT_TRUE(DeleteNode(object, nodes, 0));
        }
    }
}

TEST(TemporaryNodes, ATreeComesBackFromItsNodes) {
    Skeleton tree = MakeTree({{2, 1}, {}, {3}, {}});
    tree.bones[3].name = "hand";
    EditKeyPose(tree, 7, 3).euler.x = 4;
    Object3D object = MakeBoxAt(0);
    const std::unique_ptr<Skeleton> nodes = MakeNodesOfTree(tree, object);
    const std::unique_ptr<Skeleton> back = MakeTreeOfNodes(*nodes, object);
    EXPECT_EQ(back->bones, tree.bones);
    EXPECT_EQ(back->keys, tree.keys);

    InitBone(*nodes, -1, 4);
    EXPECT_EQ(LooseNodes(*nodes), "node4");
    EXPECT_EQ(MakeTreeOfNodes(*nodes, object), nullptr);
}

TEST(FaceGroupBones, EachPartFollowsItsMostFrequentBone) {
    Object3D object = MakeBoxAt(0);
    const int half = VertexCount(object);
    const Object3D other = MakeBoxAt(3);
    MergeObjectInto(object, &other);
    for (int i = 0; i < VertexCount(object); i++) {
        BindVertexToBone(object.vertices[i], i < half ? (i == 0 ? 9 : 5) : 7);
    }
    AssignGroupBones(object, PartJoints::EdgesAtSamePlaces);
    EXPECT_EQ(object.vertices[0].bones[0], 5);
    EXPECT_EQ(object.vertices[half].bones[0], 7);

    BindVertexToBone(object.vertices[1], 3);
    object.vertices[2].weights = {0.5f, 0.5f};
    EXPECT_FALSE(AssignSelectionBone(object, true)); // nothing selected: all stays
    EXPECT_EQ(object.vertices[2].weights[1], 0.5f);
}

// One box stays, and the other turns: each follows a bone of its own.
TEST(MorphBones, PartsThatKeepTheirShapeGetABone) {
    Object3D object = MakeBoxAt(0);
    const int half = VertexCount(object);
    const Object3D other = MakeBoxAt(3);
    MergeObjectInto(object, &other);
    EXPECT_EQ(ConvertMorphToBones(object), nullptr);
    VertexKey& key = object.keys.emplace_back();
    for (int i = 0; i < VertexCount(object); i++) {
        const Vec3 place = Position(object.vertices[i]);
        key.vertices.push_back({i < half ? place : Vec3{3 - place.y, place.x - 3, place.z}, {}});
    }
    const std::unique_ptr<Skeleton> skeleton = ConvertMorphToBones(object);
    ASSERT_NE(skeleton, nullptr);
    EXPECT_EQ(CountBones(*skeleton), 3);
    EXPECT_EQ(CollectSkeletonBones(*skeleton, 0).size(), 3u);
    EXPECT_EQ(object.vertices[0].bones[0], 1);
    EXPECT_EQ(object.vertices[half].bones[0], 2);
    EXPECT_NEAR(skeleton->bones[2].pivot.x, 3, 1e-5f);
}

// A sheet beside a pole hangs from its upper edge while the pole moves on.
TEST(ClothKeys, HeldVerticesStayAndTheOthersTrailBehind) {
    Object3D pole;
    CreateBoxMeshShared(pole, 0.5f, 4, 0.5f);
    for (ObjectVertex& vertex : pole.vertices) {
        vertex.weights = {1};
    }
    Skeleton tree = MakeTree({{}});
    EditKeyPose(tree, 1, 0).translation.z = 2;

    Object3D sheet;
    AllocateVerticesAndFaces(sheet, 6, 4);
    for (int i = 0; i < 6; i++) {
        SetPosition(sheet.vertices[i], {i % 2 == 0 ? 0.0f : 1.0f, static_cast<float>(i / 2), 1});
        sheet.vertices[i].keyFlag = i < 2;
    }
    SetFaceIndices(sheet.faces[0], 0, 1, 2);
    SetFaceIndices(sheet.faces[1], 1, 3, 2);
    SetFaceIndices(sheet.faces[2], 2, 3, 4);
    SetFaceIndices(sheet.faces[3], 3, 5, 4);

    const auto animated = AnimateCloth(pole, tree, sheet, {.poseCount = 2, .passes = 2});
    ASSERT_NE(animated, nullptr);
    ASSERT_EQ(KeyCount(*animated), 4);
    for (const VertexKey& key : animated->keys) {
        for (const KeyVertex& vertex : key.vertices) {
            EXPECT_LT(Vec3Length(vertex.position), 10);
        }
    }
    EXPECT_LT(animated->keys[3].vertices[4].position.z, animated->keys[1].vertices[4].position.z);
    sheet.vertices[0].keyFlag = sheet.vertices[1].keyFlag = 0;
    EXPECT_EQ(AnimateCloth(pole, tree, sheet, {}), nullptr);
}
