#include "engine/scene/projects/project_writer.h"

#include <gtest/gtest.h>

#include "engine/mesh/object_swap.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/projects/project_reader.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/program_folders.h"

TEST(ProjectWriter, FixedTextsEndAtWholeCharacters) {
    struct Case {
        std::string text;
        std::string read;
    };
    for (const Case& c :
         {Case{"abc", "abc"}, {"abcdefgh", "abcdefg"}, {"abcdef\u00e9", "abcdef"}, {"", ""}}) {
        MemoryWriteStream stream;
        WriteFixedText(stream, c.text, 8);
        EXPECT_EQ(stream.bytes.size(), 8u);
        MemoryReadStream read = {.data = stream.bytes};
        EXPECT_EQ(ReadFixedText(read, 8), c.read);
    }
    // Old projects have texts in a Windows code page.
    MemoryReadStream old = {.data = std::vector<uint8_t>{0xE9, 't', 0xE9, 0}};
    EXPECT_EQ(ReadFixedText(old, 4), "\u00e9t\u00e9");
}

TEST(ProjectWriter, FailedSavesKeepTheOldFile) {
    const TemporaryFolder folder(testing::TempDir());
    const std::string path = JoinPath(folder.Path(), "level.ovq");
    ASSERT_TRUE(SaveTextFile(path, "old"));
    SceneRecord scene;
    std::string error;
    // There is no such folder; a folder stands where the file should go.
    for (const std::string& target : {path + "/level.ovq", folder.Path()}) {
        EXPECT_FALSE(SaveProjectFile(scene, target, {}, error));
        EXPECT_FALSE(error.empty());
    }
    EXPECT_EQ(ReadTextFile(path), "old");
}

TEST(ProjectWriter, StoresObjectsAsTheyWereBeforeTheGame) {
    SceneRecord scene;
    auto skeleton = std::make_unique<Skeleton>();
    const Skeleton* own = skeleton.get();
    const int object = AddWorldObject(scene, std::make_unique<Object3D>(), std::move(skeleton));
    scene.worldObjects[object]->x = 1;
    SaveWorldStartTransforms(scene);
    scene.worldObjects[object]->x = 2;
    EXPECT_EQ(PlaceToStore(scene, object).position.x, 2);
    ReplaceWorldSkeleton(scene, object, std::make_unique<Skeleton>());
    EXPECT_EQ(PlaceToStore(scene, object).position.x, 1);
    EXPECT_EQ(SkeletonToStore(scene, object), own);
}

// More than the blocks of old have room for.
TEST(ProjectWriter, StoresLongDescriptionsAndManyLinks) {
    const TemporaryFolder folder(testing::TempDir());
    const std::string path = JoinPath(folder.Path(), "a.ovq");
    SceneRecord scene;
    scene.description = std::string(5000, 'x');
    for (int i = 0; i < 300; i++) {
        scene.addedLinks.push_back({i, i + 1, {1, 2, 3}});
    }
    scene.worldLinks.push_back({{1, 2, {4, 5, 6}}, -1});
    std::string error;
    ASSERT_TRUE(SaveProjectFile(scene, path, {}, error)) << error;
    const std::optional<Project> read = ReadProjectFile(path, {}, error);
    ASSERT_TRUE(read) << error;
    EXPECT_EQ(read->scene->description, scene.description);
    EXPECT_EQ(read->scene->addedLinks, scene.addedLinks);
    EXPECT_EQ(read->scene->worldLinks, scene.worldLinks);
}

// Objects that sleep while a game runs are stored with their geometry.
TEST(ProjectWriter, WakesSleepingObjects) {
    const TemporaryFolder folder(testing::TempDir());
    SceneRecord scene;
    AddWorldObject(scene, std::make_unique<Object3D>());
    AllocateVerticesAndFaces(*scene.worldObjects[0], 3, 1);
    ASSERT_GT(SwapObjectOut(*scene.worldObjects[0]), 0u);
    std::string error;
    static_cast<void>(SaveProjectFile(scene, JoinPath(folder.Path(), "a.ovq"), {}, error));
    EXPECT_EQ(VertexCount(*scene.worldObjects[0]), 3);
}
