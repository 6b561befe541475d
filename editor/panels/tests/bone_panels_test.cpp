#include <gtest/gtest.h>

#include "editor/dialog_kit/dialog_check.h"
#include "editor/history/run_edit.h"
#include "editor/history/undo_history.h"
#include "editor/panels/bone_edits.h"
#include "editor/panels/editor_panels.h"
#include "editor/panels/panel_parts.h"
#include "editor/projects/tests/editor_fixture.h"
#include "editor/viewport/bone_overlay.h"
#include "editor/viewport/view_state.h"
#include "engine/mesh/object_merge.h"
#include "engine/modeller/rigging/temporary_nodes.h"
#include "engine/scene/snapshots/scene_snapshot.h"
#include "engine/scene/updating/scene_update.h"
#include "engine/shapes/primitives.h"
#include "platform/basics/text_numbers.h"
#include "platform/ui/dialog.h"

namespace {

class BonePanels : public EditorTest {
protected:
    void SetUp() override {
        EditorTest::SetUp();
        BuildEditorPanels(program, [](int) { return true; });
        SyncEditorPanels(program);
    }

    // The figure's tree becomes temporary nodes.
    void UseNodes() {
        std::unique_ptr<Skeleton>& tree = Scene().worldSkeletons[Sample::figure.index];
        Scene().worldStates[Sample::figure.index].boneList =
            MakeNodesOfTree(*tree, Mesh(Sample::figure));
        tree.reset();
        UpdateScene(Scene());
    }

    void Click(std::string_view title, int code) {
        FindPanelByTitle(Panels(program), title)->click(program, code);
        while (TopDialog() != nullptr) {
            EXPECT_EQ(LeaveDialogs(LeaveBy::Forget), "");
        }
        WaitForLongEdit(program);
        program.postedCommands.clear(); // commands have tests of their own
        SyncEditorPanels(program);
    }

    // Each button on the scene as it is now; afterwards that is the same again.
    void PressEveryButton(std::string_view title) {
        const SceneSnapshot before = TakeSnapshot(Scene(), {});
        const ViewportState view = ViewOf(program);
        for (const PanelItem& item : FindPanelByTitle(Panels(program), title)->items) {
            const int count = IsLatch(item) ? 0 : ButtonCount(item);
            for (int part = count > 1 ? 1 : 0; part <= (count > 1 ? count : count - 1); part++) {
                SCOPED_TRACE(item.label.Text() + ", button " + std::to_string(part));
                Click(title, PanelButtonCode(item.id, part));
                EXPECT_EQ(FindSceneFaults(Scene()), "");
                while (UndoLastStep(program)) {
                }
                ASSERT_FALSE(
                    ChangesProject(CompareSnapshots(before, TakeSnapshot(Scene(), before))))
                    << "It can't be undone.";
                ViewOf(program).currentBoneId = view.currentBoneId;
                ViewOf(program).selectedBoneId = view.selectedBoneId;
            }
        }
        TakeMessages();
    }
};

} // namespace

TEST_F(BonePanels, EveryButtonCanBeUndone) {
    struct Case {
        const char* name;
        bool hasNodes;
        ObjectRef object;
    };
    for (const Case& c :
         {Case{"a tree", false, Sample::figure}, Case{"temporary nodes", true, Sample::figure},
          Case{"no bones", false, Sample::block}}) {
        for (const bool ofFaces : {true, false}) {
            SCOPED_TRACE(c.name);
            StartWithSample();
            if (c.hasNodes) {
                UseNodes();
            }
            MakeCurrent(Scene(), c.object);
            Scene().faceSelectMode = ofFaces;
            Scene().vertexSelectMode = !ofFaces;
            ViewOf(program).currentBoneId = ViewOf(program).selectedBoneId = 1;
            ItemOf(program, bonesEditTitle, 63).value = 2; // the end of the mini-play
            SyncEditorPanels(program);
            PressEveryButton(bonesEditTitle);
            PressEveryButton(bonesAndPropsTitle);
            PressEveryButton(animationTitle);
        }
    }
}

