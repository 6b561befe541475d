#include "engine/scene/drawing/lamp_lists.h"

#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/tests/drawing_test.h"
#include "engine/scene/object_tables.h"

struct ScriptFunction {};

namespace {

// The eye looks straight down at the ground, 8 below it.
class LampLists : public DrawingTest {
protected:
    void SetUp() override {
        DrawingTest::SetUp();
        device.renderTargetsEnabled = true;
        UseMethod(1);
        LookAt({0, -8, 0}, {0, 0, 0});
    }

    AttachedLight& AddLampPost(const Vec3& place, const AttachedLight& lamp) {
        AttachedLight& added = scene.addedStates[AddAddedCube(place, 1)].attachedLights[0];
        added = lamp;
        return added;
    }

    int CountLamps() {
        PrepareFrame();
        DrawSceneLightList(state, scene, true);
        return state.lightPassCount;
    }
};

constexpr AttachedLight greenLamp = {
    .position = {0, -2, 0}, .color = {0, 1, 0, 1}, .attenuation = 0.3f, .range = 20};

} // namespace

// Scripts see each lamp, and may change it or draw others meanwhile.
TEST_F(LampLists, HooksOfLamps) {
    AddLamp({0, -50, 0}, {}, 1, 1);
    AddLamp({0, -50, 0}, {}, 1, 1);
    AddLampPost({3, -1, 0}, greenLamp);
    scene.addedStates[0].attachedLights[1] = greenLamp;
    scene.addedStates[0].attachedLights[1].kind = 1;
    scene.addedStates[0].attachedLights[1].notSelf = false;
    scene.addedStates[0].attachedLights[1].detail = 0;
    PrepareFrame();
    const ScriptFunction before, after;
    scene.preShaderDynamic = &before;
    scene.afterShaderDynamic = &after;
    std::vector<std::array<int, 4>> seen;
    std::vector<Vec3> colors;
    state.runScript = [&](const ScriptFunction& function) {
        const SceneRecord::PreShaderInfo& info = scene.preShaderInfo;
        if (&function == &after) {
            colors.push_back(device.lights[info.light].color);
            return;
        }
        seen.push_back({info.light, info.type, info.shadowing, info.details});
        if (info.light == 2) {
            device.lights[2].color = {1, 0, 0};
        }
        const ScenePass pass(state, scene);
        MovingLight(pass, device.lightCount, {}, {0, 0, 1}, 1, 1);
    };
    DrawSceneLightList(state, scene, true);
    EXPECT_EQ(seen, (std::vector<std::array<int, 4>>{{2, 2, -1, 1}, {3, 3, 0, 0}}));
    EXPECT_EQ(colors, (std::vector<Vec3>{{1, 0, 0}, {0, 1, 0}}));
    EXPECT_EQ(device.lightCount, 2);
    EXPECT_EQ(state.lightPassCount, 2);
}

TEST_F(LampLists, WhichLampsAreDrawn) {
    AttachedLight& lamp = AddLampPost({0, -1, 0}, greenLamp);
    EXPECT_EQ(CountLamps(), 1);
    scene.dynamicLightsOn = false;
    state.lightPassCount = 7;
    EXPECT_EQ(CountLamps(), 7);
    scene.dynamicLightsOn = true;

    // Beyond what is seen, or behind the eye.
    for (const Vec3& place : {Vec3{0, 500, 0}, Vec3{0, -200, 0}}) {
        scene.zfar = 400;
        lamp.position = place;
        EXPECT_EQ(CountLamps(), 0);
        lamp.detail = 1 + 8;
        EXPECT_EQ(CountLamps(), 1);
        lamp.detail = 1;
    }
    lamp.position = {};

    // In another room than the camera.
    AddWorldCube(roomStatus, {0, -5, 0}, 16);
    const int room = AddWorldCube(roomStatus, {30, 40, 0}, 10);
    scene.addedObjects[0]->x = 30;
    scene.addedObjects[0]->y = 40;
    EXPECT_EQ(CountLamps(), 0);
    scene.fullDrawDynamicLight = true;
    EXPECT_EQ(CountLamps(), 1);
    scene.fullDrawDynamicLight = false;
    PrepareFrame();
    scene.worldStates[0].neighbours = {room};
    DrawSceneLightList(state, scene, true);
    EXPECT_EQ(state.lightPassCount, 1);
}

