#include "engine/scene/packed_files.h"

#include <gtest/gtest.h>

#include "platform/files/files.h"
#include "platform/files/program_folders.h"

TEST(PackedFiles, FoundByName) {
    SceneProject scene;
    scene.packedFiles = {{"textures/a.png", {}}, {"x\\b.png", {}}, {"c.png", {}}, {"x/c.png", {}}};
    const PackedFile* files = scene.packedFiles.data();
    EXPECT_EQ(FindPackedFile(scene, "a.png"), &files[0]);
    EXPECT_EQ(FindPackedFile(scene, "b.png"), &files[1]);
    EXPECT_EQ(FindPackedFile(scene, "C:\\games\\b.png"), &files[1]);
    EXPECT_EQ(FindPackedFile(scene, "c.png"), &files[2]);
    EXPECT_EQ(FindPackedFile(scene, "x/c.png"), &files[3]);
    EXPECT_EQ(FindPackedFile(scene, "A.png"), nullptr);
}

// What is packed anew stays, until somebody edits the copy again.
TEST(PackedFiles, OnlyEditedCopiesComeBack) {
    const TemporaryFolder folder(testing::TempDir());
    SceneProject scene;
    scene.packedFiles = {{"a.fx", {'o', 'l', 'd'}}};
    const std::string path = ExtractPackedFile(scene, "a.fx", folder.Path());
    const SharedBytes updated = {'n', 'e', 'w'};
    scene.packedFiles[0].data = updated;
    EXPECT_FALSE(TakeBackExtractedFiles(scene));
    EXPECT_EQ(scene.packedFiles[0].data, updated);
    ASSERT_TRUE(SaveTextFile(path, "mine"));
    EXPECT_TRUE(TakeBackExtractedFiles(scene));
    EXPECT_EQ(scene.packedFiles[0].data, (SharedBytes{'m', 'i', 'n', 'e'}));
    EXPECT_FALSE(TakeBackExtractedFiles(scene));
}

TEST(PackedFiles, OfOneNameStayApart) {
    const TemporaryFolder folder(testing::TempDir());
    SceneProject scene;
    scene.packedFiles = {{"one/a.fx", {'1'}}, {"two/a.fx", {'2'}}};
    EXPECT_FALSE(ExtractPackedFile(scene, "one/a.fx", folder.Path()).empty());
    EXPECT_FALSE(ExtractPackedFile(scene, "two/a.fx", folder.Path()).empty());
    EXPECT_FALSE(TakeBackExtractedFiles(scene));
    EXPECT_EQ(scene.packedFiles[0].data, (SharedBytes{'1'}));
}

// Whoever opens a project of others must not send off his own files with it.
TEST(PackedFiles, OnlyThoseOfTheProject) {
    const std::string folder = testing::TempDir() + "packed_files_test";
    ASSERT_TRUE(MakeFolder(folder + "/project/tex"));
    ASSERT_TRUE(SaveTextFile(folder + "/secret.txt", "secret"));
    ASSERT_TRUE(SaveTextFile(folder + "/project/tex/a.png", "abc"));
    const std::string script =
        "// 5\" wide\nload(\"tex/a.png\"); load(\"../secret.txt\"); load(\"" + folder +
        "/secret.txt\"); load(\"tex\"); log(\"\"); load(\"tex/a.png\"); \"";
    SceneProject scene;
    EXPECT_EQ(PackQuotedFiles(scene, script, folder + "/project"), 1);
    ASSERT_EQ(scene.packedFiles.size(), 1u);
    EXPECT_EQ(scene.packedFiles[0].data, (std::vector<uint8_t>{'a', 'b', 'c'}));

    scene.packedFiles[0].path = "a.png"; // as it comes back from a stored project
    EXPECT_EQ(PackQuotedFiles(scene, script, folder + "/project"), 0);
}

// Scripts write names in the Western code page.
TEST(PackedFiles, NamesWithAccents) {
    const std::string folder = testing::TempDir() + "packed_accents_test";
    ASSERT_TRUE(MakeFolder(folder));
    ASSERT_TRUE(SaveTextFile(folder + "/caf\xC3\xA9.txt", "abc"));
    SceneProject scene;
    EXPECT_EQ(PackQuotedFiles(scene, "load(\"caf\xE9.txt\");", folder), 1);
    EXPECT_NE(FindPackedFile(scene, "caf\xE9.txt"), nullptr);
    EXPECT_NE(FindPackedFile(scene, "caf\xC3\xA9.txt"), nullptr);
}
