#include <gmock/gmock.h>

#include <set>

#include "engine/animation/keyframe_track.h"
#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/files/animation_files.h"
#include "engine/edit/files/model_export.h"
#include "engine/edit/files/model_placing.h"
#include "engine/edit/files/model_reading.h"
#include "engine/edit/files/model_textures.h"
#include "engine/edit/files/outer_meshes.h"
#include "engine/image/png.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/instance_places.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/scene_textures.h"
#include "engine/shapes/primitives.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"

namespace {

using testing::HasSubstr;

// It changes when a face moves or is turned round.
float VolumeSeenFromAside(SceneRecord& scene) {
    const Vec3 aside = {3, -5, 7};
    double volume = 0;
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(scene, added)) {
            const std::unique_ptr<Object3D> mesh = CopyOuterMesh(scene, object);
            TransformObjectVertices(*mesh);
            for (const ObjectFace& face : mesh->faces) {
                const auto [a, b, c] = FaceCalcCorners(*mesh, face);
                volume +=
                    Vec3Dot(a - aside, Cross(c - a, b - a)) / 6 * Vec3Length(a + b + c - aside);
            }
        }
    }
    return static_cast<float>(volume);
}

// Wherever they lie, and in any order.
void ExpectSameCorners(const Object3D& a, const Object3D& b) {
    const auto places = [](const Object3D& object) {
        const Vec3 place = PlaceOf(object).position;
        Mat4 turn;
        Mat4RotationPart(StandingPlacement(object), turn);
        std::set<std::array<int64_t, 3>> rounded;
        for (const ObjectVertex& vertex : object.vertices) {
            const Vec3 corner = Transformed(Position(vertex), turn);
            rounded.insert({std::llround((double{place.x} + corner.x) * 500),
                            std::llround((double{place.y} + corner.y) * 500),
                            std::llround((double{place.z} + corner.z) * 500)});
        }
        return rounded;
    };
    EXPECT_EQ(places(a), places(b));
}

class ModelFiles : public EditTest {
protected:
    std::string Path(std::string_view name) { return JoinPath(folder.Path(), name); }

    std::string Write(std::string_view name, std::string_view text) {
        EXPECT_TRUE(SaveTextFile(Path(name), text, Durability::Scratch));
        return Path(name);
    }

    Outcome Export(ExportType type, std::string_view name) {
        return RunToEnd(edit, [&](Edit& e) { return ExportModelFile(e, {type, Path(name)}); });
    }

    Outcome Import(Edit& into, const std::string& path, const ModelImportOptions& options = {}) {
        return RunToEnd(into, [&](Edit& e) { return ImportWholeModels(e, {path}, options); });
    }

    // Two triangles: "pane" of glass, and "chair_2" whose picture is missing.
    std::string WriteObj() {
        const ImageBuffer glass = {std::vector<uint8_t>(4 * 4 * 4, 128), 4, 4, true};
        EXPECT_TRUE(SaveWholeFile(Path("Glass.png"), EncodeStoredPicture(glass)));
        Write("a.mtl", "newmtl glass\nmap_Kd C:\\art\\glass.png\nnewmtl wood\nmap_Kd wood.png\n");
        return Write("a.obj",
                     "mtllib a.mtl\no pane\nv 3 0 0\nv 6 0 0\nv 3 3 0\nusemtl glass\nf 1 2 3\n"
                     "o chair_2\nv 0 0 1\nv 1 0 1\nv 0 1 1\nusemtl wood\nf 4 5 6\n");
    }

    TemporaryFolder folder{testing::TempDir()};
    SceneRecord other;
    Edit otherEdit = {other, bench};
};

} // namespace

TEST_F(ModelFiles, ScenesComeBackInPlaceAndRightSideOut) {
    DeleteWorldObject(scene, Sample::cloud.index);
    Mesh(Sample::block).ry = 30;
    Mesh(Sample::crate).rz = 50;
    const float volume = VolumeSeenFromAside(scene);
    for (const ExportType type : {ExportType::OwnMesh, ExportType::Asc, ExportType::Pcb,
                                  ExportType::DirectX, ExportType::Xml3d, ExportType::BinaryMesh,
                                  ExportType::Obj, ExportType::ObjWithTextures, ExportType::Fbx}) {
        SCOPED_TRACE(ExportExtensionWord(type));
        ASSERT_TRUE(IsDone(Export(type, "scene.v2")));
        for (const ModelImportOptions options : {ModelImportOptions(),
                                                 {.style = ImportStyle::Dropped},
                                                 {.importMergeAll = true},
                                                 {.importToAdded = true}}) {
            SceneRecord empty;
            Edit into = {empty, bench};
            ASSERT_TRUE(IsDone(Import(into, CompletedExportPath(type, Path("scene.v2")), options)));
            EXPECT_NEAR(VolumeSeenFromAside(empty) / volume, 1, 1e-3);
            EXPECT_EQ(FindSceneFaults(empty), "");
        }
    }
}

