#include "editor/projects/module_windows.h"

#include "editor/projects/game_commands.h"
#include "editor/projects/modules.h"
#include "editor/projects/scene_tab_bar.h"
#include "editor/projects/scene_tabs.h"
#include "editor/projects/tests/module_fixture.h"
#include "engine/image/png.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/script/context.h"
#include "engine/scriptapi/widgets/script_toolkit.h"
#include "engine/session/game_run.h"
#include "platform/files/files.h"
#include "platform/ui/dialog.h"
#include "platform/ui/main_window.h"

namespace {

using ModuleWindowTest = ModuleTest;

constexpr const char* dialogScript = R"(
int made;
void Used() {
    if (MESSAGE_ID == 2) {
        freeDialog(0);
        if (made == 0) newDialog("Second", 0, 0, 200, 80); else newDialog("Third", 0, 0, 200, 80);
        made = 1;
    }
    if (MESSAGE_ID == 3) { setLabel(0, 0, "Moved"); }
    if (MESSAGE_ID == 7) { setLabel(0, 0, "Chosen"); }
}
void OPEN() {
    newDialog("First", 0, 0, 380, 300);
    newStaticText(0, "A text", 10, 10, 100, 20);
    newButton(0, 2, "Next", 10, 260, 80, 26);
    newSlider(0, 3, 4, 0, 10, 10, 40, 150, 24);
    newTextCtrl(0, 4, "text", 0, 200, 10, 160, 24);
    newCheckBox(0, 5, "Check", 10, 70, 100, 24);
    newFileCtrl(0, 6, 0, 10, 100, 350, 150);
    setWildCard(0, 5, "All|*.*");
    setDirectory(0, 5, "/usr/share");
    setEvent(0, 2, "Used");
    setEvent(0, 3, "Used");
    newMenu();
    newMenu();
    menuAppend(1, 7, "Entry", 1);
    menuAppendSubMenu(0, 1, "More");
    setEventMenuContextual(1, 7, "Used");
}
void LOOP() { drawAndManageWindowing(); }
void CLOSE() {}
)";

} // namespace

TEST_F(ModuleWindowTest, MirrorTheScriptsDialogs) {
    Save("a.ovq", R"("Windows")", dialogScript);
    Load(0);
    ASSERT_TRUE(Runs());
    RunModuleFrame(program);
    const std::shared_ptr<Dialog> first = TopDialog();
    ASSERT_NE(first, nullptr);
    EXPECT_EQ(first->Title(), "First");
    EXPECT_EQ(first->LayoutFaults(), "");
    EXPECT_EQ(first->Text(1003), "text");
    EXPECT_EQ(first->Value(1002), 4);
    if (const char* folder = std::getenv("DIALOG_PICTURES")) {
        const RgbaPicture photo = first->Photograph();
        EXPECT_TRUE(SavePngRgb(JoinPath(folder, "module_window.png"),
                               {photo.pixels, photo.width, photo.height}, -1));
    }

    Toolkit& toolkit = RunShare<ScriptToolkit>(CurrentSession(program)).toolkit;
    first->Enter(1003, "typed");
    first->Press(1004);
    first->Drag(1002, 7);
    const std::vector<DialogItem>& items = toolkit.scriptDialogs[0]->items;
    EXPECT_EQ(std::get<TextControl>(items[3].own).editor.document.text, "typed");
    EXPECT_EQ(items[4].value, 1);
    EXPECT_EQ(items[2].value, 7);
    RunModuleFrame(program);
    EXPECT_EQ(first->Text(1000), "Moved");

    constexpr int firstMenuCommand = 1 << 30;
    EXPECT_TRUE(TakeModuleMenuCommand(program, firstMenuCommand + 7));
    RunModuleFrame(program);
    EXPECT_EQ(first->Text(1000), "Chosen");

    // Its event frees the dialog whose window has called it. A second press is not for the next
    // one.
    first->Press(1001);
    first->Press(1001);
    RunModuleFrame(program);
    EXPECT_FALSE(first->Open());
    const std::shared_ptr<Dialog> second = TopDialog();
    ASSERT_NE(second, nullptr);
    EXPECT_EQ(second->Title(), "Second");

    second->PressEscape(); // the user may close it
    RunModuleFrame(program);
    EXPECT_EQ(toolkit.scriptDialogs[0], nullptr);
    StopModule(program);
    EXPECT_EQ(TopDialog(), nullptr);
}

TEST_F(ModuleWindowTest, MessagesOpenOverOtherDialogs) {
    Save("a.ovq", R"("Windows")", R"(
void OPEN() {
    newDialog("First", 0, 0, 300, 200);
    newDialog("Second", 0, 0, 300, 200);
    freeDialog(0);
    newMessageBox("Message", "in the place of the first");
}
void LOOP() { drawAndManageWindowing(); }
void CLOSE() {}
)");
    Load(0);
    RunModuleFrame(program);
    ASSERT_NE(TopDialog(), nullptr);
    EXPECT_EQ(TopDialog()->Title(), "Message");
    constexpr int buttonOk = 1001;
    TopDialog()->Press(buttonOk);
    RunModuleFrame(program);
    EXPECT_EQ(TopDialog()->Title(), "Second");
    StopModule(program);
}

// Nobody presses Esc after the window was closed. Another tab is shown.
TEST_F(ModuleWindowTest, EndlessModulesEndWithTheProgram) {
    CurrentSession(program).script->parallelGraceSeconds = 0.1;
    Save("a.ovq", R"("Endless")", R"(
void work() { while (1) { waitMS(10); } }
void OPEN() { createThread("work"); }
void LOOP() {}
void CLOSE() { while (1) {} }
)");
    Load(0);
    ASSERT_TRUE(Runs());
    ASSERT_TRUE(CreateScene(program));
    ShowSceneTab(program, 1);
    MainWindow window({});
    program.window = &window;
    StopAllGames(program);
    program.window = nullptr;
    EXPECT_FALSE(Runs());
}
