#include "engine/scene/baking/lightmap_baking.h"

#include "engine/scene/baking/tests/baking_fixture.h"
#include "engine/shapes/spheres.h"

namespace {

using Color = std::array<int, 4>;

struct LightmapBaking : BakingTest {
    LitObject Bake(int object) {
        int nextTile = defaultLightmapCount;
        LitObject lit = DivideIntoPatches(scene, object);
        ReserveLightmapTiles(lit, nextTile);
        EXPECT_TRUE(BakeLightmaps(scene, {&lit, 1}));
        return lit;
    }
};

Color TexelOf(const LightmapSet& set, int lights, int texel = 0) {
    const uint8_t* pixel = &set.tiles[tileOfLights[lights]][4 * texel];
    return {pixel[0], pixel[1], pixel[2], pixel[3]};
}

} // namespace

TEST_F(LightmapBaking, Lamps) {
    const int floor = AddFloor(4, 0);
    LitObject lit = Bake(floor);
    ASSERT_EQ(lit.patches.size(), 2u);
    const Vec3 corner = lit.patches[1].origin;
    AddLamp(corner + Vec3{0, -4, 0}, 0.5f, 0.5f);
    AddLamp(corner + Vec3{0, -10, 0}, 1, 0.5f); // fades
    AddLamp(corner + Vec3{0, 4, 0}, 1, 0.5f);   // below the floor
    AddLamp(corner + Vec3{0, -13, 0}, 1, 0.5f); // too far away
    AddLamp(corner + Vec3{0, -1, 0}, 1, 0);     // without attenuation

    struct Case {
        std::array<int, 6> slots;
        std::array<int, 8> brightness; // of the corner, by the lights' bits
    };
    for (const Case& c : {Case{{0, -1, -1, -1, -1, -1}, {0, 89, 25, 89, 25, 89, 25, 89}},
                          Case{{1, 0, 99, -1, -1, -1}, {0, 42, 89, 106, 25, 42, 89, 106}},
                          Case{{2, 3, 4, -1, -1, -1}, {0, 25, 25, 25, 255, 255, 255, 255}},
                          Case{{-1, -1, -1, 2, 0, 1}, {0, 106, 106, 106, 106, 106, 106, 106}}}) {
        std::ranges::copy(c.slots, scene.worldObjects[floor]->lightSlots.begin());
        lit = Bake(floor);
        for (int lights = 1; lights < 8; lights++) {
            const int value = c.brightness[lights];
            EXPECT_EQ(TexelOf(lit.lightmaps[0], lights), (Color{value, value, value, 255}))
                << c.slots[0] << ": " << lights;
        }
    }
}

TEST_F(LightmapBaking, TilesByArea) {
    struct Case {
        float side;
        int status, mode, cells;
    };
    for (const Case& c : {Case{2, 0, 0, 1}, Case{2.5f, 0, 0, 2}, Case{6, 0, 0, 4}, Case{2, 2, 0, 1},
                          Case{2, 0, 1, 1}, Case{2, 2, 1, 4}, Case{2, 0, 2, 4}}) {
        scene.lightmapSizeMode = c.mode;
        const LitObject lit = Bake(AddFloor(c.side, c.status));
        ASSERT_EQ(lit.lightmaps.size(), 1u);
        EXPECT_EQ(lit.lightmaps[0].cells, c.cells) << c.side;
        EXPECT_EQ(lit.lightmaps[0].tiles[0].size(), size_t{4} * 16 * c.cells * c.cells) << c.side;
    }
}

// Where a texel was computed is where the face shows it.
TEST_F(LightmapBaking, TexelsLieWhereFacesShowThem) {
    const int floor = AddFloor(2, 0); // tiles of 4 x 4
    LitObject lit = Bake(floor);
    const RegionFrame patch = lit.patches[1];
    const auto placeOf = [&](const Vec3& position) {
        for (const ObjectVertex& vertex : lit.mesh->vertices) {
            if (Vec3Length(Position(vertex) - position) < 0.001f) {
                return SecondMap(vertex);
            }
        }
        return Vec2{-1, -1};
    };
    EXPECT_NEAR(placeOf(patch.origin).x, 0.125f, 1e-6f);
    EXPECT_NEAR(placeOf(patch.uEnd).x, 0.875f, 1e-6f);
    EXPECT_NEAR(placeOf(patch.vEnd).y, 0.875f, 1e-6f);
    AddLamp(patch.uEnd + Vec3{0, -4, 0}, 0.5f, 0.5f);
    scene.worldObjects[floor]->lightSlots[0] = 0;
    lit = Bake(floor);
    EXPECT_EQ(TexelOf(lit.lightmaps[0], 1, 3)[0], 89);
}

