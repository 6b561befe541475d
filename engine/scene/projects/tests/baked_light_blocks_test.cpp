#include "engine/scene/projects/baked_light_blocks.h"

#include "engine/io/delta_blocks.h"
#include "engine/render/render_device.h"
#include "engine/scene/lightmap_textures.h"
#include "engine/scene/projects/tests/project_fixture.h"
#include "engine/scene/projects/world_object_block.h"
#include "engine/scene/tests/scene_fixture.h"
#include "platform/gpu/recording_gpu.h"

namespace {

constexpr std::initializer_list<WriteBlockFunction> writeBlocks = {WriteWorldPrecalc,
                                                                   WriteLightmaps};
constexpr std::initializer_list<ReadBlockFunction> readBlocks = {ReadWorldPrecalc, ReadLightmaps};

constexpr int tileCount = 20;

// A lit object and an unlit one, which has bones.
void FillScene(SceneRecord& scene) {
    for (int i = 0; i < 2; i++) {
        const int object = AddBox(scene, {}, {4, 4, 4});
        scene.worldObjects[object]->vertices[0].bones = {65535, 65535, 65535, 65535};
    }
    scene.worldObjects[1]->name = "The UNDERWATER ground";
    WorldObjectState& state = scene.worldStates[0];
    state.precalculated = DuplicateObject3D(*scene.worldObjects[0]);
    for (ObjectVertex& vertex : state.precalculated->vertices) {
        SetSecondMap(vertex, {vertex.u / 2, vertex.v});
    }
    const auto& faces = state.precalculated->faces;
    for (size_t i = 0; i < faces.size(); i++) {
        ObjectFace& face = state.precalculated->faces[i];
        face.nt = 1023;
        face.tag = 7;
        face.ref = 3;
        face.cell = 4;
        face.index = static_cast<int>(i) + 7;
        face.index2 = 8;
    }
    state.precalculated->faces[0].index = -1;
}

ProjectLightmaps MakeLightmaps(int count) {
    ProjectLightmaps lightmaps{.tileSize = 8, .tiles = {}};
    for (int i = 0; i < count; i++) {
        const int cells = i % 3 == 0 ? 4 : i % 3;
        StoredLightmap& tile = lightmaps.tiles.emplace_back();
        tile.cells = cells;
        for (int j = 0; j < cells * cells * 4 * 3; j++) {
            tile.pixels.push_back(static_cast<uint8_t>(i + j));
        }
    }
    return lightmaps;
}

} // namespace

TEST(BakedLightBlocks, RoundTripInEachForm) {
    SceneRecord scene;
    FillScene(scene);
    const ProjectLightmaps lightmaps = MakeLightmaps(tileCount);
    for (const ProjectSaveOptions& options :
         {ProjectSaveOptions{}, ProjectSaveOptions{.packedLightmaps = true},
          ProjectSaveOptions{.quantised16 = true},
          ProjectSaveOptions{.quantised32 = true, .olderObjectForms = true}}) {
        const WrittenBlocks written = WriteBlocksOf(scene, writeBlocks, options, lightmaps);
        EXPECT_EQ(written.error, "");
        const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readBlocks);
        ASSERT_EQ(reader.error, "");
        EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
        const Project& project = reader.project;
        ASSERT_EQ(project.precalculated.size(), 2u);
        const Object3D& stored = *scene.worldStates[0].precalculated;
        const Object3D& copy = *project.precalculated[0];
        ASSERT_EQ(copy.vertices.size(), stored.vertices.size());
        for (size_t i = 0; i < copy.vertices.size(); i++) {
            EXPECT_EQ(Vec3Length(Position(copy.vertices[i]) - Position(stored.vertices[i])), 0);
            EXPECT_EQ(SecondMap(copy.vertices[i]).x, SecondMap(stored.vertices[i]).x);
            EXPECT_EQ(VertexColour(copy.vertices[i]).x, 1);
        }
        ASSERT_EQ(copy.faces.size(), stored.faces.size());
        for (size_t i = 0; i < copy.faces.size(); i++) {
            const ObjectFace& face = copy.faces[i];
            EXPECT_TRUE(face.n2 == stored.faces[i].n2 && face.nt == 1023 && face.tag == 7 &&
                        face.ref == 3 && face.cell == 4);
            EXPECT_EQ(face.index, stored.faces[i].index);
            EXPECT_EQ(face.index2, 8);
        }
        EXPECT_EQ(project.precalculated[1]->faces[0].index, 0);
        EXPECT_EQ(SecondMap(project.precalculated[1]->vertices[0]).x, 0);

        ASSERT_EQ(project.lightmaps.tiles.size(), lightmaps.tiles.size());
        EXPECT_EQ(project.lightmaps.tileSize, 8);
        for (int i = 0; i < tileCount; i++) {
            EXPECT_EQ(project.lightmaps.tiles[i].cells, lightmaps.tiles[i].cells);
            EXPECT_EQ(project.lightmaps.tiles[i].pixels, lightmaps.tiles[i].pixels);
        }
        ExpectCutsRefused(written, readBlocks);
    }
}

