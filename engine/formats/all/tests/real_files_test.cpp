// Debian's test models, read by us and by assimp: both must find the same surface.

#include <assimp/postprocess.h>
#include <assimp/scene.h>

#include <assimp/Importer.hpp>
#include <filesystem>
#include <map>
#include <set>

#include "engine/formats/all/model_disk.h"
#include "engine/formats/all/model_import.h"
#include "engine/formats/fbx/fbx_export.h"
#include "engine/formats/gltf/gltf_files.h"
#include "engine/formats/model/tests/model_fixtures.h"
#include "engine/formats/others/directx_files.h"
#include "engine/formats/others/obj_files.h"
#include "engine/formats/others/ply_files.h"
#include "engine/formats/others/stl_files.h"
#include "engine/formats/others/studio_files.h"
#include "platform/files/path_names.h"

namespace {

const std::filesystem::path modelsFolder = "/usr/share/assimp/models";

// What the reason must say, by the end of the file's path.
const std::map<std::string, std::string> refusals = {
    {"AsXML.xml", "no XML3D"},
    {"cameras.dae", "no mesh"},
    {"lights.dae", "no mesh"},
    {"draco/2CylinderEngine.gltf", "KHR_draco"},
    {"SceneWithoutNodes.gltf", "no mesh"},
    {"NoScene.gltf", "no mesh"},
    {"sceneWrongType.gltf", "was not found"},
    {"MissingBin/BoxTextured.gltf", "was not found"},
    {"IncorrectVertexArrays/Cube.gltf", "cut short"},
    {"AllIndicesOutOfRange.gltf", "name vertices"},
    {"badUint.gltf", "wrong kind"},
    {"badArray.gltf", "wrong kind"},
    {"BoxWithInfinites.glb", "infinite"},
    {"RecursiveNodes.gltf", "own children"},
    {"Mode_00.gltf", "Lines"},
    {"Mode_01.gltf", "Lines"},
    {"Mode_02.gltf", "Lines"},
    {"Mode_03.gltf", "Lines"},
    {"Mode_07.gltf", "Lines"},
    {"Mode_08.gltf", "Lines"},
    {"Mode_09.gltf", "Lines"},
    {"Mode_10.gltf", "Lines"},
    {"pond.0.ply", "cut short"},
    {"issue623.ply", "cut short"},
    {"test_cube_compressed.x", "Binary format"},
    {"test_cube_binary.x", "Binary format"},
    {"fromtruespace_bin32.x", "Binary format"},
};

// Where assimp gives another surface, and why.
const std::map<std::string, std::string> differences = {
    {"cube_UTF16LE.dae", "it refuses the file"},
    {"library_animation_clips.dae", "it refuses the file"},
    {"texcoord_crash.gltf", "it refuses the file"},
    {"badNumber.gltf", "it refuses the file"},
    {"badExtension.gltf", "it refuses the file"},
    {"badObject.gltf", "it refuses the file"},
    {"badString.gltf", "it refuses the file"},
    {"box_UTF16BE.obj", "it refuses the file"},
    {"box_nested_animation.dae", "it leaves the skin out of account"},
    {"simple_skin.gltf", "it leaves the skin out of account"},
    {"Testwuson.X", "it leaves the skin out of account"},
    {"BCN_Epileptic.X", "it leaves the skin out of account"},
    {"TextureTransformTest.gltf", "it keeps the maps' transforms in the materials"},
    {"test_cube_text.x", "it leaves a mirrored mesh inside out"},
};

const std::string* EntryOf(const std::map<std::string, std::string>& table,
                           const std::string& path) {
    const auto found = std::find_if(table.begin(), table.end(),
                                    [&](const auto& entry) { return path.ends_with(entry.first); });
    return found == table.end() ? nullptr : &found->second;
}

struct PeerModel {
    ModelScene scene;
    std::set<std::string> pictures;
};

PeerModel ReadWithPeer(const std::string& path) {
    Assimp::Importer importer;
    const aiScene* read =
        importer.ReadFile(path, aiProcess_Triangulate | aiProcess_PreTransformVertices);
    PeerModel peer;
    for (const aiMesh* mesh :
         read ? std::span(read->mMeshes, read->mNumMeshes) : std::span<aiMesh*>()) {
        PolygonMesh polygons;
        for (unsigned i = 0; i < mesh->mNumVertices; i++) {
            const aiVector3D map =
                mesh->HasTextureCoords(0) ? mesh->mTextureCoords[0][i] : aiVector3D(0, 1, 0);
            polygons.positions.push_back(std::bit_cast<Vec3>(mesh->mVertices[i]));
            polygons.maps.push_back(FlipMap({map.x, map.y}));
        }
        for (const aiFace& face : std::span(mesh->mFaces, mesh->mNumFaces)) {
            for (const int corner : std::span(face.mIndices, face.mNumIndices)) {
                polygons.corners.push_back({corner, corner});
            }
            polygons.polygons.push_back({static_cast<int>(face.mNumIndices)});
        }
        ModelSceneAddObject(
            peer.scene, "", std::move(BuildPolygonObject(polygons)->object),
            FileToSystem(FileExtensionUpper(path) == "STL" ? FileAxes::ZUp : FileAxes::YUp));
        if (aiString name; read->mMaterials[mesh->mMaterialIndex]->GetTexture(
                               aiTextureType_DIFFUSE, 0, &name) == AI_SUCCESS) {
            peer.pictures.insert(name.C_Str());
        }
    }
    peer.pictures.erase("$texture_dummy.bmp"); // its name for none
    return peer;
}

// Each of the peer's pictures is one of ours, and loads where it is to be had.
void ExpectPictures(const ModelImport& ours, const PeerModel& peer, const std::string& folder) {
    for (const std::string& name : peer.pictures) {
        const bool embedded = name.starts_with('*');
        const std::string path = FindModelPicture(folder, name);
        const auto texture = std::find_if(
            ours.scene.textures.begin(), ours.scene.textures.end(), [&](const ModelTexture& t) {
                return embedded       ? !t.embedded.empty()
                       : path.empty() ? FileNameOfPath(t.path) == FileNameOfPath(name)
                                      : t.foundPath == path;
            });
        ASSERT_NE(texture, ours.scene.textures.end()) << name;
        ImageBuffer picture;
        EXPECT_EQ(LoadModelPicture(*texture, picture), embedded || !path.empty()) << name;
    }
}

void ExpectSameSurface(const ModelImport& ours, const std::string& path) {
    const PeerModel peer = ReadWithPeer(path);
    const ModelMeasures a = MeasureModel(ours.scene), b = MeasureModel(peer.scene);
    ASSERT_EQ(a.faces > 0, b.faces > 0);
    if (a.faces == 0) {
        return;
    }
    // These two are scaled on purpose.
    const float size = Vec3Length(b.high - b.low);
    const bool scaled = ours.singleObjectMode || FileExtensionUpper(path) == "3DS";
    const float scale = scaled ? size / Vec3Length(a.high - a.low) : 1;
    EXPECT_NEAR(a.area * scale * scale, b.area, 2e-3 * b.area);
    EXPECT_NEAR(a.volume * scale * scale * scale, b.volume, 1e-3 * b.area * size);
    ExpectNear(a.low * scale, b.low, 1e-3f * size);
    ExpectNear(a.high * scale, b.high, 1e-3f * size);
    if (!peer.pictures.empty()) {
        ExpectNear(a.mapMoment * (scale * scale * scale), b.mapMoment,
                   0.01f * std::max(Vec3Length(b.mapMoment), static_cast<float>(b.area) * size));
    }
    ExpectPictures(ours, peer, FolderOfPath(path));
}

class RealFiles : public testing::TestWithParam<const char*> {};

} // namespace

