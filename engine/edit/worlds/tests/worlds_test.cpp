#include <algorithm>

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/edit/worlds/grass.h"
#include "engine/edit/worlds/landscapes.h"
#include "engine/edit/worlds/object_generators.h"
#include "engine/edit/worlds/replaced_plants.h"
#include "engine/edit/worlds/scattered_copies.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mirror_planes.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/scene/vegetation_object.h"

namespace {

class Worlds : public EditTest {
protected:
    Worlds() { MakeCurrent(scene, Sample::ground); }

    int FacesNamed(std::string_view name) {
        int faces = 0;
        for (const ObjectRef object : AllObjects(scene, true)) {
            faces += Mesh(object).name == name ? FaceCount(Mesh(object)) : 0;
        }
        return faces;
    }

    const float groundHeight = 4; // of the sample's; up is -y
    const int worldCount = WorldObjectCount(scene), addedCount = AddedObjectCount(scene);
};

} // namespace

TEST_F(Worlds, GrassStandsUprightOnTheGround) {
    ASSERT_TRUE(IsDone(GenerateGrassBlades(edit, {.widthPercent = 10, .density = 200})));
    const Object3D& grass = Mesh(*CurrentObject(scene));
    EXPECT_EQ(grass.name, "GRASS");
    ASSERT_GT(VertexCount(grass), 160);
    for (int i = 0; i < VertexCount(grass); i++) {
        const float height = groundHeight - (grass.y + grass.vertices[i].y);
        if (i % 4 < 2) {
            EXPECT_NEAR(height, 0, 0.001f);
        } else {
            EXPECT_GT(height, 1);
        }
    }
}

// It is the current object then, and no ground.
TEST_F(Worlds, GrassGrowsAgainOnTheSameGround) {
    MakeCurrent(scene, Sample::ground);
    const GrassOptions options = {.widthPercent = 10, .density = 200, .isThinUnderObjects = false};
    ASSERT_TRUE(IsDone(GenerateGrassBlades(edit, options)));
    const int once = FacesNamed("GRASS");
    ASSERT_TRUE(IsDone(GenerateGrassBlades(edit, options)));
    EXPECT_EQ(FacesNamed("GRASS"), 2 * once);
}

// The crates and the flag stand over it.
TEST_F(Worlds, FewBladesGrowUnderObjects) {
    GrassOptions options = {.widthPercent = 10, .density = 500, .force = 0};
    ASSERT_TRUE(IsDone(GenerateGrassBlades(edit, options)));
    const int thin = FacesNamed("GRASS");
    MakeCurrent(scene, Sample::ground);
    options.isThinUnderObjects = false;
    ASSERT_TRUE(IsDone(GenerateGrassBlades(edit, options)));
    EXPECT_GT(FacesNamed("GRASS") - thin, thin);
}

TEST_F(Worlds, CopiesOfATiltedMirrorHaveMirrorsOfTheirOwn) {
    Object3D& ground = Mesh(Sample::ground);
    PutObject(ground, {{1, 2, 3}, {20, 30, 0}});
    for (ObjectFace& face : ground.faces) {
        face.ref = 1;
    }
    const Vec3 up = Transformed({0, 1, 0}, TurnMatrix({20, 30, 0}));
    ground.planes[0] = {up.x, up.y, up.z, -Vec3Dot(up, {1, 2, 3})};
    ground.planeCount = 1;
    ASSERT_TRUE(MirrorsInPlane(ground, ground.planes[0]));
    ASSERT_TRUE(IsDone(
        RunToEnd(edit, [](Edit& run) { return GenerateGrid(run, {.x = 1, .y = 0, .z = 0}); })));
    for (int i = worldCount - 1; i < WorldObjectCount(scene); i++) {
        EXPECT_TRUE(MirrorsInPlane(Mesh({false, i}), Mesh({false, i}).planes[0])) << i;
    }
}

