#include "editor/commands/tests/command_fixture.h"
#include "editor/history/typed_lines.h"
#include "editor/history/undo_history.h"
#include "engine/edit/core/shown_boxes.h"
#include "engine/mesh/tests/mesh_fixtures.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

constexpr int alignX = 40225, alignGround = 46103;

} // namespace

TEST_F(CommandTest, PostedCommandsRunAfterTheFrameInTheirOrder) {
    const std::vector<uint8_t> before = SavedBytes();
    PostCommand(program, alignX);
    PostCommand(program, 40131); // has no row
    PostCommand(program, CommandId::Undo);
    PostCommand(program, alignX + 1);
    EXPECT_EQ(SavedBytes(), before);
    RunPostedCommands(program);
    EXPECT_THAT(UndoStepIds(program), ElementsAre(alignX + 1));
    EXPECT_THAT(Journal(), ElementsAre("ALIGNY"));
    EXPECT_EQ(program.statusTip.statusTipText, "ALIGN /X"); // the first tip stays
    EXPECT_EQ(CurrentEditor(program).animationPlayState, animationKeysMoved);
}

TEST_F(CommandTest, RefusesWhatARowNeedsAndLacks) {
    MakeCurrent(Scene(), Sample::flag);
    RunCommand(alignGround);
    EXPECT_EQ(TakeMessages(), "There is nothing to do with your selection.");
    constexpr int setReflection = 40155;
    RunCommand(setReflection);
    EXPECT_EQ(TakeMessages(), "You cannot apply this operation with added objects.");
    StartEmpty();
    RunCommand(alignX);
    EXPECT_EQ(TakeMessages(), "There is nothing to do with your selection.");
}

TEST_F(CommandTest, SnapsThePlacementTowardsZero) {
    CurrentEditor(program).camera.cameraFocusOffset = {0.29f, -0.29f, 1};
    RunCommand(alignX);
    EXPECT_EQ(CurrentSession(program).workbench->snappedPlacementOffset, (Vec3{0.2f, -0.2f, 1}));
}

// New objects stand on a grid, but these two take the offset as it is.
TEST_F(CommandTest, TheWholeOffsetOfTheTargetCounts) {
    constexpr int pointZeroWithTarget = 16594, fixDecalage = 16606;
    constexpr Vec3 offset = {0.29f, -0.29f, 1};
    MakeCurrent(Scene(), Sample::block);
    Vec3& focus = CurrentEditor(program).camera.cameraFocusOffset;
    focus = offset;
    const Vec3 first = Position(Mesh(Sample::block).vertices[0]);
    RunCommand(pointZeroWithTarget);
    ExpectNear(Position(Mesh(Sample::block).vertices[0]), offset);
    ExpectNear(Position(Mesh(Sample::block).vertices[1]), first);
    RunCommand(fixDecalage);
    ExpectNear(Position(Mesh(Sample::block).vertices[1]), first - offset);
    EXPECT_EQ(focus, Vec3());
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_EQ(focus, offset);
}

TEST_F(CommandTest, BoxesOfAnOperationGoWithTheNextCommand) {
    constexpr int orientedCylindrical = 15710;
    const auto& boxes = CurrentSession(program).workbench->shares.Get<ShownBoxes>().boxes;
    RunCommand(orientedCylindrical);
    EXPECT_EQ(boxes.size(), 1);
    RunCommand(alignX);
    EXPECT_TRUE(boxes.empty());
}

TEST_F(CommandTest, NoCommandRunsDuringLongWork) {
    RunEdit(program, 1, [](Edit&) {
        return Later("", {[](JobControl&) {}, [](Edit&) { return Done(); }});
    });
    CommandExecutor(program, alignX);
    EXPECT_EQ(program.statusTip.statusTipText, workInProgressTip);
    WaitForLongEdit(program);
    EXPECT_THAT(Journal(), IsEmpty());
}

