#include "engine/scene/projects/added_object_block.h"

#include "engine/scene/projects/tests/project_fixture.h"
#include "engine/scene/tests/scene_fixture.h"
#include "engine/shapes/primitives.h"

namespace {

constexpr std::initializer_list<ReadBlockFunction> readBlocks = {ReadAddedObjects};

void AddKey(Object3D& object, float shift) {
    VertexKey& key = object.keys.emplace_back();
    for (const ObjectVertex& vertex : object.vertices) {
        key.vertices.push_back({Position(vertex) + Vec3{shift, 0, 2 * shift}, {}});
    }
}

// A lamp with everything but keys, a flag with two keys, and an empty object.
void FillScene(SceneRecord& scene) {
    for (int i = 0; i < 2; i++) {
        auto made = std::make_unique<Object3D>();
        Object3D& object = *made;
        CreateTorusMesh(object, 2, 1, 6);
        object.status = 4;
        object.status2 = 8;
        object.sceneId = -1; // scripts may set any number
        object.y = 7;
        object.ry = 90;
        object.envMapped = i == 0;
        for (int j = 0; j < FaceCount(object); j++) {
            object.faces[j].nt = static_cast<int16_t>(j);
            object.faces[j].nt2 = static_cast<int16_t>(i == 0 ? 447 - j : 0);
            object.faces[j].ref = static_cast<uint8_t>(j % 3);
        }
        AddAddedObject(scene, std::move(made));
    }
    scene.addedObjects[0]->objectText = std::string(5000, 'x') + " LIGHT";
    scene.addedStates[0].transformSlots[3] = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}};
    scene.addedStates[1].transformSlots[1] = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}};
    AddKey(*scene.addedObjects[1], 0);
    AddKey(*scene.addedObjects[1], 5);
    AddAddedObject(scene, std::make_unique<Object3D>());
}

void ExpectSameObject(const Object3D& read, const Object3D& stored, float tolerance) {
    EXPECT_EQ(read.name, stored.name);
    EXPECT_EQ(read.objectText, stored.objectText);
    EXPECT_EQ(read.y, stored.y);
    EXPECT_EQ(read.ry, stored.ry);
    EXPECT_EQ(read.status, stored.status);
    EXPECT_EQ(read.status2, stored.status2);
    EXPECT_EQ(read.sceneId, stored.sceneId);
    EXPECT_EQ(read.envMapped, stored.envMapped);
    EXPECT_EQ(read.radius, -1);
    ASSERT_EQ(read.vertices.size(), stored.vertices.size());
    ASSERT_EQ(read.faces.size(), stored.faces.size());
    ASSERT_EQ(read.keys.size(), stored.keys.size());
    for (size_t i = 0; i < read.vertices.size(); i++) {
        const ObjectVertex& a = read.vertices[i];
        const ObjectVertex& b = stored.vertices[i];
        EXPECT_LE(Vec3Length(Position(a) - Position(b)), tolerance);
        EXPECT_TRUE(a.u == b.u && a.v == b.v);
        for (size_t key = 0; key < read.keys.size(); key++) {
            EXPECT_LE(Vec3Length(read.keys[key].vertices[i].position -
                                 stored.keys[key].vertices[i].position),
                      tolerance);
        }
    }
    for (size_t i = 0; i < read.faces.size(); i++) {
        const ObjectFace& a = read.faces[i];
        const ObjectFace& b = stored.faces[i];
        EXPECT_TRUE(a.n0 == b.n0 && a.n1 == b.n1 && a.n2 == b.n2 && a.nt == b.nt &&
                    a.nt2 == b.nt2 && a.ref == b.ref);
    }
}

} // namespace

TEST(AddedObjectBlock, RoundTripInEachForm) {
    SceneRecord scene;
    FillScene(scene);
    struct Case {
        ProjectSaveOptions options;
        float tolerance;
    };
    for (const Case& c : {Case{{}, 0},
                          {{.olderObjectForms = true}, 0},
                          {{.quantised16 = true}, 0.0001f},
                          {{.quantised32 = true, .olderObjectForms = true}, 0.0001f}}) {
        const WrittenBlocks written = WriteBlocksOf(scene, {WriteAddedObjects}, c.options);
        EXPECT_EQ(written.error, "");
        const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readBlocks);
        ASSERT_EQ(reader.error, "");
        EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
        const SceneRecord& read = *reader.project.scene;
        ASSERT_EQ(AddedObjectCount(read), 3);
        for (int i = 0; i < 3; i++) {
            ExpectSameObject(*read.addedObjects[i], *scene.addedObjects[i], c.tolerance);
            for (int slot = 0; slot < 4; slot++) {
                EXPECT_EQ(read.addedStates[i].transformSlots[slot].has_value(),
                          scene.addedStates[i].transformSlots[slot].has_value());
            }
        }
        EXPECT_EQ(read.addedStates[1].transformSlots[1]->scaling.z, 9);
        EXPECT_EQ(WriteBlocksOf(read, {WriteAddedObjects}, c.options).bytes, written.bytes);
        ExpectCutsRefused(written, readBlocks);
    }
}

