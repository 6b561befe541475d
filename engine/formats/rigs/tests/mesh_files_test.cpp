#include <gmock/gmock.h>

#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/tests/model_fixtures.h"
#include "engine/formats/rigs/binary_mesh.h"
#include "engine/formats/rigs/pcb_files.h"
#include "engine/formats/rigs/pcb_skeleton.h"
#include "engine/formats/rigs/tests/sample_files.h"
#include "engine/formats/rigs/xml3d_meshes.h"
#include "engine/shapes/primitives.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// A turned box on two bones, and a plain one.
ModelScene TwoBoxes() {
    ModelScene scene;
    for (const char* name : {"MESHCHUNK", "plain"}) {
        Object3D box;
        CreateBoxMesh(box, 1.0f / 3, 2, 3);
        ModelSceneAddObject(scene, name, std::move(box)).object->y = -4.0f * scene.nodes.size();
    }
    ModelNode& node = scene.nodes[0];
    node.object->rz = 25;
    node.skeleton =
        std::make_unique<Skeleton>(BuildModelSkeleton({{{"", -1, {}}, {"", 0, {0, 1, 0}}}}));
    EditKeyPose(*node.skeleton, 1000, 1) = {{30, 0, 0}, {1, 0, 0}};
    for (ObjectVertex& vertex : node.object->vertices) {
        BindVertex(vertex, {}, vertex.y > 0);
    }
    return scene;
}

// The first file is the model.
ModelResult Read(ModelResult (*read)(const ModelSource&), const std::vector<ModelFile>& files) {
    return read(SourceOf(files[0].bytes, files[0].name, files));
}

TEST(MeshFiles, WhatGoesOutComesBackAndShortenedCopiesDont) {
    ModelScene scene = TwoBoxes();
    struct Case {
        std::vector<ModelFile> files;
        ModelResult (*read)(const ModelSource&);
        const char* secondName;
    };
    const Case cases[] = {{ExportXml3dMesh(scene, "a.xml"), ImportXml3dMesh, "OBJECT 1"},
                          {{{"a.mesh", ExportBinaryMesh(scene)}}, ImportBinaryMesh, "MESH1"},
                          {{{"a.pcb", ExportPcbFile(scene)}}, ReadPcbFile, "plain"}};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.files[0].name);
        const ModelResult back = Read(c.read, c.files);
        EXPECT_THAT(back.remarks, testing::IsEmpty());
        ASSERT_EQ(back.scene.nodes.size(), 2u);
        EXPECT_EQ(back.scene.nodes[1].name, c.secondName);
        ExpectSameShape(MeasureModel(back.scene), MeasureModel(scene), 1e-6);
        EXPECT_NEAR(MeasureModel(back.scene).volume, 4, 1e-4);
        for (size_t i = 0; i < scene.nodes[1].object->vertices.size(); i++) {
            EXPECT_EQ(back.scene.nodes[1].object->vertices.at(i).v,
                      scene.nodes[1].object->vertices[i].v);
        }
        const std::vector<uint8_t>& file = c.files[0].bytes;
        for (size_t size = 0; size + 1 < file.size(); size += size < 2000 ? 1 : 37) {
            const std::vector<uint8_t> start(file.begin(), file.begin() + size);
            const ModelResult cut = c.read({start, "", {}});
            // A mesh file may end behind any mesh, and no count tells.
            ASSERT_TRUE(cut.Refused() ||
                        (c.read == ImportBinaryMesh && size == (file.size() + 25) / 2))
                << size;
        }
    }
}

TEST(MeshFiles, Xml3dKeepsItsSkeletonOrSaysWhyNot) {
    const ModelScene scene = TwoBoxes();
    std::vector<ModelFile> files = ExportXml3dMesh(scene, "a.xml");
    EXPECT_EQ(files.at(1).name, "object0.skeleton.xml");
    ExpectSameShape(MeasureModel(Read(ImportXml3dMesh, files).scene, 1000),
                    MeasureModel(scene, 1000));
    files.pop_back();
    EXPECT_THAT(Read(ImportXml3dMesh, files).remarks, ElementsAre(HasSubstr("not found")));
}