// Floats are half a unit apart at the place on the map.
TEST_F(ModelFiles, MapCoordinatesPlacesAndGlassComeBack) {
    using enum ExportType;
    struct Case {
        const char* name;
        ObjectPlace place;
        int opacity;
        std::vector<ExportType> types;
    };
    const std::vector<ExportType> all = {OwnMesh, Asc, Pcb, DirectX,       Xml3d,          Stl, Obj,
                                         Gltf,    Fbx, Ply, PlyPointCloud, ObjWithTextures};
    for (const Case& c : {Case{"map", {{457812, -3.25f, 5428340}, {}}, 100, all},
                          Case{"placed", {{5, -6, 7}, {10, 30, 70}}, 100, all},
                          Case{"glass", {}, 30, {Gltf, Fbx, ObjWithTextures}},
                          Case{"thin glass", {}, 5, {Gltf, Fbx, ObjWithTextures}},
                          Case{"dark glass", {}, 95, {Gltf, Fbx, ObjWithTextures}}}) {
        SceneRecord written;
        ImageBuffer grey;
        ASSERT_TRUE(CreateImage(grey, 128, 128));
        ASSERT_TRUE(TextureImageSet(written, 0, grey, {.opacity = c.opacity}));
        auto box = std::make_unique<Object3D>();
        CreateBoxMesh(*box, 0.1f, 0.2f, 0.3f);
        PutObject(*box, c.place);
        box->status = exteriorStatus;
        AddWorldObject(written, std::move(box));
        MakeCurrent(written, {false, 0});
        Edit from = {written, bench};
        for (const ExportType type : c.types) {
            const std::string path = Path("a." + std::string(ExportExtensionWord(type)));
            ASSERT_TRUE(IsDone(RunToEnd(from, [&](Edit& e) {
                return ExportModelFile(e, {type, path});
            })));
            for (const ImportStyle style : {ImportStyle::Chosen, ImportStyle::Dropped}) {
                SCOPED_TRACE(std::string(c.name) + " " + path);
                SceneRecord read;
                Edit into = {read, bench};
                ASSERT_TRUE(IsDone(
                    Import(into, type == Gltf ? Path("a/scene.gltf") : path, {.style = style})));
                ExpectSameCorners(*read.worldObjects.at(0), *written.worldObjects[0]);
                EXPECT_EQ(type != PlyPointCloud && read.worldObjects[0]->faces.at(0).ref == 1,
                          c.opacity < 100);
            }
        }
    }
}

TEST_F(ModelFiles, CloudsOfPointsComeBack) {
    using enum ExportType;
    SceneRecord written;
    AddWorldObject(written, DuplicateObject3D(Mesh(Sample::cloud)));
    MakeCurrent(written, {false, 0});
    const Vec4 red = {1, 0, 0, 1}, white = {1, 1, 1, 1};
    for (ObjectVertex& point : written.worldObjects[0]->vertices) {
        SetVertexColour(point, red);
    }
    Edit from = {written, bench};
    for (const ExportType type : {OwnMesh, Asc, Pcb, DirectX, Xml3d, Obj, Fbx, Ply}) {
        const std::string path = Path("a." + std::string(ExportExtensionWord(type)));
        SCOPED_TRACE(path);
        ASSERT_TRUE(IsDone(RunToEnd(from, [&](Edit& e) {
            return ExportModelFile(e, {type, path});
        })));
        SceneRecord read;
        Edit into = {read, bench};
        ASSERT_TRUE(IsDone(Import(into, path)));
        ExpectSameCorners(*read.worldObjects.at(0), *written.worldObjects[0]);
        const ObjectVertex& point = read.worldObjects[0]->vertices.at(0);
        EXPECT_EQ(VertexColour(point), type == Ply ? red : white);
    }
}

TEST_F(ModelFiles, ExportsTellWhatTheyLeaveOut) {
    using enum ExportType;
    scene.vegetals.emplace_back();
    Mesh(Sample::room).x = 5'000'000;
    SetVertexColour(Mesh(Sample::cloud).vertices[0], {1, 0, 0, 1});
    for (const auto& [type, lost] :
         {std::pair(Obj, "colours of points"), std::pair(Fbx, "colours of points"),
          std::pair(Studio, "clouds of points, places finer than 0.5 on such a map"),
          std::pair(OwnMesh, "plants of \"Something Green\"")}) {
        EXPECT_THAT(Export(type, "a").tip, HasSubstr(lost)) << ExportExtensionWord(type);
    }
    EXPECT_THAT(Export(Erl, "a").message, HasSubstr("too thin"));
    Mesh(Sample::room).x = 500;
    EXPECT_THAT(Export(Erl, "a").tip, HasSubstr("objects thinner than 6.5"));
    SceneRecord points;
    AddWorldObject(points, DuplicateObject3D(Mesh(Sample::cloud)));
    MakeCurrent(points, {false, 0});
    for (const ExportType type : {Stl, Erl, Studio, BinaryMesh, Gltf}) {
        EXPECT_THAT(ExportRefusal(points, type), HasSubstr("faces."));
    }
    EXPECT_EQ(ExportRefusal(points, Ply), "");
}