// Bump maps meet the light on the texture's picture: red is less than 128 where it comes from the
// right, green where it comes from above.
TEST_F(LightmapBaking, LightDirectionFollowsTheMap) {
    const int floor = AddFloor(1, 0);
    Object3D& mesh = *scene.worldObjects[floor];
    mesh.lightSlots[0] = 0;
    AddLamp({9, -4, 0.5f}, 1, 0.1f); // far along x
    mesh.lightSlots[1] = daylightNumber;
    scene.lightDirection = {1, -0.1f, 0}; // from below the floor, against the lamp
    struct Case {
        const char* name;
        Vec2 map; // where x grows
        int red, green;
    };
    for (const Case& c : {Case{"right", {1, 0}, -1, 0}, Case{"left", {-1, 0}, 1, 0},
                          Case{"down", {0, 1}, 0, 1}, Case{"up", {0, -1}, 0, -1}}) {
        for (const float side : {1.0f, -1.0f}) { // mirrored or not
            SCOPED_TRACE(c.name);
            for (ObjectVertex& vertex : mesh.vertices) {
                vertex.u = c.map.x * vertex.x - side * c.map.y * vertex.z;
                vertex.v = c.map.y * vertex.x + side * c.map.x * vertex.z;
            }
            const LitObject lit = Bake(floor);
            const uint8_t* texel = &lit.lightmaps[0].tiles[lightDirectionTile][0];
            const auto signOf = [](int value) { return value < 108 ? -1 : value > 148 ? 1 : 0; };
            EXPECT_EQ(signOf(texel[0]), c.red);
            EXPECT_EQ(signOf(texel[1]), c.green);
        }
    }
}

TEST_F(LightmapBaking, Daylight) {
    scene.lightDirection = {0, 1, 0};
    scene.lightColor = {0.6f, 0.6f, 0.6f};
    scene.underwaterLightColor = {0.2f, 0.2f, 0.2f, 1};
    scene.ambient = {0.3f, 0.3f, 0.3f, 1};
    struct Case {
        int status;
        bool baked, underwater;
        float direction;
        int first, second; // with daylight and without
    };
    for (const Case& c : {Case{2, false, false, 1, 229, 76}, Case{2, false, true, 1, 51, 0},
                          Case{0, false, false, 1, 178, 25}, Case{0, false, true, 1, 76, 25},
                          Case{0, false, false, -1, 0, 25}, // darker than without
                          Case{2, true, false, 1, 229, 76}, Case{1, true, false, 1, 229, 76},
                          Case{0, true, true, 1, 51, 0}, Case{0, true, false, -1, 25, 25}}) {
        const int floor = AddFloor(4, c.status);
        scene.shadowsInLightmaps = c.baked;
        scene.lightDirection.y = c.direction;
        scene.worldObjects[floor]->name = c.underwater ? "POOL UNDERWATER" : "POOL";
        scene.worldObjects[floor]->lightSlots[0] = daylightNumber;
        const LitObject lit = Bake(floor);
        EXPECT_EQ(TexelOf(lit.lightmaps[0], 1)[0], c.first) << c.status << c.baked << c.underwater;
        EXPECT_EQ(TexelOf(lit.lightmaps[0], 2)[0], c.second) << c.status << c.baked;
    }
}

