#include "editor/projects/project_reports.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/game/game_files.h"
#include "engine/game/run_shares.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/object_swap.h"
#include "engine/scene/projects/project_reader.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/tests/scene_fixture.h"
#include "engine/session/session.h"
#include "platform/files/files.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

struct ProjectReports : ::testing::Test {
    ProjectReports() {
        for (const char* name : {"work/level.ovq", "work/maps/two.ovq", "work/sounds/rain.wav",
                                 "work/Picture.png", "work/best.dat", "secret.txt"}) {
            const std::string path = JoinPath(folder.Path(), name);
            EXPECT_TRUE(MakeFolder(FolderOfPath(path)) && SaveTextFile(path, name));
        }
        session.project.path = folder.Path() + "/work/level.ovq";
    }
    std::string ReadReleased(const std::string& name) {
        return ReadTextFile(folder.Path() + "/work/Release/" + name).value_or("none");
    }

    const TemporaryFolder folder{testing::TempDir()};
    Session session;
    SceneRecord& scene = *session.scenes->mainScene;
};

void UseSlot(SceneTextureSlot& slot, int width, int height) {
    slot.used = true;
    slot.picture.EditHeld().width = width;
    slot.picture.EditHeld().height = height;
}

} // namespace

TEST_F(ProjectReports, TellWhatTheSceneHolds) {
    const int figure = AddBox(scene, {}, {1, 1, 1});
    scene.worldObjects[figure]->name = "figure";
    scene.worldObjects[figure]->faces[3].nt = 7;
    scene.worldSkeletons[figure] = std::make_unique<Skeleton>();
    InitBone(*scene.worldSkeletons[figure], -1, 0);
    auto table = std::make_unique<Object3D>();
    table->name = "a table with a name";
    table->lod = std::make_unique<Object3D>();
    AddAddedObject(scene, std::move(table));
    UseSlot(scene.textureSlots[7], 2048, 1024);
    UseSlot(scene.bumpSlots[7], 128, 128);
    UseSlot(scene.textureSlots[9], 512, 512);

    ASSERT_GT(SwapObjectOut(*scene.worldObjects[figure]), 0u); // it counts all the same
    const std::string text = DumpSceneReport(scene, "level.ovq");
    for (const char* line :
         {"# File: level.ovq\n",
          "\t\t# [0]\t'figure':       nv:24 nf:12 nt:2, 1 nodes (TREE)\t\t -> [ 0 7 ]\n",
          "\t\t# [0]\t'a table with a name': nv:0 nf:0 nt:0 LOD: nv:0 nf:0\t -> [ ]\n",
          "\t# Number of Textures: 2\n",
          "\t\t# [7]\ttex-> w:2048 h:1024 (8.0Mo/10.7Mo)        bump-> w:128 h:128 "
          "(64.0Ko/85.3Ko)\n",
          "\t# textures : more than 1024 : 1, 2k : 1, 4k : 0\n", "\t# bump memory : 85.33Ko\n"}) {
        EXPECT_THAT(text, HasSubstr(line));
    }
}

TEST_F(ProjectReports, ReleaseLeavesOutScoresThatEarlierVersionsHavePacked) {
    ASSERT_TRUE(DeleteFileAt(JoinPath(ProjectFolder(session.project), "best.dat")));
    scene.scripts[0] = "fileOpen(\"best.dat\", WRITE);";
    scene.packedFiles = {{.path = "best.dat", .data = {1}, .fromAnyFolder = true},
                         {.path = "rain.wav", .data = {2}, .fromAnyFolder = true}};
    std::string error;
    ASSERT_TRUE(SaveProjectFile(scene, session.project.path, {}, error)) << error;
    EXPECT_THAT(CopyReleaseFiles(session, ListReleaseFiles(session)), ElementsAre());
    const std::optional<Project> released = ReadProjectFile(
        JoinPath(ProjectFolder(session.project), "Release/gameprod.ovq"), {}, error);
    ASSERT_TRUE(released) << error;
    ASSERT_EQ(released->scene->packedFiles.size(), 1U);
    EXPECT_EQ(released->scene->packedFiles[0].path, "rain.wav");
    EXPECT_EQ(released->scene->scripts[0], scene.scripts[0]);
}

TEST_F(ProjectReports, ReleaseHoldsTheFilesOfTheScripts) {
    scene.scripts[0] =
        "load(\"sounds\\RAIN.wav\"); // a stray \"\n"
        "show(\"Picture.png\", \"nothing\", \"../secret.txt\", \"/etc/passwd\");\n";
    scene.scripts[1] = "fileOpen(\"best.dat\", WRITE);";
    scene.scripts[2] = "fileOpen(\"best.dat\", READ);";
    const std::string level = folder.Path() + "/work/maps/two.ovq";
    SceneRecord two;
    two.scripts[0] = "\"Picture.png\"";
    std::string error;
    ASSERT_TRUE(SaveProjectFile(two, level, {}, error)) << error;
    // It was played in the folder that the project was in before.
    SessionShare<PlayedLevels>(session).paths = {
        {"maps\\two.ovq", folder.Path() + "/old/maps/two.ovq"},
        {"deleted.ovq", folder.Path() + "/old/deleted.ovq"}};

    const ReleaseFiles files = ListReleaseFiles(session);
    EXPECT_FALSE(FolderExists(folder.Path() + "/work/Release"));
    EXPECT_THAT(CopyReleaseFiles(session, files), ElementsAre());
    EXPECT_THAT(files.report,
                HasSubstr("level.ovq : script 0\n\tsounds\\RAIN.wav\n\tPicture.png\n\n"));
    EXPECT_THAT(files.report, HasSubstr("maps/two.ovq\n\tPicture.png\n\n"));
    EXPECT_EQ(ReadReleased("gameprod.ovq"), "work/level.ovq");
    EXPECT_EQ(ReadReleased("sounds/rain.wav"), "work/sounds/rain.wav");
    EXPECT_EQ(ReadReleased("maps/two.ovq"), ReadTextFile(level));
    EXPECT_EQ(ReadReleased("Picture.png"), "work/Picture.png");
    EXPECT_EQ(ReadReleased("secret.txt"), "none");
    EXPECT_EQ(ReadReleased("best.dat"), "none") << "the others start anew";
}