TEST_F(ModelFiles, OnlyMergingRoundsWhatStandsFarApartAndTellsIt) {
    const std::string path =
        Write("a.obj",
              "o near\nv 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n"
              "o far\nv 0 0 5428340.1\nv 1 0 5428340.1\nv 0 1 5428340.1\nf 4 5 6\n");
    EXPECT_EQ(Import(otherEdit, path).message,
              "The model is 5400000 wide. Scale /100 makes it easier to work on. Right button: "
              "Edition > Scale.");
    EXPECT_THAT(Import(otherEdit, path, {.importMergeAll = true}).message,
                HasSubstr("\"a\" is so large that its points are rounded to 0.5"));
}

TEST_F(ModelFiles, FiguresKeepTheirBonesAndShapeOnMaps) {
    const Skeleton& bones = *scene.worldSkeletons[Sample::figure.index];
    SceneRecord written;
    AddWorldObject(written, DuplicateObject3D(Mesh(Sample::figure)),
                   std::make_unique<Skeleton>(bones));
    MakeCurrent(written, {false, 0});
    Object3D& figure = *written.worldObjects[0];
    figure.status = exteriorStatus;
    PutObject(figure, {{457812, 0, 5428340}, {}});
    Edit from = {written, bench};
    for (const auto& [type, name] :
         {std::pair(ExportType::Fbx, "a.fbx"), std::pair(ExportType::Gltf, "a/scene.gltf"),
          std::pair(ExportType::Xml3d, "a.xml")}) {
        SCOPED_TRACE(name);
        ASSERT_TRUE(IsDone(RunToEnd(from, [&](Edit& e) {
            return ExportModelFile(e, {type, Path("a")});
        })));
        SceneRecord read;
        Edit into = {read, bench};
        ASSERT_TRUE(IsDone(Import(into, Path(name))));
        EXPECT_EQ(CountBones(*read.worldSkeletons.at(0)), CountBones(bones));
        ExpectSameCorners(*read.worldObjects[0], figure);
    }
}

TEST_F(ModelFiles, FiguresKeepBonesAndPictures) {
    MakeCurrent(scene, Sample::figure);
    ASSERT_TRUE(IsDone(Export(ExportType::Gltf, "figure")));
    ASSERT_TRUE(IsDone(Import(otherEdit, Path("figure/scene.gltf"))));
    ASSERT_NE(other.worldSkeletons.at(0), nullptr);
    EXPECT_EQ(other.worldSkeletons[0]->root, 0);
    EXPECT_GE(CountBones(*other.worldSkeletons[0]), 3);
    EXPECT_EQ(other.worldObjects[0]->faces.at(0).nt, 1);
    EXPECT_EQ(FindSceneFaults(other), "");

    ASSERT_TRUE(IsDone(ExportBoneFile(edit, Path("bones.xml"), {.range = {0, 2}})));
    MakeCurrent(scene, Sample::room);
    EXPECT_EQ(ImportBoneFile(edit, Write("no.xml", "<a/>"), {}).kind, OutcomeKind::Refused);
    ASSERT_TRUE(IsDone(ImportBoneFile(edit, Path("bones.xml"), {})));
    EXPECT_EQ(CountBones(*scene.worldSkeletons[Sample::room.index]), 3);
}

TEST_F(ModelFiles, PointCloudsAreWorldObjects) {
    const std::string path = Write("cloud.asc", "1 2 3 255 0 0\n4 5 6 255 0 0\n7 8 8 255 0 0\n");
    for (const bool mergesAll : {false, true}) {
        const size_t before = other.worldObjects.size();
        ASSERT_TRUE(
            IsDone(Import(otherEdit, path, {.importMergeAll = mergesAll, .importToAdded = true})));
        EXPECT_EQ(other.worldObjects.size(), before + 1);
        EXPECT_TRUE(other.addedObjects.empty());
    }

    // Only the cloud of a whole scene needs a place in the world.
    ASSERT_TRUE(IsDone(Export(ExportType::OwnMesh, "scene")));
    while (WorldObjectCount(other) < maximumSceneObjects - 1) {
        AddWorldObject(other, std::make_unique<Object3D>());
    }
    EXPECT_TRUE(IsDone(Import(otherEdit, CompletedExportPath(ExportType::OwnMesh, Path("scene")),
                              {.importToAdded = true})));
    EXPECT_EQ(WorldObjectCount(other), maximumSceneObjects);
    EXPECT_GT(AddedObjectCount(other), 1);
}

TEST_F(ModelFiles, FormatsWithoutBonesShowThePose) {
    MakeCurrent(scene, Sample::figure);
    Skeleton& tree = *scene.worldSkeletons[Sample::figure.index];
    tree.skinned = 1;
    const auto radiusOf = [&](ExportType type) {
        EXPECT_TRUE(IsDone(Export(type, "figure")));
        SceneRecord target;
        Edit into = {target, bench};
        EXPECT_TRUE(IsDone(Import(into, CompletedExportPath(type, Path("figure")))));
        return ObjectRadius(*target.worldObjects.at(0));
    };
    for (const ExportType type : {ExportType::Stl, ExportType::Ply}) {
        tree.bones[1].scale = {1, 1, 1};
        const float atRest = radiusOf(type);
        tree.bones[1].scale = {3, 3, 3};
        EXPECT_GT(radiusOf(type), 1.2f * atRest) << ExportExtensionWord(type);
    }
}

