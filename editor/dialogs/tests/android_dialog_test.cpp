#include "editor/dialogs/android_dialog.h"

#include "editor/dialog_kit/dialog_check.h"
#include "editor/dialog_kit/file_browser.h"
#include "editor/projects/tests/editor_fixture.h"
#include "platform/files/files.h"
#include "platform/ui/dialog.h"

namespace {

using AndroidDialogTest = EditorTest;

std::string TextOf(const char* control) {
    return TopDialog()->Text(TopDialog()->IdOf(control));
}

void Press(const char* control) {
    TopDialog()->Press(TopDialog()->IdOf(control));
}

TEST_F(AndroidDialogTest, FirstProjectStarts) {
    StartWithSample();
    AndroidBuildDialog(program);
    EXPECT_EQ(TakeMessages(), "You must install Build APK for Android compilation.");

    const std::string base = program.folders.data + "/GenerateAPK";
    ASSERT_TRUE(MakeFolder(base));
    ASSERT_TRUE(SaveTextFile(base + "/OVQPlayerBuild-fat-release.apk", "PK..."));
    EXPECT_EQ(CheckDialog([&] { AndroidBuildDialog(program); }), "");
    TakeMessages(); // of its "Generate .APK"
    AndroidBuildDialog(program);
    const std::string& data = program.folders.data;
    for (const char* name : {"/a.txt", "/level.ovq", "/b.ovq", "/a.txt"}) {
        Press("Add");
        ASSERT_TRUE(AnswerFileQuestion({data + name}));
    }
    EXPECT_EQ(TextOf("Starting .OVQ:"), "level.ovq");
    Press("Generate .APK");
    EXPECT_EQ(TakeMessages(), "You must configure correctly your project.");
    EXPECT_EQ(TopDialog(), nullptr);

    // The package gets it as it was saved last.
    CurrentSession(program).project.path = data + "/level.ovq";
    CurrentSession(program).project.hasChanges = true;
    AndroidBuildDialog(program);
    Press("Add");
    ASSERT_TRUE(AnswerFileQuestion({data + "/level.ovq"}));
    TopDialog()->Enter(TopDialog()->IdOf("File name of the .APK file:"), "game");
    Press("Generate .APK");
    ASSERT_NE(TopDialog(), nullptr);
    Press("Forget");
    EXPECT_EQ(TopDialog(), nullptr);
    EXPECT_EQ(TakeMessages(), "");
}

} // namespace
