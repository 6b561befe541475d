#include "engine/scene/projects/object_extras_blocks.h"

#include <cmath>

#include "engine/animation/skeleton_storage.h"
#include "engine/render/render_device.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/projects/added_object_block.h"
#include "engine/scene/projects/tests/project_fixture.h"
#include "engine/scene/projects/world_object_block.h"
#include "engine/scene/tests/scene_fixture.h"
#include "engine/shapes/primitives.h"

namespace {

constexpr std::initializer_list<WriteBlockFunction> writeAll = {
    WriteWorldObjects, WriteAddedObjects, WriteTagTable,   WriteLights,     WriteSkeletons,
    WriteBoneLists,    WriteVertexKeys,   WriteLodObjects, WriteBoneWeights};
constexpr std::initializer_list<ReadBlockFunction> readAll = {
    ReadWorldObjects, ReadAddedObjects, ReadTagTable,   ReadLights,     ReadSkeletons,
    ReadBoneLists,    ReadVertexKeys,   ReadLodObjects, ReadBoneWeights};

std::unique_ptr<Skeleton> MakeChain(int count) {
    auto chain = std::make_unique<Skeleton>();
    for (int i = 0; i < count; i++) {
        InitBone(*chain, i - 1, i).pivot.y = static_cast<float>(i);
        if (i > 0) {
            AddChildBone(chain->bones[i - 1], i);
        }
    }
    chain->root = 0;
    return chain;
}

std::unique_ptr<Object3D> MakeBox() {
    auto box = std::make_unique<Object3D>();
    CreateBoxMesh(*box, 1, 2, 3);
    return box;
}

// A figure, one with too many bones, one with a list of bones, one with keys, and two added
// objects.
void FillScene(SceneRecord& scene) {
    AddWorldObject(scene, MakeBox(), MakeChain(3));
    AddWorldObject(scene, MakeBox(), MakeChain(193));
    AddWorldObject(scene, MakeBox());
    AddWorldObject(scene, MakeBox());
    scene.worldStates[0].envMappingFactor = 5;
    scene.worldStates[0].secondTexture = 6;
    scene.worldStates[2].boneList = MakeChain(4);
    for (const int i : {0, 2}) {
        for (ObjectVertex& vertex : scene.worldObjects[i]->vertices) {
            vertex.bones = {2, 1, 0, 3};
            vertex.weights = {0.5f, 0.25f, 0.125f, 0};
        }
    }
    Object3D& keyed = *scene.worldObjects[3];
    for (int i = 0; i < 3; i++) {
        for (const ObjectVertex& vertex : keyed.vertices) {
            const Vec3 position = Position(vertex);
            keyed.keys.resize(i + 1);
            // The last one is turned inside out.
            keyed.keys[i].vertices.push_back(
                {i == 2 ? position * -1.0f : position * (2.0f + i), {}});
        }
    }
    for (int i = 0; i < 2; i++) {
        AddAddedObject(scene, MakeBox());
        Object3D& object = *scene.addedObjects[i];
        object.envMapped = i == 0;
        object.lod = MakeBox();
        for (ObjectFace& face : object.lod->faces) {
            face.nt = 7;
            face.nt2 = 8;
            face.ref = 2;
        }
        scene.addedStates[i].scriptTag = static_cast<uint8_t>(200 + i);
    }
    scene.lightCount = 4;
    for (int i = 0; i < 4; i++) {
        static_cast<KeptLight&>(scene.lights[i]) = {.fixed = {.position = {1, 2, 3},
                                                              .color = {4, 5, 6},
                                                              .attenuation = 7,
                                                              .range = 8,
                                                              .active = i % 2 == 1,
                                                              .shadowSetting = i / 2},
                                                    .interiorPenumbra = 9,
                                                    .shadowMapClass = 2};
    }
}

void ExpectSame(const SceneRecord& read, const SceneRecord& stored) {
    ASSERT_NE(read.worldSkeletons[0], nullptr);
    EXPECT_EQ(read.worldSkeletons[0]->bones[2].pivot.y, 2);
    EXPECT_EQ(read.worldStates[0].envMappingFactor, 5);
    EXPECT_EQ(read.worldStates[0].secondTexture, 6);
    EXPECT_EQ(read.worldSkeletons[1], nullptr);
    ASSERT_NE(read.worldStates[2].boneList, nullptr);
    EXPECT_EQ(read.worldStates[2].boneList->bones[3].pivot.y, 3);
    EXPECT_EQ(read.worldStates[2].boneList->bones[1].children, std::vector<int>{2});
    for (const int i : {0, 2}) {
        EXPECT_EQ(read.worldObjects[i]->vertices[5].bones,
                  stored.worldObjects[i]->vertices[5].bones);
        EXPECT_EQ(read.worldObjects[i]->vertices[5].weights,
                  stored.worldObjects[i]->vertices[5].weights);
    }

    const Object3D& keyed = *read.worldObjects[3];
    ASSERT_EQ(KeyCount(keyed), 3);
    for (int v = 0; v < VertexCount(keyed); v++) {
        EXPECT_EQ(Position(keyed.vertices[v]),
                  stored.worldObjects[3]->keys[0].vertices[v].position);
        EXPECT_EQ(keyed.keys[1].vertices[v].normal, keyed.vertices[v].normal);
        EXPECT_GT(Vec3Length(keyed.vertices[v].normal), 0.9f);
    }

    for (int i = 0; i < 2; i++) {
        const Object3D* lod = read.addedObjects[i]->lod.get();
        ASSERT_NE(lod, nullptr);
        const ObjectFace& face = lod->faces.back();
        EXPECT_EQ(Position(lod->vertices[3]), Position(stored.addedObjects[i]->lod->vertices[3]));
        EXPECT_TRUE(face.nt == 7 && face.nt2 == (i == 0 ? 8 : 0) && face.ref == 2);
        EXPECT_EQ(read.addedStates[i].scriptTag, 200 + i);
    }
    ASSERT_EQ(read.lightCount, 4);
    for (int i = 0; i < 4; i++) {
        const SceneLight& light = read.lights[i];
        EXPECT_EQ(light.fixed.position, (Vec3{1, 2, 3}));
        EXPECT_EQ(light.fixed.color, (Vec3{4, 5, 6}));
        EXPECT_EQ(light.fixed.attenuation, 7);
        EXPECT_EQ(light.fixed.range, 8);
        EXPECT_EQ(light.fixed.active, i % 2 == 1);
        EXPECT_EQ(light.fixed.shadowSetting, i / 2);
        EXPECT_EQ(light.interiorPenumbra, 9);
        EXPECT_EQ(light.shadowMapClass, 2);
    }
}

} // namespace