TEST_F(ModelFiles, PicturesGetSlotsAndMissingOnesAreNamed) {
    const Outcome outcome = Import(otherEdit, WriteObj());
    EXPECT_THAT(outcome.message, HasSubstr("wood.png"));
    const ObjectFace& pane = other.worldObjects.at(0)->faces.at(0);
    EXPECT_EQ(pane.nt, 1);
    EXPECT_EQ(pane.ref, 1);
    EXPECT_EQ(other.worldObjects.at(1)->faces.at(0).nt, 0);
    EXPECT_EQ(MarkedObjects(other).size(), 2u);
    EXPECT_TRUE(other.multiSelectMode);
}

// A smaller one may still find room, and colours always do. A sequence may fetch its nodes one by
// one from the same model.
TEST_F(ModelFiles, PicturesWithoutMemoryAreLeftOut) {
    constexpr uint64_t loadedSize = 4 * 128 * 128;
    std::string materials, faces = "mtllib a.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\n";
    const std::pair<std::string, int> sides[] = {
        {"broken", 4}, {"first", 4}, {"large", 256}, {"third", 4}, {"fourth", 4}};
    for (const auto& [name, side] : sides) {
        ImageBuffer picture;
        ASSERT_TRUE(CreateImage(picture, side, side));
        ASSERT_TRUE(SaveWholeFile(Path(name + ".png"), EncodeStoredPicture(picture)));
        materials += "newmtl " + name + "\nmap_Kd " + name + ".png\n";
        faces += "usemtl " + name + "\nf 1 2 3\n";
    }
    Write("broken.png", "no picture");
    Write("a.mtl", materials + "newmtl red\nKd 1 0 0\n");
    ModelImport model = ReadModelOrProject(Write("a.obj", faces + "usemtl red\nf 1 2 3\n"));
    SelectImportNames(model, WholeModelNames(model));
    for (const char* time : {"first", "second"}) {
        SCOPED_TRACE(time);
        uint64_t room = 3 * loadedSize - 1;
        LoadSelectedPictures(model, room);
        EXPECT_EQ(room, loadedSize - 1);
        EXPECT_EQ(ImportRemarksText(model),
                  "These pictures can't be read:\nbroken.png\n"
                  "There is not enough memory for these pictures:\nlarge.png\nfourth.png");
        EXPECT_EQ(std::ranges::count_if(
                      model.scene.textures,
                      [](const ModelTexture& texture) { return !texture.picture.pixels.empty(); }),
                  3);
    }
}

// Half the light of 188 is 137. Exported pictures hold their tint.
TEST_F(ModelFiles, ColoursOfGltfMaterialsTintTheirPictures) {
    const ImageBuffer light = {std::vector<uint8_t>(4 * 4 * 4, 188), 4, 4, true};
    ASSERT_TRUE(SaveWholeFile(Path("light.png"), EncodeStoredPicture(light)));
    // The last one's red is for programs that don't know its picture.
    std::string path = Write("a.gltf", R"({"asset": {"version": "2.0"},
        "buffers": [{"uri": "data:;base64,AAAAAAAAAAAAAAAAAACAPwAAAAAAAAAAAAAAAAAAgD8AAAAA"}],
        "bufferViews": [{"buffer": 0, "byteLength": 36}],
        "accessors": [{"bufferView": 0, "componentType": 5126, "count": 3, "type": "VEC3"}],
        "images": [{"uri": "light.png"}], "textures": [{"source": 0}], "nodes": [{"mesh": 0}],
        "materials": [
          {"pbrMetallicRoughness": {"baseColorTexture": {"index": 0}}},
          {"pbrMetallicRoughness": {"baseColorTexture": {"index": 0}, "baseColorFactor": [1, 0.5, 0, 1]}},
          {"pbrMetallicRoughness": {"baseColorTexture": {"index": 0}, "baseColorFactor": [1, 0.5, 0, 1]}},
          {"pbrMetallicRoughness": {"baseColorFactor": [1, 0, 0, 1]},
           "extensions": {"KHR_materials_pbrSpecularGlossiness": {"diffuseTexture": {"index": 0}}}}],
        "meshes": [{"primitives": [{"attributes": {"POSITION": 0}, "material": 0},
                                   {"attributes": {"POSITION": 0}, "material": 1},
                                   {"attributes": {"POSITION": 0}, "material": 2},
                                   {"attributes": {"POSITION": 0}, "material": 3}]}]})");
    for (int pass = 0; pass < 2; pass++) {
        SCOPED_TRACE(path);
        SceneRecord read;
        Edit into = {read, bench};
        ASSERT_TRUE(IsDone(Import(into, path)));
        std::multiset<std::vector<int>> colours;
        for (const ObjectFace& face : read.worldObjects.at(0)->faces) {
            const std::vector<uint8_t>& pixels = TexturePixels(read, face.nt)->pixels;
            colours.emplace(pixels.begin(), pixels.begin() + 4);
        }
        const std::vector<int> plain = {188, 188, 188, 188}, tinted = {188, 137, 0, 188};
        EXPECT_THAT(colours, testing::ElementsAre(tinted, tinted, plain, plain));
        EXPECT_EQ(CountTextureSlots(read), 3);
        ASSERT_TRUE(IsDone(RunToEnd(into, [&](Edit& e) {
            return ExportModelFile(e, {ExportType::Gltf, Path("b")});
        })));
        path = Path("b/scene.gltf");
    }
}

