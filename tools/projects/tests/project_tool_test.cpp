#include "tools/projects/project_tool.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "engine/mesh/face_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/projects/project_reader.h"
#include "engine/shapes/primitives.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"
#include "tools/projects/island_project.h"

namespace {

// A box with a texture.
Project MakeProject() {
    Project project;
    SceneRecord& scene = *project.scene;
    auto box = std::make_unique<Object3D>();
    CreateBoxMesh(*box, 1, 2, 3);
    SetAllFaceTextures(*box, 3);
    AddWorldObject(scene, std::move(box));
    scene.scripts[0] = "void LOOP() {}";
    scene.shadersMethod.fill(2);
    SceneTextureSlot& texture = scene.textureSlots[3];
    EXPECT_TRUE(CreateImage(texture.picture.EditHeld(), 64, 64));
    texture.used = true;
    return project;
}

} // namespace

TEST(ProjectTool, ListsChecksAndConverts) {
    const TemporaryFolder folder(testing::TempDir());
    const std::string path = JoinPath(folder.Path(), "a.ovq");
    const std::string copy = JoinPath(folder.Path(), "b.ovq");
    Project project = MakeProject();
    std::string error;
    ASSERT_TRUE(SaveProjectFile(project, path, {}, error)) << error;
    EXPECT_EQ(CheckProjectFile(path), "");

    ProjectSaveOptions options;
    EXPECT_TRUE(SetSaveOption(options, "--16-bit"));
    EXPECT_FALSE(SetSaveOption(options, "--8-bit"));
    EXPECT_EQ(ConvertProjectFile(path, copy, options), "");
    const std::optional<Project> read = ReadProjectFile(copy, {}, error);
    ASSERT_TRUE(read) << error;
    EXPECT_EQ(read->header.packMode, 3);
    EXPECT_EQ(read->header.shadersMethod, 2); // settings in the header stay
    EXPECT_EQ(DescribeProject("b", *read), "b: 1 world object, 12 faces, 1 texture, 1 script");
    EXPECT_EQ(DescribeProject("c", Project()), "c: empty");

    EXPECT_NE(ConvertProjectFile(copy, folder.Path(), {}), "");
    EXPECT_NE(ConvertProjectFile(folder.Path(), copy, {}), "");
}

TEST(ProjectTool, RescuesAFileWithABrokenSeal) {
    const TemporaryFolder folder(testing::TempDir());
    const std::string path = JoinPath(folder.Path(), "a.ovq");
    const std::string copy = JoinPath(folder.Path(), "b.ovq");
    Project project = MakeProject();
    project.scene->description = "Box";
    std::string error;
    ASSERT_TRUE(SaveProjectFile(project, path, {}, error)) << error;
    std::vector<uint8_t> bytes = ReadWholeFile(path).value();
    bytes[projectHeaderSize] = 'F';
    ASSERT_TRUE(SaveWholeFile(path, bytes));

    EXPECT_NE(ConvertProjectFile(path, copy, {}).find("--ignore-seal"), std::string::npos);
    EXPECT_EQ(ConvertProjectFile(path, copy, {}, true), "");
    const std::optional<Project> read = ReadProjectFile(copy, {}, error);
    ASSERT_TRUE(read) << error;
    EXPECT_EQ(read->scene->description, "Fox");

    // A download may have ended early. Textures come last.
    std::set<size_t> objects, textures;
    for (size_t length = bytes.size() - 1; length > projectHeaderSize; length -= length / 20) {
        bytes.resize(length);
        ASSERT_TRUE(SaveWholeFile(path, bytes));
        EXPECT_NE(CheckProjectFile(path).find("--ignore-seal"), std::string::npos);
        EXPECT_NE(ConvertProjectFile(path, copy, {}, true).find("damaged"), std::string::npos);
        const std::optional<Project> rescued = ReadProjectFile(copy, {}, error);
        ASSERT_TRUE(rescued) << length << error;
        objects.insert(rescued->scene->worldObjects.size());
        textures.insert(rescued->scene->textureSlots[3].used);
    }
    EXPECT_EQ(objects, (std::set<size_t>{0, 1}));
    EXPECT_EQ(textures, (std::set<size_t>{0, 1}));
}

// The reader takes encoded pictures as they are.
TEST(ProjectTool, FindsDamagedPictures) {
    const TemporaryFolder folder(testing::TempDir());
    const std::string path = JoinPath(folder.Path(), "a.ovq");
    Project project = MakeProject();
    project.scene->textureSlots[3].encodedData = {1, 2, 3};
    std::string error;
    ASSERT_TRUE(SaveProjectFile(project, path, {}, error)) << error;
    EXPECT_EQ(CheckProjectFile(path), "Its texture 3 is damaged.");

    const std::string copy = JoinPath(folder.Path(), "b.ovq");
    EXPECT_NE(ConvertProjectFile(path, copy, {}, true).find("texture 3"), std::string::npos);
    EXPECT_TRUE(ReadProjectFile(copy, {}, error)) << error;
}

// No operation that builds it is refused, and its figure can walk.
TEST(IslandProject, IsMade) {
    std::string error;
    const std::optional<Project> project = MakeIslandProject("void LOOP() {}", error);
    ASSERT_TRUE(project) << error;
    const SceneRecord& scene = *project->scene;
    const auto keeper = std::ranges::find_if(
        scene.worldObjects, [](const auto& object) { return object->name == "KEEPER"; });
    ASSERT_NE(keeper, scene.worldObjects.end());
    const auto& skeleton = scene.worldSkeletons[keeper - scene.worldObjects.begin()];
    ASSERT_NE(skeleton, nullptr);
    EXPECT_NE(KeyPose(*skeleton, 1, 7).euler, KeyPose(*skeleton, 5, 7).euler); // of a leg
    EXPECT_FALSE(scene.thumbnailPng.empty());
}
