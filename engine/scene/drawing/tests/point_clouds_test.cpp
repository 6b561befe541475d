#include "engine/scene/drawing/point_clouds.h"

#include "engine/mesh/object3d.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/tests/drawing_test.h"
#include "engine/scene/object_tables.h"

using PointClouds = DrawingTest;

// Two points in the same place, first without lamps and then with the light of one.
TEST_F(PointClouds, ArePicturesOfOneSize) {
    UseMethod(0);
    auto cloud = std::make_unique<Object3D>();
    AllocateVerticesAndFaces(*cloud, 2, 0);
    for (ObjectVertex& point : cloud->vertices) {
        point.weights = {1, 1, 1, 1}; // its colour
    }
    cloud->z = 5;
    const int object = AddWorldObject(scene, std::move(cloud));
    const int room = AddWorldCube(roomStatus, {0, 0, 0}, 20);
    AddLamp({0, 0, 0}, {0, 1, 0}, 1, 100);
    scene.worldObjects[object]->lightSlots[0] = daylightNumber; // no others are stored for clouds
    scene.ambient = {0.2f / 2.6f, 0, 0, 1};
    scene.pointCloudSize = 1000;
    scene.pointCloudTexture = 0;
    LookAt({0, 0, 0}, {0, 0, 1});
    PrepareFrame();

    ScenePass pass(state, scene);
    pass.purpose = DrawPurpose::Ambient;
    SetPassStates(pass);
    PointMarks marks;
    EXPECT_TRUE(DrawPointCloudObject(pass, scene, object, marks));
    EXPECT_FALSE(DrawPointCloudObject(pass, scene, room, marks));
    EXPECT_EQ(At(32, 32), (Pixel{51, 0, 0, 255}));
    EXPECT_EQ(At(2, 2)[0], 0);

    // 0.7 of the lamp's light, 5 away.
    const PassLight lamp = LightOfScene(pass, 0);
    pass.purpose = DrawPurpose::Light;
    pass.light = &lamp;
    SetPassStates(pass);
    EXPECT_TRUE(DrawSceneContents(pass, {.world = false}));
    EXPECT_EQ(At(32, 32)[0], 51);
    EXPECT_NEAR(At(32, 32)[1], 0.7f / 5 * 255, 2);
}