// As baked copies of smooth objects are stored; else it would be drawn inside out.
TEST(BakedLightBlocks, SmoothObjectsWithoutBakedLightAreTurnedRound) {
    SceneRecord scene;
    FillScene(scene);
    for (const int status : {0, exterior}) {
        scene.worldObjects[1]->status = status;
        const WrittenBlocks written = WriteBlocksOf(scene, writeBlocks, {}, MakeLightmaps(1));
        const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readBlocks);
        ASSERT_EQ(reader.project.precalculated.size(), 2u);
        const Vec3 normal = reader.project.precalculated[1]->faces[0].normal;
        EXPECT_EQ(Vec3Dot(normal, scene.worldObjects[1]->faces[0].normal) < 0, status == exterior);
    }
}

// Faces outside lightmaps show the light under water there, as far as quantised projects go.
TEST(BakedLightBlocks, UnderwaterObjects) {
    SceneRecord scene;
    FillScene(scene);
    scene.bumpMode = 1;
    for (const bool isQuantised : {false, true}) {
        const WrittenBlocks written =
            WriteBlocksOf(scene, {WriteWorldPrecalc, WriteLightmaps, WriteWorldObjects},
                          {.quantised16 = isQuantised}, MakeLightmaps(tileCount));
        const ProjectReader reader = ReadBlocksFrom(
            written.header, written.bytes, {ReadWorldPrecalc, ReadLightmaps, ReadWorldObjects});
        ASSERT_EQ(reader.error, "");
        EXPECT_EQ(reader.project.precalculated[0]->faces[0].index, -1);
        EXPECT_EQ(reader.project.precalculated[1]->faces[0].index, isQuantised ? 1 : 0);
        // The copy that is stored again.
        EXPECT_EQ(reader.project.precalculatedBump[1]->faces[0].index, isQuantised ? 1 : 0);
    }
}

// With relief maps, another copy is stored, and kept apart.
TEST(BakedLightBlocks, CopiesForReliefMaps) {
    SceneRecord scene;
    FillScene(scene);
    scene.bumpMode = 1;
    WorldObjectState& state = scene.worldStates[0];
    state.precalculatedBump = DuplicateObject3D(*state.precalculated);
    state.precalculatedBump->faces[3].index = 19;
    const WrittenBlocks written = WriteBlocksOf(scene, writeBlocks, {}, MakeLightmaps(tileCount));
    const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readBlocks);
    ASSERT_EQ(reader.error, "");
    EXPECT_EQ(reader.project.precalculated[0]->faces[3].index, 19);
    EXPECT_EQ(reader.project.precalculatedBump[0]->faces[3].index, 19);
}

TEST(BakedLightBlocks, WithoutLightmaps) {
    SceneRecord scene;
    FillScene(scene);
    // Loading computes them: the faces keep their numbers.
    const WrittenBlocks without = WriteBlocksOf(scene, writeBlocks, {.lightmaps = false});
    ProjectReader reader = ReadBlocksFrom(without.header, without.bytes, readBlocks);
    ASSERT_EQ(reader.error, "");
    EXPECT_TRUE(HasBakedLight(reader.project));
    EXPECT_EQ(reader.project.precalculated[0]->faces[3].index, 10);
    // An empty atlas: there is no baked light at all.
    const WrittenBlocks empty = WriteBlocksOf(scene, writeBlocks);
    reader = ReadBlocksFrom(empty.header, empty.bytes, readBlocks);
    ASSERT_EQ(reader.error, "");
    EXPECT_FALSE(HasBakedLight(reader.project));
    EXPECT_TRUE(reader.project.precalculated.empty());
}

