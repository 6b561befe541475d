#include "engine/formats/all/model_import.h"

#include <filesystem>

#include "engine/formats/all/model_disk.h"
#include "engine/formats/gltf/gltf_files.h"
#include "engine/formats/model/model_skin.h"
#include "engine/formats/model/tests/model_fixtures.h"
#include "engine/formats/others/own_mesh_files.h"
#include "platform/files/files.h"

namespace {

class ModelFolder : public testing::Test {
protected:
    void SetUp() override { std::filesystem::remove_all(folder); }
    void TearDown() override { std::filesystem::remove_all(folder); }

    void Save(const std::vector<ModelFile>& files) { ASSERT_FALSE(SaveModelFiles(folder, files)); }

    const std::string folder = testing::TempDir() + "models_" +
                               testing::UnitTest::GetInstance()->current_test_info()->name();
};

} // namespace

TEST_F(ModelFolder, PicturesAreFoundByWhatIsLeftOfTheirNames) {
    Save({{"m/wood.jpg"},
          {"m/wood.png"},
          {"m/Maps/Stone.TGA"},
          {"m/textures/sand.png"},
          {"m/grass.tga.png"},
          {"sky.png"},
          {"maps/clay.png"},
          {"textures/leaf.tga"},
          {"m/notes.txt"}});
    for (const auto& [name, found] : {std::pair{"wood.jpg", "/m/wood.jpg"},
                                      {"wood.bmp", "/m/wood.png"},
                                      {"maps\\stone.tga", "/m/Maps/Stone.TGA"},
                                      {"C:\\art\\maps\\stone.psd", "/m/Maps/Stone.TGA"},
                                      {"D:/gone/WOOD.JPG", "/m/wood.jpg"},
                                      {"sand.png", "/m/textures/sand.png"},
                                      {"grass.tga", "/m/grass.tga.png"},
                                      {"../sky.png", "/sky.png"},
                                      {"C:\\art\\maps\\clay.png", "/maps/clay.png"},
                                      {"leaf.rgb", "/textures/leaf.tga"},
                                      {"notes.txt", ""}}) {
        EXPECT_EQ(FindModelPicture(folder + "/m", name), *found == 0 ? "" : folder + found) << name;
    }
}

TEST_F(ModelFolder, NamesDontLeadOutOfTheFolder) {
    Save({{"secret"}, {"shared.mtl"}, {"m/a.gltf"}});
    EXPECT_EQ(FindModelSideFile(folder + "/m", "../secret"), "");
    EXPECT_EQ(FindModelSideFile(folder + "/m", folder + "/secret"), "");
    EXPECT_EQ(FindModelSideFile(folder + "/m", "..\\shared.mtl"), folder + "/shared.mtl");
    EXPECT_TRUE(SaveModelFiles(folder + "/m", std::vector<ModelFile>{{"../outside"}}));
}

TEST_F(ModelFolder, OneMessageListsTheMissingPicturesAndNothingIsWritten) {
    Save({TextFile("a.obj",
                   "mtllib A.MTL\nv 0 0 0\nv 1 0 0\nv 0 1 0\nusemtl a\nf 1 2 3\nusemtl b\nf 1 2 3\n"
                   "usemtl c\nf 1 2 3\nusemtl red\nf 1 2 3"),
          TextFile("a.mtl",
                   "newmtl a\nmap_Kd gone.png\nnewmtl b\nmap_Kd maps/sky.psd\nnewmtl unused\n"
                   "map_Kd other.png\nnewmtl c\nmap_Kd gone.png\nnewmtl red\nKd 1 0 0"),
          {"sky.psd"}});
    const ModelImport model = ImportModelFile(folder + "/a.obj");
    EXPECT_EQ(ImportRemarksText(model),
              "These pictures are missing:\ngone.png\n"
              "maps/sky.psd: this format is not read, save it as PNG");
    EXPECT_EQ(ListFolder(folder)->size(), 3u);
}