// A stored added object keeps its status, which says nothing about its faces.
TEST_F(Worlds, CopiesLookAsTheirBankObject) {
    Object3D& stored = *bench.banks->bankObjects[0];
    for (const int status : {0, 2}) {
        stored.status = status;
        MakeCurrent(scene, Sample::ground);
        ASSERT_TRUE(IsDone(ScatterBankObject(edit, {.density = 200, .isThinUnderObjects = false})));
        const Object3D& copies = Mesh({true, AddedObjectCount(scene) - 1});
        EXPECT_GT(EnclosedVolume(copies) * EnclosedVolume(stored), 0) << status;
    }
}

TEST_F(Worlds, PartsHaveAllPiecesWhole) {
    constexpr int bankFaces = 12;
    ScatterBankOptions options = {.density = 200};
    ASSERT_TRUE(IsDone(ScatterBankObject(edit, options)));
    const int whole = FacesNamed("GRASS");
    const int first = AddedObjectCount(scene);
    MakeCurrent(scene, Sample::ground);
    options.partition = 2;
    // The first field lies on the ground now, too.
    options.isThinUnderObjects = false;
    ASSERT_TRUE(IsDone(ScatterBankObject(edit, options)));
    EXPECT_EQ(AddedObjectCount(scene) - first, 16);
    EXPECT_GE(FacesNamed("GRASS") - whole, whole);
    for (int i = first; i < AddedObjectCount(scene); i++) {
        const Object3D& part = Mesh({true, i});
        EXPECT_EQ(FaceCount(part) % bankFaces, 0);
        EXPECT_LT(ObjectExtentAlongAxis(part, 0), 5.5f); // a quarter of 16, and half a copy
    }
}

TEST_F(Worlds, InstancesShareTheFirstCopy) {
    ASSERT_TRUE(IsDone(
        ScatterBankObject(edit, {.bank = 2, .stance = CopyStance::Instances, .density = 50})));
    ASSERT_GT(AddedObjectCount(scene), addedCount + 10);
    EXPECT_EQ(Mesh({true, addedCount}).name, "BASEIMP" + std::to_string(addedCount));
    float widestTurn = 0;
    for (int i = addedCount + 1; i < AddedObjectCount(scene); i++) {
        EXPECT_EQ(Mesh({true, i}).impostorIndex, addedCount);
        widestTurn = std::max(widestTurn, Mesh({true, i}).ry);
    }
    EXPECT_GT(widestTurn, 45);
}

TEST_F(Worlds, FurGrowsOutOfTheGround) {
    ASSERT_TRUE(IsDone(GenerateOrientedFur(edit, {.direction = {1, 0, 0}, .hasFourAxes = true})));
    ASSERT_EQ(AddedObjectCount(scene), addedCount + 4);
    for (int i = addedCount; i < addedCount + 4; i++) {
        const Object3D& fur = Mesh({true, i});
        EXPECT_NEAR(fur.y + MaxVertexY(fur), groundHeight, 0.01f);
        EXPECT_LT(fur.y + MinVertexY(fur), groundHeight - 0.5f);
    }
    // Lying strands are flat, standing ones face four ways.
    Vec3 facing[4];
    for (int i = 0; i < 4; i++) {
        for (const ObjectFace& face : Mesh({true, addedCount + i}).faces) {
            const Vec3& normal = face.normal;
            facing[i] += {std::abs(normal.x), std::abs(normal.y), std::abs(normal.z)};
        }
        EXPECT_LT(facing[i].y, std::max(facing[i].x, facing[i].z));
    }
    EXPECT_GT(facing[0].z, facing[0].x);
    EXPECT_GT(facing[2].x, facing[2].z);
}

TEST_F(Worlds, FurGrowsWhereThePoseShowsTheSkin) {
    Skeleton& bones = *SkeletonOf(scene, Sample::figure);
    bones.skinned = 1;
    bones.bones[0].translation = {50, 0, 0};
    MakeCurrent(scene, Sample::figure);
    ASSERT_TRUE(IsDone(GenerateOrientedFur(edit, {.direction = {1, 0, 0}})));
    EXPECT_NEAR(Mesh({true, addedCount}).x, Mesh(Sample::figure).x + 50, 10);
}

