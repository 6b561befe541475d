#include "engine/formats/model/byte_writer.h"
#include "engine/formats/model/tests/model_fixtures.h"
#include "engine/formats/others/md_files.h"
#include "engine/formats/others/own_mesh_files.h"
#include "engine/formats/others/point_clouds.h"
#include "engine/formats/others/studio_files.h"

namespace {

struct Bytes : std::vector<uint8_t> {
    template <typename Number>
    Bytes& Add(std::initializer_list<Number> numbers) {
        const auto* first = reinterpret_cast<const uint8_t*>(numbers.begin());
        insert(end(), first, first + numbers.size() * sizeof(Number));
        return *this;
    }
    // Filled up with zeros.
    Bytes& Text(std::string text, size_t size = 0) {
        text.resize(std::max(size, text.size()));
        insert(end(), text.begin(), text.end());
        return *this;
    }
};

Bytes ChunkFile(const Bytes& chunks) {
    Bytes file;
    const int size = static_cast<int>(chunks.size());
    file.Text("XXX3Dv1.1HDR_", 37)
        .Add({size, size})
        .insert(file.end(), chunks.begin(), chunks.end());
    return file.Add({0, 0});
}

} // namespace

TEST(OwnMeshFiles, OldGenerations) {
    Bytes plain, packed;
    plain.Text("3Dv1.0", 10)
        .Add({3, 1})
        .Add<float>({0, 0, 0, 0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1})
        .Add({0, 1, 2});
    ModelScene scene = Load3Dv10(SourceOf(plain)).scene;
    EXPECT_EQ(scene.nodes.at(0).name, "OBJECT");
    EXPECT_EQ(MeasureModel(scene).area, 0.5);
    ReadEveryShortenedCopy(plain, Load3Dv10);
    plain[86] = 3;
    EXPECT_EQ(Load3Dv10(SourceOf(plain)).reason, faceWithoutVertex);

    packed.Text("B!", 4).Add<int16_t>(
        {1, 0, 256, 512, 0, 0, 0, 0, 255, 0, 0, 0, 768, 0, 0, 0, 0, 0});
    scene = Load3Dv10(SourceOf(packed)).scene;
    EXPECT_EQ(scene.nodes.at(0).name, "MORPH");
    const Object3D& object = *scene.nodes[0].object;
    ExpectNear(Position(object.vertices[0]), {1, -2, 0});
    EXPECT_EQ(object.vertices[0].u, 1);
    ExpectNear(object.keys.at(0).vertices[0].position, {0, 0, 3});
}

TEST(OwnMeshFiles, ParentsLightsKeysAndInfluences) {
    Bytes chunks;
    const auto transform = [&](const char* name, int parent) {
        chunks.Text(name, 4).Add({parent}).Add<float>(
            {0, 1, 0, 0, 0, 0, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1});
    };
    chunks.Text("????LIGH").Add({0x40, 1});
    transform("sun", -1);
    chunks.Add({0, 0, 0, 0, 0, 0}).Text("MESH").Add({modelNodeMesh | modelNodeSkinned, 2});
    transform("arm", 1);
    chunks.Add({1, 0})
        .Add<float>({0, 0, 0, 0, 0})
        .Add({0, 1})
        .Add<float>({7, 0, 0})
        .Add({2, 0})
        .Add({0.5f})
        .Add({-1});
    chunks.Text("ANIM").Add({2, 1, 0, 2, 9}).Add<float>({1, 2, 3}).Text("ENDFMESH");
    const Bytes file = ChunkFile(chunks);
    ModelResult result = Load3Dv10(SourceOf(file));
    ASSERT_EQ(result.reason, "");
    ModelSceneEvaluate(result.scene);
    const ModelNode& arm = result.scene.nodes.at(1);
    ExpectNear(arm.object->vertices[0].calcPosition, {7, -2, 0});
    EXPECT_EQ(arm.keys.at(0).frame, 9);
    for (; !chunks.empty(); chunks.pop_back()) {
        (void)Load3Dv10(SourceOf(ChunkFile(chunks)));
    }
}

TEST(Studio, FileOfOneTriangleAndTheSizeOfScenes) {
    for (const auto& [radius, read] : {std::pair{2.0f, 32.0f}, {10, 10}, {100, 32}}) {
        ModelScene scene;
        const PolygonMesh mesh = {
            {{0, 0, 0}, {radius, 0, 0}, {0, 1, 0}}, {}, {{0}, {1}, {2}}, {{3}}};
        ModelSceneAddObject(scene, "one", std::move(BuildPolygonObject(mesh)->object));
        const std::vector<uint8_t> bytes = Write3dsFile(scene);
        EXPECT_EQ(bytes.size(), 183u);
        EXPECT_EQ(bytes[2], 177);
        scene = Read3dsScene(SourceOf(bytes)).scene;
        EXPECT_EQ(scene.nodes.at(0).name, "Object 0 : (3,1)");
        EXPECT_FLOAT_EQ(MeasureModel(scene).high.x, read);
    }
}

