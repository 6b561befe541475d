#include "engine/scene/projects/closing_blocks.h"

#include <cmath>
#include <utility>

#include "engine/io/delta_blocks.h"
#include "engine/mesh/corner_maps.h"
#include "engine/scene/projects/object_fields_block.h"
#include "engine/scene/projects/settings_blocks.h"
#include "engine/scene/projects/tests/project_fixture.h"
#include "engine/scene/projects/world_object_block.h"
#include "engine/scene/tests/scene_fixture.h"

namespace {

// The tail needs the world objects.
bool CreateWorldObjects(ProjectReader& reader) {
    AddNumberedObjects(*reader.project.scene, 3, 0);
    reader.project.scene->worldObjects[1]->vertices.resize(2);
    return true;
}

void FillScene(SceneRecord& scene) {
    AddNumberedObjects(scene, 3, 0);
    scene.worldObjects[0]->faces.resize(1);
    scene.worldObjects[1]->vertices.resize(2);
    scene.worldObjects[1]->vertices[1].normal = {1, 2, 3};
    scene.worldObjects[1]->vertices[1].weights = {4, std::nanf(""), 6, 7};
    scene.pointCloudSize = 55;
    scene.textureSlots[447].used = true;
    scene.textureSlots[447].averageColor = 0xFF010203;
}

} // namespace

TEST(ClosingBlocks, PackedFiles) {
    SceneRecord scene;
    scene.packedFiles = {{"levels\\données.txt", {1, 2, 3}}, {"empty", {}}};
    scene.packedFiles[0].checksumBeside = 0xFEDCBA98;
    const WrittenBlocks written = WriteBlocksOf(scene, {WritePackedFiles});
    ASSERT_TRUE(written.error.empty()) << written.error;
    ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, {ReadPackedFiles});
    ASSERT_TRUE(reader.error.empty()) << reader.error;
    EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
    ExpectCutsRefused(written, {ReadPackedFiles});

    for (const bool merge : {true, false}) {
        SceneRecord opened;
        PlacePackedFiles(opened, reader.project, {.options = {.merge = merge}});
        ASSERT_EQ(opened.packedFiles.size(), merge ? 0u : 2u);
        if (!merge) {
            EXPECT_EQ(opened.packedFiles[0].path, "levels/données.txt");
            EXPECT_EQ(opened.packedFiles[0].data, scene.packedFiles[0].data);
            EXPECT_EQ(opened.packedFiles[0].checksumBeside, 0xFEDCBA98);
            EXPECT_EQ(opened.packedFiles[1].checksumBeside, std::nullopt);
            EXPECT_EQ(opened.packedFiles[1].path, "empty");
            EXPECT_FALSE(opened.packedFiles[1].fromAnyFolder);
        }
    }
}

TEST(ClosingBlocks, OlderPackedFiles) {
    MemoryWriteStream record;
    WriteString(record, "a.txt");
    WriteInt32(record, 2);
    WriteInt16(record, 0x4241);
    MemoryWriteStreamCompressDefault(record);
    MemoryWriteStream file;
    WriteInt32(file, 666);
    ASSERT_TRUE(AppendStoredBlock(file.bytes, record));
    WriteInt32(file, -1);
    const WrittenBlocks written = {{.packedFilesVersion = 1}, file.bytes, {}};
    const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, {ReadPackedFiles});
    ASSERT_TRUE(reader.error.empty()) << reader.error;
    ASSERT_EQ(reader.project.scene->packedFiles.size(), 1u);
    EXPECT_EQ(reader.project.scene->packedFiles[0].data, (std::vector<uint8_t>{'A', 'B'}));
    EXPECT_TRUE(reader.project.scene->packedFiles[0].fromAnyFolder);
    ExpectCutsRefused(written, {ReadPackedFiles});
}

TEST(ClosingBlocks, Journal) {
    const std::string journal("CUBE\nMOVE\0rest", 14);
    const CompressedBlock packed =
        CompressDelta1Block({reinterpret_cast<const uint8_t*>(journal.data()), journal.size()});
    MemoryWriteStream file;
    WriteInt32(file, static_cast<int64_t>(packed.size));
    WriteInt32(file, static_cast<int64_t>(packed.data.size()));
    WriteBytes(file, packed.data);
    const WrittenBlocks written = {{.legacyBufferPresent = 1}, file.bytes, {}};
    const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, {ReadLegacyBuffer});
    ASSERT_TRUE(reader.error.empty()) << reader.error;
    EXPECT_EQ(reader.project.scene->legacyBuffer, "CUBE\nMOVE");
    ExpectCutsRefused(written, {ReadLegacyBuffer});
}

