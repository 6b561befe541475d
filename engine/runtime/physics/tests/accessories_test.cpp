#include "engine/runtime/physics/accessories.h"

#include <gtest/gtest.h>

#include <set>

#include "engine/mesh/object3d.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"

namespace {

constexpr int figure = 0, hat = 1;

int AddBox(SceneRecord& scene, const Vec3& size, int bones) {
    auto box = std::make_unique<Object3D>();
    CreateBoxMesh(*box, size.x, size.y, size.z);
    auto skeleton = std::make_unique<Skeleton>();
    skeleton->root = 0;
    for (int id = 0; id < bones; id++) {
        InitBone(*skeleton, id - 1, id).pivot.y = static_cast<float>(id) - 1;
        if (id > 0) {
            AddChildBone(skeleton->bones[id - 1], id);
        }
    }
    return AddWorldObject(scene, std::move(box), std::move(skeleton));
}

// A figure whose vertices follow bone 0 below and bone 2 above, and a hat with one bone around it.
std::unique_ptr<SceneRecord> MakeScene(int bonesOfHat = 1) {
    auto scene = std::make_unique<SceneRecord>();
    AddBox(*scene, {1, 2, 1}, 3);
    for (ObjectVertex& vertex : scene->worldObjects[figure]->vertices) {
        vertex.bones[0] = vertex.y > 0 ? 2 : 0;
        vertex.weights = {1, 0, 0, 0};
    }
    AddBox(*scene, {1.2f, 2.2f, 1.2f}, bonesOfHat);
    return scene;
}

std::set<int> BonesOf(const Object3D& object, bool upper) {
    std::set<int> bones;
    for (const ObjectVertex& vertex : object.vertices) {
        if ((vertex.y > 0) == upper) {
            bones.insert(vertex.bones[0]);
        }
    }
    return bones;
}

TEST(Accessories, TakeTheBonesOfTheNearestVertex) {
    const auto scene = MakeScene();
    ASSERT_TRUE(BindPropToBonesTree(*scene, hat, figure, {.bothSides = true}));
    EXPECT_EQ(BonesOf(*scene->worldObjects[hat], true), std::set{2});
    EXPECT_EQ(BonesOf(*scene->worldObjects[hat], false), std::set{0});
    EXPECT_EQ(CountBones(*scene->worldSkeletons[hat]), 3);
}

// Its box holds no vertex of the figure, unless all count.
TEST(Accessories, FarFromTheFigure) {
    for (const bool allVertices : {false, true}) {
        const auto scene = MakeScene();
        const ObjectPlace above = {.position = {0, 5, 0}};
        ASSERT_TRUE(BindPropToBonesTree(
            *scene, hat, figure, {.allVertices = allVertices, .bothSides = true, .place = &above}));
        EXPECT_EQ(scene->worldObjects[hat]->vertices[0].bones[0], allVertices ? 2 : 0);
        EXPECT_GT(scene->worldObjects[hat]->vertices[0].y, 3);
    }
}

TEST(Accessories, TakeOneBone) {
    const auto scene = MakeScene();
    ASSERT_TRUE(BindPropToBone(*scene, hat, figure, -1));
    EXPECT_EQ(scene->worldObjects[hat]->vertices[0].bones[0], 1); // in its middle
    EXPECT_FALSE(BindPropToBone(*scene, hat, figure, 1));         // it has three bones now
    EXPECT_FALSE(BindPropToBone(*MakeScene(), hat, figure, 3));
    EXPECT_FALSE(BindPropToBonesTree(*MakeScene(2), hat, figure));
}

} // namespace