TEST_F(CommandTest, AReplayTellsWhatItCouldNotDoAndCanBeUndone) {
    RunCommand(CommandId::ReplayJournal);
    EXPECT_EQ(TakeMessages(), "There is nothing to do with your selection.");

    RunCommand(alignX);
    const std::vector<uint8_t> before = SavedBytes();
    RunCommand(CommandId::ReplayJournal);
    EXPECT_THAT(TakeMessages(), HasSubstr("ALIGNX: There is nothing"));
    EXPECT_EQ(WorldObjectCount(Scene()), 0);
    EXPECT_GT(CountTextureSlots(Scene()), 1);
    EXPECT_THAT(Journal(), ElementsAre("ALIGNX"));
    RunCommand(CommandId::Undo);
    EXPECT_EQ(SavedBytes(), before);
}

TEST_F(CommandTest, TypedLinesThatNameOperationsAreKept) {
    const TypedLines& typed = program.shares.Get<TypedLines>();
    ExecuteCommandLine(program, "ALIGNMZ");
    ExecuteCommandLine(program, "UNDO "); // only the bare word undoes
    EXPECT_TRUE(typed.commandLineError);
    EXPECT_EQ(program.statusTip.statusTipText, "There is no operation \"UNDO\".");
    ExecuteCommandLine(program, "UNDO");
    EXPECT_FALSE(typed.commandLineError);
    ExecuteCommandLine(program, "ALIGNGROUND"); // the ball has no keys
    EXPECT_TRUE(typed.commandLineError);
    EXPECT_THAT(typed.commandHistory, ElementsAre("ALIGNMZ", "ALIGNGROUND"));
    EXPECT_EQ(TakeMessages(), "");
}

// Whoever takes one back that changed nothing must not lose the edit before it. Only a line that
// fails is none.
TEST_F(CommandTest, EachTypedLineIsAStepOfItsOwn) {
    struct Case {
        const char* line;
        bool isStep = true;
    };
    for (const Case& c : {Case{"COOXPOS"}, Case{"FACES SELECT"}, Case{"GHOST"},
                          Case{"GETBANK 9", false}, Case{"NONSENSE", false}}) {
        SCOPED_TRACE(c.line);
        StartEmpty();
        for (const char* typed : {"ADD CUBE 4 4 4", "MOVETO 1 2 3", c.line}) {
            ExecuteCommandLine(program, typed);
        }
        if (c.isStep) {
            ExecuteCommandLine(program, "UNDO");
        }
        EXPECT_EQ(Mesh({false, 0}).x, 1);
        EXPECT_FALSE(Scene().faceSelectMode);
        RunCommand(CommandId::Undo);
        EXPECT_EQ(Mesh({false, 0}).x, 0);
    }
}

// Tabs of groups remember number 0 also when nothing has it.
TEST_F(CommandTest, ANewObjectIsNotItsOwnSecondOne) {
    StartEmpty();
    Scene().selectedObjectIndex = {0, 0};
    ExecuteCommandLine(program, "ADD CUBE 4 4 4");
    EXPECT_EQ(SecondObject(Scene()), std::nullopt);
}

TEST_F(CommandTest, AReplayDeletesTheLampThatWasDeleted) {
    StartEmpty();
    ExecuteCommandLine(program, "ADD CUBE 4 4 4");
    ExecuteCommandLine(program, "ADDLIGHT 0 1 -9 1 1 1 1 1 20");
    ASSERT_EQ(Scene().lightCount, 1);
    Scene().lightEditMode = true;
    Scene().selectedLightIndex = 0;
    RunCommand(CommandId::Delete);
    Scene().lightEditMode = false;
    RunCommand(CommandId::MoveXPlus); // the cube again
    const float x = ObjectOf(Scene(), {false, 0}).x;
    RunCommand(CommandId::ReplayJournal);
    EXPECT_EQ(Scene().lightCount, 0);
    ASSERT_EQ(WorldObjectCount(Scene()), 1);
    EXPECT_EQ(ObjectOf(Scene(), {false, 0}).x, x);
}

