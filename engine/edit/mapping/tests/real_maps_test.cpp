// Mapping on models that others made: with several textures, repeated ones, and maps outside 0
// to 1.

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <functional>

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/files/model_placing.h"
#include "engine/edit/mapping/mappers.h"
#include "engine/edit/mapping/texture_packing.h"
#include "engine/edit/mapping/unwrapped_objects.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/edit/textures/slot_tools.h"
#include "engine/image/texture_texels.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_textures.h"

namespace {

const std::string modelsFolder = "/usr/share/assimp/models/";

using Operation = std::function<Outcome(Edit&)>;

struct NamedOperation {
    const char* name;
    Operation run;
};

// There rounding decides which of them is shown.
bool IsBetweenTexels(const ImageBuffer& picture, Vec2 place) {
    const auto isBetween = [](float texel) { return std::fabs(texel - std::round(texel)) < 0.02f; };
    return isBetween(place.x * static_cast<float>(picture.width)) ||
           isBetween(place.y * static_cast<float>(picture.height));
}

} // namespace

class RealMaps : public EditTest {
protected:
    void SetUp() override {
        if (!std::filesystem::exists(modelsFolder)) {
            GTEST_SKIP() << "The package assimp-testmodels is not installed.";
        }
    }

    // The whole model as the only object, which is current.
    void Start(const std::string& file) {
        DeleteAllWorldObjects(scene);
        DeleteAllAddedObjects(scene);
        scene.editTargetAdded = scene.multiSelectMode = scene.faceSelectMode = false;
        ASSERT_TRUE(IsDone(RunToEnd(edit, [&](Edit& run) {
            return ImportWholeModels(run, {modelsFolder + file}, {.importMergeAll = true});
        })));
        scene.selectedObjectIndex = {0, -1};
        ClearMarks();
    }

    void ClearMarks() {
        for (ObjectFace& face : Mesh({false, 0}).faces) {
            face.mark = 0;
        }
    }

    // What each face shows at some places; nothing: between two texels.
    std::vector<std::optional<std::array<uint8_t, 3>>> ShownColours() {
        std::vector<std::optional<std::array<uint8_t, 3>>> colours;
        const Object3D& mesh = Mesh({false, 0});
        for (const ObjectFace& face : mesh.faces) {
            const MapTriangle map = VertexMaps(mesh, face);
            for (const float part : {0.1f, 0.5f, 0.9f}) {
                const Vec2 p =
                    map[0] * part + map[1] * ((1 - part) * 0.3f) + map[2] * ((1 - part) * 0.7f);
                const Vec2 place = {p.x - std::floor(p.x), p.y - std::floor(p.y)};
                const ImageBuffer& picture = *scene.textureSlots[face.nt].picture.Held();
                const uint8_t* texel = picture.pixels.empty() || IsBetweenTexels(picture, place)
                                           ? nullptr
                                           : TexelAt(picture, place);
                colours.push_back(texel == nullptr
                                      ? std::nullopt
                                      : std::optional(std::array{texel[0], texel[1], texel[2]}));
            }
        }
        return colours;
    }
};

TEST_F(RealMaps, PackedTexturesLookAsBefore) {
    const NamedOperation operations[] = {
        {"pack", PackTexturesToSingle},
        {"separate", [](Edit& e) { return SeparateTextures(e, {}); }},
        {"separate rows", [](Edit& e) { return SeparateTextures(e, {.joinRows = true}); }},
        {"separate twice",
         [](Edit& e) {
             return IsDone(SeparateTextures(e, {})) ? SeparateTextures(e, {}) : NothingToDo();
         }},
    };
    for (const char* file : {"OBJ/spider.obj", "X/Testwuson.X", "Collada/sphere.dae",
                             "glTF2/BoxTextured-glTF/BoxTextured.gltf", "Collada/duck.dae"}) {
        for (const NamedOperation& operation : operations) {
            SCOPED_TRACE(std::string(file) + ", " + operation.name);
            Start(file);
            const auto before = ShownColours();
            const Outcome outcome = RunToEnd(edit, operation.run);
            ASSERT_TRUE(IsDone(outcome)) << outcome.message;
            EXPECT_EQ(FindSceneFaults(scene), "");
            const auto after = ShownColours();
            ASSERT_EQ(after.size(), before.size());
            size_t others = 0;
            for (size_t i = 0; i < before.size(); i++) {
                others += before[i] && after[i] && before[i] != after[i] ? 1 : 0;
            }
            EXPECT_EQ(others, 0) << "of " << before.size();
        }
    }
}