// Each tint is a copy: a hundred of a picture of 4096 x 4096 would take 6 GB.
TEST_F(ModelFiles, ManyTintsOfALargePictureAreSmaller) {
    constexpr int tintCount = 17;
    ModelImport model;
    model.singleObjectMode = true;
    Object3D& box = *ModelSceneAddObject(model.scene, "box", Object3D()).object;
    ImageBuffer large;
    ASSERT_TRUE(CreateImage(large, 2048, 2048));
    const std::vector<uint8_t> file = EncodeStoredPicture(large);
    for (int i = 0; i <= tintCount; i++) {
        ModelTexture& texture = ModelSceneAddTexture(model.scene, i, "a.png");
        texture.embedded = file;
        texture.tint.z = i < tintCount ? 0.5f : 1;
        box.faces.emplace_back().nt = static_cast<int16_t>(i);
    }
    uint64_t room = uint64_t{1} << 30;
    LoadSelectedPictures(model, room);
    EXPECT_EQ(model.scene.textures.front().picture.width, 1024);
    EXPECT_EQ(model.scene.textures.back().picture.width, 2048);
}

// The fourth as the replay of a project's lines adds it: slots then have let go of their pixels.
TEST_F(ModelFiles, PicturesThatTheSceneHasAreShared) {
    SceneRecord project;
    ModelScene model;
    for (const int id : {0, 1, 2}) {
        ModelTexture& texture = ModelSceneAddTexture(model, id, std::to_string(id));
        ASSERT_TRUE(CreateImage(texture.picture, 128, 128));
        FillImageAlpha(texture.picture, 255);
        texture.picture.pixels[0] = id == 1 ? 9 : 0; // the others are alike
        texture.used = true;
    }
    std::vector<int> added;
    const auto slots = [&](bool sharesOld) {
        const ImportedTextures textures = AddModelTextures(project, model, sharesOld, added);
        return std::array{textures.ofMaterial.at(0).first, textures.ofMaterial.at(1).first,
                          textures.ofMaterial.at(2).first};
    };
    EXPECT_EQ(slots(false), (std::array{1, 2, 1}));
    added.clear();
    EXPECT_EQ(slots(false), (std::array{3, 4, 3}));
    EXPECT_EQ(slots(false), (std::array{3, 4, 3})); // as for several files at once
    WaitSceneWorkersIdle(project);
    DropSlotPixels(project.textureSlots[2]);
    EXPECT_EQ(slots(true), (std::array{1, 2, 1}));
    added.clear();
    for (SceneTextureSlot& slot : project.textureSlots) {
        slot.used = true;
    }
    EXPECT_EQ(slots(false), (std::array{1, 2, 1}));
}

// The file names the project's texture slots, and has no pictures.
TEST_F(ModelFiles, OwnMeshesKeepTheirTexturesInTheirProject) {
    const auto facesWithPicture = [&] {
        ptrdiff_t count = 0;
        for (const std::unique_ptr<Object3D>& object : scene.worldObjects) {
            count += std::ranges::count(object->faces, 1, &ObjectFace::nt);
        }
        return count;
    };
    const ptrdiff_t before = facesWithPicture();
    ASSERT_GT(before, 0);
    ASSERT_TRUE(IsDone(Export(ExportType::OwnMesh, "scene")));
    ASSERT_TRUE(IsDone(Import(edit, Path("scene.3d"))));
    EXPECT_EQ(facesWithPicture(), 2 * before);
    ASSERT_TRUE(IsDone(Import(edit, Path("scene.3d"), {.importTextures = false})));
    EXPECT_EQ(facesWithPicture(), 3 * before);

    const ModelExportOptions withNames = {ExportType::OwnMesh, Path("names"), true};
    ASSERT_TRUE(IsDone(RunToEnd(edit, [&](Edit& e) { return ExportModelFile(e, withNames); })));
    ASSERT_TRUE(IsDone(Import(edit, Path("names.3d"))));
    EXPECT_EQ(facesWithPicture(), 6 * before);
}