// Nobody knows what such lines select last.
TEST_F(CommandTest, EditsAfterLinesOfOthersAreReplayedOnTheirObject) {
    StartEmpty();
    ReplaceJournal(program, {"ADD CUBE 4 4 4", "CONVERT TO ADDED"});
    for (int i = 0; i < 2; i++) {
        RunCommand(CommandId::ReplayJournal);
        ASSERT_EQ(AddedObjectCount(Scene()), 1);
        const float x = ObjectOf(Scene(), {true, 0}).x;
        RunCommand(CommandId::MoveXPlus);
        EXPECT_NE(ObjectOf(Scene(), {true, 0}).x, x);
    }
    const float x = ObjectOf(Scene(), {true, 0}).x;
    RunCommand(CommandId::ReplayJournal);
    EXPECT_EQ(ObjectOf(Scene(), {true, 0}).x, x);
}

// Added ones aren't drawn. Lines of older journals still make them.
TEST_F(CommandTest, CloudsStayWorldObjects) {
    constexpr int toLastAdded = 261;
    StartWithSample();
    MakeCurrent(Scene(), Sample::cloud);
    const int count = AddedObjectCount(Scene());
    RunCommand(toLastAdded);
    EXPECT_EQ(AddedObjectCount(Scene()), count);
    EXPECT_EQ(TakeMessages(), "Only world objects can be point clouds.");
    ExecuteCommandLine(program, "CONVERT TO ADDED MENU");
    EXPECT_EQ(AddedObjectCount(Scene()), count + 1);
}

TEST_F(CommandTest, MovedPointsOfTheShapePathComeBack) {
    ExecuteCommandLine(program, "MOVETO 1 2 3");
    Workbench& bench = *CurrentSession(program).workbench;
    const std::vector<Vec3> path = bench.shapePath;
    Scene().vertexSelectMode = true;  // as a typed line leaves it
    RunCommand(CommandId::MoveXPlus); // moves of vertices are joined, but not with those of points
    CurrentEditor(program).modes.shapeSelectMode = true;
    bench.shapePathSelection[1] = 1;
    RunCommand(CommandId::MoveXPlus);
    EXPECT_NE(bench.shapePath, path);
    RunCommand(CommandId::Undo);
    EXPECT_EQ(bench.shapePath, path);
    EXPECT_EQ(Mesh(Sample::ball).x, 1);
}

TEST_F(CommandTest, ATypedStyleHoldsForTheNextLines) {
    constexpr int facesOfCube = 12;
    for (const auto& [style, isBevelled] : {std::pair{"STYLE2", true}, {"STYLE1", false}}) {
        ExecuteCommandLine(program, style);
        ExecuteCommandLine(program, "ADD CUBE 2 2 2");
        EXPECT_EQ(FaceCount(*Scene().worldObjects.back()) > facesOfCube, isBevelled) << style;
    }
}

TEST_F(CommandTest, SpotLightsThrowTheChosenTexture) {
    constexpr int textureSpot = 15218;
    MakeCurrent(Scene(), Sample::crate);
    CurrentEditor(program).modes.currentTexture = 1;
    RunCommand(textureSpot);
    EXPECT_THAT(Mesh(Sample::crate).objectText, HasSubstr(" NT 1 "));
}

// "Forget" takes back what was typed since the button was last pressed.
TEST_F(CommandTest, TextsThatDoNotCompileAreThereAgainTheNextTime) {
    constexpr int equationSurfaces = 700, proceduralTexture = 16410;
    const std::string wrongText = "foo((";
    for (const auto& [id, oldText, button] :
         {std::tuple{equationSurfaces, "x*x + y*y + z*z", "Sure, Compile my Equation"},
          {proceduralTexture, "int Color()", "Sure, Create the Texture and Mapping"}}) {
        SCOPED_TRACE(id);
        RunCommand(id);
        const std::shared_ptr<Dialog> dialog = TopDialog();
        ASSERT_NE(dialog, nullptr);
        constexpr int firstField = 60001, lastField = 60020;
        int field = firstField;
        while (field < lastField && dialog->Text(field).find(oldText) == std::string::npos) {
            field++;
        }
        dialog->Enter(field, wrongText);
        dialog->Press(dialog->IdOf(button));
        EXPECT_NE(TakeMessages(), "");
        dialog->Press(dialog->IdOf("Forget"));
        RunCommand(id);
        EXPECT_EQ(TopDialog()->Text(field), wrongText);
        TopDialog()->PressEscape();
    }
}
