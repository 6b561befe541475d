#include "engine/scene/projects/settings_blocks.h"

#include "engine/scene/projects/tests/project_fixture.h"
#include "engine/scene/tests/scene_fixture.h"
#include "engine/scene/vegetation_object.h"

namespace {

constexpr std::initializer_list<ReadBlockFunction> readBlocks = {ReadSettings, ReadView,
                                                                 ReadVegetals};

void AddPlant(SceneRecord& scene, const VegetationObject& plant) {
    scene.vegetals.push_back(
        {std::make_shared<VegetationObject>(plant), std::make_shared<VegetationObject>(plant)});
}

VegetationObject SmallTree(float height) {
    VegetationObject plant;
    plant.params.height = height;
    plant.params.textures = {1, 2, 3, 4, 5};
    plant.params.bumpTextures = {6, 7, 8, 9, noTexture};
    return plant;
}

void FillScene(SceneRecord& scene) {
    AddNumberedObjects(scene, 3, 4);
    scene.editTargetAdded = true;
    scene.selectedObjectIndex = {3, 1};
    scene.superRender = true;
    scene.toolMode = 12;
    scene.faceSelectMode = true;
    scene.orbitAngles = {100, -200, 30.5f};
    scene.staticFrames = 1;
    scene.groupSelections = {{{3, true}, {2, false}, {3, false}, {-1, true}}}; // one doesn't exist
    scene.partitionCells = {1, 2, 3, 4};
    scene.currentGroup = 2;
    scene.metaballSettings = {9, 50};
    scene.ambient = {0.1f, 0.2f, 0.3f, 0.4f};
    scene.ambient2 = {0.5f, 0.6f, 0.7f, 0.8f};
    scene.lightColor = {0.9f, 0.8f, 0.7f};
    scene.viewValues = {1, 2, 3, 0xFFFFFFFF};
    scene.lightDirection = {0, 1, 0};
    scene.multiFactor = 2;
    scene.shadowPenumbra = 3;
    scene.multiMode = 4;
}

} // namespace

TEST(SettingsBlocks, RoundTrip) {
    SceneRecord scene;
    FillScene(scene);
    VegetationObject plant = SmallTree(2);
    plant.params = {.depth = 4,
                    .height = 1.5f,
                    .scale = 2,
                    .strength = 3,
                    .leaf = 4,
                    .sizeLeaf = 5,
                    .lod = 6,
                    .distort = 7,
                    .noding = 8,
                    .leafLevel = 2,
                    .twirl = 9,
                    .size = 10,
                    .further = {11, 12, 13, 14, 15, 16},
                    .textures = {1, 2, 3, 4, 5},
                    .bumpTextures = {6, 7, 8, 9, 10}};
    plant.position = {1, 2, 3};
    plant.windMode = 1;
    AddPlant(scene, plant);

    const WrittenBlocks written = WriteBlocksOf(scene, {WriteSettings, WriteView, WriteVegetals});
    ASSERT_TRUE(written.error.empty()) << written.error;
    ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readBlocks);
    ASSERT_TRUE(reader.error.empty()) << reader.error;
    EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
    AddNumberedObjects(*reader.project.scene, 3, 4);
    SceneRecord opened;
    PlaceSettings(opened, reader.project, {});
    PlaceView(opened, reader.project, {});
    PlaceVegetals(opened, reader.project, {});

    EXPECT_EQ(opened.groupSelections[2].object, -1);
    opened.groupSelections[2].object = 3;
    // What is stored again is the same, so all of it was read.
    EXPECT_EQ(WriteBlocksOf(opened, {WriteSettings, WriteView, WriteVegetals}).bytes,
              written.bytes);
    EXPECT_EQ(opened.orbitAngles.distance, 30.5f);
    EXPECT_EQ(opened.ambient2, scene.ambient2);
    EXPECT_EQ(opened.multiMode, 4);
    ASSERT_EQ(opened.vegetals.size(), 1u);
    EXPECT_EQ(opened.vegetals[0].traced->params.leafLevel, 2);
    EXPECT_EQ(opened.vegetals[0].displayed->params.twirl, 9);
    EXPECT_EQ(opened.vegetals[0].displayed->levelBumpTextures[4], 10);
    ExpectCutsRefused(written, readBlocks);
}

