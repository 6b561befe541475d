// With BRACKFEN_PICTURES=folder in the environment the pictures and the project are kept there.

#include "engine/game/scene_render.h"

#include <cmath>
#include <cstdlib>
#include <numbers>

#include "engine/game/fog_layers.h"
#include "engine/game/game_camera.h"
#include "engine/game/game_device.h"
#include "engine/game/glow_pass.h"
#include "engine/game/probes.h"
#include "engine/game/run_shares.h"
#include "engine/game/sky_dome.h"
#include "engine/image/png.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/normals.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/baking/precalculation.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/drawing/screen_points.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/plants/vegetation_generator.h"
#include "engine/scene/projects/project_loading.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/scene_textures.h"
#include "engine/scriptapi/testing/tests/test_game.h"
#include "engine/shapes/primitives.h"

namespace {

using Color = std::array<int, 4>;
enum Texture { grass, water, bark, leaves, red, firstOfSides };
constexpr int width = 640, height = 400;
constexpr Vec3 redBlock = {3, -1.5f, 2};

class SceneRenderTest : public testing::Test {
protected:
    void SetUp() override {
        scene.sceneLoaded = true;
        scene.ambient = scene.ambient2 = {0.35f, 0.35f, 0.4f, 1};
        scene.lightDirection = {0.6f, 0.64f, 0.48f};
        Paint(red, {255, 0, 0, 255});
    }
    void TearDown() override { EXPECT_EQ(game.messages, ""); }

    void Paint(int slot, const std::function<Color(int, int)>& color) {
        constexpr int size = 128;
        std::vector<uint8_t> pixels;
        for (int i = 0; i < size * size; i++) {
            const Color pixel = color(i % size, i / size);
            pixels.insert(pixels.end(), pixel.begin(), pixel.end());
        }
        EXPECT_TRUE(SetTextureSlotPixels(scene, slot, pixels, size, size));
        ShowChangedSlots(scene);
    }
    void Paint(int slot, const Color& color) {
        Paint(slot, [&](int, int) { return color; });
    }

    static void Place(Object3D& mesh, const Vec3& place, int texture) {
        mesh.x = place.x;
        mesh.y = place.y;
        mesh.z = place.z;
        for (ObjectFace& face : mesh.faces) {
            face.nt = static_cast<int16_t>(texture);
            face.nt2 = noTexture;
        }
    }
    Object3D& AddGround(const Vec3& place, float halfSize, int texture) {
        auto mesh = std::make_unique<Object3D>();
        CreateTiledPlaneMesh(*mesh, halfSize);
        if (mesh->faces[0].normal.y < 0) { // world objects are stored turned round
            InvertFaceOrientationAndNormals(*mesh);
        }
        Place(*mesh, place, texture);
        mesh->status = exteriorStatus;
        return *scene.worldObjects[AddWorldObject(scene, std::move(mesh))];
    }
    void AddBlock(const Vec3& place, float size, int texture) {
        auto mesh = std::make_unique<Object3D>();
        CreateBoxMesh(*mesh, size, size, size);
        Place(*mesh, place, texture);
        AddAddedObject(scene, std::move(mesh));
    }

    // A meadow with three trees, behind a pond over which a red block hangs.
    void BuildLandscape() {
        Paint(grass, {110, 160, 80, 255});
        Paint(water, {40, 90, 140, 110});
        Paint(bark, {150, 100, 60, 255});
        Paint(leaves, [](int x, int y) {
            const bool isLeaf = std::hypot(x % 32 - 16, y % 32 - 16 - x % 32 / 4) < 9;
            return Color{40 + x / 4, 200, 40, isLeaf ? 255 : 0};
        });
        AddGround({0, 0, 24}, 20, grass);
        Object3D& pond = AddGround({0, 0.1f, -4}, 8, water);
        for (ObjectFace& face : pond.faces) {
            face.ref = 1; // transparent
        }
        pond.planes[0] = {0, 1, 0, -0.1f};
        pond.planeCount = 1;
        AddBlock(redBlock, 1.5f, red);
        for (int i = 0; i < 3; i++) {
            VegetationObject plant;
            plant.params = {.leaf = 1, .size = 4.0f + i, .textures = {bark, bark, bark, leaves}};
            plant.params.twirl = i == 2 ? 0.3f : 0;
            plant.position = {-9.0f + 8 * i, 0, 9};
            plant.metaballTrunk = i != 0;
            plant.windMode = i == 1;
            scene.vegetals.push_back(NewVegetal(plant));
        }
        GrowVegetals(scene);
        PrepareSceneView(scene);
    }

