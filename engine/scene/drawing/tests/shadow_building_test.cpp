#include "engine/scene/drawing/shadow_building.h"

#include <cmath>

#include "engine/render/object_buffers.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/tests/drawing_test.h"
#include "engine/scene/scene_buffers.h"

namespace {

// The eye looks straight down at the ground, 8 below it and 16 pixels to 4 units. Blocks of size 2
// float half way.
class ShadowBuilding : public DrawingTest {
protected:
    void SetUp() override {
        DrawingTest::SetUp();
        device.renderTargetsEnabled = true;
        scene.ambient2 = scene.ambient = {0.2f, 0, 0, 1};
        LookAt({0, -8, 0}, {0, 0, 0});
    }

    void AddGround(int firstLight) {
        const int ground = AddWorldCube(exteriorStatus, {0, 50, 0}, 100);
        scene.worldObjects[ground]->lightSlots[0] = firstLight;
    }

    int AddBlock(const Vec3& centre) {
        const int block = AddAddedCube(centre, 2);
        scene.addedObjects[block]->status2 = 2;
        return block;
    }

    // With the light that is everywhere and with this one.
    bool DrawWith(ScenePass& pass, PassLight& light) {
        ClearTarget(device, 0, 0, 0, 1);
        pass.purpose = DrawPurpose::Ambient;
        SetPassStates(pass);
        DrawSceneContents(pass);
        const bool hasShadows = BuildShadows(pass, light);
        pass.purpose = DrawPurpose::Light;
        pass.light = &light;
        SetPassStates(pass);
        DrawSceneContents(pass);
        return hasShadows;
    }

    // Draws that it takes to build the light's maps.
    int CountDraws(int light) {
        ScenePass pass(state, scene);
        pass.method = 2;
        PassLight shadowed = LightOfScene(pass, light);
        const int before = device.statistics.draws;
        EXPECT_TRUE(BuildShadows(pass, shadowed));
        return device.statistics.draws - before;
    }
};

} // namespace

// From left to right there are the lit ground, the block, its shadow and again the lit ground.
TEST_F(ShadowBuilding, GroundIsDarkBehindBlocks) {
    UseMethod(3);
    AddGround(daylightNumber);
    AddLamp({-4, -12, 0}, {0, 1, 0}, 0.05f, 100);
    AddBlock({0, -4, 0});
    scene.lightDirection = {0.70710678f, 0.70710678f, 0};
    scene.lightColor = {0, 1, 0};
    struct Case {
        int light;
        LightKind kind;
        int lastDark, firstLit; // pixels
    };
    for (const Case& c : {Case{daylightNumber, LightKind::Daylight, 55, 57},
                          Case{0, LightKind::Point, 49, 51}, Case{0, LightKind::Spot, 49, 51}}) {
        PrepareFrame();
        scene.addedStates[0].lights = {c.light, -1, -1};
        for (const int method : {1, 2, 3}) {
            SCOPED_TRACE(testing::Message() << "light " << c.light << ", kind "
                                            << static_cast<int>(c.kind) << ", method " << method);
            ScenePass pass(state, scene);
            pass.method = method;
            PassLight light = LightOfScene(pass, c.light);
            light.kind = c.kind;
            if (c.kind == LightKind::Spot) {
                light.direction = {0.31622776f, 0.9486833f, 0};
            }
            EXPECT_TRUE(DrawWith(pass, light));
            // The scene's method for lamps is 3, which counts for all with maps.
            const int soft = method == 3 || (method == 2 && c.light == 0) ? 5 : 0;
            EXPECT_GT(At(10, 32)[1], 100);
            EXPECT_EQ(At(45, 32)[1], 0);
            EXPECT_LT(At(c.lastDark - soft, 32)[1], 30);
            EXPECT_GT(At(c.firstLit + soft, 32)[1], 100);
            EXPECT_GT(At(45, 60)[1], 100);
        }
    }
}

