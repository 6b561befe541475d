#include <gtest/gtest.h>

#include "editor/dialog_kit/dialog_check.h"
#include "editor/history/run_edit.h"
#include "editor/history/undo_history.h"
#include "editor/panels/editor_panels.h"
#include "editor/panels/panel_buttons.h"
#include "editor/panels/panel_parts.h"
#include "editor/projects/tests/editor_fixture.h"
#include "editor/viewport/view_state.h"
#include "engine/animation/keyframe_track.h"
#include "engine/scene/snapshots/scene_snapshot.h"
#include "platform/ui/dialog.h"

namespace {

class AnimationPanels : public EditorTest {
protected:
    void Build() {
        BuildEditorPanels(program, [](int) { return true; });
        SyncEditorPanels(program);
    }

    void Click(std::string_view title, int id, int part = 0) {
        FindPanelByTitle(Panels(program), title)->click(program, PanelButtonCode(id, part));
        SyncEditorPanels(program);
    }

    void MoveSlider(std::string_view title, int id, int value) {
        PanelItem& slider = ItemOf(program, title, id);
        slider.value = value;
        slider.changed = true;
        SyncEditorPanels(program);
    }
};

constexpr int keySlider = 3, countSlider = 10, followingSwitch = 26, storeRow = 12;

} // namespace

TEST_F(AnimationPanels, AnObjectMovesBetweenItsKeys) {
    Build();
    MakeCurrent(Scene(), Sample::crate);
    MoveSlider(animationTitle, countSlider, 10);
    KeyframeTrack& track = Scene().keyframeTrack;
    EXPECT_EQ(AnimationKeyCount(track), 10);
    EXPECT_EQ(ItemOf(program, animationTitle, keySlider).param2, 10);

    MoveSlider(animationTitle, keySlider, 3);
    ItemOf(program, animationTitle, followingSwitch).value = 1;
    const float start = Mesh(Sample::crate).x;
    Mesh(Sample::crate).x = start + 5;
    Click(animationTitle, storeRow, 1);
    EXPECT_EQ(track.addedObjects[Sample::crate.index].keys[2].position.x, start);
    EXPECT_EQ(track.addedObjects[Sample::crate.index].keys[10].position.x, start + 5);
    MoveSlider(animationTitle, keySlider, 0);
    EXPECT_EQ(Mesh(Sample::crate).x, start);
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_EQ(Scene().keyframeTrack.addedObjects[Sample::crate.index].keys[10].position.x, start);
}

// Every button runs on a figure, on nodes, and on an object without bones; all that it changes is
// one step that can be taken back.
TEST_F(AnimationPanels, EveryButtonCanBeUndone) {
    struct Subject {
        const char* name;
        ObjectRef object;
        void (*prepare)(SceneRecord&);
    };
    const Subject subjects[] = {
        {"tree", Sample::figure, [](SceneRecord&) {}},
        {"nodes", Sample::figure,
         [](SceneRecord& scene) {
             const int figure = Sample::figure.index;
             scene.worldStates[figure].boneList = std::move(scene.worldSkeletons[figure]);
         }},
        {"no bones", Sample::block, [](SceneRecord&) {}},
        {"added object", Sample::flag, [](SceneRecord&) {}},
    };
    struct ButtonList {
        const char* name;
        std::span<const PanelButton> buttons;
    };
    constexpr int playSwitch = 15;
    for (const Subject& subject : subjects) {
        for (const ButtonList& list : {ButtonList{"Bones Edit", BoneKeysButtons()},
                                       ButtonList{"Bones and Props", BonesAndPropsButtons()},
                                       ButtonList{"Animations", AnimationButtons()}}) {
            for (const PanelButton& button : list.buttons) {
                if (button.action.handler == nullptr ||
                    (button.id == playSwitch && list.buttons.data() == AnimationButtons().data())) {
                    continue;
                }
                const int first = button.part == allParts ? 1 : button.level;
                for (int level = first; level <= (button.part == allParts ? 3 : first); level++) {
                    SCOPED_TRACE(std::string(list.name) + " " + std::to_string(button.id) + "/" +
                                 std::to_string(level) + " on " + subject.name);
                    StartWithSample();
                    Build();
                    RunEdit(program, CommandId::PanelStep, [&](Edit& edit) {
                        subject.prepare(edit.scene);
                        edit.scene.faceSelectMode = true;
                        MakeCurrent(edit.scene, subject.object);
                        return Done();
                    });
                    ViewOf(program).selectedBoneId = ViewOf(program).previousBoneId =
                        ViewOf(program).currentBoneId = 1;
                    ViewOf(program).bonePreviewLastKey = 3;
                    CurrentEditor(program).modes.bonesKey = 2;
                    ResetUndoHistory(program);
                    const SceneSnapshot before = TakeSnapshot(Scene(), {});

                    button.action.handler(program, level);
                    WaitForLongEdit(program);
                    while (TopDialog() != nullptr) {
                        EXPECT_EQ(LeaveDialogs(LeaveBy::Ok), "");
                        WaitForLongEdit(program);
                    }
                    EXPECT_EQ(FindSceneFaults(Scene()), "");
                    EXPECT_LE(UndoStepIds(program).size(), 1u);
                    while (UndoLastStep(program)) {
                    }
                    EXPECT_FALSE(
                        ChangesProject(CompareSnapshots(before, TakeSnapshot(Scene(), before))));
                    program.unseenMessages.clear();
                }
            }
        }
    }
}