    // A block on one bone, as imported figures are.
    int AddFigure(const Vec3& place, int texture) {
        auto mesh = std::make_unique<Object3D>();
        CreateBoxMesh(*mesh, 2, 2, 2);
        InvertFaceOrientationAndNormals(*mesh);
        Place(*mesh, place, texture);
        mesh->status = exteriorStatus;
        for (ObjectVertex& vertex : mesh->vertices) {
            vertex.weights = {1, 0, 0, 0};
        }
        const int figure = AddWorldObject(scene, std::move(mesh));
        auto tree = std::make_unique<Skeleton>();
        InitBone(*tree, -1, 0);
        tree->root = 0;
        tree->skinned = 1;
        scene.worldSkeletons[figure] = std::move(tree);
        return figure;
    }

    void StartGame(const Vec3& eye = {0, -4, -10}, const Vec3& target = {0, -2, 8}) {
        game.Run("");
        RunShare<CameraRules>(session).animated = CameraKey{.eye = eye, .target = target};
    }
    void Draw(const std::string& name) {
        DrawGameView(session);
        ImageBuffer picture;
        EXPECT_TRUE(ReadBackBuffer(device, picture));
        Keep(picture, name);
    }
    void Keep(const ImageBuffer& picture, const std::string& name) {
        if (folder != nullptr) {
            EXPECT_TRUE(SavePngRgb(std::string(folder) + "/" + name + ".png", picture, 4));
        }
    }
    Color ColorAt(const Vec3& place) {
        const ScreenPoint point = FindScreenPoint(device, place, Mat4());
        return game.PixelAt(static_cast<int>(point.x), static_cast<int>(point.y));
    }

    const char* folder = std::getenv("BRACKFEN_PICTURES");
    TestGame game{{.scene = TestScene::Empty, .picture = true, .width = width, .height = height}};
    Session& session = game.session;
    SceneRecord& scene = game.scene;
    RenderDevice& device = game.device;
};

} // namespace

TEST_F(SceneRenderTest, LoadedProjectShowsPlantsTheirShadowsAndWater) {
    BuildLandscape();
    scene.superRender = true;
    scene.orbitAngles = {2048, -200, 40};
    const std::string path =
        std::string(folder != nullptr ? folder : game.folder.Path()) + "/a.ovq";
    std::string error;
    ASSERT_TRUE(SaveProjectFile(scene, path, {}, error)) << error;
    ASSERT_EQ(LoadProjectFile(scene, path, {}).error, "");
    std::optional<BakedWorld> baked = BakeWorld(scene);
    ShowBakedWorld(scene, baked.value());
    PrepareSceneView(scene);

    StartGame();
    Draw("landscape");
    for (const Vegetal& plant : scene.vegetals) {
        const Color trunk = ColorAt(plant.displayed->position + Vec3{0, -1, 0});
        EXPECT_GT(trunk[0], trunk[1]);
        EXPECT_GT(trunk[1], trunk[2]);
    }
    const Color reflection = ColorAt({redBlock.x, -redBlock.y, redBlock.z});
    EXPECT_GT(reflection[0], ColorAt({-redBlock.x, -redBlock.y, redBlock.z})[0] + 20);

    // The fog in the water stays there.
    RunShare<FogSettings>(session) = {.fogMode = fogKeepsDepth, .fogTexture = whiteTexture};
    Draw("fog_in_water");
    const Color sky = game.PixelAt(10, 10), besideWater = game.PixelAt(10, 260);
    scene.exteriorReflections = false;
    Draw("fog");
    EXPECT_EQ(game.PixelAt(10, 10), sky);
    EXPECT_EQ(game.PixelAt(10, 260), besideWater);
    RunShare<FogSettings>(session) = {};
    scene.exteriorReflections = true;

    StartGame({0, -30, 10}, {0, 0, 16});
    const auto darkPlaces = [&](const std::string& name) {
        Draw(name);
        const int lit = ColorAt({-15, 0, 25})[1];
        int count = 0;
        for (float x = 0; x < 12; x += 0.5f) {
            count += ColorAt({x, 0, 14.5f})[1] < lit - 30;
        }
        return count;
    };
    const int without = darkPlaces("above");
    SessionShare<ViewSwitches>(session).shadowsEnabled = 1;
    EXPECT_GT(darkPlaces("shadows"), without + 3);
}