// Packed copies as the first versions wrote them.
TEST(BakedLightBlocks, OlderPackedForms) {
    for (const int packMode : {1, 2}) {
        MemoryWriteStream block;
        WriteInt16(block, 1); // objects
        WriteInt16(block, 1); // vertices
        WriteInt16(block, 1); // faces
        block.bytes.resize(block.bytes.size() + 24);
        WriteVec3(block, {1, 2, 3});
        WriteVec3(block, {2, 2, 4});
        for (const int coordinate : {65535, 0, 0}) {
            WriteInt16(block, coordinate);
        }
        WriteVec2(block, {0.5f, 0.25f});
        if (packMode == 1) {
            WriteInt16(block, 0);
            WriteInt16(block, 65535);
        } else {
            WriteVec2(block, {0, 1});
        }
        block.bytes.resize(block.bytes.size() + 6);
        WriteInt16(block, 12);
        WriteInt32(block, 7);
        WriteInt32(block, 0);
        WriteU8(block, 1);
        WriteU8(block, 2);
        packMode == 1 ? WriteU8(block, 3) : WriteInt16(block, 3);
        block.compressFlag = false;
        std::vector<uint8_t> file;
        ASSERT_TRUE(AppendStoredBlock(file, block));
        const ProjectHeader header = {.worldPrecalcVersion = 1,
                                      .worldObjectsVersion = 2,
                                      .rawStoredBlocks = 1,
                                      .packMode = packMode};
        const ProjectReader reader = ReadBlocksFrom(header, file, {ReadWorldPrecalc});
        ASSERT_EQ(reader.error, "");
        const Object3D& copy = *reader.project.precalculated[0];
        EXPECT_EQ(copy.vertices[0].x, 2);
        EXPECT_EQ(copy.vertices[0].z, 3);
        EXPECT_EQ(SecondMap(copy.vertices[0]).y, 1);
        const ObjectFace& face = copy.faces[0];
        // There were fewer default tiles.
        EXPECT_TRUE(face.nt == 12 && face.tag == 3 && face.index == 12 && face.index2 == 0);
    }
}

// Its light isn't used, but what follows it is read from the right place.
TEST(BakedLightBlocks, RawForm) {
    constexpr size_t headSize = 8 + 24;
    constexpr size_t vertexSize = 28;
    constexpr size_t faceSize = 32;
    MemoryWriteStream file;
    WriteInt32(file, 1); // objects
    WriteInt32(file, 2); // vertices
    WriteInt32(file, 1); // faces
    file.bytes.resize(4 + headSize + 2 * vertexSize + faceSize);
    const ProjectHeader header = {.worldPrecalcVersion = 1};
    const ProjectReader reader = ReadBlocksFrom(header, file.bytes, readBlocks);
    ASSERT_EQ(reader.error, "");
    EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
    EXPECT_FALSE(HasBakedLight(reader.project));
}

// Opaque squares of one size, plain and packed, which are only read.
TEST(BakedLightBlocks, OlderLightmaps) {
    const std::vector<uint8_t> rgba = {1, 2, 3, 0, 4, 5, 6, 0, 7, 8, 9, 0, 10, 11, 12, 0};
    for (const int version : {1, 2}) {
        MemoryWriteStream file;
        WriteInt32(file, 2); // pixels a side
        WriteInt32(file, 1);
        if (version == 1) {
            WriteBytes(file, rgba);
        } else {
            const std::vector<uint8_t> packed = CompressDelta4Block(rgba).data;
            WriteInt32(file, static_cast<int64_t>(packed.size()));
            WriteBytes(file, packed);
        }
        const ProjectHeader header = {.lightmapsVersion = version, .streamMode = 2};
        ProjectReader reader;
        reader.project.header = header;
        reader.project.precalculated.push_back(std::make_unique<Object3D>());
        reader.file.data = file.bytes;
        ASSERT_TRUE(ReadLightmaps(reader));
        EXPECT_EQ(reader.project.lightmaps.tiles[0].pixels,
                  (std::vector<uint8_t>{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}));
        ExpectCutsRefused({header, file.bytes, {}}, {ReadLightmaps});
    }
}

TEST(BakedLightBlocks, SceneAndDeviceTakeTheTiles) {
    RenderDevice device;
    device.gpu = std::make_unique<RecordingGpuDevice>();
    SceneRecord scene;
    scene.device = &device;
    for (const int count : {tileCount, 3}) {
        Project project;
        project.header.worldPrecalcVersion = 3;
        project.lightmaps = MakeLightmaps(count);
        PlaceLightmaps(scene, project, {.bakedLight = true});
        const ProjectLightmaps& shown = *scene.lightmaps;
        ASSERT_EQ(device.lightmapAtlas.tiles.size(), shown.tiles.size());
        EXPECT_EQ(shown.tileSize, 8);
        if (count < defaultLightmapCount) {
            // Default tiles alone show the scene's own colours.
            EXPECT_EQ(shown.tiles.size(), size_t{defaultLightmapCount});
            continue;
        }
        ASSERT_EQ(shown.tiles.size(), size_t{tileCount});
        const ProjectLightmaps stored = MakeLightmaps(count);
        for (int i = 0; i < count; i++) {
            EXPECT_EQ(shown.tiles[i].pixels, stored.tiles[i].pixels);
            EXPECT_EQ(RgbOfLightmap(device.lightmapAtlas.tiles[i].pixels), stored.tiles[i].pixels);
        }
    }
}