// In the other formats v runs down anyway.
TEST_F(ModelFiles, OnlyFormatsThatTurnMapsRoundCanKeepThem) {
    using enum ExportType;
    for (const auto& [type, turns] :
         {std::pair(OwnMesh, true), std::pair(Pcb, true), std::pair(DirectX, false),
          std::pair(Xml3d, false), std::pair(BinaryMesh, false), std::pair(Gltf, false)}) {
        SCOPED_TRACE(ExportExtensionWord(type));
        std::vector<uint8_t> bytes[2];
        for (const bool keeps : {false, true}) {
            ModelExportOptions options = {type, Path("scene"), false, keeps};
            options.unsavedFiles = std::make_shared<UnsavedExport>();
            ASSERT_TRUE(
                IsDone(RunToEnd(edit, [&](Edit& e) { return ExportModelFile(e, options); })));
            for (const ModelFile& file : options.unsavedFiles->files) {
                bytes[keeps].insert(bytes[keeps].end(), file.bytes.begin(), file.bytes.end());
            }
        }
        EXPECT_FALSE(bytes[0].empty());
        EXPECT_EQ(bytes[0] != bytes[1], turns);
    }
}

TEST_F(ModelFiles, MatchingNamesReplaceAddedObjects) {
    Mesh(Sample::flag).name = Mesh(Sample::follower).name = "chair";
    constexpr int glass = 4;
    const std::string text = "INIT : LIGHT TOP 1 1 1\n[0] DLINK (MIDDLE)";
    Mesh(Sample::flag).status = glass;
    Mesh(Sample::flag).objectText = text;
    const std::array places = {StandingPosition(Mesh(Sample::flag)),
                               StandingPosition(Mesh(Sample::follower))};
    while (AddedObjectCount(scene) < maximumSceneObjects - 1) { // there is room for the pane
        AddAddedObject(scene, std::make_unique<Object3D>());
    }
    ASSERT_TRUE(IsDone(Import(edit, WriteObj(), {.importToAdded = true, .nameMatching = true})));
    EXPECT_EQ(AddedObjectCount(scene), maximumSceneObjects);
    EXPECT_EQ(FaceCount(Mesh(Sample::flag)), 1);
    EXPECT_EQ(FaceCount(Mesh(Sample::follower)), 1);
    EXPECT_EQ(Mesh(Sample::flag).status, glass);
    EXPECT_EQ(Mesh(Sample::flag).objectText, text);
    EXPECT_EQ(places, (std::array{StandingPosition(Mesh(Sample::flag)),
                                  StandingPosition(Mesh(Sample::follower))}));

    // New ones are named "ADDED", and aren't there to be replaced.
    const std::string own = Write("own.obj",
                                  "o ADDED_0\nv 3 0 0\nv 6 0 0\nv 3 3 0\nf 1 2 3\n"
                                  "o ADDED_1\nv 0 0 1\nv 1 0 1\nv 0 1 1\nf 4 5 6\n");
    ASSERT_TRUE(IsDone(Import(otherEdit, own, {.importToAdded = true, .nameMatching = true})));
    EXPECT_EQ(AddedObjectCount(other), 2);

    // Both nodes replace the same object, which is no multiple selection.
    DeleteAddedObject(other, 1);
    ASSERT_TRUE(IsDone(Import(otherEdit, own, {.importToAdded = true, .nameMatching = true})));
    EXPECT_EQ(AddedObjectCount(other), 1);
    EXPECT_FALSE(other.multiSelectMode);

    // What keyframes move stays on its way.
    KeyframeTrack& track = other.keyframeTrack;
    ASSERT_TRUE(ResizeAnimationKeys(track, AnimatedSceneOf(other), 1));
    FollowObjects(track, AnimatedSceneOf(other));
    track.addedObjects[0].keys[1].position.y -= 5;
    const Vec3 place = StandingPosition(*other.addedObjects[0]);
    const std::string moved =
        Write("moved.obj", "o ADDED_0\nv 30 0 0\nv 60 0 0\nv 30 3 0\nf 1 2 3\n");
    ASSERT_TRUE(IsDone(Import(otherEdit, moved, {.importToAdded = true, .nameMatching = true})));
    EXPECT_EQ(StandingPosition(*other.addedObjects[0]), place);
}

// Their own meshes are boxes that nobody sees.
TEST_F(ModelFiles, InstancesAreExportedAsWhatTheyShow) {
    Mesh(Sample::instance).ry = 30;
    const auto write = [&](ExportType type) {
        const ModelExportOptions options = {.exportFormatType = type,
                                            .path = Path("a"),
                                            .unsavedFiles = std::make_shared<UnsavedExport>()};
        EXPECT_TRUE(IsDone(RunToEnd(edit, [&](Edit& e) { return ExportModelFile(e, options); })));
        return options.unsavedFiles->files.front().bytes;
    };
    constexpr ExportType types[] = {
        ExportType::OwnMesh, ExportType::Asc,       ExportType::Studio, ExportType::Pcb,
        ExportType::Erl,     ExportType::DirectX,   ExportType::Xml3d,  ExportType::BinaryMesh,
        ExportType::CHeader, ExportType::SceneText, ExportType::Obj,    ExportType::Fbx};
    std::vector<std::vector<uint8_t>> files;
    std::ranges::transform(types, std::back_inserter(files), write);
    KeepShownShape(scene, Sample::instance);
    for (size_t i = 0; i < files.size(); i++) {
        EXPECT_TRUE(files[i] == write(types[i])) << ExportExtensionWord(types[i]);
    }
}