TEST(ClosingBlocks, ColoursAndPointClouds) {
    SceneRecord scene;
    FillScene(scene);
    const WrittenBlocks written = WriteBlocksOf(scene, {WriteColourTail});
    constexpr size_t coloursSize = 8 + 448 * 4;
    // Older projects end before the tail or before the points; nowhere else.
    for (size_t size = 0; size <= written.bytes.size(); size++) {
        const std::vector<uint8_t> bytes(written.bytes.begin(), written.bytes.begin() + size);
        ProjectReader reader =
            ReadBlocksFrom(written.header, bytes, {CreateWorldObjects, ReadColourTail});
        const bool isWhole = size == written.bytes.size();
        ASSERT_EQ(reader.error.empty(), isWhole || size == 0 || size == coloursSize) << size;
        if (!reader.error.empty()) {
            continue;
        }
        const SceneRecord& read = *reader.project.scene;
        EXPECT_EQ(read.textureSlots[447].averageColor, size > 0 ? 0xFF010203 : 0);
        EXPECT_EQ(read.textureSlots[0].averageColor, size > 0 ? 0xFF707070 : 0);
        const ObjectVertex& point = read.worldObjects[1]->vertices[1];
        EXPECT_EQ(point.normal, isWhole ? (Vec3{1, 2, 3}) : Vec3());
        EXPECT_EQ(point.weights[2], isWhole ? 6 : 0);
        EXPECT_EQ(point.weights[1], 0) << "no number";
        SceneRecord opened;
        opened.pointCloudSize = 77;
        PlaceView(opened, reader.project, {});
        EXPECT_EQ(opened.pointCloudSize, isWhole ? 55 : 77);
    }
}

// Behind the points they had the normals of some objects, which figures have normals for each
// texture, the names of keys, and animations.
TEST(ClosingBlocks, ListsOfOlderProjects) {
    SceneRecord scene;
    FillScene(scene);
    WrittenBlocks written = WriteBlocksOf(scene, {WriteColourTail});
    MemoryWriteStream lists;
    for (const int value : {2026, 1}) {
        WriteInt32(lists, value);
    }
    for (int i = 0; i < 4; i++) { // two of the vertices, and two of the key
        WriteVec3(lists, {0.6f, 0.8f, 0});
    }
    for (const int value : {-1, 2027, 0, -1, 2028, 1}) {
        WriteInt32(lists, value);
    }
    WriteString(lists, "smile");
    for (const int value : {-1, 2029, 0, 1}) {
        WriteInt32(lists, value);
    }
    WriteString(lists, "walk");
    for (const int value : {4, 9}) {
        WriteInt32(lists, value);
    }
    WriteFloat(lists, 3.6f);
    WriteInt32(lists, -1);
    written.bytes.insert(written.bytes.end(), lists.bytes.begin(), lists.bytes.end());

    const auto addParts = [](ProjectReader& reader) {
        SceneRecord& read = *reader.project.scene;
        read.worldSkeletons[0] = std::make_unique<Skeleton>();
        read.worldObjects[1]->keys = {{{}, std::vector<KeyVertex>(2)}};
        return true;
    };
    const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes,
                                                {CreateWorldObjects, addParts, ReadColourTail});
    ASSERT_TRUE(reader.error.empty()) << reader.error;
    const SceneRecord& read = *reader.project.scene;
    EXPECT_EQ(read.worldObjects[1]->keys[0].vertices[1].normal, (Vec3{0.6f, 0.8f, 0}));
    EXPECT_EQ(read.worldObjects[1]->keys[0].name, "smile");
    EXPECT_TRUE(read.worldStates[0].textureGroupNormals);
    EXPECT_EQ(read.worldSkeletons[0]->takes, (std::vector<AnimationTake>{{"walk", 4, 9, 3.6f}}));

    written.bytes.resize(written.bytes.size() - 4);
    EXPECT_FALSE(ReadBlocksFrom(written.header, written.bytes,
                                {CreateWorldObjects, addParts, ReadColourTail})
                     .error.empty());
}