TEST_F(ModelFolder, FailuresAreTold) {
    Save({{"empty.obj"},
          TextFile("a.ase", "*3DSMAX"),
          TextFile("a.dae", "<a/>"),
          TextFile("a.obj", "hello"),
          TextFile("huge.obj", "v 1e99 0 0"),
          TextFile("huge.gltf", R"({"asset": {"version": "2.0"},
              "accessors": [{"componentType": 5126, "count": 3, "type": "VEC3"}],
              "meshes": [{"primitives": [{"attributes": {"POSITION": 0}}]}],
              "nodes": [{"mesh": 0, "translation": [1e30, 0, 0]},
                        {"children": [0], "scale": [1e30, 1, 1]}]})")});
    for (const auto& [name, start] :
         {std::pair{"empty.obj", "Error: File invalid.\nThe file is empty"},
          {"gone.obj", "Error: File invalid.\n\""},
          {"a.obj", "Error: File invalid.\nThe file holds no mesh"},
          {"huge.obj", "Error: File invalid.\nPositions"},
          {"huge.gltf", "Error: File invalid.\nPositions"},
          {"a.ase", "Error: File is in wrong format.\nFiles like"},
          {"a.dae", "Error: File is in wrong format.\nThis is no COLLADA"}}) {
        const ModelImport model = ImportModelFile(folder + "/" + name);
        EXPECT_TRUE(model.error.starts_with(start)) << name << ": " << model.error;
        EXPECT_TRUE(model.names.empty());
    }
}

// "scene.bin" is a folder here, as good as a full disk.
TEST_F(ModelFolder, ModelsAndTheirDataAreReplacedTogether) {
    Save({TextFile("a/scene.gltf", "old"), TextFile("a/scene.bin/x", "")});
    const std::vector<ModelFile> files = {TextFile("a/scene.gltf", "new"),
                                          TextFile("a/scene.bin", "new")};
    EXPECT_TRUE(SaveModelFiles(folder, files));
    EXPECT_EQ(ReadTextFile(folder + "/a/scene.gltf"), "old");
}

TEST(ModelImport, SkeletonsAreReducedFrom256BonesOn) {
    for (const int boneCount : {255, 256}) {
        std::vector<ModelJoint> joints;
        for (int i = 0; i < boneCount; i++) {
            joints.push_back({"b" + std::to_string(i), i - 1, {static_cast<float>(i), 0, 0}});
        }
        const Skeleton skeleton = BuildModelSkeleton(joints);
        std::vector<ModelFile> files = ExportGltf({"a", UnevenTetrahedron(), &skeleton, {}});
        files.back().name = "scene.bin";
        const ModelImport model = ImportModelSource(SourceOf(files[0].bytes, "scene.gltf", files));
        EXPECT_EQ(CountBones(*model.scene.nodes.at(0).skeleton), 255);
        EXPECT_EQ(std::ranges::count(model.remarks, "The skeleton was reduced to 255 bones."),
                  boneCount == 256);
    }
}

// The data are a triangle, the time 0, and a translation that is no number.
TEST(ModelImport, KeysThatAreNoNumbersComeToRest) {
    const float numbers[] = {0, 0, 0, 1, 0, 0, 0, 1, 0, NAN, 0, 0};
    const auto* first = reinterpret_cast<const uint8_t*>(numbers);
    const std::string text = R"({"asset": {"version": "2.0"}, "buffers": [{"uri": "a.bin"}],
      "bufferViews": [{"buffer": 0, "byteLength": 48}],
      "accessors": [{"bufferView": 0, "componentType": 5126, "count": 3, "type": "VEC3"},
        {"bufferView": 0, "componentType": 5126, "count": 1, "type": "SCALAR"},
        {"bufferView": 0, "byteOffset": 36, "componentType": 5126, "count": 1, "type": "VEC3"}],
      "meshes": [{"primitives": [{"attributes": {"POSITION": 0}}]}], "nodes": [{"mesh": 0}],
      "animations": [{"channels": [{"sampler": 0, "target": {"node": 0, "path": "translation"}}],
        "samplers": [{"input": 1, "output": 2}]}]})";
    const ModelImport model = ImportModelSource(
        SourceOf(BytesOfText(text), "a.gltf", {{"a.bin", {first, first + sizeof(numbers)}}}));
    EXPECT_EQ(KeyPose(*model.scene.nodes.at(0).skeleton, 0, 0), BonePose());
    EXPECT_EQ(model.remarks.size(), 1u);
}

TEST(ModelImport, LongAndEqualNamesKeepTheirNodesAndPlaces) {
    ModelScene scene;
    const std::string name(100, 'a');
    ModelSceneAddObject(scene, name, UnevenTetrahedron());
    ModelSceneAddObject(scene, name, UnevenTetrahedron()).object->y = 7;
    const std::vector<uint8_t> bytes = Write3Dv11(scene);
    const ModelImport model = ImportModelSource(SourceOf(bytes, "two.3d"));
    EXPECT_EQ(model.names.at(1).text, name);
    EXPECT_EQ(model.scene.nodes.at(model.names[1].node).object->y, 7);
    ExpectSameModel(model.scene, scene);
}
