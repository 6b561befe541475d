#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <thread>

#include "editor/commands/tests/command_fixture.h"
#include "editor/dialog_kit/file_browser.h"
#include "editor/history/run_edit.h"
#include "editor/history/typed_lines.h"
#include "editor/history/undo_history.h"
#include "editor/panels/texture_gallery.h"
#include "editor/projects/game_commands.h"
#include "editor/projects/movie_capture.h"
#include "editor/projects/new_scene.h"
#include "editor/projects/project_saving.h"
#include "editor/projects/scene_tab_bar.h"
#include "editor/projects/scene_tabs.h"
#include "editor/shell/bank_browser.h"
#include "editor/shell/context_menu.h"
#include "editor/shell/editor_frame.h"
#include "editor/shell/key_stepping.h"
#include "editor/shell/pending_files.h"
#include "editor/shell/screenshots.h"
#include "editor/shell/tool_states.h"
#include "editor/shell/update_check.h"
#include "editor/shell/vr_launch.h"
#include "editor/shell/window_input.h"
#include "editor/state/active_modes.h"
#include "editor/state/impostor_modes.h"
#include "editor/tools/bank_keeping.h"
#include "editor/tools/stock_strips.h"
#include "editor/viewport/bone_overlay.h"
#include "editor/viewport/highlight_effects.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/files/bank_files.h"
#include "engine/edit/objects/creation.h"
#include "engine/game/edited_scene.h"
#include "engine/game/game_playing.h"
#include "engine/game/project_scripts.h"
#include "engine/game/run_shares.h"
#include "engine/game/view_pictures.h"
#include "engine/image/png.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/modeller/painting/spray_colours.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/projects/project_reader.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scene/projects/referenced_files.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"
#include "engine/shapes/primitives.h"
#include "engine/sound/mixer.h"
#include "platform/ui/application.h"
#include "platform/ui/main_window.h"

namespace {

constexpr int f3 = Key::F1 + 2;

class Shell : public CommandTest {
protected:
    void SetUp() override {
        CommandTest::SetUp();
        ResetEditModes(program);
        MakeCurrent(Scene(), {false, 0});
        for (WorldObjectState& state : Scene().worldStates) {
            state.boneList.reset(); // games refuse temporary nodes
        }
    }

    void SendKey(int key, bool down) { TakeKeyEvent(program, {.key = key, .down = down}); }

    // All go down, and up again, between two frames.
    void Type(const std::vector<int>& keys) {
        for (const int key : keys) {
            SendKey(key, true);
        }
        for (auto key = keys.rbegin(); key != keys.rend(); ++key) {
            SendKey(*key, false);
        }
    }

    void Frame() { ASSERT_TRUE(DrawEditorFrame(program, 320, 240)); }

    void PointAt(int x, int y) {
        TakeMouseEvent(program, {.x = x, .y = y});
        Frame();
    }

    void Click(int x, int y) {
        TakeMouseEvent(program, {.action = MouseAction::Press, .x = x, .y = y});
        TakeMouseEvent(program, {.action = MouseAction::Release, .x = x, .y = y});
        Frame();
    }

    ToolState Button(int command) {
        const std::vector<ToolState> states = ToolbarButtonStates(program);
        return *std::ranges::find(states, command, &ToolState::command);
    }

