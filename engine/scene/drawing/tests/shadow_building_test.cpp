#include "engine/scene/drawing/shadow_building.h"

#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/tests/drawing_test.h"
#include <fstream>

class ShadowBuilding : public DrawingTest {
protected:
    void SetUp() override {
        DrawingTest::SetUp();
        device.renderTargetsEnabled = true;
    }

    // The scene with the light that is everywhere, and with this one.
    bool DrawWith(PassLight light, int method) {
        ScenePass pass(state, scene);
        pass.method = method;
        pass.purpose = DrawPurpose::Ambient;
        ClearTarget(device, 0, 0, 0, 1);
        SetPassStates(pass);
        DrawSceneContents(pass);
        const bool hasShadows = BuildShadows(pass, light);
        pass.purpose = DrawPurpose::Light;
        pass.light = &light;
        SetPassStates(pass);
        DrawSceneContents(pass);
        return hasShadows;
    }
};

static void Save(RenderDevice& device, const GpuTarget* t, const std::string& name) {
    ImageBuffer image;
    ASSERT_TRUE(ReadTarget(device, t, image));
    std::ofstream f("/tmp/ds_" + name + ".ppm", std::ios::binary);
    f << "P6 " << image.width << " " << image.height << " 255\n";
    for (int i = 0; i < image.width * image.height; i++) f.write((const char*)&image.pixels[i * 4], 3);
}

TEST_F(ShadowBuilding, Look) {
    ASSERT_TRUE(CreateOrResizeDevice(device, 512, 512));
    LookAt({0, -3, -4}, {0, 0, 1});
    AddWorldCube(roomStatus, {0, 0, 0}, 12);
    AddAddedCube({-1, 0, 1}, 1);
    AddAddedCube({2, 3, 2}, 1.5);
    AddLamp({0.5, -3, 0}, {0.8, 0.8, 0.8}, 0.3f, 100);
    scene.ambient2 = {0.1f, 0.1, 0.2, 1};
    PrepareFrame();
    for (int method : {1, 2, 3}) {
        UseMethod(method);
        ScenePass pass(state, scene);
        EXPECT_TRUE(DrawWith(LightOfScene(pass, 0), method));
        Save(device, device.screen.get(), "lamp" + std::to_string(method));
    }
    for (int i = 0; i < 4; i++) Save(device, device.renderTargets[9 + i].target.get(), "map" + std::to_string(i));
}

TEST_F(ShadowBuilding, LookSun) {
    ASSERT_TRUE(CreateOrResizeDevice(device, 512, 512));
    LookAt({0, -4, -8}, {0, 0, 0});
    const int floor = AddWorldCube(exteriorStatus, {0, 50, 0}, 100);
    scene.worldObjects[floor]->lightSlots[0] = daylightNumber;
    const int tower = AddWorldCube(exteriorStatus, {6, -5, 8}, 6);
    scene.worldObjects[tower]->lightSlots[0] = daylightNumber;
    for (Vec3 p : {Vec3{-3, -1, 1}, {2, -3, 0}, {0, -0.5, 30}}) {
        scene.addedObjects[AddAddedCube(p, 1)]->status2 = 2;
    }
    scene.ambient2 = scene.ambient = {0.1f, 0.1, 0.2, 1};
    PrepareFrame();
    for (int method : {1, 2, 3}) {
        UseMethod(method);
        ScenePass pass(state, scene);
        EXPECT_TRUE(DrawWith(LightOfScene(pass, daylightNumber), method));
        Save(device, device.screen.get(), "sun" + std::to_string(method));
    }
    Save(device, device.renderTargets[8].target.get(), "sunmap");
}
