#include "engine/scene/drawing/world_draws.h"

#include "engine/render/builtin_textures.h"
#include "engine/render/object_buffers.h"
#include "engine/scene/drawing/light_passes.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/tests/drawing_test.h"
#include "engine/scene/lightmap_textures.h"

namespace {

// The eye looks straight down at the ground, 8 below it and 16 pixels to 4 units.
class WorldDraws : public DrawingTest {
protected:
    void SetUp() override {
        DrawingTest::SetUp();
        device.renderTargetsEnabled = true;
        scene.ambient2 = scene.ambient = {0, 0, 0.2f, 1};
        LookAt({0, -8, 0}, {0, 0, 0});
        ground = AddWorldCube(exteriorStatus, {0, 50, 0}, 100);
    }

    // Of two lamps, a red and a green one, by their bits.
    void BakeGround(int lights = 3, int furtherFlags = 0) {
        const int flags = furtherFlags | bufferPosition | bufferMap | bufferVertexMaps |
                          bufferColor | bufferLightmap | bufferVectors;
        const std::array<std::array<uint8_t, 4>, 8> colors = {
            {{60, 0, 0, 255}, {128, 128, 255, 255}, {0, 60, 0, 255}, {60, 60, 0, 255}}};
        LightmapSet set;
        for (int tile = 0; tile < 8; tile++) {
            for (int i = 0; i < 16 * 16 * 4; i++) {
                set.tiles[tile].push_back(colors[tile][i % 4]);
            }
        }
        WorldObjectState& state = scene.worldStates[ground];
        state.smoothing = 0;
        state.pendingLightmaps = {set};
        ResetDefaultLightmaps(scene);
        UploadPendingLightmapTiles(scene);
        MakeTexture(normalMapOffset, {128, 128, 255, 255});

        Object3D& mesh = *scene.worldObjects[ground];
        for (ObjectFace& face : mesh.faces) {
            face.index = defaultLightmapCount + tileOfLights[lights];
            face.index2 = defaultLightmapCount + 1;
        }
        for (ObjectVertex& vertex : mesh.vertices) {
            SetSecondMap(vertex, {0.5f, 0.5f});
        }
        state.plainBuffer = state.buffer;
        state.buffer = CreateVertexBufferFromObject(device, mesh, flags);
        for (DrawRange& range : state.buffer->drawRanges) {
            range.hookValue = lights;
        }
    }

    void DrawFrame(int method, bool daylightInAmbient = false) {
        PrepareFrame();
        ClearTarget(device, 0, 0, 0, 1);
        ScenePass pass(state, scene);
        pass.method = method;
        pass.purpose = DrawPurpose::Ambient;
        pass.daylightInAmbient = daylightInAmbient;
        SetPassStates(pass);
        DrawSceneContents(pass);
        DrawFrameLights(pass, !daylightInAmbient);
    }

    int ground = -1;
};

bool IsNear(const Pixel& a, const Pixel& b) {
    return std::ranges::equal(a, b, [](int x, int y) { return std::abs(x - y) <= 2; });
}

} // namespace

// Where a lamp is hidden, the ground keeps the light of the other one. Maps show only the shadows
// of the first lamp, without any light.
TEST_F(WorldDraws, ShadowsOnBakedLight) {
    UseMethod(2);
    AddLamp({-4, -12, 0}, {1, 0, 0}, 0.05f, 100);
    AddLamp({4, -12, 0}, {0, 1, 0}, 0.05f, 100);
    BakeGround();
    AddAddedCube({0, -4, 0}, 2);
    scene.useStoredLights = true;
    struct Case {
        int method;
        Pixel withoutFirst, withoutSecond;
    };
    for (const Case& c : {Case{1, {0, 120, 0, 255}, {120, 0, 0, 255}},
                          Case{2, {0, 0, 51, 255}, {120, 120, 0, 255}}}) {
        DrawFrame(c.method);
        EXPECT_PRED2(IsNear, At(32, 4), (Pixel{120, 120, 0, 255})) << c.method;
        EXPECT_PRED2(IsNear, At(45, 32), c.withoutFirst) << c.method;
        EXPECT_PRED2(IsNear, At(18, 32), c.withoutSecond) << c.method;
    }

    // Reflections show only where light isn't baked.
    scene.reflectionMode = true;
    scene.worldObjects[ground]->planeCount = 1;
    DrawFrame(1);
    EXPECT_PRED2(IsNear, At(32, 4), (Pixel{120, 120, 0, 255}));
    scene.reflectionMode = false;

    // A lamp that moves adds its light to what was baked.
    DrawFrame(1);
    ScenePass pass(state, scene);
    const Pixel before = At(32, 4);
    DrawLightPass(pass, MovingLight(pass, 2, {0, -6, 0}, {0, 0, 1}, 0.5f, 100), {});
    EXPECT_EQ(At(32, 4)[0], before[0]);
    EXPECT_GT(At(32, 4)[2], before[2] + 30);
}

// They are white, as while the scene is edited.
TEST_F(WorldDraws, LitFacesWithoutPicture) {
    UseMethod(1);
    for (DrawRange& range : scene.worldStates[ground].buffer->drawRanges) {
        range.texture = 5;
    }
    DrawFrame(1);
    EXPECT_PRED2(IsNear, At(32, 4), (Pixel{0, 0, 51, 255}));
}

