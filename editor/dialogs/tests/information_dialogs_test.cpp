#include "editor/dialogs/information_dialogs.h"

#include "editor/dialog_kit/dialog_check.h"
#include "editor/dialogs/scene_forms.h"
#include "editor/history/undo_history.h"
#include "editor/projects/scene_tabs.h"
#include "editor/state/editor_program.h"
#include "engine/scene/scene_record.h"
#include "platform/ui/tests/window_test.h"

namespace {

class DialogsTest : public WindowTest {
protected:
    DialogsTest() {
        program.folders.program = ShippedFolder();
        program.settings.webSiteAddress = "https://example.org/brackfen";
        CreateScene(program);
    }
    EditorProgram program;
};

DialogFlow WaitFor(Awaited<bool> (*dialog)(EditorProgram&), EditorProgram& program) {
    co_await dialog(program);
}

// Its button changes what no field is bound to.
DialogFlow ExtendComment(EditorProgram& program) {
    Form form = {.rows = {ButtonField("More", [&] { CurrentScene(program).description += '!'; })}};
    co_await AskAtOnce(program, 1, form);
}

TEST(Advices, AreCountedRoundAgain) {
    constexpr const char* three =
        "before\n[ADVISE] x\r\na\r\nb\r\n[ADVISE]\nc\n[ADVISE]\nd\n[END]\nafter";
    for (const auto& [number, text] :
         {std::pair{0, "a\nb"}, {2, "d"}, {3, "a\nb"}, {-1, "before"}}) {
        EXPECT_EQ(ReadAdvice(three, number), text);
    }
    EXPECT_EQ(ReadAdvice("", 5), "");
}

TEST_F(DialogsTest, AllOpenAndCanBeLeft) {
    EXPECT_EQ(CheckDialog([&] { WaitFor(ShowAdvises, program); }), "");
    EXPECT_EQ(program.settings.advisesIndex, 1) << "by Next";
    EXPECT_EQ(CheckDialog([&] { WaitFor(ShowUpdateNotice, program); }), "");
    EXPECT_EQ(CheckDialog(ShowVersion), "");
    EXPECT_EQ(CheckDialog([&] { AskForComment(program, 1); }), "");
}

TEST_F(DialogsTest, NoMoreAdvicesHoldsAfterOk) {
    WaitFor(ShowAdvises, program);
    TopDialog()->Press(TopDialog()->IdOf("No more"));
    TopDialog()->Press(TopDialog()->IdOf("Ok"));
    EXPECT_EQ(program.settings.advisesIndex, -1);
}

TEST_F(DialogsTest, ADialogThatActsAtOnceIsOneStepOrNone) {
    for (const LeaveBy button : {LeaveBy::Forget, LeaveBy::Ok}) {
        ExtendComment(program);
        TopDialog()->Press(TopDialog()->IdOf("More"));
        TopDialog()->Press(TopDialog()->IdOf("More"));
        EXPECT_EQ(LeaveDialogs(button), "");
        EXPECT_EQ(CurrentScene(program).description, button == LeaveBy::Ok ? "!!" : "");
        EXPECT_EQ(UndoStepIds(program).size(), button == LeaveBy::Ok ? 1U : 0U);
    }
}

} // namespace