// The same picture of something a hundred times as large, also by volumes.
TEST_F(ShadowBuilding, ShadowsAreSeenFromAfar) {
    constexpr float scale = 100;
    UseMethod(3);
    const int ground = AddWorldCube(exteriorStatus, {0, 50 * scale, 0}, 100 * scale);
    scene.worldObjects[ground]->lightSlots[0] = daylightNumber;
    AddLamp(Vec3{-4, -12, 0} * scale, {0, 1, 0}, 0.05f / scale, 20 * scale);
    const int block = AddAddedCube({0, -4 * scale, 0}, 2 * scale);
    scene.addedObjects[block]->status2 = 2;
    scene.lightDirection = {0.70710678f, 0.70710678f, 0};
    scene.lightColor = {0, 1, 0};
    scene.shadowVolumeExtent = 25;
    LookAt({0, -8 * scale, 0}, {0, 0, 0});
    scene.superRender = true;
    CreateEdgeBuffers(scene, scene);
    for (const int number : {daylightNumber, 0}) {
        PrepareFrame();
        scene.addedStates[block].lights = {number, -1, -1};
        for (const int method : {0, 1, 2, 3}) {
            SCOPED_TRACE(testing::Message() << "light " << number << ", method " << method);
            ScenePass pass(state, scene);
            pass.method = method;
            PassLight light = LightOfScene(pass, number);
            EXPECT_TRUE(DrawWith(pass, light));
            EXPECT_GT(At(10, 32)[1], 100);
            EXPECT_EQ(At(45, 32)[1], 0);
            EXPECT_GT(At(60, 32)[1], 100);
        }
    }
}

// From 160 on, the sun's map looks from farther away, and its depths grow slower.
TEST_F(ShadowBuilding, EdgesAreAsSoftFromAfar) {
    UseMethod(3);
    AddGround(daylightNumber);
    AddBlock({0, -4, 0});
    scene.lightDirection = {0.70710678f, 0.70710678f, 0};
    scene.lightColor = {0, 1, 0};
    state.multiConstant.y *= 4; // wide edges
    PrepareFrame();
    scene.addedStates[0].lights = {daylightNumber, -1, -1};
    std::array<int, 64> before{};
    int difference = 0;
    for (const float distance : {159.0f, 161.0f}) {
        scene.camera = scene.target - Vec3{0, distance, 0};
        ScenePass pass(state, scene);
        pass.method = 3;
        PassLight sun = LightOfScene(pass, daylightNumber);
        EXPECT_TRUE(DrawWith(pass, sun));
        for (int x = 40; x < 64; x++) {
            const int now = At(x, 32)[1];
            difference += distance > 160 ? std::abs(now - before[x]) : 0;
            before[x] = now;
        }
    }
    EXPECT_LT(difference, 200);
}

TEST_F(ShadowBuilding, GlassHidesNoLight) {
    constexpr int glass = 5, smoke = 6;
    MakeTexture(glass, {255, 255, 255, 90});
    MakeTexture(smoke, {255, 255, 255, 200});
    UseMethod(2);
    AddGround(daylightNumber);
    const int block = AddBlock({0, -4, 0});
    scene.lightDirection = {0.70710678f, 0.70710678f, 0};
    scene.lightColor = {0, 1, 0};
    PrepareFrame();
    scene.addedStates[block].lights = {daylightNumber, -1, -1};
    for (const int texture : {glass, smoke}) {
        for (ObjectFace& face : scene.addedObjects[block]->faces) {
            face.nt = texture;
            face.ref = 1; // transparent
        }
        std::shared_ptr<VertexBuffer>& buffer = scene.addedStates[block].buffer;
        buffer = CreateVertexBufferFromObject(device, *scene.addedObjects[block], buffer->flags);
        ScenePass pass(state, scene);
        pass.method = 2;
        PassLight sun = DaylightOfScene(pass);
        DrawWith(pass, sun);
        EXPECT_EQ(At(45, 32)[1] > 100, texture == glass);
    }
}