// They are white, as other faces without a picture, also where others have displacement mapping.
TEST_F(WorldDraws, BakedFacesWithoutPicture) {
    constexpr int displacement = 0x40008;
    UseMethod(1);
    EnsureBuiltInTextures(device);
    AddLamp({-4, -12, 0}, {1, 0, 0}, 0.05f, 100);
    AddLamp({4, -12, 0}, {0, 1, 0}, 0.05f, 100);
    scene.useStoredLights = true;
    for (const int flags : {0, displacement}) {
        BakeGround(3, flags);
        for (DrawRange& range : scene.worldStates[ground].buffer->drawRanges) {
            range.texture = 5;
        }
        DrawFrame(1);
        const Pixel seen = At(32, 4); // displacement leaves other alphas
        EXPECT_PRED2(IsNear, (Pixel{seen[0], seen[1], seen[2], 255}), (Pixel{120, 120, 0, 255}))
            << flags;
    }
}

// Indoors, shadows of the only lamp are as dark as the rooms.
TEST_F(WorldDraws, ShadowsOnBakedLightIndoors) {
    UseMethod(1);
    scene.ambient = {1, 1, 1, 1};
    scene.ambient2 = {0, 0, 0.1f, 1};
    scene.worldObjects[ground]->status = solidStatus;
    AddLamp({-4, -12, 0}, {1, 0, 0}, 0.05f, 100);
    BakeGround(1);
    AddAddedCube({0, -4, 0}, 2);
    DrawFrame(1);
    EXPECT_PRED2(IsNear, At(32, 4), (Pixel{120, 0, 0, 255}));
    EXPECT_PRED2(IsNear, At(45, 32), (Pixel{0, 0, 51, 255}));
}

// A quarter of the reflection, in the light of the sun and in that which is everywhere.
TEST_F(WorldDraws, Water) {
    UseMethod(3);
    scene.reflectionMode = true;
    scene.lightColor = {0.5f, 0.5f, 0};
    scene.lightDirection = {0.70710678f, 0.70710678f, 0};
    scene.worldObjects[ground]->planeCount = 1;
    scene.worldObjects[ground]->lightSlots[0] = daylightNumber;
    AddAddedCube({0, -4, 0}, 2);
    scene.addedObjects[0]->status2 = 2;
    ASSERT_TRUE(CreateRenderTarget(device, 5, 64, 64));
    {
        const DeviceScope scope(device);
        SetRenderState(device, renderTarget, scene.waterTarget);
        ClearTarget(device, 1, 0, 1, 1);
    }
    state.waterPictures[scene.waterSource] = nullptr;

    // What stands in the water has its plane, too, but looks as without it.
    Object3D& mesh = *scene.worldObjects[ground];
    VertexBuffer& water = *scene.worldStates[ground].buffer;
    mesh.planes[0] = {0, 1, 0, 0};
    const auto mirrorFaces = [&](bool level) {
        for (ObjectFace& face : mesh.faces) {
            const auto corners = FaceCorners(mesh, face);
            const bool isLevel = corners[0].y == corners[1].y && corners[0].y == corners[2].y;
            face.ref = isLevel == level ? 1 : 0;
        }
    };
    for (const bool isGlass : {false, true}) {
        if (isGlass) {
            mirrorFaces(false);
            water.hasTransparentRanges = true;
            for (DrawRange& range : water.drawRanges) {
                range.blendGroup = 1;
            }
        }
        DrawFrame(3);
        const Pixel seen = At(4, 4);
        scene.reflectionMode = false;
        DrawFrame(3);
        EXPECT_EQ(At(4, 4), seen) << isGlass;
        scene.reflectionMode = true;
    }

    mirrorFaces(true);
    for (const int method : {0, 1, 2, 3}) {
        for (const bool inAmbient : {false, true}) {
            DrawFrame(method, inAmbient);
            EXPECT_PRED2(IsNear, At(4, 4), (Pixel{128, 92, 51, 255})) << method << inAmbient;
            // The cube has no shadow volume.
            EXPECT_EQ(At(45, 32)[0], method == 0 || inAmbient ? 128 : 0) << method << inAmbient;
        }
    }
    // It is still water where it has nothing to mirror.
    const SceneRecord other;
    for (const bool isOfOther : {false, true}) {
        state.waterPictures.clear();
        if (isOfOther) {
            state.waterPictures[scene.waterSource] = &other;
        }
        DrawFrame(3);
        EXPECT_PRED2(IsNear, At(4, 4), (Pixel{128, 128, 51, 255})) << isOfOther;
    }
    state.waterPictures[scene.waterSource] = &scene;

    // Half transparent, over nothing.
    constexpr int halfTransparent = 5;
    MakeTexture(halfTransparent, {255, 255, 255, 128});
    for (DrawRange& range : water.drawRanges) {
        range.texture = halfTransparent;
    }
    DrawFrame(3);
    const Pixel clear = At(4, 4);
    EXPECT_PRED2(IsNear, (Pixel{clear[0], clear[1], clear[2], 255}), (Pixel{64, 46, 26, 255}));
    // Where baking found it in the shadow.
    for (DrawRange& range : water.drawRanges) {
        range.hookValue = 0;
    }
    DrawFrame(0);
    EXPECT_EQ(At(4, 4)[0], 0);
    DrawFrame(0, true); // without shadows
    EXPECT_EQ(At(4, 4), clear);
}
