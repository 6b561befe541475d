#include <gtest/gtest.h>

#include "editor/commands/tests/command_fixture.h"
#include "editor/history/run_edit.h"
#include "editor/history/typed_lines.h"
#include "editor/panel_kit/panel_column.h"
#include "editor/panels/editor_panels.h"
#include "editor/panels/panel_parts.h"
#include "editor/projects/unsaved_work.h"
#include "editor/shell/editor_frame.h"
#include "editor/shell/window_input.h"
#include "editor/state/active_modes.h"
#include "editor/tools/face_building.h"
#include "editor/tools/free_rotation.h"
#include "editor/viewport/picking.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "engine/animation/keyframe_track.h"
#include "engine/edit/core/workbench.h"
#include "engine/image/slot_pictures.h"
#include "engine/modeller/painting/spray_colours.h"
#include "engine/scene/snapshots/scene_snapshot.h"

namespace {

constexpr int f3 = Key::F1 + 2;

struct Drag {
    const char* name;
    void (*prepare)(EditorProgram&);
    MouseButton button = MouseButton::Left;  // held meanwhile
    std::vector<int> keys = {};              // and these
    void (*start)(EditorProgram&) = nullptr; // without a button, until the next click
    bool goesByTheWay = true; // since the press; else by the places that the pointer passes
};

void SelectBallFaces(EditorProgram& program) {
    Object3D& ball = ObjectOf(CurrentScene(program), Sample::ball);
    for (ObjectFace& face : ball.faces) {
        face.mark = 1;
    }
    CurrentScene(program).faceSelectMode = true;
}

template <int key>
void Press(EditorProgram& program) {
    TakeKeyEvent(program, {.key = key, .down = true});
    TakeKeyEvent(program, {.key = key});
}

template <int command>
void Use(EditorProgram& program) {
    CommandExecutor(program, command, {});
}

void UseMappingWindow(EditorProgram& program) {
    SelectBallFaces(program);
    Use<CommandId::MapperEdit>(program);
    for (ObjectVertex& vertex : ObjectOf(CurrentScene(program), Sample::ball).vertices) {
        vertex.keyFlag = 1;
    }
}

// Others hang on it.
void TakeTurnedCrate(EditorProgram& program) {
    MakeCurrent(CurrentScene(program), Sample::crate);
    ObjectOf(CurrentScene(program), Sample::crate).rx = 12.3f;
}

void Nothing(EditorProgram&) {}

const Drag drags[] = {
    {"gizmo", Nothing, MouseButton::Left, {'S', Key::Space}},
    {"brush", Use<CommandId::Brushing>, MouseButton::Left, {}, nullptr, false},
    {"spray", Use<CommandId::Spray>, MouseButton::Left, {}, nullptr, false},
    {"bend", Use<CommandId::BendX>, MouseButton::Right, {}, nullptr, false},
    {"moved texture", SelectBallFaces, MouseButton::Left, {}, Press<'T'>},
    {"scaled texture", SelectBallFaces, MouseButton::Left, {}, Press<'S'>},
    {"free rotation", TakeTurnedCrate, MouseButton::Left, {}, StartFreeRotation},
    {"mapping window", UseMappingWindow, MouseButton::Right},
};

// A user with a mouse and keys, in the whole editor.
class Gestures : public CommandTest {
protected:
    void SetUp() override {
        CommandTest::SetUp();
        AddEditorPanels(program);
    }

    void Begin() {
        Keys(program) = {};
        StopAllGames(program);
        StartWithSample();
        for (WorldObjectState& state : Scene().worldStates) {
            state.boneList.reset(); // games refuse temporary nodes
        }
        for (ObjectFace& face : Mesh(Sample::ball).faces) {
            face.mark = 0;
        }
        MakeCurrent(Scene(), Sample::ball);
        Scene().orbitAngles = {2560, -280, 9};
        Move(300, 300);
        Frame();
    }