TEST_F(RealMaps, MappersAndUnwrapping) {
    std::vector<NamedOperation> operations = {
        {"unwarp linear", [](Edit& e) { return UnwrapObject(e, {}); }},
        {"unwarp 0.7", [](Edit& e) { return UnwrapObject(e, {.threshold = 0.7f}); }},
        {"unwarp 0.95",
         [](Edit& e) { return UnwrapObject(e, {.threshold = 0.95f, .continuous = true}); }},
        {"plain", [](Edit& e) { return UnwrapObject(e, {.threshold = 0.5f, .plain = true}); }},
        {"butcher", [](Edit& e) { return ButcherMapping(e, false); }},
        {"six faces", [](Edit& e) { return ButcherMapping(e, true); }},
        {"dissociate", [](Edit& e) { return DissociateMapping(e, false); }},
        {"on a ball", [](Edit& e) { return DissociateMapping(e, true); }},
        {"groups", GroupTextures},
        {"forms", [](Edit& e) { return MapForForms(e, true); }},
        {"fur", MapAsFur},
        {"dispatch", [](Edit& e) { return DispatchMapping(e, {}); }},
        {"clamp", [](Edit& e) { return AdaptToClamp(e, true); }},
    };
    for (int mapper = 0; mapper <= static_cast<int>(Mapper::Heavenly); mapper++) {
        operations.push_back({"mapper", [mapper](Edit& e) {
                                  return ApplyMapper(e, {.mapper = static_cast<Mapper>(mapper)});
                              }});
    }
    for (int mapper = 0; mapper <= static_cast<int>(OrientedMapper::Normals); mapper++) {
        operations.push_back({"oriented", [mapper](Edit& e) {
                                  return MapOriented(
                                      e, {.mapper = static_cast<OrientedMapper>(mapper)});
                              }});
    }
    for (const char* file : {"OBJ/spider.obj", "X/Testwuson.X", "3DS/fels.3ds", "PLY/cube.ply"}) {
        for (size_t i = 0; i < operations.size(); i++) {
            SCOPED_TRACE(std::string(file) + ", " + operations[i].name + " " + std::to_string(i));
            Start(file);
            const Outcome outcome = RunToEnd(edit, operations[i].run);
            EXPECT_TRUE(IsDone(outcome)) << outcome.message;
            const Object3D& mesh = Mesh({false, 0});
            EXPECT_FALSE(HasInvalidGeometry(mesh));
            for (const ObjectVertex& vertex : mesh.vertices) {
                ASSERT_TRUE(std::isfinite(vertex.u) && std::isfinite(vertex.v));
            }
            EXPECT_EQ(FindSceneFaults(scene), "");
        }
    }
}

TEST_F(EditTest, PartsWithClearTexelsAreDispatched) {
    FillSampleScene(scene);
    const auto maps = [&](ObjectRef object) {
        std::vector<float> values;
        for (const ObjectVertex& vertex : Mesh(object).vertices) {
            values.push_back(vertex.u + vertex.v);
        }
        return values;
    };
    const std::vector<float> ball = maps(Sample::ball), block = maps(Sample::block);
    ASSERT_TRUE(IsDone(RunToEnd(edit, [](Edit& e) { return DispatchTransparent(e, 0); })));
    EXPECT_NE(maps(Sample::ball), ball);
    EXPECT_EQ(maps(Sample::block), block);
}

