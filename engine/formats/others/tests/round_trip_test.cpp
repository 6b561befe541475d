// What goes out comes back the same: in place, size, sides and maps.

#include <set>
#include <sstream>

#include "engine/formats/model/tests/model_fixtures.h"
#include "engine/formats/others/asc_files.h"
#include "engine/formats/others/directx_files.h"
#include "engine/formats/others/obj_files.h"
#include "engine/formats/others/own_mesh_files.h"
#include "engine/formats/others/ply_files.h"
#include "engine/formats/others/stl_files.h"
#include "engine/formats/others/studio_files.h"

namespace {

ModelScene SceneOfTwo() {
    ModelScene scene;
    ModelSceneAddObject(scene, "first one", UnevenTetrahedron());
    Object3D& second = *ModelSceneAddObject(scene, "2nd", UnevenTetrahedron()).object;
    second.x = 5;
    second.y = -1.0001f;
    second.ry = 30;
    second.rz = 70;
    return scene;
}

} // namespace

TEST(RoundTrip, Scenes) {
    struct Case {
        const char* name;
        std::vector<uint8_t> (*write)(const ModelScene&);
        ModelResult (*read)(const ModelSource&);
    };
    const ModelScene scene = SceneOfTwo();
    for (const Case& c : {
             Case{"3ds", Write3dsFile, Read3dsScene},
             Case{"asc", WriteAscFile, ReadAscFile},
             Case{"x", WriteXTextFile, ImportDirectXText},
             Case{"3d", [](const ModelScene& s) { return Write3Dv11(s); }, Load3Dv10},
             Case{"packed 3d",
                  [](const ModelScene& s) { return Write3Dv11(s, meshFileCompressed); }, Load3Dv10},
             Case{"obj",
                  [](const ModelScene& s) { return WriteObjFile(s, "a.obj", false)[0].bytes; },
                  [](const ModelSource& s) { return ReadObjFile(s); }},
         }) {
        SCOPED_TRACE(c.name);
        const std::vector<uint8_t> bytes = c.write(scene);
        ModelResult result = c.read(SourceOf(bytes));
        ASSERT_EQ(result.reason, "");
        EXPECT_EQ(result.scene.nodes.size(), 2u);
        ModelSceneEvaluate(result.scene);
        ExpectSameModel(result.scene, scene);
        ReadEveryShortenedCopy(bytes, c.read);
    }
}

TEST(RoundTrip, SingleObjects) {
    ModelScene scene;
    const Object3D& object = *ModelSceneAddObject(scene, "part", UnevenTetrahedron()).object;
    const std::vector<uint8_t> ply = WritePlyFile(object, PlyForm::Mesh),
                               stl = WriteStlFile(object);
    const ModelResult read = ReadPlyFile(SourceOf(ply, "scan.ply"));
    ExpectSameModel(read.scene, scene);
    EXPECT_EQ(read.scene.textures.at(0).path, "scan_0.jpg");
    EXPECT_TRUE(read.scene.textures[0].isGuessed);
    ExpectSameModel(ReadStlFile(SourceOf(stl)).scene, scene, false);
    ReadEveryShortenedCopy(ply, ReadPlyFile);
    ReadEveryShortenedCopy(stl, ReadStlFile);

    const std::string_view nameless =
        "solid\nfacet\nvertex 0 0 0\nvertex 1 0 0\nvertex 0 1 0\n"
        "endfacet\nendsolid\n";
    EXPECT_EQ(ReadStlFile(SourceOf(BytesOfText(nameless), "M3x10.stl")).scene.nodes.at(0).name,
              "M3x10");
}

// A printer takes two triangles for joined only if their corners have the same numbers.
TEST(RoundTrip, StlTrianglesMeetExactly) {
    Object3D body = UnevenTetrahedron();
    ObjectFace& face = body.faces[0];
    const int seam = VertexCount(body);
    for (const int corner : {face.n0, face.n1, face.n2}) {
        ObjectVertex vertex = body.vertices[corner];
        vertex.x += 2e-6f;
        body.vertices.push_back(vertex);
    }
    SetFaceIndices(face, seam, seam + 1, seam + 2);
    const std::vector<uint8_t> bytes = WriteStlFile(body);
    std::istringstream text(std::string(bytes.begin(), bytes.end()));
    std::set<std::string> places;
    for (std::string line; std::getline(text, line);) {
        if (line.find("vertex") != std::string::npos) {
            places.insert(line);
        }
    }
    EXPECT_EQ(places.size(), 4U);
}

