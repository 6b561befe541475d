// Files of other programs. Those with reference meshes lie in the folder that the environment
// variable BRACKFEN_FBX_MODELS names; the others come with Debian's package assimp-testmodels.

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <utility>

#include "engine/formats/fbx/fbx_geometry.h"
#include "engine/formats/fbx/fbx_import.h"
#include "engine/formats/fbx/fbx_transforms.h"
#include "engine/formats/model/model_axes.h"
#include "engine/formats/model/model_text.h"
#include "engine/formats/model/tests/model_fixtures.h"
#include "platform/basics/text_numbers.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

constexpr float centimetre = 0.01f, inch = 0.0254f;

ModelResult ImportFile(const std::string& path) {
    const std::vector<uint8_t> bytes = ReadWholeFile(path).value();
    return ImportFbx({bytes, FileNameOfPath(path), {}});
}

std::vector<std::string> FbxFilesIn(const std::string& folder) {
    std::vector<std::string> names;
    const std::vector<FolderEntry> entries = ListFolder(folder).value();
    for (const FolderEntry& entry : entries) {
        if (FileExtensionUpper(entry.name) == "FBX") {
            names.push_back(entry.name);
        }
    }
    return names;
}

class FbxReferences : public testing::Test {
protected:
    void SetUp() override {
        const char* given = std::getenv("BRACKFEN_FBX_MODELS");
        if (given == nullptr) {
            GTEST_SKIP() << "BRACKFEN_FBX_MODELS names no folder of FBX files with references.";
        }
        folder = given;
    }

    // Of the positions and polygons of an OBJ file.
    ModelMeasures MeasureReference(const std::string& name, const Mat4& toSystem) const {
        const std::string file = ReadTextFile(JoinPath(folder, name + ".obj")).value();
        PolygonMesh mesh;
        for (std::string_view text = file; !text.empty();) {
            std::string_view line = TakeLine(text);
            const std::string_view keyword = TakeWord(line);
            if (keyword == "v") {
                mesh.positions.push_back(TakeVec3(line).value());
            } else if (keyword == "f") {
                mesh.polygons.emplace_back();
                for (auto corner = TakeWord(line); !corner.empty(); corner = TakeWord(line)) {
                    mesh.corners.push_back({ParseInt(corner) - 1, -1});
                    mesh.polygons.back().cornerCount++;
                }
            }
        }
        ModelScene scene;
        ModelSceneAddObject(scene, name, BuildPolygonObject(mesh).value().object, toSystem);
        return MeasureModel(scene);
    }

    std::string folder;
};

TEST_F(FbxReferences, EveryFileLoadsOrHasNothingToShow) {
    const std::set<std::string> withoutMeshes = {"blender_279_empty_cube_6100_ascii.fbx",
                                                 "maya_anim_light_7500_ascii.fbx",
                                                 "maya_camera_light_axes_y_up_7700_binary.fbx"};
    for (const std::string& name : FbxFilesIn(folder)) {
        const ModelResult result = ImportFile(JoinPath(folder, name));
        EXPECT_EQ(result.Refused(), withoutMeshes.contains(name)) << name << ": " << result.reason;
    }
}

TEST_F(FbxReferences, ShapesAsSaved) {
    struct Case {
        std::string scene, form;
        float unit = centimetre; // of the reference
        FileAxes axes = FileAxes::YUp;
    };
    const Case cases[] = {
        {"blender_279_default", "7400_binary", 1},
        {"blender_279_nested_meshes", "7400_binary"},
        {"blender_282_suzanne_and_transform", "7400_binary", 1},
        {"blender_293_half_skinned", "7400_binary", 1},
        {"blender_340_y_up", "7400_binary", 1, FileAxes::ZUp},
        {"max_geometry_transform_instances", "7700_ascii", inch, FileAxes::ZUp},
        {"maya_axes", "7700_ascii"},
        {"maya_cube", "7100_binary"},
        {"maya_equal_pivot", "7700_ascii"},
        {"maya_null_pivots", "7700_binary"},
        {"maya_pivots", "6100_ascii"},
        {"maya_poses", "7700_ascii"},
        {"maya_skinned_pivot", "7700_ascii"},
        {"motionbuilder_cube", "7700_binary"},
        {"revit_wall_square", "7700_binary"},
        {"zbrush_d20", "6100_ascii"},
        {"zbrush_vertex_color", "7500_ascii"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.scene);
        const ModelResult result = ImportFile(JoinPath(folder, c.scene + "_" + c.form + ".fbx"));
        const ModelMeasures actual = MeasureModel(result.scene);
        const ModelMeasures expected = MeasureReference(c.scene, FileToSystem(c.axes, c.unit));
        ExpectSameShape(actual, expected, 1e-3);
        EXPECT_NEAR(actual.volume, expected.volume, std::pow(expected.area, 1.5) * 1e-3);
    }
}