TEST(ObjectExtrasBlocks, RoundTripInBothForms) {
    SceneRecord scene;
    FillScene(scene);
    for (const bool older : {false, true}) {
        const WrittenBlocks written = WriteBlocksOf(scene, writeAll, {.olderObjectForms = older});
        ASSERT_EQ(written.error, "");
        const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readAll);
        ASSERT_EQ(reader.error, "");
        EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
        ExpectSame(*reader.project.scene, scene);
        ExpectCutsRefused(written, readAll);
    }
}

// While a script's skeleton poses a figure, its own one is stored, and the bones that fit it.
TEST(ObjectExtrasBlocks, BonesFromBeforeTheGame) {
    SceneRecord scene;
    FillScene(scene);
    SaveWorldStartTransforms(scene);
    ReplaceWorldSkeleton(scene, 0, MakeChain(9));
    scene.worldObjects[0]->vertices[5].bones = {8, 8, 8, 8};
    const WrittenBlocks written = WriteBlocksOf(scene, writeAll);
    const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readAll);
    ASSERT_EQ(reader.error, "");
    EXPECT_EQ(CountBones(*reader.project.scene->worldSkeletons[0]), 3);
    EXPECT_EQ(reader.project.scene->worldObjects[0]->vertices[5].bones[0], 2);
}

TEST(ObjectExtrasBlocks, OlderLights) {
    struct Case {
        int version;
        int further; // fields behind the range
        float range, penumbra;
        bool active;
        int shadowMapClass;
    };
    for (const Case& c : {Case{1, 0, 12, 0.042f, true, 1},
                          {2, 0, 8, 0.042f, true, 1},
                          {3, 1, 8, 0.042f, false, 1},
                          {4, 2, 8, 0.5f, false, 1},
                          {5, 3, 8, 0.5f, false, 0},
                          {6, 1, 8, 0.042f, false, 1}}) {
        MemoryWriteStream stream;
        WriteInt32(stream, 1);
        for (int i = 1; i <= 8; i++) {
            WriteFloat(stream, static_cast<float>(i));
        }
        for (int i = 0; i < c.further; i++) {
            i == 1 ? WriteFloat(stream, 0.5f) : WriteInt32(stream, 0);
        }
        const ProjectReader reader =
            ReadBlocksFrom({.lightsVersion = c.version}, stream.bytes, {ReadLights});
        ASSERT_EQ(reader.error, "") << c.version;
        EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file)) << c.version;
        const SceneLight& light = reader.project.scene->lights[0];
        EXPECT_EQ(light.fixed.range, c.range) << c.version;
        EXPECT_EQ(light.fixed.active, c.active) << c.version;
        EXPECT_EQ(light.interiorPenumbra, c.penumbra) << c.version;
        EXPECT_EQ(light.shadowMapClass, c.shadowMapClass) << c.version;
    }
}