// Further places are kept when no object has a text, too.
TEST(AddedObjectBlock, PlacesWithoutTexts) {
    SceneRecord scene;
    AddAddedObject(scene, std::make_unique<Object3D>());
    scene.addedStates[0].transformSlots[2] = {{1, 2, 3}, {}, {}};
    const WrittenBlocks written = WriteBlocksOf(scene, {WriteAddedObjects});
    const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readBlocks);
    ASSERT_EQ(reader.error, "");
    const auto& slot = reader.project.scene->addedStates[0].transformSlots[2];
    ASSERT_TRUE(slot);
    EXPECT_EQ(slot->position.y, 2);
}

// The oldest form, which is only read, with and without the fields that came later.
TEST(AddedObjectBlock, RawForm) {
    for (const bool isNewer : {false, true}) {
        MemoryWriteStream file;
        WriteInt32(file, 2);
        for (int i = 0; i < 2; i++) {
            const int keyCount = i * 2;
            WriteFixedText(file, "OLD", 128);
            if (isNewer) {
                WriteInt32(file, 4);
            }
            WriteInt32(file, 3); // vertices
            WriteInt32(file, 1); // faces
            WriteVec3(file, {1, 2, 3});
            WriteVec3(file, {});
            WriteInt32(file, 6); // status
            WriteInt32(file, keyCount);
            if (isNewer) {
                WriteString(file, "TAG");
                WriteInt32(file, -1);
            }
            for (int key = 0; key < std::max(keyCount, 1); key++) {
                if (keyCount == 0) {
                    file.bytes.resize(file.bytes.size() + 3 * 20);
                    continue;
                }
                for (int vertex = 0; vertex < 3; vertex++) {
                    WriteVec2(file, {0.5f, 0.25f});
                }
                for (int vertex = 0; vertex < 3; vertex++) {
                    WriteVec3(file, {static_cast<float>(10 * key + vertex), 0, 0});
                }
            }
            for (const int corner : {0, 1, 2}) {
                WriteInt32(file, corner);
            }
            WriteInt16(file, 12);
            WriteInt16(file, 13);
        }
        const ProjectHeader header = {.settingsVersion = 3,
                                      .addedObjectsVersion = 1,
                                      .tagTextsPresent = isNewer,
                                      .secondaryStatusPresent = isNewer,
                                      .environmentFacesVersion = 2};
        const ProjectReader reader = ReadBlocksFrom(header, file.bytes, readBlocks);
        ASSERT_EQ(reader.error, "");
        EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
        const Object3D& object = *reader.project.scene->addedObjects[1];
        EXPECT_EQ(object.status, 6);
        EXPECT_EQ(object.status2, isNewer ? 4 : 2);
        EXPECT_EQ(object.objectText, isNewer ? "TAG" : "");
        EXPECT_EQ(object.vertices[2].x, 2); // as in the first key
        EXPECT_EQ(object.vertices[2].v, 0.25f);
        EXPECT_EQ(object.keys[1].vertices[2].position.x, 12);
        EXPECT_EQ(object.faces[0].nt2, 13);
        ExpectCutsRefused({header, file.bytes, {}}, readBlocks);
    }
}

TEST(AddedObjectBlock, DamageIsRefused) {
    // A place that doesn't exist, and more keys than an object can have.
    for (const auto& [slot, keyCount] : {std::pair{4, 0}, {-2, 0}, {-1, maximumVertexKeys + 1}}) {
        MemoryWriteStream object;
        WriteFixedText(object, "OBJ", 128);
        WriteInt32(object, 0);
        WriteInt32(object, 0);
        object.bytes.resize(object.bytes.size() + 24);
        WriteInt32(object, 0);
        WriteInt32(object, keyCount);
        WriteString(object, "");
        WriteInt32(object, slot);
        object.bytes.resize(object.bytes.size() + 36);
        WriteInt32(object, -1);
        object.compressFlag = false;
        MemoryWriteStream file;
        WriteInt32(file, 1);
        ASSERT_TRUE(AppendStoredBlock(file.bytes, object));
        const ProjectHeader header = {
            .addedObjectsVersion = 2, .rawStoredBlocks = 1, .streamMode = 2, .tagTextsPresent = 1};
        EXPECT_NE(ReadBlocksFrom(header, file.bytes, readBlocks).error, "");
    }
}