// Mapped objects have seams, which don't show before they are saved, nor afterwards.
TEST(ClosingBlocks, SeamsStaySmooth) {
    SceneRecord scene;
    auto ring = std::make_unique<Object3D>();
    CreateTorusMesh(*ring, 3, 1, 9);
    CopyVertexMapsToFaces(*ring);
    ring->faces[5].map = {Vec2{5, 5}, Vec2{6, 5}, Vec2{5, 6}};
    ShareVerticesByFaceMaps(*ring);
    AddWorldObject(scene, std::move(ring));
    // Models may bring normals that are none.
    const Vec3 computed = std::exchange(scene.worldObjects[0]->vertices[20].normal, {NAN, 0, 0});
    const WrittenBlocks written = WriteBlocksOf(scene, {WriteWorldObjects, WriteFieldsOfObjects});
    const ProjectReader reader =
        ReadBlocksFrom(written.header, written.bytes, {ReadWorldObjects, ReadFieldsOfObjects});
    ASSERT_TRUE(reader.error.empty()) << reader.error;
    const std::vector<ObjectVertex>& read = reader.project.scene->worldObjects[0]->vertices;
    const std::vector<ObjectVertex>& stored = scene.worldObjects[0]->vertices;
    ASSERT_EQ(read.size(), stored.size());
    scene.worldObjects[0]->vertices[20].normal = computed;
    for (size_t i = 0; i < read.size(); i++) {
        EXPECT_LT(Vec3Length(read[i].normal - stored[i].normal), 0.001f) << i;
    }
}

// While a script's skeleton poses a figure, the weights that fit its own one are stored.
TEST(ClosingBlocks, WeightsFromBeforeTheGame) {
    SceneRecord scene;
    auto figure = std::make_unique<Object3D>();
    CreateBoxMesh(*figure, 1, 1, 1);
    figure->faces.clear();
    figure->vertices[5].normal = {0.6f, 0.8f, 0};
    figure->vertices[5].weights = {0.25f, 0.75f, 0, 0};
    AddWorldObject(scene, std::move(figure), std::make_unique<Skeleton>());
    SaveWorldStartTransforms(scene);
    ReplaceWorldSkeleton(scene, 0, std::make_unique<Skeleton>());
    scene.worldObjects[0]->vertices[5].weights = {1, 0, 0, 0};
    const WrittenBlocks written = WriteBlocksOf(scene, {WriteWorldObjects, WriteColourTail});
    const ProjectReader reader =
        ReadBlocksFrom(written.header, written.bytes, {ReadWorldObjects, ReadColourTail});
    ASSERT_TRUE(reader.error.empty()) << reader.error;
    const ObjectVertex& read = reader.project.scene->worldObjects[0]->vertices[5];
    EXPECT_EQ(read.normal, (Vec3{0.6f, 0.8f, 0}));
    EXPECT_EQ(read.weights[0], 0.25f);
}

// Nobody computes normals for the keys of points, and older projects have none.
TEST(ClosingBlocks, PointsWithKeysKeepTheirNormals) {
    SceneRecord scene;
    FillScene(scene);
    const WrittenBlocks written = WriteBlocksOf(scene, {WriteColourTail});
    const auto addKeys = [](ProjectReader& reader) {
        reader.project.scene->worldObjects[1]->keys = {{{}, std::vector<KeyVertex>(2)}};
        return true;
    };
    const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes,
                                                {CreateWorldObjects, addKeys, ReadColourTail});
    ASSERT_TRUE(reader.error.empty()) << reader.error;
    EXPECT_EQ(reader.project.scene->worldObjects[1]->vertices[1].normal, (Vec3{1, 2, 3}));
}

// A bank of textures has no world objects, so it has no points of them either.
TEST(ClosingBlocks, TailOfTextureBanks) {
    SceneRecord scene;
    FillScene(scene);
    const WrittenBlocks written = WriteBlocksOf(scene, {WriteColourTail}, {.textureBank = true});
    const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, {ReadColourTail});
    EXPECT_TRUE(reader.error.empty()) << reader.error;
    EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
    // Older banks name points all the same.
    const WrittenBlocks older = WriteBlocksOf(scene, {WriteColourTail});
    EXPECT_EQ(ReadBlocksFrom(written.header, older.bytes, {ReadColourTail}).error, "");
}
