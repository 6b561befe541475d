#include "engine/formats/fbx/fbx_export.h"

#include <gmock/gmock.h>

#include <map>
#include <set>

#include "engine/formats/fbx/fbx_import.h"
#include "engine/formats/fbx/fbx_nodes.h"
#include "engine/formats/fbx/fbx_write_nodes.h"
#include "engine/formats/fbx/tests/fbx_sample_scene.h"
#include "engine/formats/model/tests/model_fixtures.h"
#include "engine/image/png.h"

namespace {

std::vector<ModelFile> Export(const ModelScene& scene, bool textures = true) {
    const std::vector<ModelClip> clips = ClipsOfKeys(scene, {fbxTakeName, secondsOfFbxKey});
    return ExportFbx(scene, {"ship.fbx", textures, clips}).value();
}

ModelResult Import(std::span<const uint8_t> bytes) {
    return ImportFbx({bytes, "ship.fbx", {}});
}

TEST(FbxExport, LayoutOfNodes) {
    FbxWriteNode document;
    AddFbxNode(document, "References");
    AddFbxNode(document, "P", "a\xff", int64_t{-1}, std::vector<int32_t>());
    const std::vector<uint8_t> file = WriteFbxDocument(document).value();

    using namespace std::string_view_literals;
    EXPECT_EQ(TextOfBytes(file).substr(0, 106),
              "Kaydara FBX Binary  \0\x1a\0\xe8\x1c\0\0"
              "\x3f\0\0\0\0\0\0\0\0\0\0\0\x0aReferences\0\0\0\0\0\0\0\0\0\0\0\0\0"
              "\x6a\0\0\0\3\0\0\0\x1d\0\0\0\1P"
              "S\2\0\0\0a\0L\xff\xff\xff\xff\xff\xff\xff\xffi\0\0\0\0\0\0\0\0\0\0\0\0"sv);
    EXPECT_EQ(file.size(), 144u + 144u); // the footer's last part starts at a multiple of 16
}

TEST(FbxExport, DefinitionsCountTheObjects) {
    const std::vector<ModelFile> files = Export(SampleScene());
    const FbxNode document = ReadFbxBinary(files[0].bytes).value();
    std::map<std::string_view, int64_t> counts;
    for (const FbxNode& type : FbxChild(document, "Definitions").children) {
        counts[FbxValueAt(type, 0).text] += FbxValueAt(FbxChild(type, "Count"), 0).integer;
        if (FbxValueAt(type, 0).text == "Model") {
            EXPECT_EQ(FbxChild(FbxChild(type, "PropertyTemplate"), "Properties70").children.size(),
                      71u);
        }
    }
    EXPECT_EQ(counts["Model"], 3 + 3);
    EXPECT_EQ(counts["Deformer"], 1 + 3);
    EXPECT_EQ(counts["AnimationCurve"], 3 * 6 + 3); // one bone is scaled
    EXPECT_EQ(counts["Material"], 3);               // one for faces without a picture
    EXPECT_EQ(counts["Video"], 2);
}

TEST(FbxExport, SceneComesBackInEveryKey) {
    const ModelScene scene = SampleScene();
    ModelResult back = Import(Export(scene)[0].bytes);
    EXPECT_THAT(back.remarks, testing::IsEmpty());
    for (const ModelNode& node : scene.nodes) {
        const ModelNode* same = ModelSceneFindNode(
            back.scene, node.skeleton != nullptr ? "COMPILED TREE (1)" : node.name);
        ASSERT_NE(same, nullptr) << node.name;
        for (int key = -1; key <= sampleLastKey; key++) {
            SCOPED_TRACE(node.name + " in key " + std::to_string(key));
            const std::vector<Vec3> expected = PlacedVertices(node, key);
            const std::vector<Vec3> actual = PlacedVertices(*same, key + 1);
            ASSERT_EQ(actual.size(), expected.size());
            for (size_t i = 0; i < actual.size(); i++) {
                ExpectNear(actual[i], expected[i]);
                EXPECT_NEAR(same->object->vertices[i].v, node.object->vertices[i].v, 1e-6);
            }
        }
    }
    EXPECT_NEAR(MeasureModel(back.scene).volume, MeasureModel(scene).volume, 1e-3);
}

// The second part has another origin. The third one is another figure, which nods alone.
TEST(FbxExport, PartsOfOneFigureShareItsLimbs) {
    ModelScene scene = SampleScene();
    for (const Vec3 way : {Vec3{0.5f, 1, 0}, Vec3()}) {
        const ModelNode& figure = scene.nodes[0];
        auto skeleton = std::make_unique<Skeleton>(*figure.skeleton);
        auto mesh = DuplicateObject3D(*figure.object);
        const Vec3 place = Transformed(way, ModelNodePlacement(figure));
        for (ObjectVertex& vertex : mesh->vertices) {
            SetPosition(vertex, Position(vertex) - way);
        }
        for (Bone& bone : skeleton->bones) {
            bone.pivot -= way;
        }
        AddSampleObject(scene, "part", std::move(*mesh), 3, place).ry = 30;
        scene.nodes.back().skeleton = std::move(skeleton);
    }
    EditKeyPose(*scene.nodes.back().skeleton, 2, 2).euler.x = 20;
    ModelResult back = Import(Export(scene)[0].bytes);
    const ModelNode* whole = ModelSceneFindNode(back.scene, "COMPILED TREE (3)");
    ASSERT_NE(whole, nullptr);
    EXPECT_EQ(CountBones(*whole->skeleton), 1 + 2 * 3);
    for (int key = 0; key <= sampleLastKey; key++) {
        std::vector<Vec3> expected;
        for (const ModelNode& node : scene.nodes) {
            if (node.skeleton != nullptr) {
                std::ranges::copy(PlacedVertices(node, key), std::back_inserter(expected));
            }
        }
        const std::vector<Vec3> actual = PlacedVertices(*whole, key + 1);
        ASSERT_EQ(actual.size(), expected.size());
        for (size_t i = 0; i < actual.size(); i++) {
            ExpectNear(actual[i], expected[i]);
        }
    }
}

TEST(FbxExport, ImportedAnimationsKeepTheirNamesAndLengths) {
    ModelScene scene = SampleScene();
    scene.nodes[0].skeleton->takes = {{"wave", 0, 2, 0.75f}, {"bow", 2, 2, 0.5f}};
    ModelResult back = Import(Export(scene)[0].bytes);
    const ModelNode* figure = ModelSceneFindNode(back.scene, "COMPILED TREE (1)");
    ASSERT_NE(figure, nullptr);
    ASSERT_EQ(figure->skeleton->takes.size(), 2u);
    for (size_t i = 0; i < 2; i++) {
        const AnimationTake &take = figure->skeleton->takes[i],
                            &given = scene.nodes[0].skeleton->takes[i];
        EXPECT_EQ(take.name, given.name);
        EXPECT_EQ(take.firstKey, given.firstKey + 1);
        EXPECT_NEAR(take.seconds, given.seconds, 1e-4);
    }
}

TEST(FbxExport, ManyAnimationsComeBackWithoutALoss) {
    ModelScene scene = SampleScene();
    std::vector<AnimationTake>& takes = scene.nodes[0].skeleton->takes;
    for (int i = 0; i < 40; i++) {
        const int first = i == 0 ? 0 : takes.back().firstKey + takes.back().keyCount;
        takes.push_back({"take" + std::to_string(i), first, i % 4 == 0 ? 60 : 11, 1});
    }
    ModelResult back = Import(Export(scene)[0].bytes);
    const ModelNode* figure = ModelSceneFindNode(back.scene, "COMPILED TREE (1)");
    ASSERT_NE(figure, nullptr);
    ASSERT_EQ(figure->skeleton->takes.size(), takes.size());
    EXPECT_NEAR(figure->skeleton->takes.back().seconds, 1, 1e-4);
}

// Shapes and moving models, which the reader leaves out.
TEST(FbxExport, ClipsMoveVertexKeysAndModels) {
    ModelScene scene = SampleScene();
    ModelNode& crate = scene.nodes[1];
    for (const float size : {1.0f, 2.0f, 3.0f}) {
        VertexKey& key = crate.object->keys.emplace_back();
        for (const ObjectVertex& vertex : crate.object->vertices) {
            key.vertices.push_back({Position(vertex) * size, vertex.normal});
        }
    }
    std::vector<ModelClip> clips = ClipsOfKeys(scene, {fbxTakeName, secondsOfFbxKey});
    const Mat4 before = ModelNodePlacement(crate);
    AddClipTrack(
        clips, "ride", 1,
        {{{.placement = before}, {.seconds = 2, .placement = before * ComposeMatrix({5, 0, 0})}},
         false,
         false,
         true});
    const auto file = ExportFbx(scene, {"ship.fbx", true, clips}).value();
    const FbxNode document = ReadFbxBinary(file[0].bytes).value();
    std::map<std::string, int> counts;
    for (const FbxNode& node : FbxChild(document, "Objects").children) {
        counts[std::string(node.name) + std::string(FbxValueAt(node, 2).text)]++;
    }
    EXPECT_EQ(counts["GeometryShape"], 2);
    EXPECT_EQ(counts["DeformerBlendShapeChannel"], 2);
    EXPECT_EQ(counts["AnimationStack"], 2);
    // Three limbs, one of which is scaled; two shapes; the place and turn of the crate.
    EXPECT_EQ(counts["AnimationCurve"], 3 * 6 + 3 + 2 + 6);
}

TEST(FbxExport, PicturesAreBesideAndInside) {
    const ModelScene scene = SampleScene();
    const std::vector<ModelFile> files = Export(scene);
    ASSERT_EQ(files.size(), 3u);
    ModelResult back = Import(files[0].bytes);
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(files[i + 1].name, "texture_ship_" + std::to_string(i) + ".png");
        EXPECT_EQ(back.scene.textures[i].path, files[i + 1].name);
        ImageBuffer picture;
        ASSERT_TRUE(LoadPngMemory(back.scene.textures[i].embedded, picture));
        EXPECT_EQ(picture.pixels, scene.textures[2 * i].picture.pixels);
    }
    EXPECT_EQ(ModelSceneFindNode(back.scene, "crate")->object->faces[0].nt, 1);
    EXPECT_GE(ModelSceneFindNode(back.scene, "bare")->object->faces[0].nt, 2);