TEST_F(SceneRenderTest, LampsLightThePlantsBesideThem) {
    BuildLandscape();
    scene.superRender = true;
    scene.lightColor = {};
    scene.lightCount = device.lightCount = 1;
    device.lights[0] = {.position = {-1, -1, 7}, .color = {1, 1, 1}, .attenuation = 0.5f};
    StartGame();
    const auto trunk = [&](int plant) {
        return ColorAt(scene.vegetals[plant].displayed->position + Vec3{0, -1, 0})[0];
    };
    Draw("plants_at_night");
    const std::array dark = {trunk(0), trunk(1)};
    device.lights[0].range = 4;
    Draw("plants_beside_lamp");
    EXPECT_EQ(trunk(0), dark[0]);
    EXPECT_GT(trunk(1), dark[1] + 40);
}

TEST_F(SceneRenderTest, GlassHasItsEffectBeforeTheFirstPictureInCalculatedLight) {
    constexpr int glassStatus = 4;
    scene.effectSet = {}; // they are made by the first picture
    AddGround({0, 0, 0}, 20, red);
    AddBlock(redBlock, 1.5f, red);
    scene.addedObjects[0]->status = glassStatus;
    std::optional<BakedWorld> baked = BakeWorld(scene);
    ShowBakedWorld(scene, baked.value());
    ASSERT_NE(scene.addedStates[0].buffer, nullptr);
    EXPECT_NE(scene.addedStates[0].buffer->effect, nullptr);
}

TEST_F(SceneRenderTest, LampsGlowUntilTheyArePutOut) {
    constexpr Vec3 place = {0, -2, 4};
    SetLight(device, 0, place, 1, 1, 1, 0.1f, 20);
    scene.lightCount = device.lightCount = 1;
    StartGame();
    session.game->options.showLights = true;
    Draw("lamp");
    const Color lit = ColorAt(place);
    device.lights[0].color = {};
    Draw("lamp_out");
    EXPECT_GT(lit[0], ColorAt(place)[0] + 50);
}

// Scripts only move and hide them; no call draws them.
TEST_F(SceneRenderTest, FiguresStandInGamesAndFollowTheirBones) {
    BuildLandscape();
    const Vec3 place = {-3, -2, 2}, moved = {0, -2, 2};
    const int figure = AddFigure(place, red);
    PrepareSceneView(scene);
    StartGame();
    const auto isRed = [&](const Vec3& point) {
        const Color color = ColorAt(point);
        return color[0] > 2 * color[1] && color[0] > 40;
    };
    Draw("figure");
    EXPECT_TRUE(isRed(place));
    EXPECT_FALSE(isRed(moved));
    scene.worldSkeletons[figure]->bones[0].translation = {3, 0, 0};
    scene.worldSkeletons[figure]->poseCursor = -1;
    Draw("figure_posed");
    EXPECT_FALSE(isRed(place));
    EXPECT_TRUE(isRed(moved));
    scene.worldStates[figure].visible = false;
    Draw("figure_hidden");
    EXPECT_FALSE(isRed(moved));
}