// The ground lies at y = 0, and the shadow of the pond's left half beside it.
TEST_F(ShadowBuilding, PondsOnlyDarkenDeepGround) {
    constexpr int water = 5;
    MakeTexture(water, {255, 255, 255, 140});
    UseMethod(2);
    AddGround(daylightNumber);
    const int pond = AddBlock({0, 0, 0});
    Object3D& mesh = *scene.addedObjects[pond];
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.y = 0;
    }
    for (ObjectFace& face : mesh.faces) {
        face.nt = water;
        face.ref = 1; // transparent
    }
    std::shared_ptr<VertexBuffer>& buffer = scene.addedStates[pond].buffer;
    buffer = CreateVertexBufferFromObject(device, mesh, buffer->flags);
    scene.lightDirection = {0.70710678f, 0.70710678f, 0};
    scene.lightColor = {0, 1, 0};
    struct Case {
        float height;
        int planes; // one: it mirrors
        bool isLit;
    };
    for (const auto& [height, planes, isLit] :
         {Case{0.1f, 0, true}, {0.3f, 0, true}, {2, 0, false}, {2, 1, true}}) {
        mesh.planeCount = planes;
        mesh.planes[0] = {0, 1, 0, height};
        mesh.y = -height;
        mesh.changed = true;
        PrepareFrame();
        scene.addedStates[pond].lights = {daylightNumber, -1, -1};
        ScenePass pass(state, scene);
        pass.method = 2;
        PassLight sun = DaylightOfScene(pass);
        DrawWith(pass, sun);
        const int middleOfShadow = 32 + static_cast<int>(4 * height);
        EXPECT_EQ(At(middleOfShadow + 3, 32)[1] > 60, isLit) << height << planes;
    }
}

// It reaches behind the eye, which circles over it.
TEST_F(ShadowBuilding, LargeGroundIsNotInItsOwnVolume) {
    UseMethod(0);
    scene.superRender = true;
    const int ground = AddAddedCube({0, 20, 0}, 40);
    scene.addedObjects[ground]->status2 = 2;
    CreateEdgeBuffers(scene, scene);
    scene.lightDirection = {0, 0.70710678f, 0.70710678f};
    scene.lightColor = {0, 1, 0};
    for (int i = 0; i < 12; i++) {
        const float angle = 0.5f * static_cast<float>(i);
        LookAt({9 * std::sin(angle), -6, 9 * std::cos(angle)}, {0, 0, 0});
        PrepareFrame();
        scene.addedStates[ground].lights = {daylightNumber, -1, -1};
        ScenePass pass(state, scene);
        PassLight sun = DaylightOfScene(pass);
        EXPECT_TRUE(DrawWith(pass, sun));
        for (const int x : {4, 32, 60}) {
            EXPECT_GT(At(x, 40)[1], 100) << angle << ", " << x;
            EXPECT_GT(At(x, 60)[1], 100) << angle << ", " << x;
        }
    }
}

TEST_F(ShadowBuilding, MapsAreKept) {
    UseMethod(1);
    AddGround(-1);
    AddLamp({-4, -12, 0}, {0, 1, 0}, 1, 100);
    AddLamp({20, -12, 0}, {0, 1, 0}, 1, 100);
    AddBlock({-2, -4, 0});
    Object3D& nearSecond = *scene.addedObjects[AddBlock({3, -4, 0})];
    const auto nextFrame = [&] {
        BeginFrame(device);
        PrepareFrame();
        scene.addedStates[0].lights = {0, 1, -1};
        scene.addedStates[1].lights = {1, 0, -1};
    };
    for (int frame = 0; frame < 2; frame++) { // buffers are uploaded in the first one
        nextFrame();
        EXPECT_GT(CountDraws(0), 0);
        EXPECT_GT(CountDraws(1), 0);
    }
    nextFrame();
    EXPECT_EQ(CountDraws(0), 0);
    EXPECT_EQ(CountDraws(1), 0);
    nearSecond.x += 0.5f;
    nextFrame();
    EXPECT_EQ(CountDraws(0), 0);
    EXPECT_GT(CountDraws(1), 0);
    device.lights[0].position.x += 1;
    nextFrame();
    EXPECT_GT(CountDraws(0), 0);
    EXPECT_EQ(CountDraws(1), 0);
}

// A block with one solid face; light shines through all others when they are painted.
TEST_F(ShadowBuilding, MapsFollowPaintedPanes) {
    constexpr int pane = 5;
    MakeTexture(pane, {255, 255, 255, 200});
    UseMethod(1);
    AddGround(-1);
    AddLamp({-4, -12, 0}, {0, 1, 0}, 1, 100);
    Object3D& block = *scene.addedObjects[AddBlock({0, -4, 0})];
    for (ObjectFace& face : std::span(block.faces).subspan(1)) {
        face.nt = pane;
        face.ref = 1; // transparent
    }
    std::shared_ptr<VertexBuffer>& buffer = scene.addedStates[0].buffer;
    buffer = CreateVertexBufferFromObject(device, block, buffer->flags);
    const auto isDrawnAnew = [&] {
        BeginFrame(device);
        PrepareFrame();
        scene.addedStates[0].lights = {0, -1, -1};
        return CountDraws(0) > 0;
    };
    isDrawnAnew();
    isDrawnAnew(); // buffers were uploaded in the first frame
    EXPECT_FALSE(isDrawnAnew());
    for (const auto& [alpha, isOther] : {std::pair<uint8_t, bool>(200, false), {90, true}}) {
        UpdateTextureRectFromData(device, pane, 0, 0, 1, 1, std::array<uint8_t, 4>{9, 9, 9, alpha});
        EXPECT_EQ(isDrawnAnew(), isOther);
        EXPECT_FALSE(isDrawnAnew());
    }
}