TEST_F(ModelFiles, InstancesInProjectsShowTheirSource) {
    std::string error;
    ASSERT_TRUE(SaveProjectFile(scene, Path("a.ovq"), {}, error)) << error;
    const int firstAdded = WorldObjectCount(scene), crate = firstAdded + Sample::crate.index,
              instance = firstAdded + Sample::instance.index;
    ASSERT_TRUE(IsDone(Import(otherEdit, Path("a.ovq"))));
    EXPECT_EQ(FaceCount(*other.worldObjects[instance]), FaceCount(Mesh(Sample::crate)));
    ASSERT_TRUE(IsDone(Import(otherEdit, Path("a.ovq"), {.importToAdded = true})));
    ParseAllNameTags(other);
    EXPECT_EQ(SourceOfInstance(other, instance - 1), crate - 1); // the cloud isn't among them
}

TEST_F(ModelFiles, NamesInProjectsKeepTheirLetters) {
    Mesh(Sample::ball).name = "Großes Rad";
    std::string error;
    ASSERT_TRUE(SaveProjectFile(scene, Path("a.ovq"), {}, error)) << error;
    ASSERT_TRUE(IsDone(Import(otherEdit, Path("a.ovq"))));
    EXPECT_TRUE(std::ranges::any_of(other.worldObjects, [](const auto& object) {
        return object->name.starts_with("GroßesRad_");
    }));
}

TEST_F(ModelFiles, ProjectsGetNoAdviceOnSize) {
    Mesh(Sample::ball).x = 1000;
    std::string error;
    ASSERT_TRUE(SaveProjectFile(scene, Path("a.ovq"), {}, error)) << error;
    const Outcome outcome = Import(otherEdit, Path("a.ovq"));
    EXPECT_TRUE(IsDone(outcome));
    EXPECT_EQ(outcome.message, "");
}

TEST_F(ModelFiles, FiguresOfProjectsGoOnReflecting) {
    WorldObjectState& state = scene.worldStates[Sample::figure.index];
    state.envMappingFactor = 90;
    state.secondTexture = Mesh(Sample::ball).faces[0].nt;
    std::string error;
    ASSERT_TRUE(SaveProjectFile(scene, Path("a.ovq"), {}, error)) << error;
    ASSERT_TRUE(IsDone(Import(otherEdit, Path("a.ovq"))));
    const WorldObjectState& imported = other.worldStates.at(Sample::figure.index);
    EXPECT_EQ(imported.envMappingFactor, 90);
    EXPECT_EQ(imported.secondTexture, other.worldObjects[Sample::ball.index]->faces[0].nt);
}

TEST_F(ModelFiles, LampsOfProjectsBringTheirPictures) {
    Mesh(Sample::flag).objectText = "INIT : SPOTMAP 1 1 1 NT 1";
    std::string error;
    ASSERT_TRUE(SaveProjectFile(scene, Path("a.ovq"), {}, error)) << error;
    const auto isFlag = [](const ImportName& name) { return name.text.starts_with("FLAG"); };
    const auto model = std::make_shared<ModelImport>(ReadModelOrProject(Path("a.ovq"), {}));
    const auto flag = std::ranges::find_if(model->names, isFlag) - model->names.begin();
    SelectImportNames(*model, std::array{static_cast<int>(flag)});
    ASSERT_TRUE(TextureImageBlank(other, 1, 8));
    ASSERT_TRUE(IsDone(RunToEnd(otherEdit, [&](Edit& e) {
        return Import3DWithTextures(e, Path("a.ovq"), model, {.importToAdded = true});
    })));
    const std::string& text = other.addedObjects.at(0)->objectText;
    const int slot = ReadLightTags(*other.addedObjects[0], text).at(0).spotMapTexture;
    EXPECT_EQ(TexturePixels(other, slot)->pixels.at(3), 0); // the other ones have no holes
}

// Also where the scene has the picture already, but without all this.
TEST_F(ModelFiles, TexturesOfProjectsKeepReliefGlowAndOpacity) {
    const int texture = Mesh(Sample::ball).faces[0].nt;
    const ImageBuffer picture = *TexturePixels(scene, texture);
    std::vector<uint8_t> heights(64 * 64, 128);
    heights[5] = 200;
    ASSERT_TRUE(TextureImageSet(scene, texture, picture, {.opacity = 40, .glowMode = 2}));
    ASSERT_TRUE(SetBumpSlotPixels(scene, texture, heights, 64, 64));
    std::string error;
    ASSERT_TRUE(SaveProjectFile(scene, Path("a.ovq"), {}, error)) << error;
    ASSERT_TRUE(TextureImageSet(other, 1, picture, {.opacity = 40, .glowMode = 2}));
    CreateFlatBumpMap(other, 1);
    for (const char* time : {"first", "second"}) {
        SCOPED_TRACE(time);
        const int first = WorldObjectCount(other);
        ASSERT_TRUE(IsDone(Import(otherEdit, Path("a.ovq"))));
        const int slot = other.worldObjects[first + Sample::ball.index]->faces[0].nt;
        EXPECT_EQ(TextureSettingsOf(other.textureSlots[slot]).opacity, 40);
        EXPECT_EQ(TextureSettingsOf(other.textureSlots[slot]).glowMode, 2);
        EXPECT_EQ(BumpPixels(other, slot)->pixels, heights);
    }
}

