#include "engine/scene/projects/world_object_block.h"

#include "engine/scene/projects/tests/project_fixture.h"
#include "engine/scene/tests/scene_fixture.h"
#include "engine/shapes/primitives.h"

namespace {

constexpr std::initializer_list<ReadBlockFunction> readBlocks = {ReadWorldObjects};

// An object with all that is stored, and one without anything.
void FillScene(SceneRecord& scene) {
    auto made = std::make_unique<Object3D>();
    Object3D& object = *made;
    CreateTorusMesh(object, 3, 1, 9);
    object.name = "HOUSE\u00e9";
    object.x = 1;
    object.y = -2;
    object.z = 3.5f;
    object.rx = 10;
    object.rz = -20;
    object.status = 2;
    object.status3 = 7;
    object.sceneId = 3;
    object.booleanValue = 5;
    object.planeCount = 2;
    object.planes[1] = {0, 1, 0, -4};
    object.planeReflectionCount[1] = 6;
    object.planeReflectionStep[1] = 0.25f;
    for (int i = 0; i < FaceCount(object); i++) {
        object.faces[i].nt = static_cast<int16_t>(i % 448);
        object.faces[i].ref = static_cast<uint8_t>(i % 3);
        object.faces[i].cell = static_cast<uint8_t>(i % 5);
        object.faces[i].tag = i;
    }
    AddWorldObject(scene, std::move(made));
    scene.worldStates[0].groupFlag = true;
    AddWorldObject(scene, std::make_unique<Object3D>());
}

void ExpectSameObject(const Object3D& read, const Object3D& stored, float tolerance) {
    EXPECT_EQ(read.name, stored.name);
    EXPECT_EQ(read.x, stored.x);
    EXPECT_EQ(read.z, stored.z);
    EXPECT_EQ(read.rz, stored.rz);
    EXPECT_EQ(read.status, stored.status);
    EXPECT_EQ(read.status3, stored.status3);
    EXPECT_EQ(read.sceneId, stored.sceneId);
    EXPECT_EQ(read.booleanValue, stored.booleanValue);
    EXPECT_EQ(read.planeCount, stored.planeCount);
    EXPECT_EQ(read.planes[1].w, stored.planes[1].w);
    EXPECT_EQ(read.planeReflectionCount, stored.planeReflectionCount);
    EXPECT_EQ(read.planeReflectionStep, stored.planeReflectionStep);
    ASSERT_EQ(read.vertices.size(), stored.vertices.size());
    ASSERT_EQ(read.faces.size(), stored.faces.size());
    for (size_t i = 0; i < read.vertices.size(); i++) {
        const ObjectVertex& a = read.vertices[i];
        const ObjectVertex& b = stored.vertices[i];
        EXPECT_LE(Vec3Length(Position(a) - Position(b)), tolerance);
        EXPECT_TRUE(a.u == b.u && a.v == b.v);
    }
    for (size_t i = 0; i < read.faces.size(); i++) {
        const ObjectFace& a = read.faces[i];
        const ObjectFace& b = stored.faces[i];
        EXPECT_TRUE(a.n0 == b.n0 && a.n1 == b.n1 && a.n2 == b.n2 && a.nt == b.nt &&
                    a.ref == b.ref && a.cell == b.cell && a.tag == b.tag);
    }
}

} // namespace

TEST(WorldObjectBlock, RoundTripInEachForm) {
    SceneRecord scene;
    FillScene(scene);
    struct Case {
        ProjectSaveOptions options;
        float tolerance;
    };
    for (const Case& c : {Case{{}, 0},
                          {{.olderObjectForms = true}, 0},
                          {{.unpackedBlocks = true, .quantised32 = true}, 0.0001f},
                          {{.quantised16 = true}, 0.0001f},
                          {{.quantised16 = true, .olderObjectForms = true}, 0.0001f}}) {
        const WrittenBlocks written = WriteBlocksOf(scene, {WriteWorldObjects}, c.options);
        EXPECT_EQ(written.error, "");
        const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readBlocks);
        ASSERT_EQ(reader.error, "");
        EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
        const SceneRecord& read = *reader.project.scene;
        ASSERT_EQ(WorldObjectCount(read), 2);
        for (int i = 0; i < 2; i++) {
            ExpectSameObject(*read.worldObjects[i], *scene.worldObjects[i], c.tolerance);
            EXPECT_EQ(read.worldStates[i].groupFlag, scene.worldStates[i].groupFlag);
        }
        EXPECT_NEAR(read.worldObjects[0]->radius, 4, 0.01f);
        EXPECT_GT(Vec3Length(read.worldObjects[0]->vertices[0].normal), 0.9f);
        // What is saved again stays the same.
        EXPECT_EQ(WriteBlocksOf(read, {WriteWorldObjects}, c.options).bytes, written.bytes);
        ExpectCutsRefused(written, readBlocks);
    }
}