TEST_P(RealFiles, LoadLikeThePeerOrAreRefusedWithTheirReason) {
    int equal = 0, different = 0, refused = 0;
    for (const auto& entry :
         std::filesystem::recursive_directory_iterator(modelsFolder / GetParam())) {
        const std::string path = entry.path();
        if (!IsModelFile(path)) {
            continue;
        }
        SCOPED_TRACE(path);
        const ModelImport ours = ImportModelFile(path);
        if (const std::string* reason = EntryOf(refusals, path)) {
            EXPECT_NE(ours.error.find(*reason), std::string::npos) << ours.error;
            refused++;
        } else if (!ours.error.empty()) {
            ADD_FAILURE() << ours.error;
        } else if (EntryOf(differences, path) != nullptr) {
            EXPECT_GT(MeasureModel(ours.scene).area, 0);
            different++;
        } else {
            ExpectSameSurface(ours, path);
            equal++;
        }
    }
    EXPECT_GT(equal, 0);
    std::cout << GetParam() << ": " << equal << " like the peer, " << different << " otherwise, "
              << refused << " refused\n";
}

INSTANTIATE_TEST_SUITE_P(Debian, RealFiles,
                         testing::Values("3DS", "Collada", "glTF2", "MD2", "OBJ", "PLY", "STL",
                                         "X"),
                         [](const auto& info) { return std::string(info.param); });

