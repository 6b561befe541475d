#include "editor/code/script_editor.h"
#include "editor/commands/tests/command_fixture.h"
#include "editor/dialog_kit/dialog_check.h"
#include "editor/projects/game_commands.h"
#include "engine/session/game_run.h"

using ScriptTemplateCommands = CommandTest;

namespace {

constexpr int shaderToy = 15103, physicsPiece = 15302, lightColour = 15815;

std::string ScriptAfter(EditorProgram& program, const std::function<void()>& run) {
    SetEditorText(ShownScript(program), "");
    run();
    return ShownScript(program).document.text;
}

} // namespace

TEST_F(ScriptTemplateCommands, PasteValuesOfTheScene) {
    StartEmpty();
    auto mesh = std::make_unique<Object3D>();
    mesh->name = "Box";
    mesh->x = 1.5f;
    mesh->ry = -90;
    mesh->objectText = "[door]";
    ASSERT_TRUE(AddNewObject(Scene(), true, std::move(mesh)));
    Scene().orbitAngles = {1024, 4096 + 512, 8};
    Scene().ambient2 = {0.25f, 0.5f, 1, 1};
    struct Case {
        int id;
        const char* expected;
    };
    for (const Case& c : {Case{15847, "\"Box\""}, Case{15848, "[door]"},
                          Case{15704, "1.50,0.00,0.00"}, Case{15705, "0.00,-90.00,0.00"},
                          Case{15703, "90.00,45.00,8.00"}, Case{15814, "0.25,0.50,1.00"}}) {
        EXPECT_EQ(ScriptAfter(program, [&] { RunCommand(c.id); }), c.expected) << c.id;
    }
    EXPECT_EQ(ScriptAfter(program, [&] { RunCommand(lightColour); }), "");
    EXPECT_EQ(TakeMessages(), nothingToDoMessage);
}

TEST_F(ScriptTemplateCommands, PiecesGoToTheirFunctions) {
    Scene().scripts[0] = "void OPEN()\n{\n}\nvoid LOOP()\n{\n}\n";
    RunCommand(physicsPiece);
    const std::string& text = ShownScript(program).document.text;
    EXPECT_LT(text.find("setIterations(10);"), text.find("void LOOP()"));
    EXPECT_GT(text.find("calculateEnvPhysic(0,TIME_DT);"), text.find("void LOOP()"));
}

// The game goes on with its own program.
TEST_F(ScriptTemplateCommands, ReplaceTheTextOfAGameThatRuns) {
    constexpr const char* old = "void OPEN() {}\nvoid LOOP() {}\nvoid CLOSE() {}\n";
    Scene().scripts[0] = old;
    DoPlayGame(program);
    ASSERT_TRUE(program.tabs.tabs[0]->session->game->gameRunActive);
    RunCommand(shaderToy);
    EXPECT_EQ(LeaveDialogs(LeaveBy::Forget), "");
    EXPECT_EQ(Scene().scripts[0], old);
    RunCommand(shaderToy);
    EXPECT_EQ(LeaveDialogs(LeaveBy::Ok), "");
    EXPECT_EQ(TakeMessages(), scriptRunningMessage);
    EXPECT_THAT(Scene().scripts[0], testing::HasSubstr("ShaderToy style auto script"));
    EXPECT_TRUE(program.tabs.tabs[0]->session->game->gameRunActive);
    StopGame(program);
}

TEST_F(ScriptTemplateCommands, GiveBackTheScriptThatTheyReplaced) {
    Scene().scripts[0] = "void OPEN() {}";
    RunCommand(shaderToy);
    EXPECT_EQ(LeaveDialogs(LeaveBy::Ok), "");
    TextEditor& editor = ShownScript(program);
    InsertTextAtCursor(editor, "# typed since then\n");
    SyncScriptTexts(program);
    for (int step = 0; step < 2; step++) {
        UndoEdit(editor);
    }
    SyncScriptTexts(program);
    EXPECT_EQ(Scene().scripts[0], "void OPEN() {}");
}