TEST(ObjectExtrasBlocks, LampsHaveNoNumbersThatAreNone) {
    MemoryWriteStream stream;
    WriteInt32(stream, 1);
    for (int i = 0; i < 8; i++) {
        WriteFloat(stream, i % 2 == 0 ? NAN : INFINITY);
    }
    const ProjectReader reader = ReadBlocksFrom({.lightsVersion = 2}, stream.bytes, {ReadLights});
    ASSERT_EQ(reader.error, "");
    const DeviceLight& light = reader.project.scene->lights[0].fixed;
    EXPECT_EQ(light.position, Vec3());
    EXPECT_EQ(light.color, Vec3());
    EXPECT_EQ(light.attenuation, 0);
    EXPECT_EQ(light.range, 0);
}

TEST(ObjectExtrasBlocks, OlderSkeletons) {
    // A skeleton without bones of the oldest form, of an object that exists and one that doesn't.
    MemoryWriteStream stream;
    for (const int object : {1, 50}) {
        WriteInt32(stream, object);
        stream.bytes.resize(stream.bytes.size() + 32);
    }
    WriteInt32(stream, -1);
    ProjectReader reader = {.file = {.data = stream.bytes}};
    reader.project.header.skeletonsVersion = 1;
    AddNumberedObjects(*reader.project.scene, 2, 0);
    EXPECT_TRUE(ReadSkeletons(reader)) << reader.error;
    EXPECT_NE(reader.project.scene->worldSkeletons[1], nullptr);
    EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
}

// Numbers of bones have eight bits; old files have them four times as large.
TEST(ObjectExtrasBlocks, NumbersOfBones) {
    for (const auto& [version, stored, read] : {std::tuple{2, 300, 44}, {1, 12, 3}}) {
        MemoryWriteStream block;
        WriteInt32(block, 0);
        WriteInt32(block, 1);
        for (int i = 0; i < 4; i++) {
            WriteInt32(block, stored);
        }
        for (int i = 0; i < 4; i++) {
            WriteFloat(block, 0);
        }
        WriteInt32(block, -1);
        MemoryWriteStreamCompress(block);
        std::vector<uint8_t> file;
        ASSERT_TRUE(AppendStoredBlock(file, block));
        ProjectReader reader = {.file = {.data = file}};
        reader.project.header.extrasVersion = version;
        reader.project.header.worldObjectsVersion = 2;
        AddNumberedObjects(*reader.project.scene, 1, 0);
        reader.project.scene->worldObjects[0]->vertices.resize(1);
        ASSERT_TRUE(ReadBoneWeights(reader)) << reader.error;
        EXPECT_EQ(reader.project.scene->worldObjects[0]->vertices[0].bones[3], read);
    }
}

// Counts and numbers that would reach past tables.
TEST(ObjectExtrasBlocks, DamagedNumbers) {
    struct Case {
        const char* name;
        ReadBlockFunction read;
        std::vector<int> numbers;
        bool isRead;
    };
    for (const Case& c : {Case{"lights", ReadLights, {1024}, false},
                          {"fewer lights than none", ReadLights, {-1}, false},
                          {"no bones", ReadBoneLists, {0, 0x70000, -1}, true},
                          {"bones", ReadBoneLists, {0, 257}, false},
                          {"children", ReadBoneLists, {0, 1, 0, 0, 0, 100000}, false},
                          {"child", ReadBoneLists, {0, 1, 0, 0, 0, 2, 5, -7, -1}, true},
                          {"object", ReadBoneLists, {9000, 1, 0, 0, 0, 0, -1}, true}}) {
        ProjectReader reader;
        reader.project.header.lightsVersion = 5;
        reader.project.header.boneLinksVersion = 1;
        AddNumberedObjects(*reader.project.scene, 1, 0);
        MemoryWriteStream stream;
        for (const int number : c.numbers) {
            WriteInt32(stream, number);
        }
        stream.bytes.resize(stream.bytes.size() + (c.isRead ? 0 : 100000));
        reader.file.data = stream.bytes;
        EXPECT_EQ(c.read(reader), c.isRead) << c.name << ": " << reader.error;
    }
}

TEST(ObjectExtrasBlocks, LightsJoinThoseOfTheDevice) {
    struct Case {
        unsigned flags;
        int inScene, onDevice;
    };
    for (const Case& c : {Case{0, 5, 5}, {loadPreview, 1, 1}, {loadSecondaryScene, 5, 1}}) {
        RenderDevice device;
        SceneRecord scene;
        scene.device = &device;
        scene.lightCount = device.lightCount = 1;
        scene.isSecondaryScene = c.flags == loadSecondaryScene;
        Project project;
        FillScene(*project.scene);
        PlaceLights(scene, project, {.lights = 1, .options = {.flags = c.flags, .merge = true}});
        EXPECT_EQ(scene.lightCount, c.inScene);
        EXPECT_EQ(device.lightCount, c.onDevice);
        EXPECT_FALSE(device.lights[1].active);
        EXPECT_EQ(device.lights[2].active, c.onDevice == 5);
        EXPECT_EQ(device.lights[2].range, c.onDevice == 5 ? 8 : 0);
    }
}