TEST(WrittenFiles, OpenInThePeer) {
    const std::string folder = testing::TempDir() + "written_models";
    ModelScene scene;
    const Object3D& object = *ModelSceneAddObject(scene, "1 part", UnevenTetrahedron()).object;
    ASSERT_FALSE(SaveModelFiles(folder, ExportGltf({"a", object})));
    ASSERT_FALSE(SaveModelFiles(folder, WriteObjFile(scene, "a.obj", true)));
    ASSERT_FALSE(SaveModelFiles(
        folder, std::vector<ModelFile>{{"a.3ds", Write3dsFile(scene)},
                                       {"a.x", WriteXTextFile(scene)},
                                       {"a.ply", WritePlyFile(object, PlyForm::Mesh)},
                                       {"a.stl", WriteStlFile(object)}}));
    for (const std::string name : {"a/scene.gltf", "a.obj", "a.3ds", "a.x", "a.ply", "a.stl"}) {
        SCOPED_TRACE(name);
        ExpectSameModel(ReadWithPeer(folder + "/" + name).scene, scene,
                        name != "a.ply" && name != "a.stl");
    }
    std::filesystem::remove_all(folder);
}

// The peer finds what an animation moves by its name.
TEST(WrittenFiles, ShapesOfEqualNamesMoveInThePeer) {
    ModelScene scene;
    for (int i = 0; i < 2; i++) {
        Object3D& object = *ModelSceneAddObject(scene, "part", UnevenTetrahedron()).object;
        for (const float size : {1.0f, 2.0f}) {
            VertexKey& key = object.keys.emplace_back();
            for (const ObjectVertex& vertex : object.vertices) {
                key.vertices.push_back({Position(vertex) * size, vertex.normal});
            }
        }
    }
    const auto files =
        ExportFbx(scene, {.fileName = "a.fbx", .clips = ClipsOfKeys(scene, {"grow"})});
    ASSERT_TRUE(files);
    Assimp::Importer importer;
    const aiScene* read =
        importer.ReadFileFromMemory(files->at(0).bytes.data(), files->at(0).bytes.size(), 0, "fbx");
    ASSERT_NE(read, nullptr) << importer.GetErrorString();
    ASSERT_EQ(read->mNumMeshes, 2u);
    EXPECT_EQ(read->mMeshes[0]->mNumAnimMeshes, 1u);
    EXPECT_EQ(read->mMeshes[1]->mNumAnimMeshes, 1u);
    ASSERT_EQ(read->mNumAnimations, 1u);
    EXPECT_EQ(read->mAnimations[0]->mNumMorphMeshChannels, 2u);
}
