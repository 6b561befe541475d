#include "engine/scene/packed_files.h"

#include <gtest/gtest.h>

#include "platform/files/files.h"
#include "platform/files/program_folders.h"

TEST(PackedFiles, FoundByName) {
    SceneProject scene;
    scene.packedFiles = {{"textures/a.png", {}},
                         {"x\\b.png", {}},
                         {"c.png", {}},
                         {"x/c.png", {}},
                         {.path = "old.png", .fromAnyFolder = true},
                         {"Jump.WAV", {}},
                         {"jump.wav", {}}};
    const PackedFile* files = scene.packedFiles.data();
    EXPECT_EQ(FindPackedFile(scene, "a.png"), &files[0]);
    EXPECT_EQ(FindPackedFile(scene, "b.png"), &files[1]);
    EXPECT_EQ(FindPackedFile(scene, "./x/b.png"), &files[1]);
    EXPECT_EQ(FindPackedFile(scene, "y/c.png"), nullptr);
    EXPECT_EQ(FindPackedFile(scene, ""), nullptr);
    EXPECT_EQ(FindPackedFile(scene, "c.png"), &files[2]);
    EXPECT_EQ(FindPackedFile(scene, "x/c.png"), &files[3]);
    EXPECT_EQ(FindPackedFile(scene, "A.png"), &files[0]);
    EXPECT_EQ(FindPackedFile(scene, "X\\C.PNG"), &files[3]);
    EXPECT_EQ(FindPackedFile(scene, "x/OLD.png"), &files[4]);
    EXPECT_EQ(FindPackedFile(scene, "JUMP.WAV"), &files[5]);
    EXPECT_EQ(FindPackedFile(scene, "jump.wav"), &files[6]);
    EXPECT_EQ(FindPackedPath(scene, "JUMP.WAV"), nullptr);
    EXPECT_EQ(FindPackedFile(scene, "x/old.png"), &files[4]);
    EXPECT_EQ(FindPackedFile(scene, "x/older.png"), nullptr);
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
    const std::string first = ExtractPackedFile(scene, "one/a.fx", folder.Path());
    EXPECT_FALSE(ExtractPackedFile(scene, "two/a.fx", folder.Path()).empty());
    EXPECT_FALSE(TakeBackExtractedFiles(scene));
    ASSERT_TRUE(SaveTextFile(first, "3"));
    EXPECT_TRUE(TakeBackExtractedFiles(scene));
    EXPECT_EQ(scene.packedFiles[0].data, (SharedBytes{'3'}));
    EXPECT_EQ(scene.packedFiles[1].data, (SharedBytes{'2'}));
}

// Projects that are given away tell nothing of their maker's machine.
TEST(PackedFiles, AreStoredWithoutForeignFolders) {
    for (const auto& [path, stored] :
         {std::pair("one\\a.txt", "one/a.txt"), std::pair("/home/ada/a.txt", "a.txt"),
          std::pair("C:\\games\\a.txt", "a.txt"), std::pair("../a.txt", "a.txt")}) {
        EXPECT_EQ(StoredPathOf({path, {}}), stored) << path;
    }
}