    void PointAtBall() {
        FinishCommands();
        Scene().orbitAngles = {2560, -280, 9};
        Frame();
        Frame();
        SetEditorView(program);
        const ScreenPoint seen =
            FindScreenPoint(program.device, PlaceOf(Mesh(Sample::ball)).position, {});
        Move(static_cast<int>(seen.x), static_cast<int>(seen.y));
    }

    void Frame() { ASSERT_TRUE(DrawEditorFrame(program, 900, 700)); }
    void Move(int x, int y) {
        mouseX = x;
        mouseY = y;
        TakeMouseEvent(program, {.x = x, .y = y});
        Frame();
    }
    void MoveBy(int x, int y) { Move(mouseX + x, mouseY + y); }
    void Button(MouseButton button, bool down) {
        TakeMouseEvent(program, {.action = down ? MouseAction::Press : MouseAction::Release,
                                 .button = button,
                                 .x = mouseX,
                                 .y = mouseY});
        Frame();
    }
    void SendKey(int key, bool down, bool repeated = false) {
        TakeKeyEvent(program, {.key = key, .down = down, .repeated = repeated});
        Frame();
        FinishCommands();
    }
    void Type(const std::vector<int>& keys) {
        for (const int key : keys) {
            SendKey(key, true);
        }
        for (auto key = keys.rbegin(); key != keys.rend(); ++key) {
            SendKey(*key, false);
        }
        Frame();
    }
    void HoldFor(int key, int repetitions) {
        SendKey(key, true);
        for (int i = 0; i < repetitions; i++) {
            SendKey(key, true, true);
        }
        SendKey(key, false);
    }

    void Press(const Drag& drag) {
        for (const int key : drag.keys) {
            SendKey(key, true);
        }
        if (drag.start != nullptr) {
            drag.start(program);
            Frame();
        } else {
            Button(drag.button, true);
        }
    }
    void Release(const Drag& drag) {
        if (drag.start != nullptr) {
            Button(drag.button, true);
        }
        Button(drag.button, false);
        for (const int key : drag.keys) {
            SendKey(key, false);
        }
    }

    // How a picture is stored may differ.
    void Remember() {
        before = TakeSnapshot(Scene(), {});
        paint = TexturePixels(Scene(), textureOfBall)->pixels;
    }
    bool IsAsBefore() {
        SceneChanges changes = CompareSnapshots(before, TakeSnapshot(Scene(), before));
        changes.textures.clear();
        return !ChangesProject(changes) && TexturePixels(Scene(), textureOfBall)->pixels == paint;
    }

    static constexpr int textureOfBall = 1;
    SceneSnapshot before;
    std::vector<uint8_t> paint;
    int mouseX = 0, mouseY = 0;
};

} // namespace

// Whatever comes in the middle, a drag is one step, and waits for the next press.
TEST_F(Gestures, DragsEndCleanly) {
    struct End {
        const char* name;
        std::vector<int> keys;
        bool takesBack = false;
    };
    const End ends[] = {{"nothing", {}},
                        {"undo", {Key::LeftCtrl, 'Z'}, true},
                        {"Escape", {Key::Escape}, true},
                        {"the next object", {Key::Tab}},
                        {"a game", {f3}},
                        {"another edit", {Key::LeftCtrl, '3'}}};
    for (const Drag& drag : drags) {
        for (const End& end : ends) {
            SCOPED_TRACE(std::string(drag.name) + ", " + end.name);
            Begin();
            drag.prepare(program);
            PointAtBall();
            Remember();
            const size_t steps = UndoStepIds(program).size();
            CurrentSession(program).project.hasChanges = false;
            Press(drag);
            MoveBy(12, 9);
            MoveBy(8, 6);
            EXPECT_FALSE(IsAsBefore()) << "it does nothing";

            Type(end.keys);
            MoveBy(10, 10);
            if (!end.keys.empty() && end.keys[0] == f3) {
                Type({f3}); // the game ends
            }
            MoveBy(10, 10);
            EXPECT_EQ(IsAsBefore(), end.takesBack);
            EXPECT_TRUE(end.takesBack || !TabsWithChanges(program).empty());
            Release(drag);
            ASSERT_FALSE(InAnyMode(program, Mode::Game));
            while (UndoStepIds(program).size() > steps || IsUndoStepOpen(program)) {
                UndoForUser(program);
            }
            EXPECT_TRUE(IsAsBefore()) << "after undo";
        }
    }
}

