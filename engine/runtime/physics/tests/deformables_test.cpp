#include "engine/runtime/physics/deformables.h"

#include <gtest/gtest.h>

#include "engine/animation/bone_pose.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"

namespace {

// A figure of four bones in a row, bent at each of them, and a clone of it.
std::unique_ptr<SceneRecord> MakeFigure() {
    auto scene = std::make_unique<SceneRecord>();
    auto box = std::make_unique<Object3D>();
    CreateBoxMesh(*box, 1, 4, 1);
    box->x = 3;
    box->ry = 30;
    auto skeleton = std::make_unique<Skeleton>();
    skeleton->root = 0;
    for (int id = 0; id < 4; id++) {
        Bone& bone = InitBone(*skeleton, id - 1, id);
        bone.pivot.y = static_cast<float>(id);
        bone.euler = {20, 0, 10};
        EditKeyPose(*skeleton, 0, id).euler = bone.euler;
        if (id > 0) {
            AddChildBone(skeleton->bones[id - 1], id);
        }
    }
    AddWorldObject(*scene, std::move(box), std::move(skeleton));
    scene->clones.push_back({.source = 0, .position = {0, 2, 0}, .scale = {2, 2, 2}});
    return scene;
}

// Until the parts move, the figure looks as before, in any pose.
TEST(Deformables, BeginInTheirPose) {
    const auto scene = MakeFigure();
    ScenePhysics physics;
    MakeEnvironment(physics, 0);
    Skeleton& skeleton = *scene->worldSkeletons[0];
    const Vec3 point = {0.5f, 2.5f, 0.5f};

    ComputeRestPose(skeleton);
    Mat4 place;
    Mat4RotateEulerDegrees(place, 0, 30, 0);
    Mat4Translate(place, 3, 0, 0);
    const Vec3 before = Transformed(Transformed(point, skeleton.boneMatrices[2]), place);
    const Vec3 ofClone =
        Transformed(point, skeleton.boneMatrices[2]) * 2 + scene->clones[0].position;
    EXPECT_EQ(MakeDeformableFromWorldObject(*scene, physics, 0, 0, {}, {}).number, 0);
    UpdateDeformableAdded(*scene, physics, 0);
    EXPECT_LT(Vec3Length(Transformed(point, skeleton.boneMatrices[2]) - before), 1e-4f);

    EXPECT_EQ(MakeDeformableFromClone(*scene, physics, 0, 0, scene->clones[0], {}, {}).number, 1);
    EXPECT_LT(Vec3Length(Transformed(point, scene->clones[0].palette[2]) - ofClone), 1e-4f);
}

TEST(Deformables, DeletingClosesTheGap) {
    const auto scene = MakeFigure();
    ScenePhysics physics;
    const PhysicsEnvironment& environment = MakeEnvironment(physics, 0);
    Clone& clone = scene->clones[0];
    EXPECT_EQ(MakeDeformableFromWorldObject(*scene, physics, 0, 0, {}, {}).firstPart, 0);
    EXPECT_EQ(
        MakeDeformableFromClone(*scene, physics, 0, 0, clone, {.springStiffness = 2}, {}).firstPart,
        4);
    EXPECT_EQ(environment.world.links.size(), 2u);
    const ObjectId second = scene->addedStates[5].id;
    EXPECT_TRUE(DeleteDeformable(*scene, physics, 0));
    EXPECT_EQ(environment.world.links.size(), 1u);
    EXPECT_EQ(environment.world.props.size(), 4u);
    EXPECT_EQ(clone.deformable, 0);
    EXPECT_EQ(clone.deformablePivot, 0);
    EXPECT_EQ(scene->addedStates[1].id, second);

    DeleteAddedObject(*scene, 1); // a script's
    EXPECT_FALSE(DeleteDeformable(*scene, physics, 0));
    EXPECT_EQ(AddedObjectCount(*scene), 0);
}

} // namespace