// A reopened project has read its pictures again only where something needs them.
TEST_F(EditTest, PackedTexturesKeepReliefAfterLoading) {
    FillSampleScene(scene);
    FillSampleWorkbench(bench);
    const int texture = Mesh(Sample::ball).faces[0].nt;
    ImageBuffer heights;
    ASSERT_TRUE(CreateImage(heights, 64, 64, true));
    for (size_t i = 0; i < heights.pixels.size(); i++) {
        heights.pixels[i] = static_cast<uint8_t>(i % 64 * 4);
    }
    ASSERT_TRUE(PutPicture(scene, {texture, true}, heights));
    StoreAsPng(scene.textureSlots[texture]);
    StoreAsJp2(scene.bumpSlots[texture], 1);
    ReleaseLoadData(scene);
    ASSERT_TRUE(scene.bumpSlots[texture].picture.Held()->pixels.empty());
    scene.multiSelectMode = false;
    for (const bool separate : {false, true}) {
        const Outcome outcome = separate ? SeparateTextures(edit, {}) : PackTexturesToSingle(edit);
        ASSERT_TRUE(IsDone(outcome)) << outcome.message;
        const int packed = Mesh(Sample::ball).faces[0].nt;
        EXPECT_NE(packed, texture);
        const std::vector<uint8_t>& pixels = scene.bumpSlots[packed].picture.Held()->pixels;
        ASSERT_FALSE(pixels.empty());
        const auto [low, high] = std::ranges::minmax(pixels);
        EXPECT_GT(high - low, 100);
    }
}

TEST_F(EditTest, MappingTheWorldKeepsTheSelection) {
    FillSampleScene(scene);
    const auto selected = [&] {
        return std::ranges::count_if(Mesh(Sample::ball).faces,
                                     [](const ObjectFace& face) { return face.mark != 0; });
    };
    const auto before = selected();
    ASSERT_GT(before, 0);
    ASSERT_TRUE(IsDone(MapWholeWorld(edit)));
    EXPECT_EQ(selected(), before);
}

// Also where they are long work, done on a copy.
TEST_F(EditTest, MappersKeepWhatBelongsToTheObject) {
    for (const Mapper mapper : {Mapper::Planar, Mapper::Paradize, Mapper::Heavenly}) {
        SCOPED_TRACE(static_cast<int>(mapper));
        FillSampleScene(scene);
        MakeCurrent(scene, Sample::ball);
        scene.multiSelectMode = false;
        Mesh(Sample::ball).booleanSource = DuplicateObject3D(Mesh(Sample::ball));
        Mesh(Sample::ball).collisionSource = 0;
        ASSERT_TRUE(IsDone(
            RunToEnd(edit, [&](Edit& run) { return ApplyMapper(run, {.mapper = mapper}); })));
        EXPECT_NE(Mesh(Sample::ball).booleanSource, nullptr);
        EXPECT_EQ(Mesh(Sample::ball).collisionSource, 0);
    }
}

// The current object shows its twin, which stands elsewhere and is turned.
TEST_F(EditTest, ProjectedTexturesCoverTheObjectWhereverItStands) {
    const ObjectRef target = *AddNewObject(scene, false, CopyWholeObject(Mesh(Sample::block)));
    Object3D& mesh = Mesh(target);
    mesh.x += 10;
    mesh.ry = 70;
    MakeCurrent(scene, Sample::block);
    MakeCurrent(scene, target);
    ASSERT_TRUE(IsDone(ProjectTexture(edit, {.size = 64})));
    const ImageBuffer picture = PictureOf(scene, {mesh.faces[0].nt});
    for (const ObjectFace& face : mesh.faces) {
        const MapTriangle map = VertexMaps(mesh, face);
        EXPECT_EQ(TexelAt(picture, (map[0] + map[1] + map[2]) * (1 / 3.0f))[3], 255);
    }

    // Walls that are far from it would become transparent.
    MakeCurrent(scene, Sample::ball);
    MakeCurrent(scene, Sample::room);
    EXPECT_EQ(ProjectTexture(edit, {.size = 64}).kind, OutcomeKind::Refused);
}