// An animated figure rests as its skin was bound; its plain node shows how the file was saved.
TEST_F(FbxReferences, PlainNodeOfAnAnimatedFigure) {
    ModelScene scene =
        ImportFile(JoinPath(folder, "motionbuilder_sausage_rrss_7700_binary.fbx")).scene;
    scene.nodes.resize(1);
    EXPECT_TRUE(std::exchange(scene.nodes[0].isAlternative, false));
    ExpectSameShape(
        MeasureModel(scene),
        MeasureReference("motionbuilder_sausage_rrss", FileToSystem(FileAxes::YUp, centimetre)),
        1e-3);
}

// The frames of the references lie between the keys that an import stores, so the file is posed for
// each of them.
TEST_F(FbxReferences, ShapesDuringTakes) {
    struct Case {
        std::string scene, form;
        std::vector<int> frames;
        float unit = centimetre;
        FileAxes axes = FileAxes::YUp;
    };
    const Case cases[] = {
        {"max_transformed_skin", "6100_ascii", {5, 15}, centimetre, FileAxes::ZUp},
        {"maya_null_pivots", "7700_binary", {6, 12}},
        {"motionbuilder_sausage_rrss", "7700_binary", {12, 24, 36, 48}},
    };
    for (const Case& c : cases) {
        const auto bytes = ReadWholeFile(JoinPath(folder, c.scene + "_" + c.form + ".fbx")).value();
        const bool isText = c.form.ends_with("ascii");
        const FbxNode document = (isText ? ReadFbxText(bytes) : ReadFbxBinary(bytes)).value();
        const FbxImportState state = ReadFbxImportState(document, isText).value();
        const FbxMaterialIds materials = {std::vector(state.textures.size(), -1),
                                          std::vector(state.materials.size(), -1)};
        for (const int frame : c.frames) {
            const std::string reference = c.scene + "_" + std::to_string(frame);
            SCOPED_TRACE(reference);
            const std::vector<Mat4> world =
                ComputeFbxWorldMatrices(state, &state.takes.at(0), frame / state.framesPerSecond);
            const FbxMeshPose pose = {
                world, state.axes * FileToSystem(FileAxes::YUp,
                                                 static_cast<float>(state.unitScale) * centimetre)};
            ModelScene scene;
            for (int slot = 0; slot < std::ssize(state.slots); slot++) {
                if (const int mesh = state.slots[slot].meshIndex; mesh >= 0) {
                    const FbxGeometry geometry = ReadFbxGeometry(state, state.meshes[mesh]).value();
                    auto built = BuildFbxGeometryObject(state, slot, geometry, materials, pose);
                    ModelSceneAddObject(scene, "", std::move(built.value().object));
                }
            }
            ExpectSameShape(MeasureModel(scene),
                            MeasureReference(reference, FileToSystem(c.axes, c.unit)), 1e-3);
        }
    }
}

TEST_F(FbxReferences, KeysOfThreeTakes) {
    const ModelResult result =
        ImportFile(JoinPath(folder, "maya_game_sausage_7500_binary_combined.fbx"));
    const std::map<std::string, int> keys = {
        {"wiggle_10", 10}, {"wiggle_18", 18}, {"spin_7", 28}, {"spin_15", 36}, {"deform_8", 50}};
    for (const auto& [frame, key] : keys) {
        SCOPED_TRACE(frame);
        ExpectSameShape(
            MeasureModel(result.scene, key),
            MeasureReference("maya_game_sausage_" + frame, FileToSystem(FileAxes::YUp, centimetre)),
            1e-3);
    }
    // Later in the last take a bone is squashed while its child isn't.
    ASSERT_EQ(result.remarks.size(), 2u);
    EXPECT_TRUE(result.remarks[1].starts_with("Animations: wiggle from key 1 ("));
}

TEST_F(FbxReferences, Pictures) {
    struct Case {
        const char *file, *picture;
        bool embedded;
    };
    for (const Case& c : {
             Case{"blender_293_textures_7400_binary", "checkerboard_diffuse.png", false},
             Case{"marvelous_quad_7200_ascii", "marvelous_quad_diffuse_100-1.png", true},
             Case{"max2009_cube_texture_6100_ascii", "tiny_clouds.png", false},
             Case{"maya_texture_layers_7500_binary", "checkerboard_weight.png", false},
         }) {
        SCOPED_TRACE(c.file);
        const ModelScene scene = ImportFile(JoinPath(folder, c.file) + ".fbx").scene;
        ASSERT_EQ(scene.textures.size(), 1u);
        EXPECT_EQ(scene.nodes[0].object->faces[0].nt, scene.materials[0].id);
        EXPECT_EQ(FileNameOfPath(scene.textures[0].path), c.picture);
        if (c.embedded) {
            EXPECT_EQ(scene.textures[0].embedded,
                      ReadWholeFile(JoinPath(folder, "textures/") + c.picture));
        }
    }
}

TEST(FbxRealFiles, PeersTestModelsLoad) {
    const std::string folder = "/usr/share/assimp/models/FBX";
    if (!FolderExists(folder)) {
        GTEST_SKIP() << "The package assimp-testmodels is not installed.";
    }
    for (const std::string& name : FbxFilesIn(folder)) {
        const bool isDamaged = name == "transparentTest.fbx"; // its zeros have become blanks
        EXPECT_EQ(ImportFile(JoinPath(folder, name)).Refused(), isDamaged) << name;
    }
}

} // namespace