    bool Plays() { return InAnyMode(program, Mode::Game); }
};

// Repeats gather while an edit is taken back, and the user hasn't seen it yet.
TEST_F(Shell, AHeldUndoWaitsUntilTheLastOneIsSeen) {
    constexpr int edits = 5;
    for (int i = 0; i < edits; i++) {
        ExecuteCommandLine(program, "ADD CUBE 1 1 1");
    }
    const auto pass = [&] {
        for (int i = 0; i < 10; i++) {
            TakeKeyEvent(program, {.key = 'Z', .down = true, .repeated = true});
        }
        Frame();
        RunPostedCommands(program);
    };
    SendKey(Key::LeftCtrl, true);
    SendKey('Z', true);
    pass(); // takes one back
    pass(); // shows it
    pass();
    EXPECT_EQ(UndoStepIds(program).size(), edits - 1);
    pass();
    EXPECT_EQ(UndoStepIds(program).size(), edits - 2);
}

TEST_F(Shell, LightThatWasTunedInAGameStaysAndCanBeTakenBack) {
    const Vec4 before = Scene().ambient;
    const Vec4 tuned = {0.7f, 0.6f, 0.5f, 1};
    for (const bool stopsAll : {false, true}) { // as before a project is saved and closed
        Type({f3});
        Frame();
        ASSERT_TRUE(Plays());
        Scene().ambient = tuned;
        SessionShare<TunedLight>(CurrentSession(program)).ambient = tuned;
        if (stopsAll) {
            StopAllGames(program);
        } else {
            Type({f3});
        }
        ASSERT_FALSE(Plays());
        EXPECT_EQ(Scene().ambient, tuned);
        EXPECT_TRUE(UndoLastStep(program));
        EXPECT_EQ(Scene().ambient, before);
    }
}

// One hold of keys is one step back.
TEST_F(Shell, MovedObjectsStayWhereTheyAreInTheAnimationIfAskedFor) {
    Frame();
    KeyframeTrack& track = Scene().keyframeTrack;
    ASSERT_TRUE(ResizeAnimationKeys(track, AnimatedSceneOf(Scene()), 5));
    Object3D& moved = ObjectOf(Scene(), Sample::crate);
    moved.x += 4;
    CurrentEditor(program).animationPlayState = animationKeysMoved;
    Click(program.layout.viewportWidth - 20, program.layout.viewportHeight - 15);
    EXPECT_EQ(track.addedObjects[Sample::crate.index].keys[3].position.x, moved.x);
    EXPECT_EQ(CurrentEditor(program).animationPlayState, animationPlaying);
}

TEST_F(Shell, PicturesOfWhatIsSeenAreShownAsTextures) {
    Frame();
    const ImageBuffer picture = {.pixels = {1, 2, 3, 255}, .width = 1, .height = 1};
    const int slot = AddTexturePicture(CurrentSession(program), picture);
    Frame();
    EXPECT_TRUE(TextureExists(program.device, slot));
}

TEST_F(Shell, KeysPoseTheSelectedBone) {
    MakeCurrent(Scene(), Sample::figure);
    ViewOf(program).selectedBoneId = 1;
    program.input.cursorRegion = CursorRegion::Viewport;
    const auto bone = [&]() -> const Bone& {
        return Scene().worldSkeletons[Sample::figure.index]->bones[1];
    };
    const auto turnTwice = [&] {
        SendKey('Z', true);
        SendKey(Key::Up, true);
        TakeKeyEvent(program, {.key = Key::Up, .down = true, .repeated = true});
        SendKey(Key::Up, false);
        SendKey('Z', false);
    };
    turnTwice();
    EXPECT_EQ(bone().euler.z, -16);
    Type({'Q'});
    EXPECT_EQ(KeyPose(*Scene().worldSkeletons[Sample::figure.index], 0, 1).euler.z, -16);
    EXPECT_EQ(CurrentEditor(program).modes.bonesKey, 1);
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_EQ(bone().euler.z, -16);
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_EQ(bone().euler.z, 0);

    // The joints stand at y 1, 0 and -1; the whole figure moves by 3.
    Skeleton& tree = *Scene().worldSkeletons[Sample::figure.index];
    EditKeyPose(tree, 2, 0).translation = {0, 3, 0};
    CurrentEditor(program).shares.Get<BoneTools>().cameraOnBonesBounds = true;
    StepBonesKey(program, 1);
    EXPECT_EQ(CurrentEditor(program).modes.bonesKey, 2);
    EXPECT_NEAR(CurrentEditor(program).camera.cameraFocusOffset.y, 3, 1e-5f);

    // Other objects are turned themselves, and so are selected points of the shape.
    for (const ObjectRef object : {Sample::block, Sample::figure}) {
        program.postedCommands.clear();
        Frame();
        program.input.cursorRegion = CursorRegion::Viewport;
        MakeCurrent(Scene(), object);
        CurrentEditor(program).modes.shapeSelectMode = object == Sample::figure;
        turnTwice();
        ASSERT_EQ(program.postedCommands.size(), 2u);
        EXPECT_EQ(program.postedCommands.front().id, 40066);
    }
}

TEST_F(Shell, StepsToVertexKeysCanBeTakenBack) {
    MakeCurrent(Scene(), Sample::morph);
    for (const int key : {1, 0}) {
        key == 1 ? Type({'Q', Key::Right}) : RunCommand(CommandId::Undo);
        EXPECT_EQ(FindShownKey(Mesh(Sample::morph)), key);
        EXPECT_EQ(StateOf(Scene(), Sample::morph).morphKey1, key) << "panels show it";
    }

    Frame(); // has seen the keys
    Type({'Q', Key::Right});
    RunCommand(CommandId::Duplicate);
    EXPECT_EQ(StateOf(Scene(), *CurrentObject(Scene())).morphKey1, 1) << "copies look the same";

    Mesh(Sample::instance).objectText = "IMPOSTOR 3\r\n"; // the flag
    Frame();
    MakeCurrent(Scene(), Sample::flag);
    Type({'Q', Key::Right});
    EXPECT_EQ(StateOf(Scene(), Sample::instance).morphKey1, 1) << "instances follow their source";
    MakeCurrent(Scene(), Sample::morph);

    // In baked light the animation chooses keys, and the meshes stay.
    Scene().superRender = true;
    StateOf(Scene(), Sample::morph).morphKey1 = 1;
    RunEdit(program, CommandId::PanelStep, [](Edit&) { return Cancelled(); });
    EXPECT_EQ(StateOf(Scene(), Sample::morph).morphKey1, 1) << "nothing has changed";
}

TEST_F(Shell, ShiftAndFunctionKeysSlideTabs) {
    ASSERT_TRUE(CreateScene(program));
    ASSERT_TRUE(CreateScene(program));
    constexpr int next = Key::F1, previous = Key::F1 + 1;
    for (const auto& [key, shown] : {std::pair(next, 1), {next, 2}, {next, 0}, {previous, 2}}) {
        Type({Key::LeftShift, key});
        EXPECT_EQ(program.tabs.current, shown);
    }
}

TEST_F(Shell, KeysThatAreLetGoInAnotherTabDoNothingThere) {
    ASSERT_TRUE(CreateScene(program));
    PointAt(100, 100);
    Frame();
    for (const int key : {int{Key::Delete}, int{Key::Space}}) {
        SendKey(key, true);
        Frame();
        ShowSceneTab(program, 1 - program.tabs.current);
        Frame();
        SendKey(key, false);
        Frame();
        EXPECT_TRUE(program.postedCommands.empty()) << key;
    }
}

TEST_F(Shell, TheKeyThatPlaysTellsWhyNoGameStarts) {
    Scene().faceSelectMode = 1;
    Type({f3});
    RunPostedCommands(program);
    EXPECT_FALSE(CurrentSession(program).game->gameRunActive);
    EXPECT_THAT(program.statusTip.statusTipText, testing::HasSubstr("No game starts"));
}

TEST_F(Shell, ShortcutsPostTheirCommands) {
    struct Case {
        const char* name;
        std::vector<int> keys;
        int command; // -1: none
    };
    PointAt(100, 100);
    for (const Case& c :
         {Case{"undo", {Key::LeftCtrl, 'Z'}, CommandId::Undo},
          Case{"right Ctrl", {Key::RightCtrl, '3'}, CommandId::Duplicate},
          Case{"AltGr types", {Key::LeftCtrl, Key::RightAlt, '3'}, -1},
          Case{"delete", {Key::Delete}, CommandId::Delete},
          Case{"delete with textures", {Key::LeftShift, Key::Delete}, CommandId::Delete},
          Case{"attributes", {Key::Space}, 40055},
          Case{"Space with another key", {Key::Space, 'G'}, -1},
          Case{"extrude needs faces", {'E'}, -1}}) {
        SCOPED_TRACE(c.name);
        program.postedCommands.clear();
        Type(c.keys);
        Frame(); // some wait for the key's end, which comes after the frame that sees the key
        const auto& posted = program.postedCommands;
        EXPECT_EQ(posted.empty() ? -1 : posted.front().id, c.command);
        EXPECT_TRUE(posted.empty() || !posted.front().keys.ctrl);
        if (c.command == CommandId::Delete && !posted.empty()) {
            EXPECT_EQ(posted.front().keys.shift, c.keys.size() > 1);
        }
    }
    CurrentEditor(program).modes.codeEditorOpen = true;
    for (const bool plays : {false, true}) {
        const ScopedValue game(CurrentSession(program).game->gameRunActive, plays);
        program.postedCommands.clear();
        Type({Key::LeftCtrl, 'S'});
        ASSERT_FALSE(program.postedCommands.empty())
            << "the script can't be saved where it is written";
        EXPECT_EQ(program.postedCommands.front().id, CommandId::Save);
    }
}

// The tool bar moves by large steps while Space is held. Attributes would open above its next
// click.
TEST_F(Shell, SpaceThatWasHeldForACommandOpensNothing) {
    PointAt(100, 100);
    SendKey(Key::Space, true);
    Frame();
    TakeMenuCommand(program, CommandId::Duplicate);
    Frame();
    program.postedCommands.clear();
    SendKey(Key::Space, false);
    Frame();
    EXPECT_TRUE(program.postedCommands.empty());
}

// Copying, saving and the like would take them away.
TEST_F(Shell, ToolsKeepTheLettersThatTheyRead) {
    enum class Tool { None, Vertices, Faces, Impostors };
    struct Case {
        const char* name;
        Tool tool;
        std::vector<int> held;
        int key;
        bool isOfTool;
    };
    std::unique_ptr<Object3D> ball = DuplicateObject3D(Mesh(Sample::ball));
    ball->x = ball->y = ball->z = 0;
    StartEmpty();
    ASSERT_TRUE(AddNewObject(Scene(), false, std::move(ball)));
    MakeCurrent(Scene(), {false, 0});
    PointAt(160, 120);
    for (const Case& c :
         {Case{"region", Tool::Vertices, {Key::Space, Key::LeftCtrl}, 'S', true},
          Case{"circle that takes away", Tool::Vertices, {Key::Space, Key::LeftCtrl}, 'C', true},
          Case{"brush that takes away", Tool::Vertices, {Key::LeftCtrl}, 'C', true},
          Case{"click that takes away", Tool::Faces, {Key::LeftCtrl}, 'C', true},
          Case{"folded impostor", Tool::Impostors, {Key::LeftCtrl}, 'C', true},
          Case{"earlier replicate", Tool::Impostors, {Key::LeftShift}, '2', true},
          Case{"duplicated faces", Tool::Faces, {Key::LeftCtrl, Key::LeftShift}, 'D', false},
          Case{"save", Tool::Vertices, {Key::LeftCtrl}, 'S', false},
          Case{"copy", Tool::None, {Key::LeftCtrl}, 'C', false}}) {
        SCOPED_TRACE(c.name);
        Scene().vertexSelectMode = c.tool == Tool::Vertices;
        Scene().faceSelectMode = c.tool == Tool::Faces;
        CurrentEditor(program).modes.poseAddedMode = c.tool == Tool::Impostors;
        CurrentEditor(program).modes.placingMode = static_cast<int>(ImpostorMode::SillyImpostors);
        for (const int key : c.held) {
            SendKey(key, true);
        }
        SendKey(c.key, true);
        EXPECT_EQ(Keys(program).keyStates[c.key] != 0, c.isOfTool);
        SendKey(c.key, false);
        for (const int key : c.held) {
            SendKey(key, false);
        }
        Frame();
        program.postedCommands.clear();
    }
}

TEST_F(Shell, SelectedVerticesAreDuplicatedByTheirKeys) {
    Object3D& mesh = Mesh({false, 0});
    Scene().vertexSelectMode = true;
    const int before = VertexCount(mesh);
    const auto selected = std::ranges::count(mesh.vertices, 1, &ObjectVertex::keyFlag);
    ASSERT_EQ(mesh.vertices[0].keyFlag, 1);
    Type({Key::LeftCtrl, Key::LeftShift, 'D'});
    Frame();
    EXPECT_EQ(VertexCount(mesh), before + selected);
    EXPECT_EQ(mesh.vertices[0].keyFlag, 0);
    EXPECT_EQ(mesh.vertices.back().keyFlag, 1);
}

TEST_F(Shell, ExtrudedFacesAreLeftAsTheyWereChosen) {
    RunCommand(CommandId::SelectFaces);
    ASSERT_TRUE(Scene().faceSelectMode);
    Mesh({false, 0}).faces[0].mark = 1;
    RunCommand(608);
    ASSERT_TRUE(Scene().vertexSelectMode) << TakeMessages();
    RunCommand(CommandId::SelectFaces);
    EXPECT_FALSE(Scene().vertexSelectMode || Scene().faceSelectMode);
    RunCommand(CommandId::SelectFaces);
    EXPECT_TRUE(Scene().faceSelectMode);
}

TEST_F(Shell, TheViewOfTheWholeSceneEndsWithAnotherObject) {
    MakeCurrent(Scene(), Sample::ball);
    Frame();
    RunCommand(615);
    Frame();
    const Vec3& offset = CurrentEditor(program).camera.cameraFocusOffset;
    EXPECT_NE(offset, Vec3());
    Type({Key::Tab});
    Frame();
    EXPECT_NE(CurrentObject(Scene()), Sample::ball);
    EXPECT_EQ(offset, Vec3());
}

TEST_F(Shell, APartIsSeenWhereItWasDetached) {
    MakeCurrent(Scene(), Sample::ball);
    RunCommand(615);
    Frame();
    const Vec3 offset = CurrentEditor(program).camera.cameraFocusOffset;
    RunCommand(CommandId::SelectFaces);
    Mesh(Sample::ball).faces[0].mark = 1;
    RunCommand(264);
    Frame();
    EXPECT_NE(CurrentObject(Scene()), Sample::ball) << TakeMessages();
    EXPECT_EQ(CurrentEditor(program).camera.cameraFocusOffset, offset);
}

TEST_F(Shell, AQuickKeyLastsOneFrame) {
    Type({Key::Right});
    Frame();
    const float panned = CurrentEditor(program).camera.cameraFocusOffset.x;
    EXPECT_GT(panned, 0);
    EXPECT_LT(panned, 0.2f) << "the rest before it is no time of the frame";
    Frame();
    EXPECT_EQ(CurrentEditor(program).camera.cameraFocusOffset.x, panned);
}

// Frames of large scenes take long.
// Ctrl+A selects all on the map, and A alone would gather all faces in one place.
TEST_F(Shell, AQuickKeyKeepsItsModifierForTheFrame) {
    Frame();
    const auto& keys = Keys(program).keyStates;
    Type({Key::LeftCtrl, 'W'});
    EXPECT_TRUE(keys['W'] != 0 && keys[Key::Ctrl] != 0 && keys[Key::LeftCtrl] != 0);
    SendKey('N', true); // the next key is pressed without it
    EXPECT_EQ(keys['N'], 0);
    Frame();
    EXPECT_TRUE(keys['N'] != 0 && keys[Key::Ctrl] == 0);
    Type({Key::LeftCtrl, 'W'});
    Frame();
    EXPECT_TRUE(keys['W'] == 0 && keys[Key::Ctrl] == 0 && keys[Key::LeftCtrl] == 0);
    Type({Key::LeftCtrl});
    EXPECT_EQ(keys[Key::Ctrl], 0);
}

TEST_F(Shell, QuickClicksKeepTheModifierThatWasHeld) {
    Frame();
    const auto click = [this](int x) {
        TakeMouseEvent(program, {.x = x, .y = 30});
        TakeMouseEvent(program, {.action = MouseAction::Press, .x = x, .y = 30});
        TakeMouseEvent(program, {.action = MouseAction::Release, .x = x, .y = 30});
    };
    SendKey(Key::LeftCtrl, true);
    click(20);
    click(60);
    TakeMouseEvent(program, {.x = 80, .y = 30});
    SendKey(Key::LeftCtrl, false);
    click(100);
    for (const auto& [x, ctrl] : {std::pair{20, 1}, {60, 1}, {100, 0}}) {
        EXPECT_TRUE(program.input.pressed[leftButton]);
        EXPECT_EQ(program.input.mouseX, x);
        EXPECT_EQ(Keys(program).keyStates[Key::Ctrl], ctrl) << x;
        Frame();
    }
}

// All of it within one frame of a large scene.
TEST_F(Shell, InputIsSeenInTheOrderInWhichItWasMade) {
    const EditorInput& input = program.input;
    const auto& keys = Keys(program).keyStates;
    Frame();
    TakeMouseEvent(program, {.action = MouseAction::Wheel, .x = 20, .y = 30, .wheel = 1});
    TakeMouseEvent(program, {.x = 200, .y = 30});
    TakeMouseEvent(program, {.action = MouseAction::Press, .x = 200, .y = 30});
    TakeMouseEvent(program, {.action = MouseAction::Release, .x = 200, .y = 30});
    Type({Key::LeftCtrl, 'W'});
    Type({'N', 'W'});
    TakeMouseEvent(program, {.action = MouseAction::Press, .x = 200, .y = 30});
    TakeMouseEvent(program, {.action = MouseAction::Release, .x = 200, .y = 30});
    TakeDroppedFiles(program, {"a.none"});
    std::vector<std::string> seen;
    while (program.unseenMessages.empty() && seen.size() < 10) {
        std::string& now = seen.emplace_back();
        now += input.wheelStep != 0 ? "wheel " : "";
        now += input.pressed[leftButton] ? "click " : "";
        now += keys[Key::Ctrl] != 0 ? "Ctrl " : "";
        now += keys['N'] != 0 ? "N " : "";
        now += keys['W'] != 0 ? "W " : "";
        now += std::to_string(input.mouseX);
        Frame();
    }
    EXPECT_EQ(seen, (std::vector<std::string>{"wheel 20", "click 200", "Ctrl W 200", "N W 200",
                                              "click 200"}));
}

TEST_F(Shell, KeysAndClicksWaitForTheCommandBeforeThem) {
    Frame();
    PostCommand(program, CommandId::Duplicate);
    SendKey('W', true);
    TakeMouseEvent(program, {.action = MouseAction::Press, .x = 20, .y = 30});
    Frame();
    EXPECT_EQ(Keys(program).keyStates['W'], 0);
    EXPECT_NE(program.input.mouseX, 20);
    RunPostedCommands(program);
    Frame();
    EXPECT_NE(Keys(program).keyStates['W'], 0);
    EXPECT_EQ(program.input.mouseX, 20);
}

TEST_F(Shell, AQuickDragBeginsWhereTheButtonWentDown) {
    const EditorInput& input = program.input;
    TakeMouseEvent(program, {.action = MouseAction::Press, .x = 20, .y = 30});
    TakeMouseEvent(program, {.x = 60, .y = 50});
    TakeMouseEvent(program, {.action = MouseAction::Release, .x = 90, .y = 70});
    TakeMouseEvent(program, {.x = 200, .y = 100});
    EXPECT_TRUE(input.pressed[leftButton]);
    EXPECT_EQ(input.mouseX, 20);
    Frame();
    EXPECT_TRUE(input.released[leftButton]);
    EXPECT_EQ(input.mouseX, 90);
    Frame();
    EXPECT_FALSE(input.released[leftButton]);
    EXPECT_EQ(input.mouseX, 200);
}

// As in games whose view follows the mouse: the pointer must not jump back.
TEST_F(Shell, WaitingMovesStartWhereAScriptHasPutThePointer) {
    EditorInput& input = program.input;
    TakeMouseEvent(program, {.action = MouseAction::Press, .x = 20, .y = 30});
    TakeMouseEvent(program, {.x = 25, .y = 28});
    input.mouseX = 160;
    input.mouseY = 120;
    Frame();
    EXPECT_EQ(input.mouseX, 165);
    EXPECT_EQ(input.mouseY, 118);
}

TEST_F(Shell, AQuickEscapeEndsLongWork) {
    const auto wait = [](JobControl& control) {
        while (!control.cancelled) {
            std::this_thread::yield();
        }
    };
    RunEdit(program, 1, [&](Edit&) {
        return Later("Waiting...", {wait, [](Edit&) { return Done(); }});
    });
    ASSERT_FALSE(program.workerDone);
    Type({Key::Escape});
    EXPECT_TRUE(program.workerDone);
    EXPECT_TRUE(UndoStepIds(program).empty());
}

TEST_F(Shell, TabGoesRoundAndArrowsStop) {
    const int last = WorldObjectCount(Scene()) - 1;
    Type({Key::LeftCtrl, Key::Up});
    EXPECT_EQ(Scene().selectedObjectIndex[0], 0);
    Type({Key::LeftShift, Key::Tab});
    EXPECT_EQ(Scene().selectedObjectIndex, (std::array{last, 0}));
    Type({Key::LeftCtrl, Key::Tab});
    EXPECT_EQ(Scene().selectedObjectIndex, (std::array{0, last}));
}

TEST_F(Shell, HiddenObjectsAreNeitherChosenNorDeleted) {
    Scene().partitionCells = {1, 2, 4, 8}; // each group alone
    for (const ObjectRef object : AllObjects(Scene(), false)) {
        Mesh(object).sceneId = object == Sample::room || object == Sample::ground ? 0 : 1;
    }
    const int count = WorldObjectCount(Scene());
    Type({Key::Tab});
    EXPECT_EQ(CurrentObject(Scene()), Sample::ground);
    Type({Key::Tab});
    EXPECT_EQ(CurrentObject(Scene()), Sample::room);
    Type({Key::LeftCtrl, Key::Right});
    EXPECT_EQ(CurrentObject(Scene()), Sample::ground);
    RunCommand(CommandId::Delete);
    EXPECT_EQ(WorldObjectCount(Scene()), count - 1);
    EXPECT_EQ(CurrentObject(Scene()), Sample::room);
    MakeCurrent(Scene(), Sample::ball);
    RunCommand(CommandId::Delete);
    EXPECT_EQ(WorldObjectCount(Scene()), count - 1);
    Type({Key::LeftCtrl, 'A'});
    EXPECT_EQ(MarkedObjects(Scene()), std::vector<ObjectRef>{Sample::room});
}

TEST_F(Shell, TextureOfSelectedFacesFollowsTheMouseAsOneStep) {
    PointAt(100, 100);
    Type({Key::LeftCtrl, Key::LeftShift, 'F'});
    FinishCommands();
    Type({Key::LeftCtrl, 'A'});
    const float u = Mesh({false, 0}).vertices[0].u;
    Type({'T'});
    PointAt(110, 100);
    PointAt(125, 100);
    Click(125, 100);
    PointAt(200, 100);
    EXPECT_NEAR(Mesh({false, 0}).vertices[0].u, u + 0.5f, 1e-5f);
    EXPECT_EQ(UndoStepIds(program).size(), 1u);
    RunCommand(CommandId::Undo);
    EXPECT_EQ(Mesh({false, 0}).vertices[0].u, u);
}

TEST(BankList, NamesKeepTheirInnerBlanks) {
    const TemporaryFolder folder{testing::TempDir()};
    const std::string list = "Living room.ovq \r\n\r\n Plants.ovq";
    ASSERT_TRUE(SaveTextFile(JoinPath(folder.Path(), "banklist.txt"), list, Durability::Scratch));
    const std::vector<BankProject> banks = ReadBankList(folder.Path());
    ASSERT_EQ(banks.size(), 2u);
    EXPECT_EQ(banks[0].name, "Living room");
    EXPECT_EQ(banks[0].path, JoinPath(folder.Path(), "Living room.ovq"));
    EXPECT_EQ(banks[1].name, "Plants");
}

TEST_F(Shell, AnObjectComesBackFromTheBankAsItWas) {
    Mesh({false, 0}).status = exteriorStatus;
    const ObjectFace face = Mesh({false, 0}).faces[0];
    const int count = WorldObjectCount(Scene());
    Type({Key::LeftShift, '3'});
    Type({Key::RightShift, '3'});
    ASSERT_EQ(CurrentObject(Scene()), (ObjectRef{false, count}));
    const ObjectFace& made = Mesh({false, count}).faces[0];
    EXPECT_EQ((std::array{made.n0, made.n1, made.n2}), (std::array{face.n0, face.n1, face.n2}));
    EXPECT_EQ(UndoStepIds(program).size(), 1u);
}

TEST_F(Shell, AModeCanAlwaysBeLeftByItsButton) {
    EditorModes& modes = CurrentEditor(program).modes;
    const std::pair<int, bool*> switches[] = {{CommandId::SelectFaces, &Scene().faceSelectMode},
                                              {CommandId::ModifyLights, &Scene().lightEditMode},
                                              {CommandId::Rendering, &Scene().superRender},
                                              {CommandId::Spray, &modes.sprayMode},
                                              {CommandId::MapperEdit, &modes.mapperEditMode},
                                              {CommandId::Sculpt, &modes.sculptMode}};
    Scene().selectedLightIndex = -1;
    for (const auto& [command, isOn] : switches) {
        SCOPED_TRACE(command);
        const ScopedValue on(*isOn, true);
        EXPECT_TRUE(Button(command).enabled && Button(command).pressed);
        EXPECT_FALSE(Button(CommandId::MoveXPlus).enabled);
    }
}

TEST_F(Shell, TheSprayCanTakesTheStrokesFromTheBrush) {
    EditorModes& modes = CurrentEditor(program).modes;
    modes.brushingMode = true;
    ASSERT_TRUE(Button(CommandId::Spray).enabled);
    RunCommand(CommandId::Spray);
    EXPECT_FALSE(modes.brushingMode);
}

TEST_F(Shell, LightCanBeBakedFromTheToolBar) {
    ASSERT_FALSE(Scene().superRender);
    EXPECT_TRUE(Button(CommandId::Rendering).enabled);
    EXPECT_FALSE(Button(CommandId::Rendering).pressed);
}

TEST_F(Shell, ContextMenuOnlyOverTheViewAndNotInGames) {
    PointAt(100, 5);
    EXPECT_FALSE(ChooseContextMenu(program)) << "over the tabs";
    PointAt(100, 100);
    EXPECT_TRUE(ChooseContextMenu(program));
    Type({f3});
    ASSERT_TRUE(Plays()) << TakeMessages();
    EXPECT_FALSE(ChooseContextMenu(program));
    Type({Key::LeftShift, Key::Tab});
    EXPECT_TRUE(Plays()) << "restarted";
    Scene().lightEditMode = true; // the tool bar allows it in finished light
    Type({f3});
    EXPECT_FALSE(Plays());
}

// A game that presents its frames has the whole window; one that only draws lies over the scene.
TEST_F(Shell, GamesDrawInTheWindow) {
    const auto pixelAt = [&](int x, int y) {
        ImageBuffer picture;
        EXPECT_TRUE(ReadBackBuffer(program.device, picture));
        const uint8_t* pixel = &picture.pixels[size_t{4} * (y * picture.width + x)];
        return std::array<int, 3>{pixel[0], pixel[1], pixel[2]};
    };
    constexpr std::array<int, 3> green = {0, 255, 0};
    for (const bool presents : {true, false}) {
        Scene().scripts[0] =
            std::string("void OPEN() {} void CLOSE() {} void LOOP() {") +
            (presents ? "renderBEGIN(); clearRenderRGBA(0, 1, 0, 1); renderEND(); }"
                      : "setColorQuad(0, 1, 0); QuadNA(TEXTURE_WHITE, 100, 100, 50, "
                        "50, 0, 0, 1, 1); }");
        ASSERT_TRUE(CompileProjectScript(CurrentSession(program), compileShownScript));
        Type({f3});
        ASSERT_TRUE(Plays()) << TakeMessages();
        for (int i = 0; i < 3; i++) {
            Frame();
        }
        EXPECT_EQ(pixelAt(125, 125), green);
        EXPECT_EQ(pixelAt(60, 60) == green, presents);
        for (const bool isOpened : {true, false}) { // the script editor lies over both
            Type({Key::F1 + 5});
            for (int i = 0; i < 1000 && (pixelAt(125, 125) == green) == isOpened; i++) {
                Frame();
            }
            EXPECT_EQ(pixelAt(125, 125) == green, !isOpened);
        }
        Type({f3});
        Frame();
        EXPECT_NE(pixelAt(125, 125), green);
    }

    // Under the script editor a game that draws several pictures in one LOOP doesn't flicker.
    Scene().scripts[0] =
        "void OPEN() {} void CLOSE() {} void LOOP() { renderBEGIN(); renderEND(); "
        "renderBEGIN(); renderEND(); }";
    ASSERT_TRUE(CompileProjectScript(CurrentSession(program), compileShownScript));
    Type({f3});
    Type({Key::F1 + 5});
    Frame();
    const auto framesBefore = program.device.frameNumber;
    Frame();
    EXPECT_EQ(program.device.frameNumber, framesBefore + 1);
    EXPECT_FALSE(program.host->drawsOverScriptFrames) << "what the next OPEN draws would be unseen";
    Type({Key::F1 + 5});
    StopAllGames(program);

    // While another tab plays, it goes on unseen.
    Scene().scripts[0] =
        "void OPEN() {} void CLOSE() {} void LOOP() { renderBEGIN(); clearRenderRGBA(0, 1, 0, 1); "
        "renderEND(); setColorQuad(0, 1, 0); QuadNA(TEXTURE_WHITE, 100, 100, 50, 50, 0, 0, 1, 1); "
        "}";
    ASSERT_TRUE(CompileProjectScript(CurrentSession(program), compileShownScript));
    Type({f3});
    ASSERT_TRUE(CreateScene(program));
    ShowSceneTab(program, 1);
    ASSERT_TRUE(CompileProjectScript(CurrentSession(program), compileShownScript));
    Type({f3});
    ASSERT_TRUE(Plays()) << TakeMessages();
    Frame();
    const auto shownFrames = program.device.frameNumber;
    Frame();
    EXPECT_NE(pixelAt(125, 125), green);
    EXPECT_EQ(program.device.frameNumber, shownFrames + 1) << "it has no frames of its own";
    StopAllGames(program);
}

// Scripts name instances like the markers that games hide.
TEST_F(Shell, GamesShowTheInstancesThatTheyMake) {
    const auto source = static_cast<int>(Scene().addedObjects.size());
    AddAddedObject(Scene(), std::make_unique<Object3D>());
    Scene().scripts[0] = "void OPEN() { vector p, r; impostorAdded(" + std::to_string(source) +
                         ", p, r); } void LOOP() {} void CLOSE() {}";
    ASSERT_TRUE(CompileProjectScript(CurrentSession(program), compileShownScript));
    Type({f3});
    ASSERT_TRUE(Plays()) << TakeMessages();
    Frame();
    ASSERT_EQ(Scene().addedObjects.back()->impostorIndex, source);
    EXPECT_TRUE(Scene().addedStates.back().visible);
    StopAllGames(program);
}

TEST_F(Shell, ANewTabHasAScriptThatCompiles) {
    Click(310, 10);
    ASSERT_EQ(program.tabs.current, 1);
    EXPECT_TRUE(CompileProjectScript(CurrentSession(program), compileShownScript));
    EXPECT_NE(CurrentSession(program).game->scripts.programs[0], nullptr);
    EXPECT_FALSE(CurrentSession(program).project.hasChanges);
}

TEST_F(Shell, DroppedPicturesBecomeTexturesAndTheRestIsTold) {
    const std::string picture = JoinPath(folder.Path(), "a.PNG");
    const std::string damaged = JoinPath(folder.Path(), "b.png");
    ImageBuffer image;
    ASSERT_TRUE(CreateImage(image, 8, 8) && SavePngRgb(picture, image, 1));
    ASSERT_TRUE(SaveTextFile(damaged, "no picture"));
    const int count = CountTextureSlots(Scene());
    for (const std::vector<std::string>& paths :
         {std::vector{damaged}, {JoinPath(folder.Path(), "c")}, {picture, picture, picture}}) {
        ProcessPendingFiles(program, paths);
        EXPECT_NE(TakeMessages(), "") << paths.front();
    }
    ProcessPendingFiles(program, {picture, damaged});
    EXPECT_EQ(CountTextureSlots(Scene()), count + 1);
    EXPECT_NE(TakeMessages().find("b.png"), std::string::npos);
    RunCommand(CommandId::Undo);
    EXPECT_EQ(CountTextureSlots(Scene()), count);
}

TEST_F(Shell, ProjectsThatWereSavedWithoutAnEndingAreFound) {
    const std::string path = JoinPath(folder.Path(), "House 1.2");
    std::string error;
    ASSERT_TRUE(SaveTextFile(JoinPath(folder.Path(), "Notes 1.2"), std::string(1000, 'x')));
    ASSERT_TRUE(SaveProjectNow(program, path, {}, error)) << error;
    program.settings.recentFiles[0] = path;
    RunCommand(CommandId::Load);
    constexpr int fileList = 1026;
    std::string listed;
    for (int i = 0; i < TopDialog()->ItemCount(fileList); i++) {
        listed += TopDialog()->ItemText(fileList, i) + "\n";
    }
    EXPECT_NE(listed.find("House 1.2"), std::string::npos) << listed;
    EXPECT_EQ(listed.find("Notes"), std::string::npos) << listed;
    TopDialog()->PressEscape();

    StartNewProject(program, {});
    ProcessPendingFiles(program, {path}); // as from the command line
    while (program.opening != nullptr) {
        HandleWaitingEvents();
    }
    EXPECT_EQ(CurrentSession(program).project.path, path) << TakeMessages();
    ProcessPendingFiles(program, {path + "1"});
    EXPECT_EQ(TakeMessages(), "There is no such file: House 1.21");
}

// They lie where the shown thing takes the mouse.
TEST_F(Shell, WhatLiesOverTheViewMakesWayForAnother) {
    EditorModes& modes = CurrentEditor(program).modes;
    for (const StockStrip strip : {StockStrip::Replicates, StockStrip::Banks}) {
        ToggleTextureGallery(program);
        Frame();
        ASSERT_TRUE(modes.textureGalleryShown);
        ShowStockStrip(program, strip);
        Frame();
        EXPECT_FALSE(modes.textureGalleryShown);
        SendKey(Key::Escape, true);
        Frame();
        SendKey(Key::Escape, false);
        EXPECT_FALSE(modes.replicatesBrowserOpen || modes.bankObjectsBrowserOpen);
    }
    Type({Key::F1});
    Frame();
    ASSERT_TRUE(program.layout.textureStripShown);
    Type({Key::F1 + 3});
    Frame();
    EXPECT_FALSE(program.layout.textureStripShown) << "the editor of effects has its place";
    Type({Key::F1 + 3});
}

TEST_F(Shell, SentencesAtThePointerStay) {
    MainWindow window({});
    window.Show();
    program.window = &window;
    for (const char* text : {"MERGE", "O.E.F.", "MERGE. Gone: links."}) {
        ShowStatusText(program, "SET EXTERIOR");
        ShowStatusText(program, text);
        for (int frame = 0; frame < 3 * statusTipFrames; frame++) {
            UpdateStatusTip(program);
        }
        EXPECT_EQ(window.TipShown(), std::string_view(text).ends_with("links.")) << text;
    }
    program.window = nullptr;
}

TEST_F(Shell, KeysThatTheFinishedLightForbidsSaySo) {
    Scene().superRender = true;
    Type({Key::LeftCtrl, 'V'});
    EXPECT_NE(program.statusTip.statusTipText, "");
}

// Nobody presses Esc after the window was closed.
TEST_F(Shell, EndlessScriptsEndWithTheProgram) {
    CurrentSession(program).script->parallelGraceSeconds = 0.1;
    MainWindow window({});
    window.Show();
    program.window = &window;
    Scene().scripts[0] =
        "void work() { while (1) { waitMS(10); } } void OPEN() { "
        "createThread(\"work\"); } void LOOP() {} void CLOSE() { while (1) {} }";
    ASSERT_TRUE(CompileProjectScript(CurrentSession(program), compileShownScript));
    Type({f3});
    ASSERT_TRUE(Plays()) << TakeMessages();
    StopAllGames(program);
    EXPECT_FALSE(Plays());
    program.window = nullptr;
}

TEST_F(Shell, GamesSayThatTheyEndWithTheirKeys) {
    for (const bool loops : {false, true}) {
        SCOPED_TRACE(loops);
        Frame();
        ASSERT_TRUE(ResizeAnimationKeys(Scene().keyframeTrack, AnimatedSceneOf(Scene()), 2));
        Scene().keyframeTrack.animationSpeed = 1000000;
        SetAnimationLoop(Scene(), loops);
        program.statusTip = {};
        DoPlayGame(program);
        for (int i = 0; i < 3; i++) {
            Frame();
        }
        EXPECT_EQ(Plays(), loops);
        EXPECT_EQ(program.statusTip.statusTipText.find("last key") == std::string::npos, loops);
    }
}

TEST_F(Shell, AFilmCountsItsFrames) {
    const std::string path = JoinPath(folder.Path(), "a.movie");
    Scene().keyframeTrack.animationSpeed = 0;
    for (const int frames : {3, 0}) { // one without any picture leaves the older film
        StartMovieCapture(program, {.path = path});
        for (int i = 0; i < frames; i++) {
            Frame();
        }
        Type({f3});
        Frame();
        EXPECT_FALSE(IsCapturingMovie(program));
        EXPECT_EQ(ReadTextFile(path).value_or("").substr(0, 9), std::string("MOVIE\2\0\0\0", 9));
    }

    StartMovieCapture(program, {.path = JoinPath(path, "no folder")});
    EXPECT_FALSE(Plays());
    EXPECT_NE(TakeMessages(), "");
}

TEST_F(Shell, AFilmOfAClosedTabKeepsItsFramesOrTellsWhyNot) {
    const std::string films = JoinPath(folder.Path(), "films"), path = JoinPath(films, "a.movie");
    for (const bool endsProgram : {false, true}) {
        for (const bool isDiskThere : {true, false}) {
            SCOPED_TRACE(endsProgram ? "the program ends" : "its tab closes");
            ASSERT_TRUE(MakeFolder(films));
            ASSERT_TRUE(CreateScene(program));
            ShowSceneTab(program, 1);
            StartMovieCapture(program, {.path = path});
            for (int i = 0; i < 3; i++) {
                Frame();
            }
            ASSERT_TRUE(IsCapturingMovie(program)) << TakeMessages();
            if (!isDiskThere) {
                std::filesystem::remove_all(films);
            }
            if (endsProgram) {
                ShowSceneTab(program, 0);
                EXPECT_EQ(StopAllGames(program), isDiskThere);
            }
            CloseSceneTab(program, 1);
            EXPECT_EQ(TakeMessages().find("could not be saved") == std::string::npos, isDiskThere);
            EXPECT_EQ(ReadTextFile(path).value_or("").substr(0, 9),
                      isDiskThere ? std::string("MOVIE\2\0\0\0", 9) : "");
        }
    }
}

// A tenth of a second is three pictures, however long they take, and also if the user looks at
// another tab before the game's first sound or after it. Nobody hears them.
TEST_F(Shell, SoundsLastAsLongInFilmsAsElsewhere) {
    Scene().keyframeTrack = {};
    ASSERT_TRUE(CreateScene(program));
    const Mixer& usual = *program.host->mixer;
    for (const int first : {1, 3}) {
        SCOPED_TRACE(first);
        Scene().scripts[0] =
            "char wave[8820]; int step; void OPEN() {} void CLOSE() {} "
            "void play() { initSound(); createSound(0, \"wave\", 8820); playSound(0, 0); } "
            "void LOOP() { step++; if (step == " +
            std::to_string(first) + ") play(); if (step >= " + std::to_string(first) +
            ") setAddedXYZ(0, getAddX(0) + isPlayingSound(0), 0, 0); }";
        const float before = Scene().addedObjects[0]->x;
        StartMovieCapture(program, {.path = JoinPath(folder.Path(), "a.movie")});
        ASSERT_TRUE(Plays()) << TakeMessages();
        Frame();
        Frame();
        ShowSceneTab(program, 1);
        Frame();
        ShowSceneTab(program, 0);
        for (int i = 0; i < 10; i++) {
            Frame();
        }
        EXPECT_EQ(Scene().addedObjects[0]->x - before, 3);
        EXPECT_EQ(usual.userCount, 0);
        Type({f3});
        Frame();
        EXPECT_FALSE(IsCapturingMovie(program));
    }
}

// Whatever the user does there.
TEST_F(Shell, AGameWaitsBehindAnotherTab) {
    Scene().keyframeTrack = {};
    Scene().scripts[0] =
        "void OPEN() {} void CLOSE() {} void LOOP() { setAddedXYZ(0, getAddX(0) + 1, 0, 0); }";
    ASSERT_TRUE(CompileProjectScript(CurrentSession(program), compileShownScript));
    Type({f3});
    ASSERT_TRUE(Plays()) << TakeMessages();
    Frame();
    Frame();
    const Session& game = CurrentSession(program);
    const Object3D& moved = *Scene().addedObjects[0];
    const float place = moved.x;
    ASSERT_TRUE(CreateScene(program));
    ShowSceneTab(program, 1);
    Frame();

    const std::string film = JoinPath(folder.Path(), "a.movie");
    StartMovieCapture(program, {.path = film});
    for (int i = 0; i < 4; i++) {
        Frame();
    }
    EXPECT_TRUE(IsCapturingMovie(program)) << TakeMessages();
    Type({f3});
    Frame();
    EXPECT_TRUE(game.game->gameRunActive);
    EXPECT_EQ(moved.x, place) << "while a film is made";

    CurrentSession(program).project.hasChanges = true;
    DoCloseSceneTab(program, 1);
    ASSERT_NE(TopDialog(), nullptr);
    TopDialog()->Press(TopDialog()->IdOf("Save"));
    ASSERT_TRUE(AnswerFileQuestion({JoinPath(folder.Path(), "closed")}));
    ASSERT_EQ(program.tabs.tabs.size(), 1U);
    EXPECT_TRUE(game.game->gameRunActive);
    EXPECT_EQ(moved.x, place) << "while a tab is closed";
    Frame();
    EXPECT_GT(moved.x, place);
    StopAllGames(program);
}

// Thirty pictures a second, up to the last key or, of a loop, to the first one again.
TEST_F(Shell, FilmsLastAsLongAsTheirAnimation) {
    ASSERT_TRUE(ResizeAnimationKeys(Scene().keyframeTrack, AnimatedSceneOf(Scene()), 2));
    GameRun& game = *CurrentSession(program).game;
    const std::string path = JoinPath(folder.Path(), "a.movie");
    struct Case {
        int speed;
        bool loops;
        char pictures;
        float steps; // 60ths of a second
    };
    for (const Case& c : {Case{100, false, 10, 20}, Case{100, true, 15, 30}, // 10 steps a key
                          Case{300, false, 4, 20.0f / 3}, Case{500, true, 3, 6}}) {
        SCOPED_TRACE(c.speed);
        Scene().keyframeTrack.animationSpeed = c.speed;
        SetAnimationLoop(Scene(), c.loops);
        StartMovieCapture(program, {.path = path});
        Frame(); // shows the scene as it was
        float steps = game.frameStepFactor;
        for (int i = 0; i < 100 && IsCapturingMovie(program); i++) {
            Frame();
            steps += game.frameStepFactor;
        }
        EXPECT_FALSE(Plays());
        // Two that leave the last key end it, or one that begins anew.
        EXPECT_NEAR(steps, c.steps + (c.loops ? 1 : 2), 0.01f);
        EXPECT_EQ(ReadTextFile(path).value_or("").substr(0, 6), std::string("MOVIE") + c.pictures);
    }
}

TEST_F(Shell, FilmsGoOnWhileTheScriptHoldsTheLastKey) {
    ASSERT_TRUE(ResizeAnimationKeys(Scene().keyframeTrack, AnimatedSceneOf(Scene()), 2));
    Scene().keyframeTrack.animationSpeed = 500;
    const std::string path = JoinPath(folder.Path(), "a.movie");
    struct Case {
        const char* loop;
        char pictures;
    };
    for (const Case& c :
         {Case{"if (getDT() > 2) setDT(2);", 19}, // the first frame has none
          Case{"if (getDT() > 2) setDT(0);", 2}, Case{"if (getDT() >= 2) setDT(0);", 2}}) {
        SCOPED_TRACE(c.loop);
        Scene().scripts[0] =
            std::string("void OPEN() {} void CLOSE() {} void LOOP() {") + c.loop + "}";
        StartMovieCapture(program, {.path = path});
        for (int i = 0; i < 20; i++) {
            Frame();
        }
        if (IsCapturingMovie(program)) {
            EXPECT_EQ(CurrentSession(program).game->frameStepFactor, 2);
            Type({f3});
            Frame();
        }
        EXPECT_EQ(ReadTextFile(path).value_or("").substr(0, 6), std::string("MOVIE") + c.pictures);
    }
}

TEST_F(Shell, PicturesOfTheViewArentStretched) {
    Frame();
    const EditorLayout& layout = program.layout;
    const int width = layout.viewportWidth, height = layout.viewportHeight - layout.viewTop;
    const ImageBuffer whole = GrabViewPixels(program, width, height);
    for (const auto& [shownWidth, shownHeight] :
         {std::pair(width / 2, height), std::pair(width, height / 2)}) {
        SCOPED_TRACE(shownWidth);
        const ImageBuffer part = GrabViewPixels(program, shownWidth, shownHeight);
        const int left = (width - shownWidth) / 2, top = (height - shownHeight) / 2;
        ASSERT_EQ(part.pixels.size(), size_t{4} * shownWidth * shownHeight);
        for (int y = 0; y < shownHeight; y++) {
            ASSERT_TRUE(std::equal(&part.pixels[size_t{4} * y * shownWidth],
                                   &part.pixels[size_t{4} * y * shownWidth] + 4 * shownWidth,
                                   &whole.pixels[size_t{4} * ((y + top) * width + left)]))
                << y;
        }
    }
}

// The same object at each size, seen from as much nearer or farther away.
TEST_F(Shell, ObjectsOfAllSizesLookAndGrowTheSame) {
    constexpr int fullSceneScaling = 287;
    std::vector<uint8_t> usualPicture;
    float usualGrowth = 0;
    for (const float size : {1.0f, 0.01f, 100.0f}) {
        SCOPED_TRACE(size);
        StartEmpty();
        auto ring = std::make_unique<Object3D>();
        CreateTorusMesh(*ring, 0.8f * size, 0.2f * size, 16);
        ASSERT_TRUE(AddNewObject(Scene(), false, std::move(ring)));
        MakeCurrent(Scene(), {false, 0});
        CurrentEditor(program).viewOptions.guidesVisible = false; // the grid has one size
        Scene().orbitAngles = {300, -300, 3 * size};
        Frame();
        program.highlights->selectionPulseAngle = rightAngleRadians; // at its rest
        Frame();
        const std::vector<uint8_t> picture = GrabViewPixels(program, 100, 100).pixels;
        usualPicture = usualPicture.empty() ? picture : usualPicture;
        ASSERT_EQ(picture.size(), usualPicture.size());
        int different = 0;
        for (size_t i = 0; i < picture.size(); i++) {
            different += std::abs(picture[i] - usualPicture[i]) > 8 ? 1 : 0;
        }
        EXPECT_LT(different, 10) << "of " << picture.size();

        const auto radius = [&] { return ObjectRadius(Mesh({false, 0})) / size; };
        SendKey(Key::Space, true);
        SendKey('S', true);
        PointAt(60, 100);
        TakeMouseEvent(program, {.action = MouseAction::Press, .x = 60, .y = 100});
        Frame();
        PointAt(60, 120);
        TakeMouseEvent(program, {.action = MouseAction::Release, .x = 60, .y = 120});
        Frame();
        Type({'S', Key::Space});
        usualGrowth = usualGrowth == 0 ? radius() : usualGrowth;
        EXPECT_GT(usualGrowth, 1.1f);
        EXPECT_NEAR(radius(), usualGrowth, 0.001f);

        const float before = radius();
        CommandExecutor(program, fullSceneScaling, {});
        for (const char* factor :
             {"Scale Factor (X) :", "Scale Factor (Y) :", "Scale Factor (Z) :"}) {
            TopDialog()->Enter(TopDialog()->IdOf(factor) + 1, "0.001");
        }
        EXPECT_EQ(LeaveDialogs(LeaveBy::Ok), "");
        FinishCommands();
        EXPECT_NEAR(radius(), before * 0.001f, 1e-6f);
    }
}

TEST_F(Shell, GamesShowNoSelection) {
    Scene().faceSelectMode = true;
    const auto picture = [&](int mark) {
        for (ObjectFace& face : Mesh(*CurrentObject(Scene())).faces) {
            face.mark = mark;
        }
        Frame();
        return GrabViewPixels(program, 200, 200).pixels;
    };
    EXPECT_NE(picture(1), picture(0));
    const ScopedValue game(CurrentSession(program).game->gameRunActive, true);
    EXPECT_EQ(picture(1), picture(0));
}

TEST_F(Shell, FilmsTakeTheMeanOfFourPixels) {
    program.settings.captureWidth = program.settings.captureHeight = 40;
    const std::string path = JoinPath(folder.Path(), "film");
    StartMovieCapture(program, {.path = path, .asPng = true, .isSuperSampled = true});
    Frame();
    Frame();
    const ImageBuffer plain = GrabViewPixels(program, 40, 40);
    const ImageBuffer fine = GrabViewPixels(program, 80, 80);
    Type({f3});
    Frame();
    ImageBuffer film;
    ASSERT_TRUE(LoadPngFile(path + "0.png", film));
    ASSERT_EQ(film.width, 40);
    int smoothed = 0;
    for (int y = 0; y < 39; y++) {
        for (int x = 0; x < 39; x++) {
            const auto at = [&](const ImageBuffer& picture, int column, int row) {
                return int{picture.pixels[4 * (row * picture.width + column)]};
            };
            const int sum = at(fine, 2 * x, 2 * y) + at(fine, 2 * x + 1, 2 * y) +
                            at(fine, 2 * x, 2 * y + 1) + at(fine, 2 * x + 1, 2 * y + 1);
            EXPECT_EQ(at(film, x, y), sum / 4) << x << ' ' << y;
            smoothed += at(film, x, y) != at(plain, x, y) ? 1 : 0;
        }
    }
    EXPECT_GT(smoothed, 0);

    // Further pictures get a folder of their own.
    for (const int frames : {0, 2}) {
        StartMovieCapture(program, {.path = path, .asPng = true});
        for (int i = 0; i < frames; i++) {
            Frame();
        }
        Type({f3});
        Frame();
        EXPECT_EQ(TakeMessages(), frames > 0 ? "The pictures are in " + path : "");
        EXPECT_EQ(FolderExists(path), frames > 0);
    }
    EXPECT_TRUE(FileExists(JoinPath(path, "film0.png")));
}

TEST_F(Shell, TheSprayBrushFollowsBAndTheArrows) {
    const SpraySettings& spray = program.shares.Get<SpraySettings>();
    const int size = spray.spraySize;
    Type({'B', Key::Down});
    EXPECT_EQ(spray.spraySize, size + 1);
    Frame();
    Type({'B', Key::Left});
    EXPECT_FLOAT_EQ(spray.sprayOpacity, 0.99f);
}

TEST_F(Shell, ScreenshotsFillGaps) {
    for (const char* name : {"screenshot0000.png", "screenshot0002.png"}) {
        ASSERT_TRUE(SaveTextFile(JoinPath(folder.Path(), name), ""));
    }
    EXPECT_EQ(FileNameOfPath(NextScreenshotPath(folder.Path())), "screenshot0001.png");
}

TEST(UpdateCheck, ComparesVersionsByTheirNumbers) {
    for (const auto& [version, isNewer] : {std::pair{"3_13_30_2024", true},
                                           {"3_100_0_2020", true},
                                           {"3_13_29_2030", false},
                                           {"3_9_99_2030", false},
                                           {"2_99_99_2030", false},
                                           {"3_14_0", false},
                                           {"4_x_0_2030", false},
                                           {"", false}}) {
        const std::string file = "<p>BRACKFEN VERSION " + std::string(version) + " BRACKFEN END";
        EXPECT_EQ(AnnouncesNewerVersion(file, "3.13.29.2023"), isNewer) << version;
        EXPECT_FALSE(AnnouncesNewerVersion(file.substr(0, file.size() - 1), "3.13.29.2023"));
    }
}

TEST_F(Shell, PlayerGetsTheProjectWithoutItsThumbnail) {
    Scene().thumbnailPng = {1, 2, 3};
    const std::string folder = program.folders.data + "/VR/data";
    std::string error;
    ASSERT_TRUE(WriteVrProject(program, {}, folder, error)) << error;
    EXPECT_EQ(ReadTextFile(folder + "/player.conf"), "temporary.ovqvr\n");
    EXPECT_EQ(Scene().thumbnailPng.size(), 3U);
    const auto summary = ReadProjectSummary(folder + "/temporary.ovqvr", error);
    ASSERT_TRUE(summary) << error;
    EXPECT_TRUE(summary->scene->thumbnailPng.empty());
}

// It would read the packed one in the place of the file that is copied beside the project.
TEST_F(Shell, PlayerGetsNoOldCopyOfWhatHasGrownTooLarge) {
    const std::string film = folder.Path() + "/film.dat", player = folder.Path() + "/player";
    std::string error;
    ASSERT_TRUE(SaveProjectNow(program, folder.Path() + "/game.ovq", {}, error)) << error;
    ASSERT_TRUE(SaveTextFile(film, ""));
    std::filesystem::resize_file(film, int64_t{2300} << 20);
    Scene().packedFiles = {{.path = "film.dat", .checksumBeside = 0}, {.path = "map.dat"}};
    ASSERT_TRUE(WriteVrProject(program, {.files = {{"film.dat", film}}}, player, error)) << error;
    EXPECT_EQ(Scene().packedFiles.size(), 2U);
    const auto written = ReadProjectFile(player + "/temporary.ovqvr", {}, error);
    ASSERT_TRUE(written) << error;
    ASSERT_EQ(written->scene->packedFiles.size(), 1U);
    EXPECT_EQ(written->scene->packedFiles[0].path, "map.dat");
}

// The player reads the files of all other levels, while games in the editor play their tabs.
TEST_F(Shell, PlayerGetsUnsavedLevelsOnlyWhenAskedFor) {
    const std::string level = folder.Path() + "/level.ovq";
    ASSERT_TRUE(SaveTextFile(level, "as it was saved"));
    CurrentSession(program).project.path = level;
    CurrentSession(program).project.hasChanges = true;
    ASSERT_TRUE(CreateScene(program));
    ShowSceneTab(program, 1);
    CurrentSession(program).project.path = folder.Path() + "/game.ovq";
    Scene().scripts[0] = "void OPEN() { secondarySceneLoad(1, \"level.ovq\"); }";
    Scene().superRender = true;
    CurrentSession(program).game->scripts.usesSingleEyeDrawing = true;
    Frame();
    const std::string copy = program.folders.data + "/VR/data/level.ovq";
    for (const char* answer : {"Forget", "Play anyway"}) {
        Click(program.layout.viewportWidth - 5, program.layout.viewportHeight - 5);
        ASSERT_NE(TopDialog(), nullptr);
        TopDialog()->Press(TopDialog()->IdOf(answer));
        EXPECT_EQ(FolderExists(program.folders.data + "/VR"), answer != std::string("Forget"));
    }
    while (program.unseenMessages.empty()) { // there is no player beside this test
        HandleWaitingEvents();
    }
    EXPECT_EQ(ReadTextFile(copy), "as it was saved");
}

} // namespace