TEST(WorldObjectBlock, QuantisedCoordinatesOfOddMeshes) {
    SceneRecord scene;
    auto made = std::make_unique<Object3D>();
    made->vertices.resize(4);
    const float none = std::numeric_limits<float>::quiet_NaN();
    const float far = std::numeric_limits<float>::infinity();
    const Vec3 positions[] = {{-1000.3f, 2, none}, {0, 2, 5}, {0.1f, 2, 6}, {far, 2, 7}};
    for (int i = 0; i < 4; i++) {
        SetPosition(made->vertices[i], positions[i]);
    }
    AddWorldObject(scene, std::move(made));
    const WrittenBlocks written = WriteBlocksOf(scene, {WriteWorldObjects}, {.quantised16 = true});
    const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readBlocks);
    ASSERT_EQ(reader.error, "");
    const std::vector<ObjectVertex>& read = reader.project.scene->worldObjects[0]->vertices;
    for (const ObjectVertex& vertex : read) {
        EXPECT_EQ(vertex.y, 2); // a flat axis comes back exactly
    }
    EXPECT_EQ(read[0].x, -1000.3f);
    EXPECT_NEAR(read[1].x, 0, 0.01f); // rounded, not cut
    EXPECT_EQ(read[3].x, 0.1f);
    EXPECT_EQ(read[0].z, 5);
    EXPECT_EQ(read[3].z, 7);
}

TEST(WorldObjectBlock, LargeMeshesGetLongIndices) {
    SceneRecord scene;
    AddWorldObject(scene, std::make_unique<Object3D>());
    EXPECT_EQ(MakeProjectHeader(scene, {.quantised16 = true}).packMode, 3);
    Object3D& object = *scene.worldObjects[0];
    AllocateVerticesAndFaces(object, 65536, 1);
    SetFaceIndices(object.faces[0], 0, 1, 65535);
    const WrittenBlocks written = WriteBlocksOf(scene, {WriteWorldObjects}, {.quantised16 = true});
    const ProjectReader reader = ReadBlocksFrom(written.header, written.bytes, readBlocks);
    ASSERT_EQ(reader.error, "");
    EXPECT_EQ(reader.project.scene->worldObjects[0]->faces[0].n2, 65535);
}

// The oldest form, which is only read: fields in the file itself.
TEST(WorldObjectBlock, RawForm) {
    for (const int version : {1, 2}) {
        MemoryWriteStream file;
        WriteInt32(file, 2);
        for (int i = 0; i < 2; i++) {
            WriteFixedText(file, "OLD", 128);
            WriteInt32(file, 3);
            WriteInt32(file, 1);
            WriteVec3(file, {1, 2, 3});
            WriteVec3(file, {});
            WriteInt32(file, 9); // status3
            file.bytes.resize(file.bytes.size() + 96 + 32);
            WriteInt32(file, 1); // planes
            WriteInt32(file, 2); // status
            if (version > 1) {
                WriteInt32(file, 77);
            }
            for (int vertex = 0; vertex < 3; vertex++) {
                WriteVec3(file, {static_cast<float>(vertex), 0, 1});
                WriteVec2(file, {});
            }
            for (const int corner : {0, 1, 2}) {
                WriteInt32(file, corner);
            }
            WriteInt16(file, 12);
            WriteInt16(file, 13);
            WriteU8(file, 2); // reference
            WriteU8(file, 4); // cell
            WriteInt16(file, 0);
            WriteInt32(file, 5); // tag
        }
        const ProjectHeader header = {.settingsVersion = 3,
                                      .worldObjectsVersion = version,
                                      .extraCodePresent = 1,
                                      .reflectionsPresent = 1};
        const ProjectReader reader = ReadBlocksFrom(header, file.bytes, readBlocks);
        ASSERT_EQ(reader.error, "");
        EXPECT_TRUE(MemoryReadStreamAtEnd(reader.file));
        const Object3D& object = *reader.project.scene->worldObjects[1];
        EXPECT_EQ(object.name, "OLD");
        EXPECT_EQ(object.status3, 9);
        EXPECT_EQ(object.status, 2);
        EXPECT_EQ(object.vertices[2].x, 2);
        const ObjectFace& face = object.faces[0];
        EXPECT_TRUE(face.nt == 12 && face.nt2 == 13 && face.ref == 0 && face.cell == 4 &&
                    face.tag == 0);
        ExpectCutsRefused({header, file.bytes, {}}, readBlocks);
    }
}

TEST(WorldObjectBlock, DamageIsRefused) {
    for (const int corner : {-1, 3}) {
        SceneRecord scene;
        AddWorldObject(scene, std::make_unique<Object3D>());
        scene.worldObjects[0]->vertices.resize(3);
        scene.worldObjects[0]->faces.resize(1);
        scene.worldObjects[0]->faces[0].n1 = corner;
        const WrittenBlocks written = WriteBlocksOf(scene, {WriteWorldObjects});
        EXPECT_NE(ReadBlocksFrom(written.header, written.bytes, readBlocks).error, "");
    }
    // More objects than there can be.
    MemoryWriteStream file;
    WriteInt32(file, maximumSceneObjects + 1);
    file.bytes.resize(200000);
    const ProjectHeader header = {.worldObjectsVersion = 3, .rawStoredBlocks = 1, .streamMode = 2};
    EXPECT_NE(ReadBlocksFrom(header, file.bytes, readBlocks).error, "");
}