TEST_F(BonePanels, SomeButtonsWorkWhileSeveralObjectsAreSelected) {
    enum Result { Changes, Refuses, Nothing };
    struct Case {
        std::string_view title;
        int item, part;
        ObjectRef object;
        Result result;
    };
    for (const Case& c : {Case{bonesEditTitle, 145, 1, Sample::figure, Changes},
                          Case{bonesEditTitle, 170, 0, Sample::figure, Changes},
                          Case{bonesAndPropsTitle, 166, 1, Sample::figure, Changes},
                          Case{bonesEditTitle, 18, 0, Sample::figure, Nothing},
                          Case{bonesAndPropsTitle, 118, 1, Sample::block, Refuses},
                          Case{bonesAndPropsTitle, 131, 2, Sample::block, Refuses},
                          Case{bonesAndPropsTitle, 130, 1, Sample::block, Refuses},
                          Case{bonesAndPropsTitle, 118, 1, Sample::crate, Refuses}}) {
        SCOPED_TRACE(std::string(c.title) + std::to_string(c.item));
        StartWithSample();
        MakeCurrent(Scene(), c.object);
        Scene().multiSelectMode = !c.object.added;
        ViewOf(program).selectedBoneId = 1;
        const SceneSnapshot before = TakeSnapshot(Scene(), {});
        Click(c.title, PanelButtonCode(c.item, c.part));
        EXPECT_EQ(ChangesProject(CompareSnapshots(before, TakeSnapshot(Scene(), before))),
                  c.result == Changes);
        const std::string message = TakeMessages();
        EXPECT_EQ(message.empty(), c.result != Refuses) << message;
        EXPECT_EQ(message.starts_with("There is nothing to do with your selection."),
                  c.result == Refuses);
    }
}

TEST_F(BonePanels, TheGroundIsToldWhereItWasAskedFor) {
    constexpr int groundRow = 114;
    const BoneTools& tools = CurrentEditor(program).shares.Get<BoneTools>();
    const PanelTexts& texts = program.shares.Get<PanelTexts>();
    MakeCurrent(Scene(), Sample::ground);
    Scene().faceSelectMode = true;
    Click(bonesEditTitle, PanelButtonCode(groundRow, 1));
    ASSERT_NE(tools.virtualGroundObject, nullptr);
    MakeCurrent(Scene(), Sample::figure);
    ViewOf(program).selectedBoneId = 1;
    Click(bonesEditTitle, PanelButtonCode(groundRow, 2));
    EXPECT_EQ(TakeMessages(), "");
    EXPECT_NE(tools.virtualGroundProbe, Vec3());
    const Vec3 probe = tools.virtualGroundProbe;
    Click(bonesEditTitle, PanelButtonCode(groundRow, 3));
    EXPECT_EQ(tools.virtualGroundProbe, probe) << "only pulling keeps it";

    program.device.projectionDistance = 700;
    FindPanelByTitle(Panels(program), informationsTitle)->open = true;
    SyncEditorPanels(program);
    EXPECT_NE(texts.informationLines[28].find("/" + FormatFixed(probe.x, 1) + ","),
              std::string::npos)
        << texts.informationLines[28];
    EXPECT_TRUE(texts.informationLines[23].ends_with(" Distance:700.0"));
    EXPECT_TRUE(texts.informationLines[29].ends_with(" Pro: 0.00")) << texts.informationLines[29];
}

TEST_F(BonePanels, NodesAreSteppedAndShown) {
    const PanelTexts& texts = program.shares.Get<PanelTexts>();
    UseNodes();
    MakeCurrent(Scene(), Sample::figure);
    SyncEditorPanels(program);
    EXPECT_EQ(texts.boneSelectionText, "Select: -1 / Nodes: 3");
    StepNode(program, -1);
    SyncEditorPanels(program);
    EXPECT_EQ(texts.boneSelectionText, "Select: 2 [id:2]/ Nodes: 3");
    EXPECT_EQ(texts.bonePositionText, "(0.0000,-1.0000,0.0000)");
    FollowNodes(program, 1);
    EXPECT_EQ(TakeMessages(), "No single next.");
    FollowNodes(program, -1);
    EXPECT_EQ(ViewOf(program).currentBoneId, 1);

    PanelItem& son = ItemOf(program, bonesEditTitle, 333);
    son.changed = true;
    SyncEditorPanels(program);
    EXPECT_EQ(ViewOf(program).currentBoneId, 2);
    EXPECT_EQ(son.param2, 0);
}