TEST_F(SceneRenderTest, SkySunFogAndGlow) {
    BuildLandscape();
    ShowEnvironment(device, MakeEnvironmentPictures());
    StartGame();
    Draw("plain");
    const Vec3 sky = {4, -14, 8}, far = {-18, 0, 43};
    EXPECT_EQ(ColorAt(sky)[2], 0);
    session.game->options.showEnvironment = true;
    Draw("sky");
    const Color day = ColorAt(sky), clear = ColorAt(far);
    EXPECT_GT(day[2], day[0] + 20);
    RunShare<DayNight>(session) = {.night = 1};
    Draw("night");
    EXPECT_LT(ColorAt(sky)[2], day[2] / 2);

    scene.lightDirection = Vec3{0, -4, -10} - sky;
    Vec3Normalize(scene.lightDirection);
    scene.dayLightScale = 0.1f;
    scene.dayLightGlowOn = true;
    Draw("sun");
    EXPECT_GT(ColorAt(sky)[0], 200);
    scene.dayLightGlowOn = false;

    const Vec3 beside = redBlock + Vec3{1.1f, 0, 0};
    const int dull = ColorAt(beside)[0];
    RunShare<GlowSettings>(session) = {.glowLevelOverride = 3, .highlightLevelOverride = 7};
    RunShare<DayNight>(session) = {};
    Draw("glow");
    EXPECT_GT(ColorAt(beside)[0], dull);
    RunShare<GlowSettings>(session) = {};

    RunShare<FogSettings>(session) = {.fogMode = fogKeepsDepth, .fogTexture = whiteTexture};
    Draw("fog");
    EXPECT_GT(ColorAt(far)[2], clear[2] + 100);
    EXPECT_GT(ColorAt(far)[2], ColorAt(redBlock)[2] + 40);
}

// Each block has to be where its longitude and latitude say.
TEST_F(SceneRenderTest, ProbesShowAllDirectionsAndLeaveTheCamera) {
    constexpr int probe = 50051, face = 50052;
    constexpr float pi = std::numbers::pi_v<float>;
    const std::vector<Vec3> places = {{8, -1.5f, 0}, {-4, -1.5f, 7}, {-4, -1.5f, -7}, {1, 2, -8},
                                      {-2, -8, 4},   {-3, 8, 2},     {3, 7, -4},      {-8, 0, 1}};
    const auto colorOf = [](int i) {
        return Color{i & 1 ? 255 : 90, i & 2 ? 255 : 90, i * 32, 255};
    };
    for (int i = 0; i < std::ssize(places); i++) {
        Paint(firstOfSides + i, colorOf(i));
        AddBlock(places[i], 2, firstOfSides + i);
    }
    scene.ambient = scene.ambient2 = {1, 1, 1, 1};
    scene.lightColor = {};
    PrepareSceneView(scene);
    StartGame();
    Draw("blocks");
    const Mat4 view = device.viewMatrix, projection = device.projectionMatrix;
    for (const auto render : {RenderCubeProbe, RenderTetraProbe}) {
        const std::string name = render == RenderCubeProbe ? "cube" : "tetra";
        render(session, {.probeTarget = probe, .faceTarget = face, .position = {}});
        EXPECT_TRUE(IsTargetScreen(device));
        EXPECT_EQ(scene.viewMatrix, view);
        EXPECT_EQ(device.projectionMatrix, projection);
        ImageBuffer picture;
        ASSERT_TRUE(ReadRenderTarget(device, probe, picture));
        Keep(picture, name);
        for (int i = 0; i < std::ssize(places); i++) {
            const Vec3& place = places[i];
            const float u = std::fmod(2.0f / 3 - std::atan2(place.z, place.x) / (2 * pi), 1.0f);
            const float v = std::asin(place.y / Vec3Length(place)) / pi + 0.5f;
            const int pixel = static_cast<int>(v * 512) * 512 + static_cast<int>(u * 512);
            for (int channel = 0; channel < 3; channel++) {
                EXPECT_NEAR(picture.pixels[4 * pixel + channel], colorOf(i)[channel], 12)
                    << name << " " << i;
            }
        }
    }
}