// It may put each new object where the last one stood in memory. Other editors fill the same files.
TEST_F(Shell, WritesTheBanksThatAGameHasFilledAnew) {
    program.folders.data = folder.Path();
    auto& banks = CurrentSession(program).workbench->banks->bankObjects;
    for (std::unique_ptr<Object3D>& bank : banks) {
        bank = std::make_unique<Object3D>();
        CreateBoxMesh(*bank, 1, 1, 1);
    }
    WriteBankFiles(program);
    bool& isPlaying = CurrentSession(program).game->gameRunActive;
    isPlaying = true;
    WriteBankFiles(program);
    isPlaying = false;
    banks[0]->vertices[0].x = 7;
    ASSERT_TRUE(EmptyBankFile(folder.Path(), 0) && EmptyBankFile(folder.Path(), 1));
    WriteBankFiles(program);
    const std::unique_ptr<Object3D> filled = ReadObjectBank(folder.Path(), 0);
    ASSERT_NE(filled, nullptr);
    EXPECT_EQ(filled->vertices[0].x, 7);
    EXPECT_EQ(ReadObjectBank(folder.Path(), 1), nullptr);

    // What another editor has stored meanwhile is kept.
    TakeMessages();
    Object3D theirs;
    CreateBoxMesh(theirs, 9, 9, 9);
    ASSERT_TRUE(WriteObjectBank(folder.Path(), 0, theirs));
    const auto file = ReadTextFile(BankPath(folder.Path(), 0));
    banks[0] = std::make_unique<Object3D>();
    CreateBoxMesh(*banks[0], 2, 2, 2);
    WriteBankFiles(program);
    const std::string told = TakeMessages(), start = "Its file is now in the folder ";
    ASSERT_NE(told.find(start), std::string::npos) << told;
    const std::string copies = told.substr(told.find(start) + start.size());
    EXPECT_TRUE(ReadTextFile(BankPath(copies.substr(0, copies.find('\n')), 0)) == file);
    ASSERT_TRUE(WriteObjectBank(folder.Path(), 1, theirs));
    EXPECT_TRUE(EmptyBankFiles(program));
    EXPECT_NE(TakeMessages().find("in bank 2. " + start), std::string::npos);

    // A file that can't be emptied keeps nobody from the others.
    ASSERT_TRUE(DeleteFileAt(BankPath(folder.Path(), 0)));
    ASSERT_TRUE(MakeFolder(BankPath(folder.Path(), 0) + "/other"));
    ASSERT_TRUE(WriteObjectBank(folder.Path(), 1, theirs));
    EXPECT_FALSE(EmptyBankFiles(program));
    EXPECT_EQ(ReadObjectBank(folder.Path(), 1), nullptr);
}

