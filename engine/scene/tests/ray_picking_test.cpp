#include "engine/scene/ray_picking.h"

#include <gtest/gtest.h>

#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"

// Figures and doors are met where the picture shows them, not where they stand at rest.
TEST(RayPicking, PosedObjects) {
    constexpr Vec3 way = {0, 0, 30};
    SceneRecord scene;
    scene.superRender = true;
    scene.camera = {100, 0, 0};
    const auto makeBox = [] {
        auto box = std::make_unique<Object3D>();
        CreateBoxMesh(*box, 2, 2, 2);
        box->x = 110;
        return box;
    };
    auto door = makeBox();
    for (const float share : {0.0f, 1.0f}) {
        VertexKey& key = door->keys.emplace_back();
        for (const ObjectVertex& vertex : door->vertices) {
            key.vertices.push_back({Position(vertex) + way * share, vertex.normal});
        }
    }
    const ObjectRef keyed = {true, AddAddedObject(scene, std::move(door))};
    auto body = DuplicateObjectFlipped(*makeBox());
    body->status = solidStatus;
    const ObjectRef figure = {false, AddWorldObject(scene, std::move(body))};
    Skeleton& skeleton = *(scene.worldSkeletons[figure.index] = std::make_unique<Skeleton>());
    skeleton.root = 0;
    skeleton.skinned = 1;
    InitBone(skeleton, -1, 0);
    TransformObjectVertices(*scene.worldObjects[figure.index]);
    ComputeObjectBounds(scene);
    ComputeAddedObjectBounds(scene);

    for (const ObjectRef carried : {keyed, figure}) {
        SCOPED_TRACE(carried.added);
        // The other one stays at the side.
        scene.addedStates[0].morphKey1 = scene.addedStates[0].morphKey2 = carried.added;
        skeleton.bones[0].translation = carried.added ? Vec3() : way;
        Mat4TranslateVec(skeleton.boneMatrices[0], {500, 0, 0}); // of who has used them last
        const ObjectRef resting = carried.added ? figure : keyed;
        const auto atRest = PickAlongRay(scene, {1, 0, 0}), away = PickAlongRay(scene, {1, 0, 3});
        ASSERT_TRUE(atRest && away);
        EXPECT_EQ(atRest->object, resting);
        EXPECT_EQ(away->object, carried);
        EXPECT_NEAR(away->point.x, 109.67f, 0.01f);
        EXPECT_NEAR(away->point.z, 29, 0.01f);
    }
}

// In the finished light a door's vertices stay where it is closed.
TEST(RayPicking, RectangleOfOpenDoor) {
    SceneRecord scene;
    RenderDevice device;
    device.projectionMatrix = {};
    device.projectionMatrix[11] = 1; // pixels are x / z and y / z
    device.projectionMatrix[15] = 0;
    auto door = std::make_unique<Object3D>();
    CreateBoxMesh(*door, 2, 2, 2);
    door->z = 10;
    for (const float way : {0.0f, 20.0f}) {
        VertexKey& key = door->keys.emplace_back();
        for (const ObjectVertex& vertex : door->vertices) {
            key.vertices.push_back({Position(vertex) + Vec3{way, 0, 0}, vertex.normal});
        }
    }
    const int added = AddAddedObject(scene, std::move(door));
    scene.addedStates[added].morphKey2 = 1;
    for (const bool isFinished : {false, true}) {
        SCOPED_TRACE(isFinished);
        scene.superRender = isFinished;
        scene.addedStates[added].morphBlend = 1;
        EXPECT_EQ(IsInScreenRectangle(device, scene, added, {2, 0}), isFinished);
        EXPECT_EQ(IsInScreenRectangle(device, scene, added, {0, 0}), !isFinished);
    }
}