// The block leans towards the sun, so that its right side lies along the rays: nothing beside it is
// hidden, though the map's texels are half a unit wide.
TEST_F(ShadowBuilding, NoDarkLinesBelowFacesAlongTheRays) {
    UseMethod(2);
    AddGround(daylightNumber);
    const int block = AddBlock({0.25f, -1, 0});
    Object3D& mesh = *scene.addedObjects[block];
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.y = vertex.y < 0 ? -5.0f : 1.0f;
        vertex.x += vertex.y - 1;
    }
    std::shared_ptr<VertexBuffer>& buffer = scene.addedStates[block].buffer;
    buffer = CreateVertexBufferFromObject(device, mesh, buffer->flags);
    scene.lightDirection = {0.70710678f, 0.70710678f, 0};
    scene.lightColor = {0, 1, 0};
    scene.forcedShadowMapDistance = 1024;
    PrepareFrame();
    scene.addedStates[block].lights = {daylightNumber, -1, -1};
    for (const int method : {1, 2}) {
        SCOPED_TRACE(method);
        ScenePass pass(state, scene);
        pass.method = method;
        PassLight sun = DaylightOfScene(pass);
        EXPECT_TRUE(DrawWith(pass, sun));
        EXPECT_EQ(At(35, 32)[1], 0);
        EXPECT_GT(At(37, 32)[1], 100);
    }
}

// What lies in no map is lit through all that hides the lamp.
TEST_F(ShadowBuilding, MapsOfLampsLeaveNoGaps) {
    constexpr float readPart = 0.99f; // effects leave out the edges
    const Vec3 lamp = {0, -4, 0};
    UseMethod(2);
    AddLamp(lamp, {1, 1, 1}, 0.05f, 100);
    const int block = AddBlock({0, -2, 0});
    PrepareFrame();
    scene.addedStates[block].lights = {0, -1, -1};
    ScenePass pass(state, scene);
    pass.method = 2;
    PassLight light = LightOfScene(pass, 0);
    ASSERT_TRUE(BuildShadows(pass, light));
    for (int height = -90; height <= 90; height++) {
        for (int turn = 0; turn < 360; turn++) {
            const float up = static_cast<float>(height) * degreesToRadians;
            const float around = static_cast<float>(turn) * degreesToRadians;
            const Vec3 p = lamp + Vec3{std::cos(up) * std::cos(around), -std::sin(up),
                                       std::cos(up) * std::sin(around)};
            EXPECT_TRUE(std::ranges::any_of(
                light.mapViews,
                [&](const OtherView& view) {
                    const Mat4& m = view.matrix;
                    const float w = p.x * m[3] + p.y * m[7] + p.z * m[11] + m[15];
                    const Vec3 place = Transformed(p, m);
                    return std::max(std::abs(place.x), std::abs(place.y)) < readPart * w;
                }))
                << height << " degrees up, turned by " << turn;
        }
    }
}

TEST_F(ShadowBuilding, GroundIsLitAsFarAsTheLampReaches) {
    UseMethod(1);
    AddGround(0);
    AddLamp({0, -1200, 0}, {0, 1, 0}, 0.0005f, 2000);
    AddBlock({0, -4, 0});
    PrepareFrame();
    scene.addedStates[0].lights = {0, -1, -1};
    ScenePass pass(state, scene);
    pass.method = 1;
    PassLight lamp = LightOfScene(pass, 0);
    EXPECT_TRUE(DrawWith(pass, lamp));
    EXPECT_GT(At(60, 32)[1], 100);
}