TEST_F(Worlds, OverdoseCoversTheGroundFromAbove) {
    ASSERT_TRUE(IsDone(GenerateQuickOverdose(edit, 0)));
    const Object3D& field = Mesh(*CurrentObject(scene));
    EXPECT_EQ(field.name, "POPULATED");
    EXPECT_NEAR(ObjectExtentAlongAxis(field, 0), 16, 1);
    EXPECT_NEAR(MaxVertexY(field), groundHeight + 0.25f, 0.01f);
}

// None may take long or much memory to find out.
TEST_F(Worlds, EndlessCountsAreRefused) {
    const struct {
        const char* name;
        Operation run;
    } cases[] = {
        {"grass", [](Edit& e) { return GenerateGrassBlades(e, {.density = 2'000'000'000}); }},
        {"thin grass", [](Edit& e) { return GenerateGrassBlades(e, {.widthPercent = 0}); }},
        {"copies", [](Edit& e) { return ScatterBankObject(e, {.density = 2'000'000'000}); }},
        {"no bank", [](Edit& e) { return ScatterBankObject(e, {.bank = 7}); }},
        {"fur", [](Edit& e) { return GenerateOrientedFur(e, {.density = 2'000'000'000}); }},
        {"fractal", [](Edit& e) { return GenerateFractal(e, {.depth = 60, .percent = 300}); }},
        {"no fractal", [](Edit& e) { return GenerateFractal(e, {.depth = 0}); }},
        {"grid", [](Edit& e) { return GenerateGrid(e, {.x = -1}); }},
        {"wide grid", [](Edit& e) { return GenerateGrid(e, {.x = 2'000'000'000}); }},
        {"populated", [](Edit& e) { return GeneratePopulated(e, {.count = 11}); }},
        {"shaped", [](Edit& e) { return GenerateShaped(e, {.percent = -100}); }},
        {"landscape", [](Edit& e) { return GenerateLandscape(e, {}, {}); }},
        {"plant", [](Edit& e) { return AddPlant(e, {.depth = 10}); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(RunToEnd(edit, c.run).kind, OutcomeKind::Refused);
    }
    EXPECT_EQ(WorldObjectCount(scene), worldCount);
    EXPECT_EQ(AddedObjectCount(scene), addedCount);
}

TEST_F(Worlds, LargeMapsMakeALandscapeOfTheLargestSize) {
    ImageBuffer heights;
    ASSERT_TRUE(CreateImage(heights, 3712, 128, true));
    std::fill_n(heights.pixels.begin(), heights.pixels.size() / 2, uint8_t{200});
    ASSERT_TRUE(
        IsDone(RunToEnd(edit, [&](Edit& run) { return GenerateLandscape(run, heights, {}); })));
    const Object3D& land = *scene.worldObjects.back();
    EXPECT_EQ(ObjectExtentAlongAxis(land, 0), 1024);
    EXPECT_EQ(ObjectExtentAlongAxis(land, 2), 35);
}

TEST_F(Worlds, CopiesStopWhereTheSceneIsFull) {
    const ObjectGridOptions many = {.x = 20, .y = 20, .z = 20, .bank = 0};
    EXPECT_EQ(GenerateGrid(edit, many).kind, OutcomeKind::Question);
    EXPECT_EQ(WorldObjectCount(scene), worldCount);
    edit.answers = {1};
    EXPECT_EQ(GenerateGrid(edit, many).kind, OutcomeKind::Cancelled);
    edit.answers = {};
    EXPECT_TRUE(IsDone(RunToEnd(edit, [&](Edit& run) { return GenerateGrid(run, many); })));
    EXPECT_EQ(WorldObjectCount(scene), maximumSceneObjects);
}

TEST_F(Worlds, CopiesTakeThePlaceOfTheirSource) {
    const struct {
        const char* name;
        Operation run;
        int count;
    } cases[] = {
        {"FRACTAL", [](Edit& e) { return GenerateFractal(e, {.depth = 1}); }, 1},
        {"FRACTAL", [](Edit& e) { return GenerateFractal(e, {.depth = 3, .branches = 4}); }, 21},
        {"GRID",
         [](Edit& e) {
             return GenerateGrid(e, {0, 0, 0});
         },
         1},
        {"GRID",
         [](Edit& e) {
             return GenerateGrid(e, {1, 0, 2});
         },
         15},
        {"POPULATED", [](Edit& e) { return GeneratePopulated(e, {.count = 5}); }, 12},
        {"SHAPED", [](Edit& e) { return GenerateShaped(e, {.percent = 0}); }, 4},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.name << " " << c.count);
        MakeCurrent(scene, Sample::ball);
        const float radius = ObjectRadius(Mesh(Sample::ball));
        const Vec3 place = {7, 1, 2};
        PutObject(Mesh(Sample::ball), {place, {}});
        const int before = WorldObjectCount(scene);
        ASSERT_TRUE(IsDone(RunToEnd(edit, c.run)));
        EXPECT_EQ(WorldObjectCount(scene), before - 1 + c.count);
        const Object3D& first = Mesh({false, before - 1});
        EXPECT_EQ(first.name, c.name);
        EXPECT_NEAR(ObjectRadius(first), radius, 0.51f * radius);
        if (c.name == std::string("GRID")) {
            const Object3D& middle = Mesh({false, before - 1 + c.count / 2});
            EXPECT_LT(Vec3Length(PlaceOf(middle).position - place), 0.001f);
        }
        // The next case finds a ball in the first one's place.
        MakeCurrent(scene, {false, before - 1});
        std::swap(Mesh(Sample::ball), Mesh({false, before - 1}));
    }
}

TEST_F(Worlds, SampledCopiesAreTheSelection) {
    bench.shapePath.push_back(bench.shapePath.back() + Vec3{0, -3, 0}); // straight up
    bench.shapePath.push_back(bench.shapePath.back());
    ASSERT_TRUE(IsDone(PlaceSampledCopies(edit, 1)));
    const std::vector<ObjectRef> marked = MarkedObjects(scene);
    ASSERT_EQ(marked.size(), bench.shapePath.size() - 1);
    Vec3 way;
    for (size_t i = 0; i < marked.size(); i++) {
        const Object3D& copy = Mesh(marked[i]);
        EXPECT_EQ(copy.name, "SMAPLE" + std::to_string(addedCount));
        EXPECT_EQ((Vec3{copy.x, copy.y, copy.z}), bench.shapePath[i]);
        // They stand upright and look along the path; where it goes straight up, as the one before.
        const Vec3 next = bench.shapePath[i + 1] - bench.shapePath[i];
        way = next.x != 0 || next.z != 0 ? Vec3{next.x, 0, next.z} : way;
        const Mat4 turn = TurnMatrix(PlaceOf(copy).rotation);
        ExpectNear(Transformed({0, 1, 0}, turn), {0, 1, 0}, 1e-5f);
        ExpectNear(Transformed({0, 0, Vec3Length(way)}, turn), way, 1e-4f);
    }
}

TEST_F(Worlds, PlantsAndLampsBecomeObjects) {
    ASSERT_TRUE(IsDone(AddPlant(edit, {})));
    ASSERT_EQ(scene.vegetals.size(), 1u);
    ASSERT_TRUE(IsDone(ReplaceVegetals(edit, true)));
    EXPECT_TRUE(scene.vegetals.empty());
    const Object3D& plant = Mesh({true, addedCount});
    EXPECT_EQ(plant.name, "VEGETAL");
    EXPECT_NEAR(MaxVertexY(plant), 0, 1); // it grows upwards
    EXPECT_LT(MinVertexY(plant), -5);

    ASSERT_TRUE(IsDone(ReplaceLights(edit)));
    EXPECT_EQ(scene.lightCount, 0);
    EXPECT_EQ(Mesh({true, addedCount + 2}).objectText,
              "INIT : LIGHT CENTER 0.60 0.50 0.40 RANGE 30.00 ATT 0.050 MEDIUMD PENUMBRA2 NOTTHIS");
}