TEST_F(Shell, WritesABankAgainThatHadNoRoom) {
    program.folders.data = "/proc/none";
    auto& bank = CurrentSession(program).workbench->banks->bankObjects[0];
    bank = std::make_unique<Object3D>();
    CreateBoxMesh(*bank, 1, 1, 1);
    WriteBankFiles(program);
    program.folders.data = folder.Path();
    WriteBankFiles(program, true);
    EXPECT_NE(ReadObjectBank(folder.Path(), 0), nullptr);

    // Each try would copy what another editor has stored there, and so push out older copies.
    Object3D theirs;
    CreateBoxMesh(theirs, 9, 9, 9);
    ASSERT_TRUE(WriteObjectBank(folder.Path(), 0, theirs));
    bank = std::make_unique<Object3D>();
    CreateTorusMesh(*bank, 0.8f, 0.2f, 64);
    const auto usualHandler = std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual = {};
    getrlimit(RLIMIT_FSIZE, &usual);
    const rlimit full = {std::filesystem::file_size(BankPath(folder.Path(), 0)), usual.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    TakeMessages();
    WriteBankFiles(program);
    const std::string first = TakeMessages();
    WriteBankFiles(program, true);
    const std::string second = TakeMessages();
    setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, usualHandler);
    EXPECT_NE(first.find("Another editor"), std::string::npos) << first;
    EXPECT_NE(first.find("could not be saved"), std::string::npos) << first;
    EXPECT_EQ(second, "");
}