// Merges and some flags leave the light of the scene as it is.
TEST(SettingsBlocks, WhatTheSceneKeeps) {
    SceneRecord source;
    FillScene(source);
    const WrittenBlocks written = WriteBlocksOf(source, {WriteSettings, WriteView});
    struct Case {
        ProjectLoadOptions options;
        bool colours, direction, others;
    };
    for (const Case& c : {Case{{}, true, true, true},
                          {{.flags = keepSceneColours}, false, true, true},
                          {{.flags = keepLightDirection}, true, false, true},
                          {{.merge = true}, false, false, false}}) {
        ProjectReader reader =
            ReadBlocksFrom(written.header, written.bytes, {ReadSettings, ReadView});
        SceneRecord scene;
        PlaceSettings(scene, reader.project, {.options = c.options});
        PlaceView(scene, reader.project, {.options = c.options});
        EXPECT_EQ(scene.ambient == source.ambient, c.colours);
        EXPECT_EQ(scene.lightColor == source.lightColor, c.colours);
        EXPECT_EQ(scene.lightDirection == source.lightDirection, c.direction);
        EXPECT_EQ(scene.multiFactor == source.multiFactor, c.others);
        EXPECT_EQ(scene.currentGroup == source.currentGroup, c.others);
    }
    // The oldest projects have no groups: those of the project before are gone.
    SceneRecord scene;
    scene.currentGroup = 2;
    Project oldest;
    PlaceSettings(scene, oldest, {});
    EXPECT_EQ(scene.currentGroup, 0);
}

// Nobody has measured added objects yet.
TEST(SettingsBlocks, OnlySmallObjectsAreSeenFromNearby) {
    for (const bool isAdded : {false, true}) {
        struct Case {
            float radius, saved, opened;
        };
        for (const auto& [radius, saved, opened] :
             {Case{0.01f, 0.04f, 0.04f}, {0.4f, 0.6f, 0.6f}, {0.7f, 0.8f, 0.8f}, {0.7f, 0.6f, 5}}) {
            Project project;
            project.header.settingsVersion = 4;
            project.storedSettings.distance = true;
            SceneRecord& read = *project.scene;
            AddNumberedObjects(read, 1, 1);
            Object3D& object = *(isAdded ? read.addedObjects : read.worldObjects)[0];
            object.vertices.resize(1);
            object.vertices[0].x = radius;
            read.editTargetAdded = isAdded;
            read.selectedObjectIndex[0] = 0;
            read.orbitAngles.distance = saved;
            SceneRecord scene;
            PlaceSettings(scene, project, {});
            EXPECT_EQ(scene.orbitAngles.distance, opened);
        }
    }
}

TEST(SettingsBlocks, OlderSettings) {
    constexpr size_t storedSizes[] = {0, 64, 84, 92}; // by version
    for (int version = 1; version <= 3; version++) {
        for (const int mark : {0, 0xFF}) { // left out
            SceneRecord source;
            FillScene(source);
            source.orbitAngles.distance = 0.5f;
            std::vector<uint8_t> bytes = WriteBlocksOf(source, {WriteSettings}).bytes;
            bytes.resize(storedSizes[version]);
            for (const int place : {20, 25, 30}) {
                bytes[place] = static_cast<uint8_t>(mark);
            }
            bytes[35] = mark == 0 ? 1 : 0;

            ProjectReader reader =
                ReadBlocksFrom({.settingsVersion = version}, bytes, {ReadSettings});
            ASSERT_TRUE(reader.error.empty()) << reader.error;
            EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
            AddNumberedObjects(*reader.project.scene, 3, 4);
            SceneRecord scene;
            scene.orbitAngles = {1, 2, 40};
            PlaceSettings(scene, reader.project, {});
            EXPECT_FALSE(scene.projectVersion4);
            EXPECT_EQ(scene.orbitAngles.yaw, mark == 0 ? 100 : 1);
            EXPECT_EQ(scene.orbitAngles.pitch, mark == 0 ? -200 : 2);
            EXPECT_EQ(scene.orbitAngles.distance, mark == 0 ? 5 : 40);
            EXPECT_EQ(scene.staticFrames, mark == 0 ? 1 : 0);
            EXPECT_EQ(scene.groupSelections[1].object, version == 1 ? 3 : 2);
            EXPECT_EQ(scene.groupSelections[1].isAdded, version == 1);
            EXPECT_EQ(scene.partitionCells[0], version == 1 ? 15 : 1);
            EXPECT_EQ(scene.metaballSettings[0], version < 3 ? 7 : 9);
        }
    }
}