// Another object that becomes current in the middle of a region keeps its selection. Escape gives
// that back which was there before the region.
TEST_F(Gestures, RegionsEndCleanly) {
    const auto selectionOf = [&](ObjectRef object) {
        std::vector<int> flags;
        for (const ObjectVertex& vertex : Mesh(object).vertices) {
            flags.push_back(vertex.keyFlag);
        }
        return flags;
    };
    for (const int key : {static_cast<int>(Key::Tab), static_cast<int>(Key::Escape)}) {
        SCOPED_TRACE(key);
        Begin();
        Scene().vertexSelectMode = true;
        PointAtBall();
        const std::vector<int> ball = selectionOf(Sample::ball), block = selectionOf(Sample::block);
        SendKey(Key::Space, true);
        Button(MouseButton::Left, true);
        MoveBy(50, 50);
        EXPECT_NE(selectionOf(Sample::ball), ball) << "it does nothing";

        Type({key});
        MoveBy(20, 20);
        Button(MouseButton::Left, false);
        SendKey(Key::Space, false);
        EXPECT_EQ(CurrentObject(Scene()), key == Key::Tab ? Sample::block : Sample::ball);
        EXPECT_EQ(selectionOf(Sample::block), block);
        EXPECT_EQ(selectionOf(Sample::ball) == ball, key == Key::Escape);
    }

    Begin(); // what is selected beside the scene
    Workbench& bench = *CurrentSession(program).workbench;
    bench.shapePath = {{0, 0, 0}, {0, -1, 0}};
    bench.shapePathSelection = {1, 1};
    CurrentEditor(program).modes.shapeSelectMode = true;
    SendKey(Key::Space, true);
    Button(MouseButton::Left, true);
    MoveBy(1, 1);
    EXPECT_EQ(bench.shapePathSelection, (std::vector<uint8_t>{0, 0}));
    Type({Key::Escape});
    Button(MouseButton::Left, false);
    SendKey(Key::Space, false);
    EXPECT_EQ(bench.shapePathSelection, (std::vector<uint8_t>{1, 1}));
}

// Quickly through the middle, where a texture or an object would be a point.
TEST_F(Gestures, ThereAndBackChangesNothing) {
    for (const Drag& drag : drags) {
        if (!drag.goesByTheWay) {
            continue;
        }
        SCOPED_TRACE(drag.name);
        Begin();
        drag.prepare(program);
        PointAtBall();
        Remember();
        Press(drag);
        MoveBy(-50, -50);
        EXPECT_FALSE(IsAsBefore());
        MoveBy(-50, -50);
        MoveBy(100, 100);
        Release(drag);
        EXPECT_TRUE(IsAsBefore());
    }
}

TEST_F(Gestures, AHeldKeyIsOneStep) {
    struct Case {
        const char* name;
        ObjectRef object;
        std::vector<int> keys;
    };
    for (const Case& c :
         {Case{"turned", Sample::ball, {'X', Key::Up}},
          Case{"posed", Sample::figure, {'X', Key::Up}}, Case{"stored", Sample::figure, {'Q'}}}) {
        SCOPED_TRACE(c.name);
        Begin();
        MakeCurrent(Scene(), c.object);
        ViewOf(program).selectedBoneId = 1;
        ExecuteCommandLine(program, "AMBIENT 1 1 1");
        const std::vector<int> steps = UndoStepIds(program);
        if (c.keys.size() > 1) {
            SendKey(c.keys[0], true);
        }
        HoldFor(c.keys.back(), maximumUndoDepth + 5);
        SendKey(c.keys[0], false);
        EXPECT_EQ(UndoStepIds(program).size(), steps.size() + 1);
        EXPECT_LE(CurrentEditor(program).modes.bonesKey, 1);
    }
}