// The shadow of a board covers the half of the floor where x is small, also at the coordinates of a
// map.
TEST_F(LightmapBaking, Shadows) {
    for (const Vec3& origin : {Vec3(), Vec3{457812, 0, 5428340}}) {
        SCOPED_TRACE(origin.x);
        const int floor = AddFloor(8, 0), lamp = scene.lightCount;
        PutObject(*scene.worldObjects[floor], {origin, {}});
        scene.worldObjects[floor]->lightSlots[0] = lamp;
        AddLamp(origin + Vec3{4, -4, 4}, 1, 0.1f);
        const auto shadows = std::make_shared<BspSolid>();
        shadows->origin = origin;
        const ElementGroup board = {
            {{Vec3{4, -2, 0}, {4, -2, 8}, {4, -3, 8}}}, {-1, 0, 0}, {4, -2, 0}};
        BuildBspVolume(*shadows, {&board, 1});
        scene.lights[lamp].shadowVolumes = shadows;
        for (const bool baked : {false, true}) {
            scene.shadowsInLightmaps = baked;
            const LitObject lit = Bake(floor);
            const RegionFrame& patch = lit.patches[1];
            int lightCount = 0;
            for (int i = 0; i < 256; i++) {
                const Vec3 place = patch.origin +
                                   (patch.uEnd - patch.origin) * (static_cast<float>(i % 16) / 15) +
                                   (patch.vEnd - patch.origin) * (static_cast<float>(i / 16) / 15);
                const int brightness = TexelOf(lit.lightmaps[0], 1, i)[0];
                lightCount += brightness > 25 ? 1 : 0;
                if (baked && std::fabs(place.x - 4) > 0.6f) {
                    EXPECT_EQ(brightness > 25, place.x > 4) << i;
                }
            }
            EXPECT_NEAR(lightCount, baked ? 128 : 256, 16);
        }
    }
}

TEST_F(LightmapBaking, ObjectGetsItsTiles) {
    const int floor = AddFloor(4, 0);
    const int smooth = AddFloor(4, 0);
    scene.worldStates[smooth].smoothing = 1;
    for (int i = 0; i < 2; i++) {
        PrecalcWorldLighting(scene, floor);
        PrecalcWorldLighting(scene, smooth);
        EXPECT_EQ(scene.worldObjects[floor]->faces[1].index, 8 + 8 * i);
        EXPECT_EQ(scene.worldObjects[floor]->faces[1].index2, 9 + 8 * i);
        EXPECT_EQ(scene.worldObjects[smooth]->faces[1].index, 0);
        EXPECT_EQ(device.lightmapAtlas.tiles.size(), 16u + 8 * i);
    }
}

// Each time the patches of the last one are parted already.
TEST_F(LightmapBaking, BallsStaySmooth) {
    auto mesh = std::make_unique<Object3D>();
    CreateSphereMeshClosed(*mesh, 2, 8);
    const int ball = AddWorldObject(scene, std::move(mesh));
    scene.worldStates[ball].smoothing = 0;
    for (int time = 0; time < 2; time++) {
        LitObject lit = Bake(ball);
        KeepLitObject(scene, lit);
        for (const ObjectVertex& vertex : scene.worldObjects[ball]->vertices) {
            EXPECT_GT(std::fabs(Vec3Dot(vertex.normal, Position(vertex))), 2 * 0.99f) << time;
        }
    }
}

// The second map of lit objects takes the place of bones, and keys know nothing of new vertices.
TEST_F(LightmapBaking, MovingObjectsStay) {
    for (const bool isFigure : {false, true}) {
        SCOPED_TRACE(isFigure);
        auto mesh = std::make_unique<Object3D>();
        CreateSphereMeshClosed(*mesh, 2, 8);
        if (!isFigure) {
            mesh->keys.emplace_back().vertices.resize(mesh->vertices.size());
        }
        const int object = AddWorldObject(scene, std::move(mesh),
                                          isFigure ? std::make_unique<Skeleton>() : nullptr);
        scene.worldStates[object].smoothing = 0;
        const std::vector<ObjectVertex> before = scene.worldObjects[object]->vertices;
        PrecalcWorldLighting(scene, object);
        EXPECT_TRUE(std::ranges::equal(scene.worldObjects[object]->vertices, before, {},
                                       &ObjectVertex::bones, &ObjectVertex::bones));
    }
}

TEST_F(LightmapBaking, Cancelled) {
    LitObject lit = DivideIntoPatches(scene, AddFloor(4, 0));
    JobControl control;
    control.cancelled = true;
    EXPECT_FALSE(BakeLightmaps(scene, {&lit, 1}, {&control}));
}
