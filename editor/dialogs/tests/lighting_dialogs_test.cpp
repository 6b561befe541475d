#include "editor/dialogs/lighting_dialogs.h"

#include "editor/dialog_kit/dialog_check.h"
#include "editor/dialogs/baking_dialogs.h"
#include "editor/dialogs/movie_dialog.h"
#include "editor/history/run_edit.h"
#include "editor/history/undo_history.h"
#include "editor/projects/scene_baking.h"
#include "editor/projects/tests/editor_fixture.h"
#include "engine/edit/core/fixed_messages.h"
#include "engine/scene/object_tables.h"
#include "platform/ui/application.h"
#include "platform/ui/dialog.h"

namespace {

class LightingDialogsTest : public EditorTest {
protected:
    void SetUp() override {
        EditorTest::SetUp();
        StartWithSample();
    }
    static void Press(const char* control) { TopDialog()->Press(TopDialog()->IdOf(control)); }
    void WaitForLight() {
        while (IsBakingLight(program)) {
            HandleWaitingEvents();
        }
    }
};

TEST_F(LightingDialogsTest, AllOpenAndAnUntouchedOkChangesNothing) {
    Scene().lightEditMode = true;
    Scene().selectedLightIndex = 0;
    Scene().lights[0].fixed.attenuation = 0.1234f; // between two places of its slider
    for (const SceneColour which : {SceneColour::Ambient, SceneColour::InteriorAmbient,
                                    SceneColour::Daylight, SceneColour::NewLights}) {
        EXPECT_EQ(CheckDialog([&] { SceneColourDialog(program, 1, which); }), "");
    }
    EXPECT_EQ(CheckDialog([&] { LightParametersDialog(program, 1); }), "");
    EXPECT_EQ(CheckDialog([&] { DayLightFallOffDialog(program, 1); }), "");
    EXPECT_EQ(CheckDialog([&] { EnvMappingFactorDialog(program, 1); }), "");
    EXPECT_EQ(CheckDialog([&] { LightingShadowsDialog(program); }), "");
    EXPECT_EQ(CheckDialog([&] { LightmapsDialog(program); }), "");
    EXPECT_EQ(CheckDialog([&] { GenerateMovieDialog(program, 1); }), "");
    EXPECT_THAT(UndoStepIds(program), testing::IsEmpty());
    EXPECT_EQ(Scene().lights[0].fixed.attenuation, 0.1234f);
}

TEST_F(LightingDialogsTest, LampsTakeWhatIsChosen) {
    Scene().lightEditMode = true;
    Scene().selectedLightIndex = 1;
    LightParametersDialog(program, 1);
    TopDialog()->Drag(TopDialog()->IdOf("Range"), 512);
    Press("Do not cast shadows");
    TopDialog()->Press(1);
    EXPECT_EQ(Scene().lights[1].fixed.range, 25);
    EXPECT_EQ(Scene().lights[1].fixed.shadowSetting, 0);
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_EQ(Scene().lights[1].fixed.range, 30);
}

TEST_F(LightingDialogsTest, LightIsBakedBesideTheDialogAndShownAtItsEnd) {
    LightingShadowsDialog(program);
    Press("Calculate");
    EXPECT_TRUE(IsBakingLight(program));
    TopDialog()->Press(1);
    ASSERT_NE(TopDialog(), nullptr) << "it stops the work first";
    WaitForLight();
    TopDialog()->Press(1);
    EXPECT_FALSE(Scene().superRender);

    const int objects = WorldObjectCount(Scene());
    AddWorldObject(Scene(), std::make_unique<Object3D>());
    LightingShadowsDialog(program);
    Press("Calculate");
    WaitForLight();
    EXPECT_EQ(WorldObjectCount(Scene()), objects) << "the empty one is gone";
    const auto isRoomBaked = [&] {
        return Scene().worldStates[Sample::room.index].precalculated != nullptr;
    };
    EXPECT_TRUE(isRoomBaked()) << "all work is done when the dialog says so";
    EXPECT_FALSE(Scene().superRender);
    TopDialog()->PressEscape();
    EXPECT_EQ(TopDialog(), nullptr);
    EXPECT_TRUE(Scene().superRender);

    for (const bool moves : {false, true}) { // baked light stays until the shape is another one
        RecordUndoStep(program, 1);
        ObjectVertex& vertex = ObjectOf(Scene(), Sample::room).vertices[0];
        vertex.keyFlag ^= 1;
        vertex.x += moves ? 1.0f : 0.0f;
        EXPECT_EQ(CloseUndoStep(program), moves);
        EXPECT_EQ(isRoomBaked(), !moves);
    }
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_TRUE(isRoomBaked());

    MakeCurrent(Scene(), Sample::room);
    SingleObjectLightingDialog(program);
    Press("Calculate");
    TopDialog()->PressEscape();
    ASSERT_NE(TopDialog(), nullptr) << "the work goes on";
    WaitForLight();
    TopDialog()->Press(1);
    EXPECT_EQ(FindSceneFaults(Scene()), "");

    MakeCurrent(Scene(), Sample::figure);
    SingleObjectLightingDialog(program);
    EXPECT_EQ(TakeMessages(), nothingToDoMessage) << "what moves has no baked light";
}

// Who doesn't like it takes it back, and nothing else.
TEST_F(LightingDialogsTest, LightIsAStepOfItsOwn) {
    const auto bake = [&] {
        LightingShadowsDialog(program);
        Press("Calculate");
        WaitForLight();
        TopDialog()->Press(1);
    };
    const auto isRoomBaked = [&] {
        return Scene().worldStates[Sample::room.index].precalculated != nullptr;
    };
    const auto describe = [&](const char* text) {
        RunEdit(program, CommandId::PanelStep, [text](Edit& edit) {
            edit.scene.description = text;
            return Done();
        });
    };
    MakeCurrent(Scene(), Sample::instance); // nobody sees edits of its own mesh
    describe("one");
    CurrentSession(program).project.hasChanges = false; // saved
    bake();
    EXPECT_TRUE(CurrentSession(program).project.hasChanges) << "no file has it";
    describe("two");
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_TRUE(isRoomBaked() && Scene().superRender);
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_FALSE(isRoomBaked() || Scene().superRender);
    EXPECT_EQ(Scene().description, "one");
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_EQ(Scene().description, "");
    EXPECT_EQ(FindSceneFaults(Scene()), "");
}

} // namespace