    ModelScene rough = SampleScene();
    rough.textures[0].relief.normalMap = rough.textures[2].picture;
    const std::vector<ModelFile> withRelief = Export(rough);
    ASSERT_EQ(withRelief.size(), 4u);
    EXPECT_EQ(withRelief[2].name, "texture_ship_0_normals.png");
    back = Import(withRelief[0].bytes);
    EXPECT_EQ(back.scene.textures.at(0).path, "texture_ship_0.png");

    const std::vector<ModelFile> without = Export(scene, false);
    ASSERT_EQ(without.size(), 1u);
    EXPECT_THAT(Import(without[0].bytes).scene.textures[0].embedded, testing::IsEmpty());
}

TEST(FbxExport, SeveralSkeletonsComeBackAsTrees) {
    ModelScene scene = SampleScene();
    scene.nodes.resize(1);
    ModelScene other = SampleScene();
    other.nodes[0].object->name = "twin";
    other.nodes[0].object->x += 5;
    scene.nodes.push_back(std::move(other.nodes[0]));

    ModelResult back = Import(Export(scene)[0].bytes);
    EXPECT_THAT(back.remarks, testing::ElementsAre("Multiple roots detected."));
    ExpectSameShape(MeasureModel(back.scene, 3), MeasureModel(scene, 2));
    const ModelNode* twin = ModelSceneFindNode(back.scene, "*TREE twin");
    ASSERT_NE(twin, nullptr);
    EXPECT_EQ(CountBones(*twin->skeleton), 3);
    ExpectNear(PlacedVertices(*twin, 4).back(), PlacedVertices(scene.nodes[1], 3).back());

    // Other programs find bones by their names.
    const ModelNode* both = ModelSceneFindNode(back.scene, "COMPILED TREE (2)");
    ASSERT_NE(both, nullptr);
    std::set<std::string> names;
    std::ranges::transform(both->skeleton->bones, std::inserter(names, names.end()), &Bone::name);
    EXPECT_EQ(names.size(), both->skeleton->bones.size());
}

// Only the footer, which holds nothing of the model, may be missing.
TEST(FbxExport, ShortenedCopiesAreRefused) {
    ModelScene scene = SampleScene();
    scene.nodes.pop_front();
    const std::vector<uint8_t> file = Export(scene)[0].bytes;
    for (size_t size = 0; size < file.size() - 176; size++) {
        ASSERT_TRUE(Import(std::vector(file.begin(), file.begin() + size)).Refused()) << size;
    }
}

} // namespace
