#include "engine/scene/projects/referenced_files.h"

#include <gtest/gtest.h>

#include "engine/scene/projects/project_writer.h"
#include "engine/scene/scene_record.h"
#include "platform/files/files.h"
#include "platform/files/program_folders.h"

TEST(ReferencedFiles, ComeWithThoseOfOtherProjects) {
    const TemporaryFolder folder(testing::TempDir());
    const std::string from = folder.Path() + "/game", to = folder.Path() + "/player";
    ASSERT_TRUE(MakeFolder(from + "/sounds"));
    ASSERT_TRUE(MakeFolder(to));
    for (const char* name : {"sounds/a.wav", "b.png", "clé.png", "other.txt", "../secret.txt"}) {
        ASSERT_TRUE(SaveTextFile(from + "/" + name, name));
    }
    SceneRecord level;
    level.scripts[0] = R"(OPEN { load("b.png"); load("clé.png"); })";
    std::string error;
    ASSERT_TRUE(SaveProjectFile(level, from + "/level.ovq", {}, error)) << error;

    const char* script =
        R"(play("sounds\a.wav"); open("level.ovq"); read("../secret.txt", "no"); ")";
    EXPECT_EQ(CopyReferencedDataFiles(script, from, to), 4);
    EXPECT_EQ(ReadTextFile(to + "/sounds/a.wav"), "sounds/a.wav");
    EXPECT_EQ(ReadTextFile(to + "/b.png"), "b.png");
    EXPECT_TRUE(FileExists(to + "/clé.png"));
    EXPECT_TRUE(FileExists(to + "/level.ovq"));
    EXPECT_FALSE(FileExists(to + "/other.txt"));
}
