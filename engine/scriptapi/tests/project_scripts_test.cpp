#include "engine/scriptapi/project_scripts.h"

#include "engine/scriptapi/tests/script_session.h"
#include "engine/session/game_run.h"
#include "platform/files/files.h"

using testing::IsEmpty;
using testing::Not;

using ProjectScriptsTest = ScriptSession;

TEST_F(ProjectScriptsTest, CompilesTheTextsOfTheProject) {
    const TemporaryFolder folder(testing::TempDir());
    session.folders.backups = folder.Path();
    session.project.path = "/games/demo.ovq";
    const ProjectScripts& scripts = session.game->scripts;
    const std::string entries = " void OPEN() { } void LOOP() { } void CLOSE() { }";
    scene.scripts = {"int a, b; void f() { }" + entries, "", "int c;" + entries, "nonsense("};

    EXPECT_TRUE(CompileProjectScript(session, compileShownScript));
    EXPECT_NE(scripts.programs[0], nullptr);
    EXPECT_EQ(scripts.programs[2], nullptr);
    EXPECT_EQ(scripts.compileStatus.find("2 Variables, "), 0u);
    EXPECT_EQ(ReadTextFile(folder.Path() + "/demo.ovq.backup.script.txt"), scene.scripts[0]);

    EXPECT_FALSE(CompileProjectScript(session, compileAllScripts));
    EXPECT_NE(scripts.programs[2], nullptr);
    EXPECT_EQ(scripts.programs[3], nullptr);
    EXPECT_THAT(scripts.errors, Not(IsEmpty()));

    // A text with errors has no program; an empty one keeps its own.
    scene.scripts[0] = "";
    EXPECT_TRUE(CompileProjectScript(session, compileShownScript));
    EXPECT_NE(scripts.programs[0], nullptr);
    scene.scripts[0] = "int int";
    EXPECT_FALSE(CompileProjectScript(session, compileShownScript));
    EXPECT_EQ(scripts.programs[0], nullptr);
}