// Each mesh has a node, and the nodes are called after the other mesh.
TEST(Studio, NodesPlaceTheMeshOfTheirInstanceName) {
    ModelScene scene;
    const PolygonMesh mesh = {{{0, 0, 0}, {8, 0, 0}, {0, 8, 0}}, {}, {{0}, {1}, {2}}, {{3}}};
    ModelSceneAddObject(scene, "one", std::move(BuildPolygonObject(mesh)->object));
    ModelSceneAddObject(scene, "two", std::move(BuildPolygonObject(mesh)->object));
    const std::vector<uint8_t> meshes = Write3dsFile(scene);
    const std::string names[] = {"XXXXX0", "XXXXX1"};
    MemoryWriteStream file;
    WriteChunk(file, StudioChunk::Main, [&] {
        WriteBytes(file, std::span(meshes).subspan(6, meshes.size() - 12));
        WriteChunk(file, StudioChunk::Keyframer, [&] {
            for (const int i : {0, 1}) {
                WriteChunk(file, StudioChunk::ObjectNode, [&] {
                    WriteChunk(file, StudioChunk::NodeHeader, [&] {
                        WriteString(file, names[1 - i]);
                        WriteInts(file, {0});
                        WriteInt16(file, -1);
                    });
                    WriteChunk(file, StudioChunk::InstanceName,
                               [&] { WriteString(file, names[i]); });
                    WriteChunk(file, StudioChunk::Pivot, [&] {
                        WriteVec3(file, {-5.0f * i, 0, 0});
                    });
                });
            }
        });
    });
    scene = Read3dsScene(SourceOf(file.bytes)).scene;
    EXPECT_FLOAT_EQ(scene.nodes.at(0).object->vertices[0].x, 0);
    EXPECT_FLOAT_EQ(scene.nodes.at(1).object->vertices[0].x, 5);
}

TEST(MdFiles, Md2SplitsVerticesAtSeams) {
    Bytes file;
    file.Text("IDP2").Add({8, 4, 4, 44, 0, 1, 2, 1, 0, 1, 0, 68, 76, 88, 0, 0});
    file.Add<int16_t>({0, 0, 1, 2, 0, 0, 0, 0, 1, 0}).Add<float>({1, 1, 1, 0, 0, 0});
    file.Text("stand", 16).Add<uint8_t>({10, 20, 30, 0});
    const ModelScene scene = ReadMd2(SourceOf(file)).scene;
    const Object3D& object = *scene.nodes.at(0).object;
    EXPECT_EQ(object.keys.at(0).name, "stand");
    ExpectNear(Position(object.vertices.at(1)), {0.5f, -1.5f, 1});
    EXPECT_EQ(object.vertices[1].v, 0.5f);
    ReadEveryShortenedCopy(file, [](const ModelSource& source) { return ReadMd2(source); });
}

TEST(MdFiles, Md3JoinsItsSurfaces) {
    Bytes file;
    file.Text("IDP3", 72).Add({0, 1, 0, 2, 0, 108, 0, 164, 0}).Text("", 40).Text("idle", 16);
    for (const char* picture : {"head.tga", "body.tga"}) {
        file.Text("IDP3", 68).Add({0, 1, 1, 1, 1, 176, 108, 188, 196, 204}).Text(picture, 68);
        file.Add({0, 0, 0}).Add({0.25f, 0.75f}).Add<int16_t>({64, 128, 192, 0});
    }
    const ModelScene scene = ReadMd3(SourceOf(file)).scene;
    const Object3D& object = *scene.nodes.at(0).object;
    ExpectNear(object.keys.at(0).vertices.at(1).position, {0.05f, -0.15f, 0.1f});
    EXPECT_EQ(object.faces.at(1).n2, 1);
    EXPECT_EQ(scene.textures.at(object.faces[1].nt).path, "body.tga");
    ReadEveryShortenedCopy(file, [](const ModelSource& source) { return ReadMd3(source); });
}

TEST(PointClouds, PointsBecomeTriangles) {
    Bytes file;
    file.Add({-1, 3, 3});
    for (const float x : {0.0f, 1.0f, 1.5f}) {
        file.Add<float>({x, 0, 0, 0, 0}).Add({2});
    }
    const ModelScene scene = ImportPointCloud(SourceOf(file, "scan.xyzuv")).scene;
    const Object3D& object = *scene.nodes.at(0).object;
    ASSERT_EQ(FaceCount(object), 4);
    EXPECT_NEAR(Vec3Length(Position(object.vertices[4]) - Vec3{1.5f, 0, 0}), 1, 1e-5);
    EXPECT_EQ(scene.textures.at(object.faces[3].nt).path, "scan2.tga");
    ReadEveryShortenedCopy(file, ImportPointCloud);
}
