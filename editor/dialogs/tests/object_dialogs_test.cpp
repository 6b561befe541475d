#include "editor/dialogs/object_dialogs.h"

#include "editor/dialog_kit/dialog_check.h"
#include "editor/dialogs/attributes_dialog.h"
#include "editor/dialogs/naming_dialogs.h"
#include "editor/dialogs/picture_dialogs.h"
#include "editor/dialogs/settings_dialog.h"
#include "editor/history/undo_history.h"
#include "editor/projects/new_scene.h"
#include "editor/projects/scene_tabs.h"
#include "editor/projects/tests/editor_fixture.h"
#include "engine/edit/core/workbench.h"
#include "engine/formats/erl/erl_files.h"
#include "engine/scene/name_tags.h"
#include "platform/ui/dialog.h"

namespace {

class ObjectDialogsTest : public EditorTest {
protected:
    void Select(ObjectRef object) {
        StartWithSample();
        MakeCurrent(Scene(), object);
    }
    static void Press(const char* control) { TopDialog()->Press(TopDialog()->IdOf(control)); }
};

template <class Value>
DialogFlow Keep(Awaited<Value> asked, Value& answer) {
    answer = co_await asked;
}

TEST_F(ObjectDialogsTest, AllOpenAndCanBeLeft) {
    Select(Sample::ball);
    std::optional<int> iterations;
    EXPECT_EQ(CheckDialog([&] { Keep(AskForBreakIterations(program), iterations); }), "");
    EXPECT_EQ(iterations, 3);
    std::optional<float> value;
    EXPECT_EQ(CheckDialog([&] { Keep(AskForValue("Choose Length !"), value); }), "");
    EXPECT_EQ(value, 1);
    std::optional<CuttingSizes> sizes;
    EXPECT_EQ(CheckDialog([&] { Keep(AskForCuttingSizes(program), sizes); }), "");
    EXPECT_GT(sizes->dimensionX, 0);
    SculptTarget target = SculptTarget::NewObject;
    EXPECT_EQ(CheckDialog([&] { Keep(AskForSculptTarget(), target); }), "");
    EXPECT_EQ(CheckDialog([&] { ReflectionDialog(program, 1, false); }), "");
    EXPECT_EQ(CheckDialog([&] { ObjectNamesDialog(program, 1); }), "");
    EXPECT_EQ(CheckDialog([&] { DestinationIndexDialog(program, 1); }), "");
    const auto openLight = [&] {
        AttributesDialog(program, 1);
        Press("New...");
    };
    MakeCurrent(Scene(), Sample::crate);
    EXPECT_EQ(CheckDialog(openLight), "");
    MakeCurrent(Scene(), Sample::figure);
    EXPECT_EQ(CheckDialog([&] { PivotNameDialog(program, 1, 1); }), "");
}

TEST_F(ObjectDialogsTest, OnlyPositiveValuesCount) {
    for (const auto& [typed, expected] :
         {std::pair<const char*, std::optional<float>>{"0.5", 0.5f}, {"0", {}}, {"-1", {}}}) {
        std::optional<float> value = 7;
        Keep(AskForValue("Choose Scale !"), value);
        TopDialog()->Enter(TopDialog()->IdOf("Value:"), typed);
        EXPECT_EQ(LeaveDialogs(LeaveBy::Ok), "");
        EXPECT_EQ(value, expected) << typed;
    }
}

// Dialogs remember where they were left, and new scenes have settings of their own.
TEST_F(ObjectDialogsTest, SettingsCountAtOnce) {
    constexpr int folderEdit = 1049;
    StartWithSample();
    std::optional<std::string> path;
    Keep(AskForPictureFile(program), path);
    TopDialog()->PressEscape();
    ASSERT_TRUE(CreateScene(program));
    ShowSettingsDialog(program, 296);
    TopDialog()->Enter(TopDialog()->IdOf("Texture Directory"), program.folders.program);
    TopDialog()->Drag(TopDialog()->IdOf("pixels:"), 3);
    TopDialog()->Enter(TopDialog()->IdOf("Resolution:"), "200");
    Press("Ok");
    ASSERT_TRUE(CreateScene(program));
    for (const auto& tab : program.tabs.tabs) {
        EXPECT_EQ(tab->session->workbench->shares.Get<ErlSettings>().erlResolution, 200);
    }
    EXPECT_EQ(Scene().lightmapSize, 64);
    StartNewProject(program, {});
    EXPECT_EQ(Scene().lightmapSize, 64);
    Keep(AskForPictureFile(program), path);
    EXPECT_EQ(TopDialog()->Text(folderEdit), program.folders.program);
    TopDialog()->PressEscape();
}

// There is no "Forget": every way out keeps what was set.
TEST_F(ObjectDialogsTest, AttributesAreOneStepHoweverTheDialogIsLeft) {
    for (const bool escapes : {false, true}) {
        SCOPED_TRACE(escapes ? "Escape" : "Ok");
        Select(Sample::crate);
        Object3D& crate = *Scene().addedObjects[Sample::crate.index];
        crate.objectText = "NOCOLLIDE";
        const int oldStatus = crate.status;
        AttributesDialog(program, 40055);
        Press("Glass");
        EXPECT_EQ(crate.status, 4) << "at once";
        TopDialog()->Enter(TopDialog()->IdOf("Name:"), "Box of bottles, longer than others");
        Press("New...");
        Press("Ok");
        escapes ? TopDialog()->PressEscape() : Press("Ok");
        EXPECT_EQ(TopDialog(), nullptr);
        EXPECT_EQ(crate.status, 4);
        EXPECT_EQ(crate.name, "Box of bottles, longer than others");
        EXPECT_EQ(crate.objectText,
                  "INIT : LIGHT CENTER 1.00 0.85 0.30 RANGE 15.97 ATT 0.500 "
                  "MEDIUMD PENUMBRA0\nNOCOLLIDE");
        EXPECT_GT(Scene().addedStates[Sample::crate.index].attachedLights[0].attenuation, 0);
        EXPECT_EQ(UndoStepIds(program).size(), 1U);
        EXPECT_TRUE(UndoLastStep(program));
        EXPECT_EQ(Scene().addedObjects[Sample::crate.index]->status, oldStatus);
    }
}

// Of a room in centimetres. What isn't moved stays as it was written.
TEST_F(ObjectDialogsTest, LampsReachAsFarAsTyped) {
    Select(Sample::crate);
    std::string& text = Scene().addedObjects[Sample::crate.index]->objectText;
    text = "INIT: LIGHT TOP 1 0.9 0.333 RANGE 1500.0 ATT 0.0005";
    for (const std::string range : {"", "1800"}) {
        AttributesDialog(program, 40055);
        Press("1");
        if (!range.empty()) {
            TopDialog()->Enter(TopDialog()->IdOf("Range") + 1, range);
        }
        Press("Ok");
        Press("Ok");
        EXPECT_EQ(text, range.empty() ? "INIT: LIGHT TOP 1 0.9 0.333 RANGE 1500.0 ATT 0.0005"
                                      : "INIT : LIGHT TOP 1.00 0.90 0.33 RANGE 1800.00 ATT 0.0005 "
                                        "MEDIUMD PENUMBRA0");
    }
}

TEST_F(ObjectDialogsTest, GeneralViewChoosesAnObject) {
    Select(Sample::ball);
    const char* addedList = "List of World Object Added Names and Scripts";
    for (const bool escapes : {true, false}) {
        GeneralViewDialog(program, 523);
        TopDialog()->Choose(TopDialog()->IdOf(addedList), Sample::flag.index);
        EXPECT_EQ(CurrentObject(Scene()), Sample::flag);
        EXPECT_THAT(TopDialog()->ItemText(TopDialog()->IdOf(addedList), Sample::flag.index),
                    testing::StartsWith("[*3] "));
        escapes ? TopDialog()->PressEscape() : Press("Ok");
        EXPECT_EQ(CurrentObject(Scene()), escapes ? Sample::ball : Sample::flag);
    }
    EXPECT_THAT(UndoStepIds(program), testing::IsEmpty()) << "a selection is no change";
}

} // namespace
