#include <gmock/gmock.h>

#include "engine/edit/files/vector_frames.h"
#include "engine/formats/model/byte_reader.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

const VectorView view = {.target = {0, 0, 1}};

// It faces the eye, unless the status turns it round.
void AddTriangle(SceneRecord& scene, std::array<float, 3> depths, int status = roomStatus) {
    auto mesh = std::make_unique<Object3D>();
    AllocateVerticesAndFaces(*mesh, 3, 1);
    SetPosition(mesh->vertices[0], {0, 0, depths[0]});
    SetPosition(mesh->vertices[1], {1, 0, depths[1]});
    SetPosition(mesh->vertices[2], {-1, 1, depths[2]});
    SetFaceIndices(mesh->faces[0], 0, 1, 2);
    ComputeVertexNormals(*mesh);
    mesh->status = status;
    AddWorldObject(scene, std::move(mesh));
}

} // namespace

TEST(VectorFrames, FacesAreCulledAndCutAtTheNearPlane) {
    struct Case {
        const char* name;
        std::array<float, 3> depths;
        int status;
        size_t triangles;
    };
    for (const Case& c :
         {Case{"seen", {5, 5, 5}, roomStatus, 1}, Case{"turned", {5, 5, 5}, solidStatus, 0},
          Case{"too near", {2, 1, 1}, roomStatus, 0}, Case{"one cut", {5, 1, 5}, roomStatus, 2},
          Case{"two cut", {5, 1, 1}, roomStatus, 1}}) {
        SceneRecord scene;
        AddTriangle(scene, c.depths, c.status);
        size_t count = 0;
        CaptureVectorFrames(scene, view, {}, [&](auto& triangles) { count += triangles.size(); });
        EXPECT_EQ(count, c.triangles) << c.name;
    }
}

TEST(VectorFrames, TriFilesFollowTheKeysAndLeaveTheScene) {
    SceneRecord scene;
    AddTriangle(scene, {5, 5, 5});
    ASSERT_TRUE(ResizeAnimationKeys(scene.keyframeTrack, AnimatedSceneOf(scene), 4));
    scene.keyframeTrack.worldObjects[0].keys[1].position.x = 1;
    const std::vector<uint8_t> bytes = WriteTriFile(scene, view);
    constexpr int headerSize = 20, frameSize = 8 + 40;
    ASSERT_EQ(bytes.size(), size_t{headerSize + 24 * frameSize});
    ByteReader file = {bytes};
    file.Seek(8);
    EXPECT_EQ(file.Read<int32_t>(), 24);
    file.Seek(headerSize + 6 * frameSize + 8); // at 0.9 keys
    EXPECT_NEAR(file.Read<int16_t>(), 160 + 18, 1);
    EXPECT_EQ(scene.worldObjects[0]->x, 0);
}

TEST(VectorFrames, SwfTagsFillTheFile) {
    SceneRecord scene;
    AddTriangle(scene, {5, 5, 5});
    const std::vector<uint8_t> bytes = WriteSwfFile(scene, view);
    ByteReader file = {bytes};
    file.Seek(4);
    EXPECT_EQ(file.Read<uint32_t>(), bytes.size());
    EXPECT_THAT(file.Take(9), testing::ElementsAre(0x78, 0, 3, 0x20, 0, 0, 7, 0xD0, 0));
    file.Take(4);
    std::vector<int> tags;
    while (file.Left() > 0) {
        const int header = file.Read<uint16_t>();
        tags.push_back(header >> 6);
        file.Take((header & 63) == 63 ? file.Read<uint32_t>() : header & 63);
    }
    EXPECT_FALSE(file.failed);
    EXPECT_THAT(tags, testing::ElementsAre(9, 22, 28, 26, 1, 0));
}
