#include "engine/scene/projects/referenced_files.h"

#include <gmock/gmock.h>

#include <fstream>

#include "engine/scene/packed_files.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/scene_record.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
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
    EXPECT_EQ(CopyReferencedDataFiles(FindReferencedFiles(script, {.folders = {from}}), to), 4);
    EXPECT_EQ(ReadTextFile(to + "/sounds/a.wav"), "sounds/a.wav");
    EXPECT_EQ(ReadTextFile(to + "/b.png"), "b.png");
    EXPECT_TRUE(FileExists(to + "/clé.png"));
    EXPECT_TRUE(FileExists(to + "/level.ovq"));
    EXPECT_FALSE(FileExists(to + "/other.txt"));
}

TEST(ReferencedFiles, OfProjectsThatNameEachOther) {
    const TemporaryFolder folder(testing::TempDir());
    for (const auto& [name, script] : {std::pair("town", "load(\"../cave/level.ovq\");"),
                                       std::pair("cave", "load(\"../town/level.ovq\");")}) {
        SceneRecord level;
        level.scripts[0] = script;
        const std::string own = folder.Path() + "/" + name;
        std::string error;
        ASSERT_TRUE(MakeFolder(own) && SaveProjectFile(level, own + "/level.ovq", {}, error));
    }
    const ReferencedFiles found =
        FindReferencedFiles("load(\"town/level.ovq\");", {.folders = {folder.Path()}});
    ASSERT_EQ(found.files.size(), 2u);
    EXPECT_EQ(found.files[1].name, "cave/level.ovq");
}

namespace {

struct GivenGame : testing::Test {
    GivenGame() {
        for (const char* name : {"tex/a.png", "b.png", "step.wav", "l1/map.txt", "l2/map.txt",
                                 "best.dat", "own.dat", "caf\xC3\xA9.txt", "../secret.txt"}) {
            const std::string path = folder + "/" + name;
            EXPECT_TRUE(MakeFolder(FolderOfPath(path)) && SaveTextFile(path, name));
        }
        EXPECT_TRUE(SaveTextFile(folder + "/part.txt", "#include \"more.txt\"\nload($b.png$);"));
        EXPECT_TRUE(SaveTextFile(folder + "/more.txt", "load(\"step.wav\");"));
    }
    std::vector<std::string> Packed(std::string_view script) {
        scene.packedFiles.clear();
        PackQuotedFiles(scene, Find(script));
        std::vector<std::string> names;
        for (const PackedFile& file : scene.packedFiles) {
            names.push_back(file.path);
        }
        return names;
    }
    ReferencedFiles Find(std::string_view script) const {
        return FindReferencedFiles(script, {.folders = {folder}, .packed = &scene});
    }

    const TemporaryFolder above{testing::TempDir()};
    const std::string folder = above.Path() + "/game";
    SceneProject scene;
};

using testing::ElementsAre;

} // namespace

// Whoever opens a project of others must not send off his own files with it.
TEST_F(GivenGame, HasTheFilesOfItsFolderOnce) {
    EXPECT_THAT(
        Packed("// 5\" wide\nload(\"tex/a.png\"); load(\"../secret.txt\"); load(\"" + above.Path() +
               "/secret.txt\"); load(\"tex\"); log(\"\"); load(\"tex/a.png\"); \""),
        ElementsAre("tex/a.png"));
    scene.packedFiles = {{"a.png", *ReadLargeFile(folder + "/tex/a.png"), {}, true}};
    PackQuotedFiles(scene, Find("load(\"tex/a.png\");"));
    EXPECT_EQ(scene.packedFiles.size(), 1u) << "an earlier version packed it";
    EXPECT_THAT(Packed("load(\"caf\xE9.txt\");"), ElementsAre("caf\xC3\xA9.txt"));
    EXPECT_THAT(Packed("read(\"l1/map.txt\"); read(\"l2/map.txt\");"),
                ElementsAre("l1/map.txt", "l2/map.txt"));
}

TEST_F(GivenGame, HasWhatIncludedFilesName) {
    EXPECT_THAT(Packed("# \"part.txt\"\n#include \"part.txt\"\n"),
                ElementsAre("part.txt", "more.txt", "step.wav", "b.png"));
}

TEST_F(GivenGame, LacksWhatTheGameWrites) {
    MarkAsWrittenByGame(folder + "/own.dat");
    EXPECT_THAT(Packed("char* own = \"own.dat\"; fileOpen(\"best.dat\", READ);"
                       "fileOpen(\"best.dat\" , WRITE); load(\"b.png\");"),
                ElementsAre("b.png"));
}

// A level that was made with the game goes with it, if the user has packed it. Projects that were
// given away before have all that they write.
TEST_F(GivenGame, KeepsPackedFilesThatItWritesUnlessTheyAreFromEarlierVersions) {
    scene.packedFiles = {{"own.dat", {1}}, {"best.dat", {2}, {}, true}};
    const ReferencedFiles files =
        Find("fileOpen(\"own.dat\", WRITE); fileOpen(\"best.dat\", WRITE);");
    EXPECT_THAT(UnpackWrittenFiles(scene, files), ElementsAre("best.dat"));
    PackQuotedFiles(scene, files);
    ASSERT_EQ(scene.packedFiles.size(), 1u);
    EXPECT_EQ(scene.packedFiles[0].path, "own.dat");
}

TEST_F(GivenGame, RenewsDifferentFilesWhereThatIsWanted) {
    Packed("load(\"b.png\"); load(\"step.wav\");");
    const std::string script = "load(\"B.PNG\"); load(\"step.wav\");"; // the same files
    EXPECT_THAT(FindDifferentFiles(scene, Find(script)), ElementsAre());
    ASSERT_TRUE(SaveTextFile(folder + "/b.png", "new"));
    PackQuotedFiles(scene, Find(script));
    EXPECT_THAT(FindDifferentFiles(scene, Find(script)), ElementsAre("B.PNG"));
    PackQuotedFiles(scene, Find(script), true);
    EXPECT_THAT(FindDifferentFiles(scene, Find(script)), ElementsAre());
    EXPECT_EQ(scene.packedFiles.size(), 2u);
    std::ofstream(folder + "/B.PNG") << "own"; // SaveTextFile would write b.png
    PackQuotedFiles(scene, Find(script));
    EXPECT_EQ(scene.packedFiles.size(), 3u);
}

TEST_F(GivenGame, NamesWhatIsMissing) {
    scene.packedFiles = {{"packed.png", {}}};
    EXPECT_THAT(
        Find("#include \"gone.txt\"\nload(\"no.wav\"); fileOpen(\"set.cfg\", READ);"
             "fileOpen(\"set.cfg\", WRITE); fileOpen(\"map.bin\", READ); log(\"Hello. You\");"
             "fileOpen(\"/proc/stat\", READ); fileOpen(\"/l1/map.txt\", READ);"
             "load(\"packed.png\"); sprintf(s, \"%d.png\", n);")
            .missing,
        ElementsAre("gone.txt", "no.wav", "map.bin"));
}