TEST(SettingsBlocks, OlderViews) {
    SceneRecord source;
    FillScene(source);
    std::vector<uint8_t> bytes = WriteBlocksOf(source, {WriteView}).bytes;
    bytes.resize(bytes.size() - 12);
    for (int version = 2; version >= 1; version--) {
        const ProjectReader reader = ReadBlocksFrom({.viewVersion = version}, bytes, {ReadView});
        EXPECT_TRUE(reader.error.empty()) << reader.error;
        EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
        const SceneRecord& scene = *reader.project.scene;
        EXPECT_EQ(scene.ambient2, version == 1 ? source.ambient : source.ambient2);
        EXPECT_EQ(scene.lightColor, source.lightColor);
        EXPECT_EQ(scene.shadowPenumbra, 10);
        bytes.erase(bytes.begin() + 16, bytes.begin() + 32); // the second ambient light
    }
}

TEST(SettingsBlocks, OlderPlants) {
    for (const int version : {1, 2}) {
        for (const int depth : {4, maximumVegetationLevels, -1}) {
            MemoryWriteStream block;
            WriteInt32(block, 1);
            WriteInt32(block, depth);
            for (int i = 1; i <= 9; i++) {
                WriteFloat(block, static_cast<float>(i));
            }
            for (int i = 18; i <= 27; i++) {
                WriteInt32(block, i);
            }
            WriteVec3(block, {1, 2, 3});
            if (version == 2) {
                WriteInt32(block, 1);
            }
            MemoryWriteStreamCompress(block);
            std::vector<uint8_t> bytes;
            ASSERT_TRUE(AppendStoredBlock(bytes, block));
            const ProjectReader reader =
                ReadBlocksFrom({.vegetalsVersion = version}, bytes, {ReadVegetals});
            EXPECT_EQ(reader.error.empty(), depth == 4);
            if (depth == 4) {
                const VegetationObject& plant = *reader.project.scene->vegetals[0].displayed;
                EXPECT_EQ(plant.params.leafLevel, 4);
                EXPECT_EQ(plant.params.size, 9);
                EXPECT_EQ(plant.params.bumpTextures[4], 27);
                EXPECT_EQ(plant.position.z, 3);
                EXPECT_EQ(plant.windMode, version - 1);
            }
        }
    }
}

// Plants of the same shape share the meshes of one of them, also of one that was there before. They
// keep their own textures for the next save.
TEST(SettingsBlocks, MergedPlants) {
    SceneRecord scene;
    AddPlant(scene, SmallTree(1));
    scene.vegetals[0].displayed->levelMeshes[0] = std::make_shared<Object3D>();
    Project project;
    for (const float height : {2.0f, 1.0f, 2.0f}) {
        AddPlant(*project.scene, SmallTree(height));
    }
    PlaceVegetals(scene, project, {.textures = 100, .options = {.merge = true}});
    ASSERT_EQ(scene.vegetals.size(), 4u);
    EXPECT_FALSE(scene.vegetals[1].displayed->shared);
    EXPECT_EQ(scene.vegetals[1].displayed->levelTextures[0], 101);
    EXPECT_EQ(scene.vegetals[1].displayed->params.bumpTextures[4], noTexture);
    EXPECT_TRUE(scene.vegetals[2].displayed->shared);
    EXPECT_EQ(scene.vegetals[2].displayed->levelMeshes[0],
              scene.vegetals[0].displayed->levelMeshes[0]);
    EXPECT_EQ(scene.vegetals[2].displayed->params.textures[0], 101);
    EXPECT_TRUE(scene.vegetals[3].traced->shared);

    Project secondary;
    AddPlant(*secondary.scene, SmallTree(1));
    PlaceVegetals(scene, secondary, {.options = {.flags = loadSecondaryScene}});
    EXPECT_EQ(scene.vegetals.size(), 4u);
}
