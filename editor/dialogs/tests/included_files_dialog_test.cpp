#include "editor/dialogs/included_files_dialog.h"

#include "editor/dialog_kit/file_browser.h"
#include "editor/history/undo_history.h"
#include "editor/projects/tests/editor_fixture.h"
#include "engine/scene/scene_project.h"
#include "platform/ui/dialog.h"

namespace {

using IncludedFilesTest = EditorTest;

void Press(const char* control) {
    TopDialog()->Press(TopDialog()->IdOf(control));
}

// The step of a brush is open until something else is done.
TEST_F(IncludedFilesTest, ForgetKeepsWhatWasDoneBefore) {
    StartWithSample();
    const std::string path = program.folders.data + "/map.txt";
    ASSERT_TRUE(SaveTextFile(path, "map"));
    RecordUndoStep(program, CommandId::Spray);
    Mesh(Sample::ball).x = 7;
    IncludedFilesDialog(program, 1);
    Press("Add");
    ASSERT_TRUE(AnswerFileQuestion({path}));
    EXPECT_EQ(Scene().packedFiles.size(), 1u);
    Press("Forget");
    EXPECT_TRUE(Scene().packedFiles.empty());
    EXPECT_EQ(Mesh(Sample::ball).x, 7);
    bool& hasChanges = CurrentSession(program).project.hasChanges;
    EXPECT_TRUE(hasChanges);
    hasChanges = false;
    IncludedFilesDialog(program, 1);
    Press("Add");
    ASSERT_TRUE(AnswerFileQuestion({path}));
    Press("Forget");
    EXPECT_FALSE(hasChanges);
}

TEST_F(IncludedFilesTest, DumpWritesEachFile) {
    StartWithSample();
    CurrentSession(program).project.path = program.folders.data + "/game.ovq";
    Scene().packedFiles = {{"/one/a.txt", {'1'}}, {"C:\\two\\a.txt", {'2'}}, {"A.TXT", {'3'}}};
    IncludedFilesDialog(program, 1);
    Press("Dump");
    for (const auto& [name, text] :
         {std::pair("a.txt", "1"), std::pair("2 a.txt", "2"), std::pair("3 A.TXT", "3")}) {
        EXPECT_EQ(ReadTextFile(program.folders.data + "/" + name), text) << name;
    }
    EXPECT_EQ(TakeMessages(), "3 files dumped.");
    Press("Forget");
}

} // namespace