TEST(RoundTrip, PointCloudWithItsObjFile) {
    Object3D cloud = UnevenTetrahedron();
    SetVertexColour(cloud.vertices[2], {1, 0.2f, 0, 1});
    const std::vector<uint8_t> bytes = WritePlyFile(cloud, PlyForm::PointCloud);
    const ModelScene read =
        ReadPlyFile(SourceOf(bytes, "scan.ply", {TextFile("scan.obj", "")})).scene;
    ASSERT_EQ(read.nodes.size(), 2u);
    EXPECT_EQ(read.nodes[1].linkedFile, "scan.obj");
    const ObjectVertex& point = read.nodes[0].object->vertices.at(2);
    ExpectNear(Position(point), Position(cloud.vertices[2]));
    ExpectNear(point.normal, cloud.vertices[2].normal);
    EXPECT_FLOAT_EQ(VertexColour(point).y, 0.2f);
}

TEST(RoundTrip, ObjKeepsEveryTexture) {
    ModelScene scene = SceneOfTwo();
    scene.nodes[1].object->name = "first one"; // it stays an object of its own
    ModelSceneAddColour(scene, 7, {1, 0, 0}).picture.hasAlpha = true;
    const std::vector<ModelFile> files = WriteObjFile(scene, " my scene.obj", true);
    ASSERT_EQ(files.size(), 3u);
    const ModelResult read = ReadObjFile(SourceOf(files[0].bytes, "other.obj", files));
    EXPECT_TRUE(read.remarks.empty());
    ExpectSameModel(read.scene, scene);
    const std::vector<ObjectFace>& faces = read.scene.nodes.at(1).object->faces;
    EXPECT_EQ(ModelSceneFindTexture(read.scene, faces[0].nt), nullptr);
    EXPECT_EQ(ModelSceneFindTexture(read.scene, faces[3].nt)->path, "my scene.obj_tex_1.png");
    EXPECT_EQ(files[1].name, "my scene.obj_tex_1.png");
    EXPECT_NE(TextOfBytes(files[2].bytes).find("map_d my scene.obj_tex_1.png"), std::string::npos);
    EXPECT_NE(TextOfBytes(files[0].bytes).find("\no first_one\n"), std::string::npos);
    EXPECT_NE(TextOfBytes(files[0].bytes).find("\no first_one0\n"), std::string::npos);
}

TEST(RoundTrip, DirectXKeepsTheNumbersOfTextures) {
    const std::vector<uint8_t> bytes = WriteXTextFile(SceneOfTwo());
    const ModelScene read = ImportDirectXText(SourceOf(bytes)).scene;
    EXPECT_EQ(read.nodes.at(1).name, "Mesh_1");
    EXPECT_EQ(read.nodes.at(1).object->faces[3].nt, 7);
}

TEST(RoundTrip, VertexKeysThatAreFlatOnOneAxis) {
    ModelScene scene;
    Object3D& object = *ModelSceneAddObject(scene, "flag", UnevenTetrahedron()).object;
    for (const char* name : {"", "wave", ""}) {
        object.keys.push_back({name, {{{1, 5, 0}}, {{2, 5, -3}}, {{0, 5, 4}}, {{7, 5, 1}}}});
    }
    const std::vector<uint8_t> bytes = Write3Dv11(scene);
    const ModelScene read = Load3Dv10(SourceOf(bytes)).scene;
    const VertexKey& key = read.nodes.at(0).object->keys.at(1);
    EXPECT_EQ(key.name, "wave");
    for (int i = 0; i < 4; i++) {
        ExpectNear(key.vertices[i].position, object.keys[1].vertices[i].position, 0.01f);
    }
}

TEST(RoundTrip, LargeObjectsAreSplitFor3ds) {
    PolygonMesh strip;
    for (int i = 0; i < 70'000; i++) {
        strip.positions.push_back({static_cast<float>(i / 2) / 4096, static_cast<float>(i % 2), 0});
        if (i >= 2) {
            strip.corners.insert(strip.corners.end(), {{i - 2}, {i - 1}, {i}});
            strip.polygons.push_back({3});
        }
    }
    ModelScene scene;
    ModelSceneAddObject(scene, "strip", std::move(BuildPolygonObject(strip)->object));
    const std::vector<uint8_t> bytes = Write3dsFile(scene);
    const ModelScene read = Read3dsScene(SourceOf(bytes)).scene;
    EXPECT_EQ(read.nodes.size(), 2u);
    ExpectSameModel(read, scene);
}