TEST(MeshFiles, Xml3dSubmeshesJoinAroundTheirMiddle) {
    const auto file = [](const std::string& last) {
        const std::string triangle =
            R"(<vertex><position/></vertex><vertex><position x="1"/></vertex>
            <vertex><position y="1"/></vertex><face v1="0" v2="1" v3=")" +
            last + R"("/></submesh>)";
        return R"(<XML3D><mesh/><mesh><submesh>)" + triangle +
               R"(<submesh><frame><position x="2"/></frame>)" + triangle + "</mesh></XML3D>";
    };
    const ModelResult result = ImportXml3dMesh({BytesOfText(file("2")), "", {}});
    EXPECT_EQ(result.scene.nodes.at(0).object->x, 1);
    EXPECT_EQ(MeasureModel(result.scene).high.x, 3);
    EXPECT_THAT(ImportXml3dMesh({BytesOfText(file("3")), "", {}}).reason, HasSubstr("lacks"));
}

TEST(MeshFiles, NormalsComeBack) {
    const ModelScene scene = TwoBoxes();
    Vec3& normal = scene.nodes[1].object->vertices[0].normal;
    normal += Vec3{0.1f, 0.2f, 0.3f};
    Vec3Normalize(normal);
    for (const ModelResult& back : {Read(ImportBinaryMesh, {{"a.mesh", ExportBinaryMesh(scene)}}),
                                    Read(ImportXml3dMesh, ExportXml3dMesh(scene, "a.xml"))}) {
        ExpectNear(back.scene.nodes.at(1).object->vertices.at(0).normal, normal);
    }
}

TEST(MeshFiles, LengthOfABinaryMesh) {
    const std::vector<uint8_t> file = ExportBinaryMesh(TwoBoxes());
    EXPECT_EQ(file.size(), 25 + 2 * (12 * 12 + 52 * 24 + 179 + 8u));
    EXPECT_EQ(file[27] + 256 * file[28], 12 * 12 + 52 * 24 + 179 + 8);
}

TEST(MeshFiles, BinaryMeshWithSharedVerticesAndSkeleton) {
    const ModelResult result = Read(
        ImportBinaryMesh, {{"a.mesh", SampleMeshFile()}, {"a.skeleton", SampleSkeletonFile()}});
    EXPECT_THAT(result.remarks, ElementsAre(HasSubstr("MESH0 has no faces")));
    const ModelNode& node = result.scene.nodes.at(0);
    EXPECT_EQ(node.name, "SKELETONMESH1");
    EXPECT_EQ(node.object->faces.at(1).tag, 1);
    ASSERT_EQ(CountBones(*node.skeleton), 3);
    ExpectNear(node.skeleton->bones[2].pivot, {0, -1, 0});
    // The upper bone's own x points up, so a turn about it swings the tip from x to the file's -z.
    ExpectNear(PlacedVertices(node, 1)[2], {0, -2, 1});
    ExpectNear(PlacedVertices(node, 1)[1], {1, 0, 0});
}

TEST(MeshFiles, PcbWithTextureBonesAndFrames) {
    const ModelResult result = Read(ReadPcbFile, {{"a.pcb", SamplePcbFile()}});
    EXPECT_THAT(result.remarks,
                ElementsAre(HasSubstr("first of their bones"), HasSubstr("missing vertices")));
    const ModelScene& scene = result.scene;
    ASSERT_EQ(scene.nodes.size(), 2u);
    const ModelNode& node = scene.nodes[0];
    const int texture = ModelSceneFindMaterial(scene, node.object->faces.at(0).nt)->textureId;
    EXPECT_EQ(ModelSceneFindTexture(scene, texture)->path, "wood.PNG");
    EXPECT_FLOAT_EQ(node.object->vertices[0].u, 0.7f);
    EXPECT_FLOAT_EQ(node.object->vertices[0].v, 0.8f);
    ExpectNear(PlacedVertices(scene.nodes[1])[2], {5, -2, 0});
    ExpectNear(PlacedVertices(node, 0)[2], {0, 0, 0});
    ExpectNear(node.frames.at(0).position, {1, -3, 2});
}

TEST(MeshFiles, PcbKeepsWholeLevelsOfBones) {
    std::vector<PcbBone> group;
    std::map<int, int> parents;
    int above = -1;
    for (const int levelSize : {1, 4, 10, 15, 6}) {
        for (int i = 0; i < levelSize; i++) {
            group.push_back({static_cast<int>(group.size()), {}});
            parents[group.back().id] = above;
        }
        above = group.back().id;
    }
    const PcbSkeleton built = BuildPcbSkeleton(group, parents).value();
    EXPECT_EQ(CountBones(built.skeleton), 30);
    EXPECT_EQ(built.boneOfPlace[35], built.boneOfId.at(29));
}

} // namespace