// What has moved away from its keys is told, however its drag ends.
TEST_F(Gestures, MovedObjectsNeedTheirKeysUpdated) {
    for (const int key : {0, static_cast<int>(Key::Tab), static_cast<int>(Key::Escape)}) {
        SCOPED_TRACE(key);
        Begin();
        EXPECT_TRUE(ResizeAnimationKeys(Scene().keyframeTrack, AnimatedSceneOf(Scene()), 3));
        CurrentEditor(program).animationPlayState = animationStopped;
        StartFreeRotation(program);
        Frame();
        MoveBy(20, 10);
        if (key != 0) {
            Type({key});
        }
        Button(MouseButton::Left, true);
        Button(MouseButton::Left, false);
        EXPECT_EQ(CurrentEditor(program).animationPlayState,
                  key == Key::Escape ? animationStopped : animationKeysMoved);
    }
}

// The knob of "Nb" gripped and moved: what fewer keys cut off comes back with as many as before.
TEST_F(Gestures, SlidersGoByTheStateAtThePress) {
    constexpr int countSlider = 10, keyCount = 100;
    Begin();
    RunEdit(program, CommandId::PanelStep, [](Edit& edit) {
        KeyframeTrack& track = edit.scene.keyframeTrack;
        EXPECT_TRUE(ResizeAnimationKeys(track, AnimatedSceneOf(edit.scene), keyCount));
        for (size_t i = 0; i < track.worldObjects[Sample::ball.index].keys.size(); i++) {
            track.worldObjects[Sample::ball.index].keys[i].position.x = static_cast<float>(i);
        }
        return Done();
    });
    ShowPanel(program, animationTitle);
    Frame();
    Frame();
    const EditorPanel& panel = *FindPanelByTitle(Panels(program), animationTitle);
    const PanelItem& slider = ItemOf(program, animationTitle, countSlider);
    const PanelLayout layout =
        LayOutPanel(panel, CurrentPanelMetrics(program), panel.top, program.shares.Get<Canvas>());
    const auto row =
        std::ranges::find(panel.items, countSlider, &PanelItem::id) - panel.items.begin();
    const PixelBox track = layout.rows[row].parts[0].box;
    const PixelBox knob = SliderKnob(slider, track);
    Move(static_cast<int>(knob.x + knob.width / 2), static_cast<int>(knob.y + knob.height / 2));
    Remember();
    const size_t steps = UndoStepIds(program).size();

    for (const bool comesBack : {true, false}) {
        SCOPED_TRACE(comesBack);
        Button(MouseButton::Left, true);
        for (const int way : {-20, -30, 40}) {
            MoveBy(way, 0);
            Frame();
            EXPECT_LT(AnimationKeyCount(Scene().keyframeTrack), keyCount);
        }
        MoveBy(comesBack ? 10 : 0, 0);
        Button(MouseButton::Left, false);
        Frame();
        EXPECT_EQ(IsAsBefore(), comesBack);
        EXPECT_EQ(UndoStepIds(program).size(), comesBack ? steps : steps + 1);
    }
    UndoForUser(program);
    EXPECT_TRUE(IsAsBefore());
}

// However long they are held.
TEST_F(Gestures, KeysThatEditActOnceForEachPress) {
    struct Case {
        const char* name;
        void (*prepare)(EditorProgram&);
        int key;
    };
    for (const Case& c :
         {Case{"a map half as large", UseMappingWindow, '5'},
          Case{"built faces are cut",
               [](EditorProgram& program) { StartFaceBuilding(program, Sample::ball.index); },
               Key::Return},
          Case{"another curve of bending", Use<CommandId::BendX>, 'X'}}) {
        SCOPED_TRACE(c.name);
        std::vector<std::vector<uint8_t>> saved;
        for (const int repetitions : {-1, 0, 9}) {
            Begin();
            c.prepare(program);
            PointAtBall();
            if (repetitions >= 0) {
                HoldFor(c.key, repetitions);
            }
            EndFaceBuilding(program);
            saved.push_back(SavedBytes());
        }
        EXPECT_NE(saved[0], saved[1]);
        EXPECT_EQ(saved[1], saved[2]);
    }
}
