#include "engine/scene/drawing/light_passes.h"

#include "engine/scene/drawing/glass_order.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/tests/drawing_test.h"

namespace {

class LightPasses : public DrawingTest {
protected:
    void SetUp() override {
        DrawingTest::SetUp();
        device.renderTargetsEnabled = true;
        scene.ambient2 = scene.ambient = {0.1f, 0.1f, 0.1f, 1};
    }

    // Ground in the sun and in the light of two lamps, a house and two blocks.
    void BuildYard() {
        AddWorldCube(exteriorStatus, {0, 50, 0}, 100);
        AddWorldCube(solidStatus, {5, -2, 4}, 4);
        scene.worldObjects[0]->lightSlots[0] = daylightNumber;
        AddLamp({-4, -6, -2}, {1, 0.3f, 0}, 1, 40);
        AddLamp({2, -4, -6}, {0, 0.3f, 1}, 1, 40);
        for (const Vec3& place : {Vec3{-4, -1, 2}, Vec3{0, -2.5f, -2}}) {
            scene.addedObjects[AddAddedCube(place, 2)]->status2 = 2;
        }
        scene.lightDirection = {0.48f, 0.8f, 0.36f};
        scene.lightColor = {0.4f, 0.4f, 0.4f};
    }

    ScenePass BeginPicture(DrawPurpose purpose) {
        PrepareFrame();
        ClearTarget(device, 0, 0, 0, 1);
        ScenePass pass(state, scene);
        pass.purpose = purpose;
        return pass;
    }

    ImageBuffer DrawContents(ScenePass& pass) {
        SetPassStates(pass);
        DrawSceneContents(pass);
        return Picture();
    }

    // Without shadows the sun needs no pass of its own.
    ImageBuffer DrawFrame(int method, bool shadowsOn) {
        ScenePass pass = BeginPicture(DrawPurpose::Ambient);
        pass.method = method;
        pass.daylightInAmbient = !shadowsOn;
        DrawContents(pass);
        DrawFrameLights(pass, shadowsOn);
        return Picture();
    }

    ImageBuffer Picture() {
        ImageBuffer picture;
        EXPECT_TRUE(ReadTarget(device, CurrentTarget(device), picture));
        return picture;
    }
};

int LargestDifference(const ImageBuffer& a, const ImageBuffer& b) {
    int difference = 0;
    for (size_t i = 0; i < a.pixels.size(); i++) {
        difference = std::max(difference, std::abs(a.pixels[i] - b.pixels[i]));
    }
    return difference;
}

} // namespace

// Also with the sun drawn together with the light that is everywhere.
TEST_F(LightPasses, MethodsLookTheSameWithoutShadows) {
    UseMethod(3);
    BuildYard();
    for (const auto& object : scene.addedObjects) {
        object->shadowed = false;
    }
    LookAt({0, -9, -12}, {0, 0, 0});
    const ImageBuffer first = DrawFrame(0, true);
    for (int method = 0; method < 4; method++) {
        for (const bool shadowsOn : {true, false}) {
            EXPECT_LE(LargestDifference(first, DrawFrame(method, shadowsOn)), 2)
                << method << shadowsOn;
        }
    }
    ScenePass atOnce = BeginPicture(DrawPurpose::Everything);
    EXPECT_LE(LargestDifference(first, DrawContents(atOnce)), 2);
    EXPECT_GT(first.pixels[4 * (64 * 40 + 20)], 100); // the orange lamp is seen
}

// Shadows are made anew for what is transparent, so only where there is some.
TEST_F(LightPasses, NoShadowsForGlassThatIsNotThere) {
    UseMethod(2);
    BuildYard();
    LookAt({0, -9, -12}, {0, 0, 0});
    SecondaryScene secondary;
    secondary.scene = std::make_shared<SceneRecord>();
    secondary.scene->addedObjects.push_back(DuplicateObject3D(*scene.addedObjects[0]));
    secondary.scene->addedStates.emplace_back().buffer = scene.addedStates[0].buffer;
    RegisterSecondaryScene(scene, secondary);
    for (const bool hasGlass : {false, true}) {
        for (const WorldObjectState& world : scene.worldStates) {
            world.buffer->hasTransparentRanges = false;
        }
        for (const AddedObjectState& added : scene.addedStates) {
            added.buffer->hasTransparentRanges = hasGlass;
        }
        ScenePass pass = BeginPicture(DrawPurpose::Ambient);
        pass.method = 2;
        pass.faces = FaceGroups::Transparent;
        const GlassOrder glass = FindGlass(pass);
        pass.glass = &glass;
        DrawFrameLights(pass, true);
        EXPECT_EQ(!state.shadowMaps.empty(), hasGlass);
    }
}

// With shadows scripts run within and after the light, too. They may delete the others.
TEST_F(LightPasses, Scripts) {
    UseMethod(1);
    BuildYard();
    LookAt({0, -9, -12}, {0, 0, 0});

    std::array<char, 6> functions; // only their addresses are used
    const auto function = [&functions](int i) {
        return reinterpret_cast<const ScriptFunction*>(&functions[i]);
    };
    scene.preShaderExterior = function(0);
    scene.preShaderLighting = function(1);
    scene.preShaderAfterClones = function(2);
    scene.preShaderAfterTime = function(3);
    scene.afterShaderExterior = function(4);
    scene.afterShaderLighting = function(5);
    std::vector<std::array<int, 4>> calls; // function, light, with shadows, stage
    bool deletesLights = false;
    state.runScript = [&](const ScriptFunction& called) {
        const auto& info = scene.preShaderInfo;
        const auto number =
            static_cast<int>(reinterpret_cast<const char*>(&called) - &functions[0]);
        calls.push_back({number, info.light, info.shadowing, static_cast<int>(state.drawingStage)});
        if (deletesLights) {
            scene.lightCount = device.lightCount = 0;
        }
    };
    DrawFrame(1, true);
    using Calls = decltype(calls);
    const Calls ofSun = {
        {0, -666, 1, -666}, {2, -666, 1, -666}, {3, -666, 1, -666}, {4, -666, 1, -666}};
    Calls all = ofSun; // nothing throws the lamps' shadows
    all.insert(all.end(), {{1, 0, 0, 1}, {1, 1, 0, 1}});
    EXPECT_EQ(calls, all);

    // Also for the sun when it has no pass of its own, and for a lamp that lights nothing.
    calls.clear();
    scene.worldObjects[0]->lightSlots[2] = scene.worldObjects[1]->lightSlots[1] = -1;
    device.lights[1].position.y = -1000;
    DrawFrame(1, false);
    EXPECT_EQ(calls, (Calls{{0, -666, 0, -666}, {1, 0, 0, 1}, {1, 1, 0, 1}}));

    calls.clear();
    deletesLights = true;
    DrawFrame(1, true);
    EXPECT_EQ(calls, ofSun);
}