TEST_F(ModelFiles, ObjectsThatReplaceOthersStayLinked) {
    Mesh(Sample::flag).objectText = "[" + std::to_string(Sample::crate.index) + "] DLINK (0,0,0)";
    const std::string text = Mesh(Sample::flag).objectText;
    std::string error;
    ASSERT_TRUE(SaveProjectFile(scene, Path("a.ovq"), {}, error)) << error;
    ASSERT_TRUE(IsDone(Import(edit, Path("a.ovq"), {.importToAdded = true, .nameMatching = true})));
    EXPECT_EQ(Mesh(Sample::flag).objectText, text);
    ParseAllNameTags(scene);
    EXPECT_EQ(SourceOfInstance(scene, Sample::instance.index), Sample::crate.index);
}

TEST_F(ModelFiles, PointCloudsHaveTheColoursOfTextures) {
    MakeCurrent(scene, Sample::ball);
    ASSERT_TRUE(IsDone(Export(ExportType::PlyPointCloud, "a.ply")));
    ASSERT_TRUE(IsDone(Import(otherEdit, Path("a.ply"))));
    EXPECT_TRUE(std::ranges::any_of(other.worldObjects[0]->vertices, [](const ObjectVertex& point) {
        return VertexColour(point).x > 0;
    }));
}

TEST_F(ModelFiles, ExportsMoveAsTheKeyframesDo) {
    const Vec3 way = {1, 0, 5};
    std::vector<AddedObjectKey>& keys =
        scene.keyframeTrack.addedObjects.at(Sample::flag.index).keys;
    ASSERT_EQ(keys.size(), 3u);
    keys[1].position += way;
    EXPECT_THAT(Export(ExportType::Fbx, "scene").tip, HasSubstr("Keyframes 3.33 s"));
    EXPECT_THAT(Export(ExportType::Obj, "scene").tip, HasSubstr("vertex keys, keyframes"));

    MakeCurrent(scene, Sample::flag);
    EXPECT_THAT(Export(ExportType::Gltf, "flag").tip, HasSubstr("Anim 0.10 s, Keyframes 3.33 s"));
    ASSERT_TRUE(IsDone(Import(otherEdit, Path("flag/scene.gltf"))));
    ASSERT_NE(other.worldSkeletons.at(0), nullptr);
    const Skeleton& moved = *other.worldSkeletons[0];
    ASSERT_EQ(moved.takes.size(), 1u);
    EXPECT_NEAR(moved.takes[0].seconds, 3.333, 0.001);
    const Vec3 seen = KeyPose(moved, 1, 0).translation;
    EXPECT_NEAR(Vec3Length(seen - way), 0, 1e-4);
}

TEST_F(ModelFiles, FailuresAreTold) {
    EXPECT_THAT(Import(edit, Write("bad.fbx", "nonsense")).message,
                HasSubstr("Error: File invalid."));
    EXPECT_THAT(journal, testing::IsEmpty());
    Write("file", "");
    for (const ExportType type : {ExportType::Obj, ExportType::SceneText}) {
        EXPECT_THAT(Export(type, "file/below").message, HasSubstr("could not be written"));
    }
    MakeCurrent(scene, Sample::crate);
    EXPECT_EQ(Export(ExportType::Stl, "crate").kind, OutcomeKind::Refused);
}

TEST_F(ModelFiles, DumpsListTheScene) {
    ASSERT_TRUE(IsDone(Import(otherEdit, WriteObj())));
    const auto dump = [&](ExportType type) {
        EXPECT_TRUE(IsDone(ExportModelFile(otherEdit, {type, Path("dump")})));
        return ReadTextFile(CompletedExportPath(type, Path("dump"))).value_or("");
    };
    EXPECT_THAT(
        dump(ExportType::FaceMeasures),
        HasSubstr("[pane0]\n[Face 0] l1=3.000 l2=4.243 l3=3.000 a1\u221e=90.000 a2\u221e=45.000"));
    EXPECT_THAT(dump(ExportType::SceneText), HasSubstr(" NT:1 REF:1\n\nName object: [chair_21]\n"));
    EXPECT_THAT(
        dump(ExportType::CHeader),
        HasSubstr("\t{vertices1,faces1,\t0,\t3,1,\t0.0000f,0.0000f,0.0000f,\t0.0000f,0.0000f,"
                  "0.0000f}\n};\n\n// ADDITIONNALS //"));
}