// What "Add Boolean" keeps of a whole limb would go on cutting where it was.
TEST_F(BonePanels, SeparatedNodesTakeTheirShapeAlong) {
    constexpr int separateRow = 90;
    Object3D foot; // of the root, as all vertices that have no other node
    CreateBoxMesh(foot, 1, 1, 1);
    MergeObjectInto(Mesh(Sample::figure), &foot);
    UseNodes();
    MakeCurrent(Scene(), Sample::figure);
    Mesh(Sample::figure).booleanSource = DuplicateObject3D(Mesh(Sample::figure));
    ViewOf(program).currentBoneId = ViewOf(program).selectedBoneId = 1;
    const int count = WorldObjectCount(Scene());
    Click(bonesEditTitle, PanelButtonCode(separateRow, 0));
    ASSERT_EQ(WorldObjectCount(Scene()), count + 1) << TakeMessages();
    EXPECT_EQ(Mesh(Sample::figure).booleanSource, nullptr);
}

// The key at "End" is no part of it.
TEST_F(BonePanels, MiniPlayHoldsTheFiguresLastKeyUntilTheUserChoosesAnother) {
    MakeCurrent(Scene(), Sample::figure);
    Skeleton& tree = *Scene().worldSkeletons[Scene().selectedObjectIndex[0]];
    PanelItem& end = ItemOf(program, bonesEditTitle, 63);
    for (const int key : {30, 40}) {
        EditKeyPose(tree, key, 0).euler.y = 20;
        EditKeyPose(tree, key + 5, 0).euler.y = 0; // at rest
        SyncEditorPanels(program);
        EXPECT_EQ(end.value, key + 1);
    }
    constexpr int storeRow = 28, intoAllKeys = 3;
    Click(bonesEditTitle, PanelButtonCode(storeRow, intoAllKeys));
    EXPECT_EQ(end.value, 0) << "it stands still";
    for (int key = 30; key < boneKeyCount; key++) {
        EditKeyPose(tree, key, 0).euler.y += 20;
    }
    SyncEditorPanels(program);
    EXPECT_EQ(end.value, 30) << "it takes a pose and keeps it";
    end.value = 12;
    PanelItem& start = ItemOf(program, bonesEditTitle, 62);
    for (const bool isImported : {true, false}) { // then key 0 is the pose at rest
        tree.keys[0].clear();
        EditKeyPose(tree, isImported ? 1 : 0, 0).euler.y = 20;
        SyncEditorPanels(program);
        EXPECT_EQ(start.value, isImported ? 1 : 0);
        EXPECT_EQ(end.value, 12);
    }
}

TEST_F(BonePanels, CopiesOfTheMiniPlayEndWithItsLastPose) {
    constexpr int stretchRow = 117, mirrorRow = 158, copyRow = 171;
    const std::map<int, int> lastCopied = {{stretchRow, 54}, {mirrorRow, 52}, {copyRow, 52}};
    for (const auto& [row, last] : lastCopied) {
        MakeCurrent(Scene(), Sample::figure);
        Skeleton& tree = *Scene().worldSkeletons[Scene().selectedObjectIndex[0]];
        tree.keys.clear();
        for (const int key : {0, 1, 2}) {
            EditKeyPose(tree, key, 0).translation.y = 5;
        }
        CurrentEditor(program).modes.bonesKey = 50;
        SyncEditorPanels(program);
        Click(bonesEditTitle, PanelButtonCode(row, row == copyRow ? 0 : 1));
        EXPECT_EQ(CountMovingKeys(tree), last + 1) << row;
        EXPECT_EQ(KeyPose(tree, last, 0).translation.y, 5) << row;
    }
}

TEST_F(BonePanels, MiniPlayRunsWhileAFigureIsShown) {
    MakeCurrent(Scene(), Sample::figure);
    ItemOf(program, bonesEditTitle, 64).value = 1;
    SyncEditorPanels(program);
    EXPECT_TRUE(ViewOf(program).bonePreviewActive);
    MakeCurrent(Scene(), Sample::block);
    SyncEditorPanels(program);
    EXPECT_FALSE(ViewOf(program).bonePreviewActive);
    EXPECT_EQ(ItemOf(program, bonesEditTitle, 64).value, 0);
}