// By order of a script, whatever moves.
TEST_F(ShadowBuilding, SunKeepsItsMap) {
    UseMethod(1);
    AddGround(daylightNumber);
    Object3D& block = *scene.addedObjects[AddBlock({0, -4, 0})];
    PrepareFrame();
    scene.keepExteriorShadows = true;
    EXPECT_GT(CountDraws(daylightNumber), 0); // there was none
    block.x += 1;
    PrepareFrame();
    EXPECT_EQ(CountDraws(daylightNumber), 0);
    scene.keepExteriorShadows = false;
    EXPECT_GT(CountDraws(daylightNumber), 0);
    EXPECT_EQ(scene.shadowMapOneSize, 2048);
}

// The shadows of lamps in the world alone are baked, but lamps that move don't shine through it.
TEST_F(ShadowBuilding, WorldJoinsOthers) {
    UseMethod(1);
    AddGround(0);
    AddWorldCube(solidStatus, {0, -4, 0}, 2);
    AddLamp({-4, -12, 0}, {0, 1, 0}, 0.05f, 100);
    scene.worldObjects[0]->lightSlots[0] = 0;
    PrepareFrame();
    ScenePass pass(state, scene);
    pass.method = 1;
    PassLight lamp = LightOfScene(pass, 0);
    EXPECT_FALSE(DrawWith(pass, lamp));
    EXPECT_GT(At(45, 32)[1], 100);
    pass.reach = LightReach::Distance;
    EXPECT_TRUE(DrawWith(pass, lamp));
    EXPECT_EQ(At(45, 32)[1], 0);
    EXPECT_GT(At(55, 32)[1], 100);

    // Sheets have no baked shadows where the light shines onto them.
    pass.reach = LightReach::ChosenLights;
    const auto throwsShadow = [&](int light) {
        for (const auto& object : scene.worldObjects) {
            object->lightSlots[0] = light;
        }
        PrepareFrame();
        PassLight shadowed = LightOfScene(pass, light);
        return BuildShadows(pass, shadowed);
    };
    Object3D& cube = *scene.worldObjects[1];
    for (const bool isSheet : {false, true}) {
        EXPECT_EQ(throwsShadow(0), isSheet);
        EXPECT_EQ(throwsShadow(daylightNumber), isSheet);
        std::erase_if(cube.faces, [&](const ObjectFace& face) {
            return std::ranges::any_of(FaceCorners(cube, face),
                                       [](const Vec3& corner) { return corner.y > 0; });
        });
        cube.changed = true;
    }
}

// Scripts may ask for any number.
TEST_F(ShadowBuilding, ProbeTargets) {
    UseMethod(2);
    AddGround(-1);
    AddLamp({-4, -12, 0}, {0, 1, 0}, 0.05f, 100);
    scene.addedObjects[AddBlock({0, -4, 0})]->status2 = 0;
    PrepareFrame();
    ASSERT_TRUE(CreateRenderTarget(device, 2, 64, 32));
    for (const int target : {5, -1, 50038 + 2, 50038 + 9, 50038 + 23, 60000}) {
        scene.fourtyProbeTarget = target;
        ScenePass pass(state, scene);
        pass.method = 2;
        PassLight lamp = LightOfScene(pass, 0);
        EXPECT_TRUE(DrawWith(pass, lamp));
        EXPECT_EQ(At(45, 32)[1], 0) << target;
        EXPECT_GT(At(55, 32)[1], 100) << target;
        EXPECT_EQ(lamp.probeTexture, target == 50038 + 2 ? -3 : noTexture);
    }
}

// Seen straight from above, with light from the left: what floats far to the left throws its shadow
// into the picture, and what floats beside that doesn't.
TEST_F(ShadowBuilding, ShadowsThatAreSeen) {
    UseMethod(1);
    ScenePass pass(state, scene);
    scene.zfarShadows = 8;
    PassLight sun = LightOfScene(pass, daylightNumber);
    BuildShadows(pass, sun);
    const Vec3 direction = {0.70710678f, 0.70710678f, 0};
    EXPECT_TRUE(IsShadowColumnInView(scene, direction, {-100, -100, 0}, 1));
    EXPECT_FALSE(IsShadowColumnInView(scene, direction, {-100, -100, 20}, 1));
    EXPECT_TRUE(IsShadowColumnInView(scene, direction, {-100, -100, 20}, 18));
    EXPECT_FALSE(IsShadowColumnInView(scene, direction, {-100, 0, 0}, 1));
}
