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
}

} // namespace
