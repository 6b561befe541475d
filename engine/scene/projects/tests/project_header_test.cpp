#include "engine/scene/projects/project_header.h"

#include <gtest/gtest.h>

#include "engine/scene/object_tables.h"
#include "engine/scene/projects/project_writer.h"

namespace {

int Int32At(std::span<const uint8_t> bytes, size_t offset) {
    return bytes[offset] | bytes[offset + 1] << 8 | bytes[offset + 2] << 16 |
           bytes[offset + 3] << 24;
}

SceneRecord& SceneWithObjectAndTexture(SceneRecord& scene) {
    AddWorldObject(scene, std::make_unique<Object3D>());
    scene.textureSlots[0].used = scene.bumpSlots[0].used = true;
    scene.textureSlots[0].encodedData = {1};
    return scene;
}

} // namespace

// The places of the fields are those that other programs read and write.
TEST(ProjectHeader, FieldsOfSmallProject) {
    SceneRecord scene;
    const auto bytes = WriteProjectHeader(
        MakeProjectHeader(SceneWithObjectAndTexture(scene), {.bakedLight = false}));
    EXPECT_EQ(std::string_view(reinterpret_cast<const char*>(bytes.data())), "OVQ");
    for (const auto& [offset, value] : {std::pair{260, 3},
                                        {264, 2},
                                        {268, 5},
                                        {272, 1},
                                        {276, 2},
                                        {288, 2},
                                        {292, 4},
                                        {300, 0},
                                        {320, 2}}) {
        EXPECT_EQ(Int32At(bytes, offset), value) << offset;
    }
    for (const auto& [offset, value] : {std::pair{315, 1},
                                        {324, 0},
                                        {325, 1},
                                        {328, 3},
                                        {330, 3},
                                        {341, 2},
                                        {348, 2},
                                        {349, 1},
                                        {351, 2}}) {
        EXPECT_EQ(bytes[offset], value) << offset;
    }
}

TEST(ProjectHeader, OptionsAndContents) {
    SceneRecord scene;
    SceneWithObjectAndTexture(scene);
    EXPECT_EQ(MakeProjectHeader(scene, {}).worldPrecalcVersion, 0);
    scene.worldStates[0].precalculated = std::make_unique<Object3D>();
    const ProjectHeader packed =
        MakeProjectHeader(scene, {.quantised16 = true, .quantised32 = true});
    EXPECT_NE(packed.banner.find("PACK!"), std::string::npos);
    EXPECT_EQ(packed.packMode, 4);
    EXPECT_EQ(packed.lightmapsVersion, 3);

    const ProjectHeader bank = MakeProjectHeader(scene, {.textureBank = true});
    EXPECT_EQ(bank.worldObjectsVersion + bank.lightsVersion + bank.worldPrecalcVersion, 0);
    EXPECT_EQ(bank.texturesVersion, 2);

    // A script, a script's parameter and a further place are each kept on their own.
    EXPECT_EQ(MakeProjectHeader(scene, {}).scriptsVersion, 0);
    scene.scripts[1] = "second";
    EXPECT_EQ(MakeProjectHeader(scene, {}).scriptsVersion, 5);
    AddAddedObject(scene, std::make_unique<Object3D>());
    EXPECT_EQ(MakeProjectHeader(scene, {}).tagTextsPresent, 0);
    scene.addedStates[0].transformSlots[2] = AddedTransformSlot{};
    EXPECT_EQ(MakeProjectHeader(scene, {}).tagTextsPresent, 1);

    // Without a stored copy, pixels are written.
    scene.textureSlots[0].encodedData = {};
    EXPECT_EQ(MakeProjectHeader(scene, {}).rawTextures, 1);
}

TEST(ProjectHeader, ReadsWhatItWroteAndRefusesOthers) {
    ProjectHeader header;
    header.banner = "File";
    header.shadersMethod = 3;
    header.worldObjectsVersion = 3;
    header.shownShadows = 2;
    header.reserved = {7, 8, 9};
    auto bytes = WriteProjectHeader(header);
    ProjectHeader read;
    std::string error;
    ASSERT_TRUE(ReadProjectHeader(read, bytes, error)) << error;
    EXPECT_EQ(WriteProjectHeader(read), bytes);
    EXPECT_EQ(read.reserved[2], 9);
    SceneRecord scene;
    scene.header = bytes;
    EXPECT_EQ(MakeProjectHeader(scene, {}).shownShadows, 2) << "saved outside the editor";

    EXPECT_FALSE(ReadProjectHeader(read, std::span(bytes).first(359), error));
    bytes[337] = 9; // keyframes of a later version
    EXPECT_FALSE(ReadProjectHeader(read, bytes, error));
    EXPECT_NE(error.find("keyframes"), std::string::npos) << error;
    bytes[0] = 'P';
    EXPECT_FALSE(ReadProjectHeader(read, bytes, error));
    EXPECT_EQ(read.shadersMethod, 3);
}
