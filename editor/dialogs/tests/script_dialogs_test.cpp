#include "editor/dialogs/script_dialogs.h"

#include <filesystem>

#include "editor/dialog_kit/dialog_check.h"
#include "editor/projects/tests/editor_fixture.h"
#include "engine/edit/core/targets.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/ui/dialog.h"

namespace {

using ScriptDialogsTest = EditorTest;

void Press(const char* control) {
    TopDialog()->Press(TopDialog()->IdOf(control));
}

// Also with a line that is longer than any that the editor writes.
TEST_F(ScriptDialogsTest, LoadGivesTheJournalBack) {
    StartWithSample();
    std::vector<std::string>& journal = CurrentEditor(program).operationJournal;
    const std::vector<std::string> lines = {"ADD CUBE", std::string(300, 'x'), "", "UNDO"};
    journal = lines;
    EXPECT_EQ(CheckDialog([&] { JournalDialog(program); }), "");
    JournalDialog(program);
    journal.clear();
    Press("Load");
    Press("Ok");
    EXPECT_EQ(journal, lines);
}

TEST_F(ScriptDialogsTest, SavingTheJournalKeepsWhatOthersHaveWritten) {
    StartWithSample();
    program.folders.backups = JoinPath(folder.Path(), "backups");
    CurrentSession(program).project.path = JoinPath(folder.Path(), "game.ovq");
    CurrentEditor(program).operationJournal = {"ADD CUBE"};
    const std::string path = JoinPath(folder.Path(), "script.txt");
    JournalDialog(program);
    for (const char* answer : {"Ok", "Replace"}) { // it is known the second time
        ASSERT_TRUE(SaveTextFile(path, answer));
        Press("Save");
        Press(answer);
        EXPECT_EQ(ReadTextFile(path), "ADD CUBE\n");
        const std::string copies = ListFolder(program.folders.backups).value().back().name;
        const std::string copy = JoinPath(program.folders.backups, copies + "/script.txt");
        EXPECT_EQ(ReadTextFile(copy), answer);
        std::filesystem::remove_all(program.folders.backups);
    }
    Press("Ok");
}

TEST_F(ScriptDialogsTest, QuickScriptComesOnce) {
    StartWithSample();
    MakeCurrent(Scene(), Sample::crate);
    std::string& text = ObjectOf(Scene(), Sample::crate).objectText;
    text = "DRAWLAST";
    for (int i = 0; i < 2; i++) {
        QuickScriptDialog(program, 642);
        TopDialog()->Enter(TopDialog()->IdOf("Script:"), "DRAWFLAT");
        Press("Ok");
        EXPECT_EQ(text, "DRAWLAST\r\nDRAWFLAT\r\n");
    }
    EXPECT_EQ(CheckDialog([&] { ScriptParametersDialog(program, 541); }), "");
}

} // namespace