// The shadow of one post falls onto the ground, and only its own lamp knows it.
TEST_F(LampLists, OwnersShadow) {
    AddWorldCube(exteriorStatus, {0, 50, 0}, 100);
    AddLampPost({0, -3, 0}, greenLamp).position = {-4, -4, 0};
    AddAddedCube({0, -3, 3}, 1);
    const auto greenAt = [&](int y) {
        PrepareFrame();
        ClearTarget(device, 0, 0, 0, 1);
        ScenePass pass(state, scene);
        pass.purpose = DrawPurpose::Ambient;
        SetPassStates(pass);
        DrawSceneContents(pass);
        DrawSceneLightList(state, scene, true);
        return At(47, y)[1];
    };
    constexpr int behindOwner = 32, behindOther = 12;
    const int shaded = greenAt(behindOwner), otherShaded = greenAt(behindOther);
    AttachedLight& lamp = scene.addedStates[0].attachedLights[0];
    lamp.notSelf = false;
    EXPECT_EQ(greenAt(behindOwner), shaded);
    const int otherLit = greenAt(behindOther);
    lamp.castsShadows = false;
    const int lit = greenAt(behindOwner);
    EXPECT_GT(lit, shaded + 30);
    EXPECT_GT(otherLit, otherShaded + 30);
}

// A script that runs for the first lamp deletes what stands before the owner of the second one.
TEST_F(LampLists, OwnersKeepTheirLampsWhenOthersAreDeleted) {
    AddLampPost({-3, -1, 0}, greenLamp);
    AddLampPost({3, -1, 0}, greenLamp).notSelf = false;
    PrepareFrame();
    const Object3D* owner = scene.addedObjects[1].get();
    const ScriptFunction before;
    scene.preShaderDynamic = &before;
    std::vector<int> owners;
    state.runScript = [&](const ScriptFunction&) {
        owners.push_back(scene.preShaderInfo.shadowing);
        if (AddedObjectCount(scene) == 2) {
            DeleteAddedObject(scene, 0);
        }
    };
    const std::vector<DrawnLamp> lamps = DrawSceneLightList(state, scene, true);
    EXPECT_EQ(owners, (std::vector<int>{-1, 0}));
    ASSERT_EQ(lamps.size(), 2);
    EXPECT_EQ(lamps[1].light.caster, owner);
}

// The nearest ones are drawn.
TEST_F(LampLists, MoreThanTheDeviceHas) {
    scene.lightCount = device.lightCount = deviceLightCount - 2;
    for (int i = 0; i < 5; i++) {
        AddLampPost({0.1f * static_cast<float>(i), -1, 0}, greenLamp);
    }
    std::vector<float> places;
    const ScriptFunction hook;
    scene.preShaderDynamic = &hook;
    state.runScript = [&](const ScriptFunction&) {
        places.push_back(device.lights[scene.preShaderInfo.light].position.x);
    };
    EXPECT_EQ(CountLamps(), 2);
    EXPECT_EQ(places, (std::vector<float>{0, 0.1f}));

    for (const auto& post : scene.addedObjects) {
        post->x = 0;
    }
    places.clear();
    EXPECT_EQ(CountLamps(), 2);
    EXPECT_EQ(places, (std::vector<float>{0, 0}));
}

// Only rooms that can be reached from the mirror count there, and only objects near the camera.
TEST_F(LampLists, LampsInMirrors) {
    AddWorldCube(roomStatus, {0, 0, 0}, 30);
    AddLampPost({3, -1, 0}, greenLamp);
    ScenePass pass(state, scene);
    pass.purpose = DrawPurpose::Ambient;
    pass.isMirrored = true;
    const auto greenInMirror = [&](bool isMarked) {
        PrepareFrame();
        scene.worldStates[0].connectedMark = isMarked;
        // The plane y = -4: the ceiling at -15 is seen as the ground at 7.
        Mat4 mirror;
        Mat4Reflect(mirror, 0, 1, 0, 4);
        SetReflectionMatrix(device, mirror);
        ClearTarget(device, 0, 0, 0, 1);
        SetPassStates(pass);
        DrawSceneContents(pass);
        DrawMirrorLightList(pass);
        SetReflectionMatrix(device, Mat4());
        return At(22, 32)[1];
    };
    EXPECT_GT(greenInMirror(true), 50);
    EXPECT_EQ(device.lightCount, 0);
    const int without = greenInMirror(false);
    EXPECT_LT(without, greenInMirror(true));
    device.projectionDistance = 30 * 6;
    EXPECT_EQ(greenInMirror(true), without);
}
