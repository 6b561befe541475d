#include "engine/formats/blender/blend_import.h"

#include <gmock/gmock.h>
#include <zlib.h>
#include <zstd.h>

#include "engine/formats/blender/blend_file.h"
#include "engine/formats/model/tests/model_fixtures.h"
#include "platform/files/files.h"

namespace {

using testing::HasSubstr;

ModelResult Import(std::span<const uint8_t> bytes) {
    return ImportBlendScene({bytes, "model.blend", {}});
}

// Made by make_figure.py.
std::vector<uint8_t> FigureFile() {
    return ReadWholeFile(BLEND_TEST_FOLDER "/figure.blend").value();
}

std::vector<uint8_t> UnpackedFigureFile() {
    std::vector<uint8_t> file(1 << 20);
    const gzFile figure = gzopen(BLEND_TEST_FOLDER "/figure.blend", "rb");
    file.resize(std::max(0, gzread(figure, file.data(), static_cast<unsigned>(file.size()))));
    gzclose(figure);
    return file;
}

void Rename(std::vector<uint8_t>& file, std::string_view text, std::string replacement) {
    replacement.resize(text.size());
    auto found = std::search(file.begin(), file.end(), text.begin(), text.end());
    ASSERT_NE(found, file.end());
    while (found != file.end()) {
        found = std::ranges::copy(replacement, found).out;
        found = std::search(found, file.end(), text.begin(), text.end());
    }
}

TEST(BlendImport, FigureOfTwoMeshesAndAMirroredInstance) {
    ModelResult result = Import(FigureFile());
    std::vector<std::string> shown;
    for (const ModelNode& node : result.scene.nodes) {
        shown.push_back((node.isAlternative ? "-" : "") + node.name);
    }
    EXPECT_THAT(shown, testing::ElementsAre("-OBJ0 (8/12)", "-OBJ1 (8/12)", "OBJ2 (10/16)",
                                            "OBJ3 (10/16)", "TREE (16/24)"));
    // Two cubes, and two prisms on a pentagon with a radius of 1.
    const ModelMeasures measures = MeasureModel(result.scene);
    EXPECT_NEAR(measures.volume, 2 * 8 + 2 * 2 * 2.377641, 1e-3);
    // The prisms hang on a bone of the posed armature, but stand as if it rested, like the cubes.
    ExpectNear(measures.low, {-5.951057f, -4.5f, -1});
    ExpectNear(measures.high, {5.951057f, 1, 1});

    const ModelNode& tree = result.scene.nodes.back();
    ASSERT_EQ(CountBones(*tree.skeleton), 2);
    EXPECT_EQ(tree.skeleton->bones[1].name, "upper");
    ExpectNear(tree.skeleton->bones[1].pivot, {1, -2, 0});
    for (const ObjectVertex& vertex : tree.object->vertices) {
        EXPECT_EQ(vertex.bones[0], vertex.y < -2.25f ? 1 : 0);
    }
    ASSERT_EQ(result.scene.textures.size(), 2u);
    for (const ModelTexture& texture : result.scene.textures) {
        EXPECT_THAT(texture.path, testing::MatchesRegex("wood\\.(oak|pine)\\.png"));
        EXPECT_TRUE(TextOfBytes(texture.embedded).starts_with("\x89PNG"));
    }
    EXPECT_NE(tree.object->faces.front().nt, tree.object->faces.back().nt);
}

// The figure's materials, with other names for their nodes and sockets.
TEST(BlendImport, PicturesOfMaterials) {
    using namespace std::string_literals;
    struct Case {
        const char* name;
        std::vector<std::pair<std::string, std::string>> renamed;
    };
    for (const Case& c : {
             // As other programs' materials come. The group's inside lies in another file.
             Case{"a group as shader",
                  {{"ShaderNodeBsdfPrincipled", "ShaderNodeGroup"}, {"Base Color", "BaseColor"}}},
             Case{"the second shader has the picture",
                  {{"Base Color", "Sheen Tint"},
                   {"Subsurface Color", "Color"},
                   {"ShaderNodeOutputMaterial", "ShaderNodeBsdfDiffuse"},
                   {"\0Surface\0"s, "\0Color"s}}},
         }) {
        SCOPED_TRACE(c.name);
        std::vector<uint8_t> file = UnpackedFigureFile();
        for (const auto& [text, replacement] : c.renamed) {
            Rename(file, text, replacement);
        }
        const ModelResult result = Import(file);
        ASSERT_EQ(result.scene.textures.size(), 2u);
        EXPECT_FALSE(result.scene.textures[0].embedded.empty());
    }
}

// The figure's materials without their pictures: a grey of 0.8, which was light from version 2.5
// on.
TEST(BlendImport, PlainColoursAreThoseOfTheScreen) {
    for (const auto& [version, grey] : {std::pair("v304", 231), {"v249", 204}}) {
        SCOPED_TRACE(version);
        std::vector<uint8_t> file = UnpackedFigureFile();
        Rename(file, "v304", version);
        Rename(file, "Base Color", "Sheen Tint");
        Rename(file, "Subsurface Color", "Color");
        const ModelResult result = Import(file);
        ASSERT_FALSE(result.scene.textures.empty());
        ASSERT_FALSE(result.scene.textures[0].picture.pixels.empty());
        EXPECT_EQ(result.scene.textures[0].picture.pixels[0], grey);
    }
}

// The expected numbers are Blender's own.
TEST(BlendImport, FilesOfOlderVersions) {
    const std::string folder = "/usr/share/assimp/models/BLEND/";
    if (!FolderExists(folder)) {
        GTEST_SKIP() << "The package assimp-testmodels is not installed.";
    }
    struct Case {
        const char* name;
        double area;
        Vec3 highest; // in the file's axes
        const char* picture;
    };
    const Case cases[] = {
        {"CubeHierarchy_248", 406.145, {7.1483f, 6.0528f, 12.0002f}, nullptr},
        {"TexturedPlane_ImageUvPacked_248",
         4,
         {3.0769f, 5.6463f, -5.7527f},
         "UVTransformTestImg.png"},
        {"TorusLightsCams_250_compressed", 9.30088, {1.2341f, 1.2341f, 0.2379f}, nullptr},
        {"yxa_1", 8.27504, {1.4115f, 0.8321f, 5.1396f}, "oak_golden.jpg"},
        {"test_279", 0.113161, {-1.4526f, -3.1265f, 4.3476f}, "texture_0001.jpg"},
        {"box", 24, {1.0000f, 1.0000f, 1.0000f}, nullptr},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        const ModelResult result = Import(ReadWholeFile(folder + c.name + ".blend").value());
        const ModelMeasures measures = MeasureModel(result.scene);
        EXPECT_NEAR(measures.area, c.area, c.area * 2e-3);
        ExpectNear({measures.high.x, measures.high.z, -measures.low.y}, c.highest, 1e-3);
        if (c.picture != nullptr) {
            EXPECT_THAT(result.scene.textures.at(0).path, testing::EndsWith(c.picture));
        }
    }
    const ModelResult cubes = Import(ReadWholeFile(folder + "SmoothVsSolidCube_248.blend").value());
    EXPECT_EQ(VertexCount(*cubes.scene.nodes.at(0).object), 24); // with hard edges
    EXPECT_EQ(VertexCount(*cubes.scene.nodes.at(1).object), 8);
}

TEST(BlendImport, BigEndianStructureAndItsShortenedCopies) {
    using namespace std::string_view_literals;
    constexpr std::string_view file =
        "BLENDER_V249"
        "OB\0\0\0\0\0\x0a\0\0\1\0\0\0\0\1\0\0\0\1"
        "\0\0\1\0\0\1\xff\xfe\0\3"
        "DNA1\0\0\0\x50\0\0\0\0\0\0\0\0\0\0\0\1"
        "SDNANAME\0\0\0\2*self\0n[3]\0\0TYPE\0\0\0\2short\0Thing\0TLEN\0\2\0\x0a"
        "STRC\0\0\0\2\0\0\0\0\0\1\0\2\0\1\0\0\0\0\0\1\0\0\0\0"
        "ENDB"sv;
    const BlendFile read = ReadBlendStructure(BytesOfText(file)).value();
    const BlendRecord thing = FindBlendRecords(read, "Thing").at(0).Follow("self");
    EXPECT_EQ(thing.Int("n", 1), -2);
    EXPECT_EQ(thing.Int("n", 3), 0);
    for (size_t size = 0; size < file.size(); size++) {
        ASSERT_FALSE(ReadBlendStructure(std::vector<uint8_t>(file.begin(), file.begin() + size)));
    }
}

// In pieces, as Blender 3 packs them, with a table behind them.
TEST(BlendImport, ZstandardFilesAndTheirShortenedCopies) {
    const std::vector<uint8_t> file = UnpackedFigureFile();
    std::vector<uint8_t> packed;
    const auto pack = [&](std::span<const uint8_t> bytes) {
        std::vector<uint8_t> piece(ZSTD_compressBound(bytes.size()));
        piece.resize(ZSTD_compress(piece.data(), piece.size(), bytes.data(), bytes.size(), 3));
        packed.insert(packed.end(), piece.begin(), piece.end());
    };
    for (size_t start = 0; start < file.size(); start += 20'000) {
        pack(std::span(file).subspan(start, std::min<size_t>(20'000, file.size() - start)));
    }
    pack(std::vector<uint8_t>(1 << 20)); // packs far better than the rest
    packed.insert(packed.end(), {0x5e, 0x2a, 0x4d, 0x18, 2, 0, 0, 0, 7, 7});
    EXPECT_NEAR(MeasureModel(Import(packed).scene).area, 81.022, 0.001);
    for (size_t size = 4; size < packed.size(); size += 997) {
        ASSERT_TRUE(Import(std::span(packed).first(size)).Refused()) << size;
    }
}

TEST(BlendImport, NewerFilesGetAdvice) {
    EXPECT_THAT(Import(BytesOfText("BLENDER17-01v0500")).reason, HasSubstr("glTF"));
    EXPECT_THAT(Import(std::span<const uint8_t>(FigureFile()).first(5000)).reason,
                HasSubstr("cut short"));
}

} // namespace
